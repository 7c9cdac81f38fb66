#pragma once

#include <QAbstractTableModel>

#include "exchange/mail/MailboxWork.h"

/// The mails of a mailbox as rows: subject, sender, date, size.
class MailList : public QAbstractTableModel {
public:
    enum Column { Subject, From, Date, Size, Columns };

    using QAbstractTableModel::QAbstractTableModel;

    const MailboxEntry& At(int row) const { return m_rows[row].entry; }
    void SetHeaders(const QStringList& headers);
    void Clear();
    void Append(const QList<MailboxEntry>& entries);
    void Remove(const QStringList& keys);

    /// The rows of all mails that carry parts of the same archive as the mail in `row`, in the order of the
    /// parts. Each part counts once; there are fewer rows when parts are missing. For any other mail, only
    /// its own row.
    QList<int> PartsOf(int row) const;

    int rowCount(const QModelIndex& parent = {}) const override {
        return parent.isValid() ? 0 : int(m_rows.size());
    }
    int columnCount(const QModelIndex& = {}) const override { return Columns; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    struct Row {
        MailboxEntry entry;
        QStringList texts;
    };
    QList<Row> m_rows;
    QStringList m_headers;
};
