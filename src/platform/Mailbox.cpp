/*
 * Passes messages between programs through local sockets whose file names carry class, user and
 * number, so that the run folder itself is the directory of open mailboxes. A sender looks in this
 * process's own table first and calls or queues the handler there; otherwise it finds the socket
 * file by number and connects. Each connection carries one message: takeConnection() checks the
 * peer, read() waits for the whole message and queues the handler, and the answer goes back before
 * the connection ends. open() must succeed before a mailbox can be found by either way.
 */
#include "platform/Mailbox.h"

#include <unistd.h>

#include <QDataStream>
#include <QDeadlineTimer>
#include <QDir>
#include <QLocalServer>
#include <QLocalSocket>
#include <QMutex>
#include <QPointer>
#include <QRandomGenerator>
#include <QSemaphore>
#include <QThread>
#include <QtEndian>
#include <map>

#include "platform/Folders.h"
#include "platform/Rights.h"
#include "platform/SocketFile.h"

namespace {

// The longest time that post() spends on connecting and writing. postToAll() can spend it once for
// each mailbox.
constexpr int postLimitMs = 2000;

// On the wire: a frame of fixed size, then the message's bytes. The answer is one 64-bit number.
struct Frame {
    // The sizes of number, first, second, wantsAnswer and length, 29 bytes in all, in the order in
    // which encoded() writes them.
    static constexpr int size = 4 + 8 + 8 + 1 + 8;
    MailMessage message;
    bool wantsAnswer = false;
    quint64 length = 0;
};

QByteArray encoded(const MailMessage& message, bool wantsAnswer) {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    // QDataStream writes big-endian numbers without padding. A text of 3 units has 6 bytes, so 35
    // bytes go out. decodedFrame() must read the same fields in the same order.
    stream << message.number << message.first << message.second << quint8(wantsAnswer)
           << quint64(message.bytes.size());
    return bytes + message.bytes;
}

Frame decodedFrame(const QByteArray& bytes) {
    Frame frame;
    quint8 wantsAnswer = 0;
    QDataStream stream(bytes);
    stream >> frame.message.number >> frame.message.first >> frame.message.second >> wantsAnswer >>
        frame.length;
    frame.wantsAnswer = wantsAnswer != 0;
    return frame;
}

// A mailbox's socket file: <class>.<user>.<number>.mail
struct Entry {
    QString file;
    quint32 number = 0;
};

// Hexadecimal with a fixed width: 42 gives "0000002a". The width makes the order of names the
// order of numbers.
QString numberText(quint32 number) {
    return QString::number(number, 16).rightJustified(8, '0');
}

QList<Entry> entries(const QString& pattern) {
    QList<Entry> found;
    const QStringList names =
        QDir(Folders::run()).entryList({pattern + ".mail"}, QDir::System | QDir::Files, QDir::Name);
    for (const QString& name : names) {
        // Another user can make a socket here under any name, so the name's user must be the file's owner.
        if (QFileInfo(Folders::run() + name).ownerId() != name.section('.', -3, -3).toUInt()) continue;
        // Counted from the right, the parts are "mail", number and user, so a class name may
        // itself contain dots.
        found.append({Folders::run() + name, name.section('.', -2, -2).toUInt(nullptr, 16)});
    }
    return found;
}

QString fileOf(quint32 number) {
    const QList<Entry> found = entries("*." + numberText(number));
    return found.isEmpty() ? QString() : found.first().file;
}

// The mailboxes of this process, which are reached without a socket.
struct OwnMailboxes {
    // Guards byNumber, since mailboxes can live in different threads.
    QMutex mutex;
    std::map<quint32, std::pair<Mailbox*, Mailbox::Handler>> byNumber;
};

OwnMailboxes& ownMailboxes() {
    static OwnMailboxes own;
    return own;
}

// Returns a copy of the handler, so that the mutex is free again before the handler runs. A
// handler can then open, close or send to mailboxes without a deadlock.
std::pair<Mailbox*, Mailbox::Handler> ownMailbox(quint32 number) {
    OwnMailboxes& own = ownMailboxes();
    QMutexLocker lock(&own.mutex);
    const auto found = own.byNumber.find(number);
    return found == own.byNumber.end() ? std::pair<Mailbox*, Mailbox::Handler>() : found->second;
}

std::optional<qint64> sendInProcess(Mailbox* box, const Mailbox::Handler& handler, const MailMessage& message,
                                    int timeoutMs) {
    // A queued call would need this very thread, which would be blocked in the wait below. The
    // time limit does not apply to the direct call.
    if (box->thread() == QThread::currentThread()) return handler(message);
    struct Answer {
        QSemaphore ready;
        qint64 value = 0;
    };
    // Shared with the queued call, which may run after the sender has given up and still needs a
    // place for its answer.
    auto answer = std::make_shared<Answer>();
    QMetaObject::invokeMethod(
        box,
        [=] {
            answer->value = handler(message);
            answer->ready.release();
        },
        Qt::QueuedConnection);
    // No answer does not mean that the message was dropped: a slow handler still runs later.
    if (!answer->ready.tryAcquire(1, timeoutMs)) return std::nullopt;
    return answer->value;
}

// Connecting and writing share one deadline, so each wait gets only the time that the earlier ones
// have left.
bool deliver(QLocalSocket& socket, const QString& file, const QByteArray& bytes,
             const QDeadlineTimer& deadline) {
    SocketFile address(file);
    socket.connectToServer(address.name());
    if (!socket.waitForConnected(int(deadline.remainingTime()))) return false;
    socket.write(bytes);
    while (socket.bytesToWrite() > 0)
        if (!socket.waitForBytesWritten(int(deadline.remainingTime()))) return false;
    return true;
}

}  // namespace

