#pragma once

#include <QLocalSocket>
#include <QObject>
#include <QQueue>
#include <QString>
#include <memory>
#include <optional>

class QLocalServer;
class SocketFile;

/// The name of a pipe that each user of the computer has for himself.
QString UserPipe(const QString& name);

/// One end of a connected pipe that carries whole messages, each way, of any size. A pipe with a fixed size
/// has no framing: every message is just so many bytes, a shorter one is filled up with zeros.
class MessagePipe : public QObject {
    Q_OBJECT
public:
    /// The client's end. Null when nobody serves the pipe within the time; `error` then says why.
    static std::unique_ptr<MessagePipe> connectTo(const QString& name, int timeoutMs, int fixedSize = 0,
                                                  QString* error = nullptr);
    ~MessagePipe() override;

    /// Writes and waits until the message has left. False when the other end is gone or the time is over.
    bool write(const QByteArray& message, int timeoutMs);
    /// The next message, or nothing when none came in time or the other end is gone.
    std::optional<QByteArray> read(int timeoutMs);
    /// Closes after everything written has left.
    void close();
    bool isConnected() const;

signals:
    /// A message can be taken with read(0). Needs an event loop.
    void messageReady();
    void disconnected();

private:
    friend class MessagePipeServer;
    MessagePipe(std::unique_ptr<QLocalSocket> socket, int fixedSize, QObject* parent = nullptr);
    void gather();

    std::unique_ptr<QLocalSocket> m_socket;
    std::unique_ptr<SocketFile> m_file;
    int m_fixedSize;
    QByteArray m_buffer;
    QQueue<QByteArray> m_messages;
};

/// Serves a named pipe for any number of clients at once, in the thread that it lives in (with an event
/// loop).
class MessagePipeServer : public QObject {
    Q_OBJECT
public:
    /// A pipe of UserPipe() takes nobody but its user, root and the storage server.
    explicit MessagePipeServer(const QString& name, int fixedSize = 0, QObject* parent = nullptr);
    ~MessagePipeServer() override;

    /// False when another living program serves the name; what a crashed one left behind is replaced.
    bool listen();
    void close();
    /// Accepts a client that is already connected, without waiting for the event loop.
    void takeWaiting();
    QString errorString() const { return m_error; }

signals:
    /// A client has come. The object is the server's child and ends with its connection: keep it in a
    /// QPointer.
    void connected(MessagePipe* client);
    /// A whole message of a client; answer with client->write().
    void received(MessagePipe* client, const QByteArray& message);

private:
    void takeConnection();

    QString m_name;
    int m_fixedSize;
    std::unique_ptr<SocketFile> m_file;
    QLocalServer* m_server = nullptr;
    QString m_error;
};
