#pragma once

#include <QAbstractTableModel>
#include <QTableView>

#include "core/Tags.h"

/// The letters that a DICOM attribute accepts, typed or pasted.
enum class AttributeRule {
    CodeString,  ///< capitals, digits, blank and "_"
    IntegerString,
    ShortString,
    LongString,
    DecimalString,
    Time,
    Uid,
    Date,  ///< in the local form
    Sex,
    PersonName
};

struct Attribute {
    TTagArray tag;
    QString name;
    AttributeRule rule;
    QString stored = {};  ///< what the objects have now
    QString value = {};   ///< what they shall have

    bool IsChanged() const { return value != stored; }
};

/// The attributes of an object and their values. A changed value is bold. When a value is emptied, the stored
/// one is shown struck out.
class AttributeModel : public QAbstractTableModel {
    Q_OBJECT
public:
    AttributeModel(const QList<Attribute>& rows, const QString& title, QObject* parent = nullptr);

    const QList<Attribute>& Rows() const { return m_rows; }
    QString Value(TTagArray tag) const;
    /// A tag that the table lacks changes nothing.
    void SetValue(TTagArray tag, const QString& value);
    /// Sets the stored value, and the new one to the same.
    void SetStored(TTagArray tag, const QString& value);
    void SetTitle(const QString& title, const QString& valueTitle);
    void SetReadOnly(bool readOnly) { m_readOnly = readOnly; }
    void Remove(TTagArray tag);

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 2; }
    QVariant data(const QModelIndex& index, int role) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role) override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

private:
    qsizetype RowOf(TTagArray tag) const;
    QList<Attribute> m_rows;
    QString m_title, m_valueTitle;
    bool m_readOnly = false;
};

/// Shows all attributes without scrolling, and edits them. Tab, Shift+Tab and, after typing, Enter lead from
/// value to value. At the first and last row, these and the arrow keys lead on into the neighbour tables.
class AttributeTable : public QTableView {
    Q_OBJECT
public:
    explicit AttributeTable(AttributeModel* model, QWidget* parent = nullptr);

    void SetNeighbours(AttributeTable* above, AttributeTable* below);
    /// Opens the value for typing.
    void Open(int row);
    void HideEmpty();
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    void focusInEvent(QFocusEvent* event) override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;

private:
    AttributeTable *m_above = nullptr, *m_below = nullptr;
};
