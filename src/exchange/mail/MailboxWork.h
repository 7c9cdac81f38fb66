#pragma once

#include <QObject>
#include <atomic>
#include <functional>
#include <memory>
#include <utility>

#include "exchange/mail/MailMessage.h"
#include "exchange/mail/MailServer.h"
#include "exchange/mail/StudyMail.h"

/// A mail on the server. Its key is the same in every session, its place in the mailbox is not.
struct MailboxEntry {
    QString key;
    qint64 size = 0;
    MailHead head;
    MailPart part;  ///< read from the subject
};

/// What a mailbox holds after a command.
struct MailboxState {
    MailResult result;
    int count = 0;
    qint64 size = 0;
};

/// Lists, fetches and deletes mails of a POP3 mailbox for the e-mail window. Each command is a session of its
/// own, beside the UI thread, to which this object belongs. One command at a time; deleting the object
/// cancels it.
class MailboxWork : public QObject {
    Q_OBJECT
public:
    explicit MailboxWork(QObject* parent = nullptr) : QObject(parent) {}
    ~MailboxWork() override { *m_cancelled = true; }

    /// Stops the running command, which still reports its end.
    void Cancel() { *std::exchange(m_cancelled, std::make_shared<std::atomic<bool>>(false)) = true; }
    /// A function by which work in other threads learns whether Cancel() has been called since.
    std::function<bool()> Cancelled() const {
        return [flag = m_cancelled] { return flag->load(); };
    }
    void Check(const MailServer& server);
    /// Fetches the mails and saves the files of each in its own folder below this one: "1/", "2/".
    void Retrieve(const MailServer& server, const QList<MailboxEntry>& mails, const QString& folder);
    /// Deletes the mails with these keys, also when the mailbox has changed since they were listed.
    void Delete(const MailServer& server, const QStringList& keys);

signals:
    void Connected(int count, qint64 size);
    void Found(const QList<MailboxEntry>& entries, int done, int count);  ///< some of the mails, in order
    void Checked(const MailboxState& state);
    void Receiving(int mail, qint64 bytes);
    void Retrieved(const MailResult& result, const QList<ReceivedMail>& mails);
    void Deleted(const MailboxState& state, const QStringList& keys);  ///< `keys`: those of the deleted mails

private:
    template <class Work, class Use>
    void Run(Work work, Use use);
    /// Returns a function with which workers run code in the UI thread, as long as this object exists.
    std::function<void(std::function<void(MailboxWork&)>)> Teller();

    std::shared_ptr<std::atomic<bool>> m_cancelled = std::make_shared<std::atomic<bool>>(false);
    bool m_isRunning = false;
};
