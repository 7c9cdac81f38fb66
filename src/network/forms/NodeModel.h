#pragma once

#include <QAbstractTableModel>
#include <array>

/// A node or printer as the dialog edits it. What First, Second and Third mean depends on the page.
struct NodeRow {
    enum Field { Name, AETitle, IP, Port, First, Second, Third, FieldCount };
    std::array<QString, FieldCount> texts;

    QString& operator[](int field) { return texts[size_t(field)]; }
    const QString& operator[](int field) const { return texts[size_t(field)]; }
    bool operator==(const NodeRow&) const = default;
};

/// The list of nodes or printers. Column 0 is a button that tests the connection, the fields follow.
class NodeModel : public QAbstractTableModel {
    Q_OBJECT
public:
    using QAbstractTableModel::QAbstractTableModel;

    void SetRows(const QList<NodeRow>& rows);
    const QList<NodeRow>& Rows() const { return m_rows; }
    void SetHeaders(const QStringList& headers);

    void Append(const NodeRow& row);
    void Replace(int index, const NodeRow& row);
    void Remove(int index);
    /// Sets the row whose connection is being tested, or -1. Its button then stops the test.
    void SetTested(int index);
    int Tested() const { return m_tested; }
    /// Puts a row at the place of another one.
    void Move(int from, int to);

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return NodeRow::FieldCount + 1; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;
    Qt::DropActions supportedDropActions() const override { return Qt::MoveAction; }

private:
    QList<NodeRow> m_rows;
    QStringList m_headers;
    int m_tested = -1;
};
