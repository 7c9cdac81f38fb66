#pragma once

#include <QByteArrayList>
#include <QStringList>
#include <atomic>
#include <mutex>
#include <thread>

#include "exchange/mail/MailServer.h"

class MailSocket;

/// A mail server with one mailbox: mails that arrive by SMTP can be fetched by POP3. One conversation at a
/// time, while the object lives.
class MailPeer {
public:
    struct Rules {
        QString account = "reading2", password = "secret";
        QString certificate{}, key{};  ///< files; with them encryption is offered
        bool isSecure = false;         ///< encrypted from the first byte
        QString refusedRecipient{};
        int largestMail = 1 << 30;
        bool isSilent = false;  ///< it stops answering as soon as it has a mail
    };
    explicit MailPeer(Rules rules);
    MailPeer() : MailPeer(Rules()) {}
    ~MailPeer();

    /// The settings with which a client reaches this server.
    MailServer smtp() const { return serverAt(m_smtpPort); }
    MailServer pop3() const { return serverAt(m_pop3Port); }

    QByteArrayList mails() const;
    void put(const QByteArray& mail);
    void remove(int index);
    /// Whether the text was received over an unencrypted connection.
    bool heardInClear(const QByteArray& text) const;

private:
    struct Mail {
        int id;
        QByteArray text;
    };

    MailServer serverAt(int port) const;
    void run();
    void talkSmtp(MailSocket& socket);
    void talkPop3(MailSocket& socket);

    const Rules m_rules;
    std::atomic<int> m_smtpPort = 0, m_pop3Port = 0;
    std::atomic<bool> m_ends = false;
    mutable std::mutex m_lock;  ///< guards what follows
    QList<Mail> m_mails;
    QByteArray m_heard;
    int m_lastId = 0;
    std::thread m_thread;
};