MailMessage MailMessage::withText(quint32 number, const QString& text, qint64 second) {
    const auto* units = reinterpret_cast<const char*>(text.utf16());
    // QByteArray copies the units, so the message does not depend on the life of `text`.
    return {number, text.size(), second, QByteArray(units, text.size() * 2)};
}

QString MailMessage::text() const {
    // `first` comes from the sender and is held to what the bytes can fill: with first = 10 and 6
    // bytes the text has 3 units, and a negative value gives an empty one.
    const qsizetype units = std::min<qsizetype>(std::max<qint64>(first, 0), bytes.size() / 2);
    QString text(units, Qt::Uninitialized);
    std::memcpy(text.data(), bytes.constData(), size_t(units) * 2);
    return text;
}

Mailbox::Mailbox(const QString& className, Handler handler, QObject* parent)
    : QObject(parent), m_class(className), m_handler(std::move(handler)) {}

Mailbox::~Mailbox() {
    close();
}

bool Mailbox::isOpen() const {
    return m_server != nullptr;
}

bool Mailbox::open() {
    if (isOpen()) return true;
    // 0 stands for "no mailbox" in find(), and fileOf() searches by number alone, so a number must
    // be new across all classes and users.
    do {
        m_number = QRandomGenerator::global()->generate();
    } while (m_number == 0 || !fileOf(m_number).isEmpty());
    m_file = std::make_unique<SocketFile>(QStringLiteral("%1%2.%3.%4.mail")
                                              .arg(Folders::run(), m_class)
                                              .arg(getuid())
                                              .arg(numberText(m_number)));

    auto server = std::make_unique<QLocalServer>();
    connect(server.get(), &QLocalServer::newConnection, this, &Mailbox::takeConnection);
    if (!m_file->listen(*server, &m_error)) {
        // number() must not name a mailbox that does not listen.
        m_number = 0;
        return false;
    }
    m_server = server.release();
    m_server->setParent(this);
    OwnMailboxes& own = ownMailboxes();
    QMutexLocker lock(&own.mutex);
    // Entered only after listening has succeeded, so a failed open() leaves nothing in the table.
    own.byNumber[m_number] = {this, m_handler};
    return true;
}

