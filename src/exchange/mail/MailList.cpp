/*
 * Holds the entries of a mailbox and shows them as a table. The texts of a row are made once, in
 * Append, so that painting only looks them up. Changes of the rows stand between the begin and end
 * calls of Qt's model, which keep the views in step. PartsOf uses the part information of the
 * entries to gather a split archive.
 */
#include "exchange/mail/MailList.h"

#include "core/Dates.h"
#include "core/Texts.h"

namespace {

QString dateText(const QDateTime& date) {
    const FormatSettings format;
    return date.isValid() ? format.DateToStr(date.date()) + ' ' + format.TimeToStr(date.time()) : QString();
}

// The sender's name, or the address when there is none.
QString senderOf(const MailHead& head) {
    const MailAddress from = ReadMailAddresses(head.from).value(0);
    return from.name.isEmpty() ? from.address : from.name;
}

}  // namespace

void MailList::SetHeaders(const QStringList& headers) {
    m_headers = headers;
    emit headerDataChanged(Qt::Horizontal, 0, Columns - 1);
}

void MailList::Clear() {
    beginResetModel();
    m_rows.clear();
    endResetModel();
}

void MailList::Append(const QList<MailboxEntry>& entries) {
    if (entries.isEmpty()) return;
    // The last row is included: 3 entries added to 5 rows become rows 5 to 7. An empty list would
    // end before it starts, so it returns above.
    beginInsertRows({}, rowCount(), rowCount() + int(entries.size()) - 1);
    for (const MailboxEntry& entry : entries)
        m_rows.append({entry,
                       {entry.head.subject, senderOf(entry.head), dateText(entry.head.date),
                        entry.size > 0 ? FormatByteSize(entry.size) : QString()}});
    endInsertRows();
}

void MailList::Remove(const QStringList& keys) {
    // Runs backwards, so that a removal moves only rows that were already checked.
    for (int row = rowCount() - 1; row >= 0; --row) {
        if (!keys.contains(At(row).key)) continue;
        beginRemoveRows({}, row, row);
        m_rows.removeAt(row);
        endRemoveRows();
    }
}

QList<int> MailList::PartsOf(int row) const {
    const MailPart& wanted = At(row).part;
    if (!wanted.IsPart()) return {row};
    QList<int> rows;
    // Takes the first row for each number. If rows 0, 1 and 2 hold parts 3, 1 and 1 of 3, the
    // result is 1, 0: the second copy is ignored and part 2 leaves no gap.
    for (int number = 1; number <= wanted.count; ++number)
        for (int i = 0; i < rowCount(); ++i) {
            const MailPart& part = At(i).part;
            if (part.number != number || part.count != wanted.count || part.id != wanted.id) continue;
            rows << i;
            break;
        }
    return rows;
}

QVariant MailList::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    if (role == Qt::DisplayRole) return m_rows[index.row()].texts[index.column()];
    if (role == Qt::TextAlignmentRole && index.column() == Size)
        return int(Qt::AlignRight | Qt::AlignVCenter);
    return {};
}

QVariant MailList::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal) return {};
    if (role == Qt::TextAlignmentRole && section == Size) return int(Qt::AlignRight | Qt::AlignVCenter);
    return role == Qt::DisplayRole ? m_headers.value(section) : QVariant();
}
