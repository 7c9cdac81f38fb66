#pragma once

#include <QObject>
#include <QString>
#include <functional>
#include <memory>
#include <optional>

class QLocalServer;
class QLocalSocket;
class SocketFile;

struct MailMessage {
    quint32 number = 0;
    qint64 first = 0;
    qint64 second = 0;
    QByteArray bytes = {};

    /// A message with a text: `bytes` is the text in UTF-16, `first` its length in units. text() reads it.
    static MailMessage withText(quint32 number, const QString& text, qint64 second = 0);
    QString text() const;
};

/// Receives messages from the programs of the same installation. They find an open mailbox by its class name,
/// and send to its number. Messages are handled in the mailbox's thread, which needs an event loop. Sending
/// within this thread calls the handler directly. A mailbox is gone when its program ends, even by a crash.
class Mailbox : public QObject {
public:
    /// Takes a message and gives the answer that a waiting sender gets.
    using Handler = std::function<qint64(const MailMessage&)>;

    Mailbox(const QString& className, Handler handler, QObject* parent = nullptr);
    ~Mailbox() override;

    /// False when it cannot be opened; errorString() then says why.
    bool open();
    void close();
    bool isOpen() const;
    quint32 number() const { return m_number; }
    QString errorString() const { return m_error; }

    /// The number of an open mailbox of this class that belongs to the same user, or 0.
    static quint32 find(const QString& className);
    /// Sends and waits for the answer; nothing when the mailbox is gone or the time is over.
    static std::optional<qint64> send(quint32 number, const MailMessage& message, int timeoutMs = 5000);
    /// Hands a message over without waiting for its handling. False when the mailbox is gone.
    static bool post(quint32 number, const MailMessage& message);
    /// Posts to every mailbox of the class, those of other users of the machine included. Result: how many
    /// took it.
    static int postToAll(const QString& className, const MailMessage& message);

private:
    void takeConnection();
    void read(QLocalSocket* socket);

    QString m_class;
    Handler m_handler;
    std::unique_ptr<SocketFile> m_file;
    QLocalServer* m_server = nullptr;
    quint32 m_number = 0;
    QString m_error;
};
