/*
 * Plays both servers on one thread, with blocking sockets and no event loop. The constructor
 * starts the thread and waits until both ports are known; run() then accepts connections in turn
 * and hands each, wrapped in a MailSocket, to talkSmtp or talkPop3. SMTP appends to the list of
 * mails, and each POP3 conversation works on a copy of it. The test's thread reads and changes the
 * same list, so m_lock guards it together with the text heard in clear. The destructor raises a
 * flag and joins the thread.
 */
#include "MailPeer.h"

#include <QSslSocket>
#include <QTcpServer>
#include <set>

namespace {

// Milliseconds for a single wait, not for a whole conversation.
constexpr int patience = 60000;

// QTcpServer would create plain sockets by itself. Creating a QSslSocket here allows encryption to
// begin at once or later; until then it behaves like a plain one.
class SslServer : public QTcpServer {
public:
    // Ownership passes to the caller, who thereby decides when the connection is destroyed.
    std::unique_ptr<QSslSocket> take() { return std::move(m_socket); }

protected:
    void incomingConnection(qintptr descriptor) override {
        m_socket = std::make_unique<QSslSocket>();
        m_socket->setSocketDescriptor(descriptor);
    }

private:
    std::unique_ptr<QSslSocket> m_socket;
};

}  // namespace

/// Sends and receives the lines of a conversation.
class MailSocket {
public:
    // Only a reference to the socket is kept, so it must outlive this object.
    MailSocket(QSslSocket& socket, std::function<void(const QByteArray&)> heard)
        : m_socket(socket), m_heard(std::move(heard)) {}

    // Returns after the handshake, or with false if the client breaks it off, for example because
    // it rejects the certificate.
    bool encrypt(const QString& certificate, const QString& key) {
        m_socket.setLocalCertificate(certificate);
        m_socket.setPrivateKey(key);
        m_socket.startServerEncryption();
        return m_socket.waitForEncrypted(patience);
    }
    void say(const QByteArray& line) {
        m_socket.write(line + "\r\n");
        // Without an event loop nothing would be written later, so the bytes are pushed out before
        // going on.
        while (m_socket.bytesToWrite() > 0 && m_socket.waitForBytesWritten(patience)) {
        }
    }
    /// The next line. Null when the other side has closed the connection.
    QByteArray hear() {
        while (!m_socket.canReadLine())
            if (!m_socket.waitForReadyRead(patience)) return {};
        QByteArray line = m_socket.readLine();
        // The line is reported before its end is cut off, and only while the connection is
        // unencrypted. After a successful encrypt() nothing more is noted.
        if (!m_socket.isEncrypted()) m_heard(line);
        line.chop(line.endsWith("\r\n") ? 2 : 1);
        // Null means the end of the conversation to the callers, so an empty line within a mail
        // must come back as empty but not null.
        return line.isNull() ? QByteArray("") : line;
    }

private:
    QSslSocket& m_socket;
    std::function<void(const QByteArray&)> m_heard;
};

// m_thread is the last member, so all that run() uses is constructed before the thread starts.
// Waiting for the POP3 port is enough because run() sets it after the SMTP port.
MailPeer::MailPeer(Rules rules) : m_rules(std::move(rules)), m_thread([this] { run(); }) {
    while (m_pop3Port == 0) std::this_thread::yield();
}

MailPeer::~MailPeer() {
    // The flag is looked at between conversations, so join() waits for a running one to end.
    m_ends = true;
    m_thread.join();
}

// A certificate alone means an upgrade of a clear connection, isSecure means encryption from the
// start, and neither leaves it to the offer. The server's own certificate is passed along so that
// the client can accept it.
MailServer MailPeer::serverAt(int port) const {
    return {.host = "localhost",
            .port = QString::number(port),
            .account = m_rules.account,
            .password = m_rules.password,
            .encryption = m_rules.isSecure                ? MailServer::FromStart
                          : m_rules.certificate.isEmpty() ? MailServer::WhenOffered
                                                          : MailServer::Upgraded,
            .certificates = m_rules.certificate};
}

QByteArrayList MailPeer::mails() const {
    const std::lock_guard lock(m_lock);
    QByteArrayList texts;
    for (const Mail& mail : m_mails) texts << mail.text;
    return texts;
}

void MailPeer::put(const QByteArray& mail) {
    const std::lock_guard lock(m_lock);
    // Numbers are not reused after a removal, so the key of a mail stays unique while the peer
    // lives.
    m_mails.append({++m_lastId, mail});
}

void MailPeer::remove(int index) {
    const std::lock_guard lock(m_lock);
    m_mails.removeAt(index);
}

bool MailPeer::heardInClear(const QByteArray& text) const {
    const std::lock_guard lock(m_lock);
    return m_heard.contains(text) || m_heard.contains(text.toBase64());
}

void MailPeer::run() {
    // The servers are created on the thread that uses them, as Qt requires of sockets.
    SslServer smtp, pop3;
    // No port is given, so the system picks free ones. Without them the constructor would wait
    // forever.
    if (!smtp.listen(QHostAddress::LocalHost) || !pop3.listen(QHostAddress::LocalHost)) qFatal("no port");
    m_smtpPort = smtp.serverPort();
    m_pop3Port = pop3.serverPort();
    while (!m_ends) {
        for (SslServer* server : {&smtp, &pop3}) {
            // The short wait lets both servers have their turn and the end be noticed soon.
            if (!server->waitForNewConnection(10)) continue;
            const std::unique_ptr<QSslSocket> line = server->take();
            MailSocket socket(*line, [this](const QByteArray& text) {
                const std::lock_guard lock(m_lock);
                m_heard += text;
            });
            // A failed handshake costs only this connection, which is closed as its socket is
            // destroyed.
            if (m_rules.isSecure && !socket.encrypt(m_rules.certificate, m_rules.key)) continue;
            server == &smtp ? talkSmtp(socket) : talkPop3(socket);
            line->disconnectFromHost();
        }
    }
}