void Mailbox::close() {
    if (!isOpen()) return;
    {
        OwnMailboxes& own = ownMailboxes();
        QMutexLocker lock(&own.mutex);
        // Taken out of the table first, while m_number is still known, so that new sends in this
        // process no longer find this object.
        own.byNumber.erase(m_number);
    }
    delete m_server;
    m_server = nullptr;
    QFile::remove(m_file->path());
    m_number = 0;
}

void Mailbox::takeConnection() {
    while (QLocalSocket* socket = m_server->nextPendingConnection()) {
        if (!Rights::isTrusted(*socket)) {
            socket->disconnectFromServer();
            socket->deleteLater();
            continue;
        }
        connect(socket, &QLocalSocket::readyRead, this, [this, socket] { read(socket); });
        connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
        // Bytes may have come before readyRead was connected, and no signal would follow for them.
        read(socket);
    }
}

void Mailbox::read(QLocalSocket* socket) {
    if (socket->bytesAvailable() < Frame::size) return;
    // Only peeked, so an incomplete message stays in the socket and the next readyRead starts
    // again from the frame. With 30 of 35 bytes there, nothing is consumed.
    Frame frame = decodedFrame(socket->peek(Frame::size));
    if (quint64(socket->bytesAvailable()) < Frame::size + frame.length) return;
    socket->read(Frame::size);
    frame.message.bytes = socket->read(qint64(frame.length));

    // Called later, outside the socket's own signal: the handler may open a window, and the sender may give
    // up and delete the socket meanwhile.
    const auto handle = [handler = m_handler, frame, sender = QPointer(socket)] {
        const qint64 answer = handler(frame.message);
        // The handler has run by now; a sender that has left loses only the answer.
        if (!sender) return;
        if (frame.wantsAnswer) {
            QByteArray bytes(sizeof answer, Qt::Uninitialized);
            qToBigEndian(answer, bytes.data());
            sender->write(bytes);
        }
        // Closes only after the written answer has left. The disconnected signal then deletes the
        // socket.
        sender->disconnectFromServer();
    };
    QMetaObject::invokeMethod(this, handle, Qt::QueuedConnection);
}

quint32 Mailbox::find(const QString& className) {
    // Entries come sorted by name, so the lowest number that is still served wins when a user has
    // several mailboxes of this class.
    for (const Entry& entry : entries(QStringLiteral("%1.%2.*").arg(className).arg(getuid())))
        if (SocketFile(entry.file).isServed()) return entry.number;
    return 0;
}

std::optional<qint64> Mailbox::send(quint32 number, const MailMessage& message, int timeoutMs) {
    if (const auto [box, handler] = ownMailbox(number); box)
        return sendInProcess(box, handler, message, timeoutMs);
    const QDeadlineTimer deadline(timeoutMs);
    QLocalSocket socket;
    const QString file = fileOf(number);
    if (file.isEmpty() || !deliver(socket, file, encoded(message, true), deadline)) return std::nullopt;
    // The answer may arrive in pieces, so this waits for all 8 bytes. A connection that ends
    // earlier makes the wait fail.
    while (socket.bytesAvailable() < qint64(sizeof(qint64)))
        if (!socket.waitForReadyRead(int(deadline.remainingTime()))) return std::nullopt;
    return qFromBigEndian<qint64>(socket.read(sizeof(qint64)).constData());
}

bool Mailbox::post(quint32 number, const MailMessage& message) {
    // Queued even within the mailbox's own thread, so unlike send() this never runs the handler
    // before it returns.
    if (const auto [box, handler] = ownMailbox(number); box)
        return QMetaObject::invokeMethod(
            box, [handler = handler, message] { handler(message); }, Qt::QueuedConnection);
    QLocalSocket socket;
    const QString file = fileOf(number);
    return !file.isEmpty() && deliver(socket, file, encoded(message, false), QDeadlineTimer(postLimitMs));
}

int Mailbox::postToAll(const QString& className, const MailMessage& message) {
    int taken = 0;
    for (const Entry& entry : entries(className + ".*"))
        if (post(entry.number, message))
            ++taken;
        else
            SocketFile(entry.file).isServed();  // removes what a crashed program has left
    return taken;
}
