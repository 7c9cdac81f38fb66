/*
 * Turns the byte stream of a local socket into whole messages, for a client and for a server with
 * many clients. Both ends use MessagePipe: write() frames or pads a message, and gather() cuts the
 * incoming bytes into a queue. A client takes from that queue with read(), while the server
 * empties it into its received signal. Both ends must use the same fixedSize, because nothing on
 * the wire tells which format is in use.
 */
#include "platform/MessagePipe.h"

#include <unistd.h>

#include <QDeadlineTimer>
#include <QFile>
#include <QLocalServer>
#include <QThread>
#include <QtEndian>

#include "platform/Folders.h"
#include "platform/Rights.h"
#include "platform/SocketFile.h"

namespace {

// The length before each message, an unsigned little-endian number. It does not count itself.
constexpr int lengthSize = 4;
constexpr int pauseMs = 10;

bool isOfOneUser(const QString& name) {
    // For an empty name UserPipe() gives just the ending, such as ".1000" for user 1000.
    return name.endsWith(UserPipe({}));
}

QString pathOf(const QString& name) {
    return Folders::run() + name;
}

void tell(QString* error, const QString& text) {
    if (error) *error = text;
}

}  // namespace

QString UserPipe(const QString& name) {
    return name + '.' + QString::number(getuid());
}

std::unique_ptr<MessagePipe> MessagePipe::connectTo(const QString& name, int timeoutMs, int fixedSize,
                                                    QString* error) {
    auto file = std::make_unique<SocketFile>(pathOf(name));
    auto socket = std::make_unique<QLocalSocket>();
    const QDeadlineTimer deadline(timeoutMs);
    socket->connectToServer(file->name());
    // Qt would ask a server whose queue is full again and again without a pause.
    while (!socket->waitForConnected(0) && socket->state() == QLocalSocket::ConnectingState &&
           !deadline.hasExpired())
        QThread::msleep(pauseMs);
    if (socket->state() != QLocalSocket::ConnectedState) {
        const bool isServed = QFile::exists(file->path());
        tell(error, file->path() + ": " + (isServed ? socket->errorString() : "no program serves this name"));
        return nullptr;
    }
    // The constructor is private, so std::make_unique could not call it.
    auto pipe = std::unique_ptr<MessagePipe>(new MessagePipe(std::move(socket), fixedSize));
    pipe->m_file = std::move(file);
    return pipe;
}

MessagePipe::MessagePipe(std::unique_ptr<QLocalSocket> socket, int fixedSize, QObject* parent)
    : QObject(parent), m_socket(std::move(socket)), m_fixedSize(fixedSize) {
    connect(m_socket.get(), &QLocalSocket::readyRead, this, &MessagePipe::gather);
    connect(m_socket.get(), &QLocalSocket::disconnected, this, &MessagePipe::disconnected);
}

MessagePipe::~MessagePipe() {
    // Destroying the socket closes it, and its signals must not reach an object that is already
    // being taken apart.
    m_socket->disconnect(this);
}

bool MessagePipe::isConnected() const {
    return m_socket->state() == QLocalSocket::ConnectedState;
}

bool MessagePipe::write(const QByteArray& message, int timeoutMs) {
    QByteArray bytes;
    if (m_fixedSize > 0) {
        // With a fixed size of 8, a message of 3 bytes gets 5 zeros, and one of 10 bytes loses its
        // last 2.
        bytes = message.left(m_fixedSize);
        bytes.append(m_fixedSize - bytes.size(), '\0');
    } else {
        bytes.resize(lengthSize);
        qToLittleEndian(quint32(message.size()), bytes.data());
        bytes += message;
    }
    const QDeadlineTimer deadline(timeoutMs);
    if (m_socket->write(bytes) != bytes.size()) return false;
    while (m_socket->bytesToWrite() > 0)
        if (!m_socket->waitForBytesWritten(int(deadline.remainingTime()))) return false;
    return true;
}

// Cuts off messages as long as the buffer holds a whole one and keeps the rest for the next call.
// If 12 bytes arrive and the length says 5, bytes 4 to 8 become a message and 3 bytes stay, too
// few even for the next length.
void MessagePipe::gather() {
    m_buffer += m_socket->readAll();
    const qsizetype before = m_messages.size();
    while (true) {
        const qsizetype start = m_fixedSize > 0 ? 0 : lengthSize;
        if (m_buffer.size() < start) break;
        const qsizetype length =
            m_fixedSize > 0 ? m_fixedSize : qsizetype(qFromLittleEndian<quint32>(m_buffer.constData()));
        if (m_buffer.size() < start + length) break;
        m_messages.enqueue(m_buffer.mid(start, length));
        m_buffer.remove(0, start + length);
    }
    // One signal can stand for several messages, so a receiver has to empty the queue.
    if (m_messages.size() > before) emit messageReady();
}

std::optional<QByteArray> MessagePipe::read(int timeoutMs) {
    const QDeadlineTimer deadline(timeoutMs);
    // Messages that have already arrived are still handed out after the other end has gone.
    while (m_messages.isEmpty()) {
        if (m_socket->bytesAvailable() > 0) gather();
        if (!m_messages.isEmpty()) break;
        // Bytes that arrive here are gathered by readyRead, which is emitted from within the wait.
        if (!m_socket->waitForReadyRead(int(deadline.remainingTime())) && m_messages.isEmpty())
            return std::nullopt;
    }
    return m_messages.dequeue();
}

void MessagePipe::close() {
    m_socket->disconnectFromServer();
}

MessagePipeServer::MessagePipeServer(const QString& name, int fixedSize, QObject* parent)
    : QObject(parent), m_name(name), m_fixedSize(fixedSize) {}

MessagePipeServer::~MessagePipeServer() {
    close();
}

bool MessagePipeServer::listen() {
    if (m_server) return true;
    m_file = std::make_unique<SocketFile>(pathOf(m_name));
    auto server = std::make_unique<QLocalServer>();
    connect(server.get(), &QLocalServer::newConnection, this, &MessagePipeServer::takeConnection);
    // m_server stays null on failure, so listen() can be called again.
    if (!m_file->listen(*server, &m_error)) return false;
    m_server = server.release();
    m_server->setParent(this);
    return true;
}

void MessagePipeServer::close() {
    if (!m_server) return;
    delete m_server;
    m_server = nullptr;
    QFile::remove(m_file->path());
}

void MessagePipeServer::takeWaiting() {
    // Emits newConnection for a client in the queue, which runs takeConnection() before this
    // returns.
    if (m_server) m_server->waitForNewConnection(0);
}

void MessagePipeServer::takeConnection() {
    while (QLocalSocket* socket = m_server->nextPendingConnection()) {
        // The pipe made below owns the socket. As a child of m_server it would also be deleted by
        // close(); so clients that are already connected outlive close().
        socket->setParent(nullptr);
        // The peer's user is checked only for a pipe of one user; any other name takes every
        // client that can connect.
        if (isOfOneUser(m_name) && !Rights::isTrusted(*socket)) {
            delete socket;
            continue;
        }
        auto* client = new MessagePipe(std::unique_ptr<QLocalSocket>(socket), m_fixedSize, this);
        connect(client, &MessagePipe::disconnected, client, &QObject::deleteLater);
        connect(client, &MessagePipe::messageReady, this, [this, client] {
            while (!client->m_messages.isEmpty()) emit received(client, client->m_messages.dequeue());
        });
        // Comes before gather(), so that a listener knows the client before its first message.
        // gather() then fetches bytes that arrived before readyRead was connected.
        emit connected(client);
        client->gather();
    }
}