void MailPeer::talkSmtp(MailSocket& socket) {
    // The form of AUTH PLAIN: zero, account, zero, password, all in base64.
    const QByteArray login =
        (QByteArray(1, '\0') + m_rules.account.toUtf8() + '\0' + m_rules.password.toUtf8()).toBase64();
    socket.say("220 test");
    for (QByteArray line = socket.hear(); !line.isNull(); line = socket.hear()) {
        if (line.startsWith("EHLO")) {
            socket.say("250-test");
            if (!m_rules.certificate.isEmpty() && !m_rules.isSecure) socket.say("250-STARTTLS");
            socket.say("250 AUTH PLAIN");
        } else if (line == "STARTTLS") {
            socket.say("220 go on");
            if (!socket.encrypt(m_rules.certificate, m_rules.key)) return;
        } else if (line.startsWith("AUTH PLAIN")) {
            socket.say("334 ");
            socket.say(socket.hear() == login ? "235 welcome" : "535 5.7.8 authentication failed");
        } else if (line.startsWith("RCPT") && !m_rules.refusedRecipient.isEmpty() &&
                   line.contains(m_rules.refusedRecipient.toUtf8())) {
            socket.say("550 5.1.1 unknown user");
        } else if (line == "DATA") {
            socket.say("354 go on");
            QByteArray mail;
            // A leading dot was doubled by the sender and is removed again: "..hidden" becomes
            // ".hidden". hear() has cut off the line end, so it is put back.
            for (line = socket.hear(); !line.isNull() && line != "."; line = socket.hear())
                mail += (line.startsWith('.') ? line.mid(1) : line) + "\r\n";
            if (mail.size() > m_rules.largestMail) {
                socket.say("552 5.3.4 message too large");
                continue;
            }
            // The mail is stored before it is confirmed. A silent peer then only listens until the
            // client hangs up, which leaves a mail that arrived without an answer.
            put(mail);
            while (m_rules.isSilent && !line.isNull()) line = socket.hear();
            socket.say("250 taken");
        } else {
            socket.say("250 ok");
            if (line == "QUIT") return;
        }
    }
}

void MailPeer::talkPop3(MailSocket& socket) {
    QList<Mail> mails;
    {
        // The copy keeps the message numbers stable during the session, even if the test adds or
        // removes mails meanwhile.
        const std::lock_guard lock(m_lock);
        mails = m_mails;
    }
    std::set<int> deleted;
    bool hasName = false, isIn = false;
    const auto list = [&](auto value) {
        socket.say("+OK");
        for (int i = 0; i < mails.size(); ++i) socket.say(QByteArray::number(i + 1) + ' ' + value(mails[i]));
        socket.say(".");
    };
    const auto send = [&](const QByteArray& text) {
        socket.say("+OK");
        // Dots are doubled as POP3 demands. The piece after the last line end is empty, so the
        // client receives one blank line more than the mail has.
        for (const QByteArray& line : text.split('\n'))
            socket.say((line.startsWith('.') ? "." : "") + line.trimmed());
        socket.say(".");
    };
    socket.say("+OK test");
    for (QByteArray line = socket.hear(); !line.isNull(); line = socket.hear()) {
        const QByteArrayList words = line.split(' ');
        // Clients count from 1. A missing or unreadable number becomes -1.
        const int index = words.value(1).toInt() - 1;
        if (words[0] == "CAPA") {
            // STLS is not listed, so POP3 cannot be upgraded here.
            socket.say("+OK");
            socket.say("USER");
            socket.say(".");
        } else if (words[0] == "USER") {
            hasName = words.value(1) == m_rules.account.toUtf8();
            socket.say("+OK");
        } else if (words[0] == "PASS") {
            isIn = hasName && words.value(1) == m_rules.password.toUtf8();
            socket.say(isIn ? "+OK" : "-ERR [AUTH] Authentication failed.");
        } else if (!isIn || (words.size() > 1 && (index < 0 || index >= mails.size()))) {
            socket.say("-ERR");
        } else if (words[0] == "UIDL") {
            list([](const Mail& mail) { return "key" + QByteArray::number(mail.id); });
        } else if (words[0] == "LIST") {
            list([](const Mail& mail) { return QByteArray::number(mail.text.size()); });
        } else if (words[0] == "TOP") {
            // Adding 2 keeps the line end of the last header: for "Subject: 2" the blank line is
            // found at 10, and 12 bytes are sent.
            send(mails[index].text.left(mails[index].text.indexOf("\r\n\r\n") + 2));
        } else if (words[0] == "RETR") {
            send(mails[index].text);
        } else if (words[0] == "DELE") {
            deleted.insert(mails[index].id);
            socket.say("+OK");
        } else if (words[0] == "QUIT") {
            const std::lock_guard lock(m_lock);
            // Deletion happens at QUIT, and by id, because positions may have shifted since the
            // copy was made. A connection that breaks off earlier deletes nothing.
            m_mails.removeIf([&](const Mail& mail) { return deleted.contains(mail.id); });
            socket.say("+OK");
            return;
        } else {
            socket.say("-ERR");
        }
    }
}
