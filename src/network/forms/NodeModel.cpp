/*
 * Holds the rows of one list and tells the attached views about changes to them. Column 0 is the
 * test button, so field n of a row stands in column n + 1. Replace and Remove use the position
 * they get unchecked, so it must be that of an existing row.
 */
#include "network/forms/NodeModel.h"

void NodeModel::SetRows(const QList<NodeRow>& rows) {
    beginResetModel();
    m_rows = rows;
    endResetModel();
}

void NodeModel::SetHeaders(const QStringList& headers) {
    m_headers = headers;
    emit headerDataChanged(Qt::Horizontal, 0, columnCount() - 1);
}

void NodeModel::Append(const NodeRow& row) {
    beginInsertRows({}, rowCount(), rowCount());
    m_rows << row;
    endInsertRows();
}

void NodeModel::Replace(int at, const NodeRow& row) {
    m_rows[at] = row;
    emit dataChanged(index(at, 0), index(at, columnCount() - 1));
}

void NodeModel::Remove(int at) {
    beginRemoveRows({}, at, at);
    m_rows.removeAt(at);
    endRemoveRows();
}

// Repaints column 0 of all rows, because the row tested before gets its old caption back.
void NodeModel::SetTested(int at) {
    m_tested = at;
    if (!m_rows.isEmpty()) emit dataChanged(index(0, 0), index(rowCount() - 1, 0));
}

// Qt wants the row before which the moved one lands, counted before the move: from 1 to 3 passes
// 4, from 3 to 1 passes 1. It refuses a move onto itself.
void NodeModel::Move(int from, int to) {
    if (!beginMoveRows({}, from, from, {}, to > from ? to + 1 : to)) return;
    m_rows.move(from, to);
    endMoveRows();
}

int NodeModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_rows.size());
}

QVariant NodeModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    if (role != Qt::DisplayRole) return {};
    if (index.column() > 0) return m_rows[index.row()][index.column() - 1];
    return index.row() == m_tested ? "STOP" : "ECHO";
}

QVariant NodeModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
    return m_headers.value(section);
}

Qt::ItemFlags NodeModel::flags(const QModelIndex& index) const {
    Qt::ItemFlags flags = Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsDropEnabled;
    if (index.isValid() && index.column() > 0) flags |= Qt::ItemIsDragEnabled;
    return flags;
}
