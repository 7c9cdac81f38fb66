#pragma once

#include <QHash>
#include <QList>
#include <memory>

#include "exchange/mail/MailServer.h"

class MailConnection;

/// One visit to a POP3 mailbox. Numbers of mails hold for the session alone, their keys for ever.
///
///     Pop3Session session(server);
///     MailResult result = session.Open();
///     if (result) result = session.Delete(session.Mails()[0].number);
///     if (result) result = session.Close();      // only now it is deleted
///
/// For a worker: every operation waits for the server. After a failure the session is over.
class Pop3Session {
public:
    explicit Pop3Session(const MailServer& server, MailProgress progress = {});
    ~Pop3Session();

    struct Mail {
        int number;
        QString key;      ///< the server's own, the same in every session
        qint64 size = 0;  ///< bytes
    };
    /// Logs in and lists the mails.
    MailResult Open();
    const QList<Mail>& Mails() const { return m_mails; }
    qint64 Size() const;

    MailResult ReadHead(int number, QByteArray& head);
    /// Saves the whole mail in a file.
    MailResult Retrieve(int number, const QString& fileName);
    MailResult Delete(int number);
    MailResult Close();

private:
    MailResult Ask(const QByteArray& command, QByteArray* answer);

    std::unique_ptr<MailConnection> m_connection;
    QList<Mail> m_mails;
};
