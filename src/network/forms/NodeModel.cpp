#include "network/forms/NodeModel.h"

#include <QPainter>

#include "ui/Styles.h"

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

void NodeModel::SetTested(int at) {
    m_tested = at;
    if (!m_rows.isEmpty()) emit dataChanged(index(0, 0), index(rowCount() - 1, 0));
}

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

void EchoDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option,
                         const QModelIndex& index) const {
    QStyleOptionViewItem row = option;
    initStyleOption(&row, index);
    row.text.clear();
    row.state &= ~QStyle::State_HasFocus;
    row.widget->style()->drawControl(QStyle::CE_ItemViewItem, &row, painter, row.widget);

    const StyleColors& colors = StyleColors::Current();
    const QColor blue(166, 202, 240);
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(colors.BevelLight);
    painter->setBrush(colors.IsDark() ? colors.Button : blue);
    const QRectF frame = QRectF(option.rect).adjusted(6.5, 3.5, -6.5, -3.5);
    painter->drawRoundedRect(frame, 3, 3);
    QFont font = option.font;
    font.setBold(true);
    painter->setFont(font);
    painter->setPen(colors.IsDark() ? blue : QColor(20, 20, 20));
    painter->drawText(frame, Qt::AlignCenter, index.data().toString());
    painter->restore();
}

QSize EchoDelegate::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const {
    QFont font = option.font;
    font.setBold(true);
    return {QFontMetrics(font).horizontalAdvance(index.data().toString()) + 40,
            QStyledItemDelegate::sizeHint(option, index).height()};
}
