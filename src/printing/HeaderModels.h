#pragma once

#include <QAbstractTableModel>
#include <QStyledItemDelegate>
#include <memory>
#include <vector>

#include "core/Tags.h"
#include "dicom/DcmHdrObj.h"

/// The data that HeaderDelegate gets from the list and the tree beside their texts.
enum HeaderRole {
    NumberRole = Qt::UserRole,  ///< "0010,0010", or the element alone
    NameRole,
    FactsRole,  ///< "VM 1   VR PN"
    LevelRole,
    SignRole  ///< name of an icon
};

/// Whether the element tells how to read the rest of the file, or which object it is. Changing it alone would
/// make the file unreadable, or the database could not find it.
bool IsFixed(TTagArray tag);

/// All elements of a header, a row each: "0010,0010 [PatientName]" and the value.
class HeaderListModel : public QAbstractTableModel {
    Q_OBJECT
public:
    using QAbstractTableModel::QAbstractTableModel;

    void SetHeader(const TdcmHdrObj& header);
    void SetTitles(const QString& attribute, const QString& value);
    /// True for plain elements of the object itself, unless IsFixed; false for elements of items.
    bool CanEdit(int row) const;
    TTagArray TagOf(int row) const;
    QString Value(int row) const { return m_rows[size_t(row)].value; }
    void SetValue(int row, const QString& value);

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 2; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    struct Row {
        QString attribute, value;
        int level = 0;  ///< depth of nested items; 0: the object itself
    };
    std::vector<Row> m_rows;
    QString m_attributeTitle, m_valueTitle;
};

/// A header as a tree: groups, elements, items, values. The header must live as long as the model shows it.
class HeaderTreeModel : public QAbstractItemModel {
    Q_OBJECT
public:
    using QAbstractItemModel::QAbstractItemModel;

    void SetHeader(const TdcmHdrObj* header);

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& child) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 1; }
    QVariant data(const QModelIndex& index, int role) const override;

private:
    enum Kind { Group, Element, Value, Item };
    struct Node {
        Node* parent = nullptr;
        int row = 0;
        Kind kind = Group;
        int group = 0;
        const TdcmHdrObj::Entry* entry = nullptr;  ///< set for elements and values
        const TdcmHdrObj* item = nullptr;
        std::vector<std::unique_ptr<Node>> children = {};
    };
    Node* NodeOf(const QModelIndex& index) const;
    static Node* Append(Node& parent, Node node);
    static void AddGroups(Node& parent, const TdcmHdrObj& dataset);
    QString TextOf(const Node& node) const;
    QString ValueOf(const Node& node) const;

    std::unique_ptr<Node> m_root = std::make_unique<Node>();
    QString m_characterSet;
};

/// Paints number, name and facts of an element apart, in list and tree.
class HeaderDelegate : public QStyledItemDelegate {
    Q_OBJECT
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override;
};
