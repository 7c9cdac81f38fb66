#pragma once

#include <QString>
#include <functional>

struct TPOP3Settings;
struct TSMTPSettings;

/// The address of a mail server, the login and how the connection is encrypted.
struct MailServer {
    enum Encryption {
        WhenOffered,  ///< encrypted with any certificate, or unencrypted when that fails
        Upgraded,     ///< encrypted after the greeting; fails when the server cannot do this
        FromStart
    };

    QString host, port;
    QString account, password;  ///< without an account there is no login
    Encryption encryption = WhenOffered;
    QString certificates{};  ///< a file in place of the system's store of trusted certificates

    /// "mail.northgate.example:587"
    QString Title() const { return host + ':' + port; }
};

/// The server of the mailbox. It is encrypted from the first byte when the settings say so, otherwise when
/// the server offers it.
MailServer IncomingServer(const TPOP3Settings& settings);
/// The server for sending. Port 465 is encrypted from the first byte. On other ports encryption begins after
/// the greeting: it is required when the settings say so, otherwise used when it is offered.
MailServer OutgoingServer(const TSMTPSettings& settings);

/// How a conversation with a mail server ended.
struct MailResult {
    enum Reason {
        Done,
        Cancelled,
        NotFound,      ///< there is no computer of that name
        NotReached,    ///< the computer does not answer
        NoEncryption,  ///< the server offers none, or talks another protocol
        Certificate,   ///< the certificate has an unknown issuer or another name, or is out of date
        Login,         ///< the server refuses account or password
        Sender,        ///< the server refuses the address of the sender
        Recipient,     ///< the server refuses the recipient that `subject` names
        Full,          ///< the mailbox of `subject` is full
        TooLarge,      ///< the mail is too large
        Refused,       ///< anything else that the server said no to
        Gone,          ///< the mail is no longer in the mailbox
        Interrupted,   ///< the connection broke
        Unconfirmed,   ///< the connection ended after the whole mail, before the server's answer
        File           ///< a failure on this computer, such as a full disc
    };
    Reason reason = Done;
    QString subject{};  ///< the recipient or mail that the reason is about
    QString answer{};   ///< the server's own words, or those of the system

    explicit operator bool() const { return reason == Done; }
};

/// The result in the user's language, followed by the server's words. UI thread.
QString InWords(const MailResult& result);
QString ForLog(const MailResult& result);

/// Called some times a second with the bytes that went over the line so far; false ends the conversation.
using MailProgress = std::function<bool(qint64 bytes)>;
