/*
 * Makes a server listen on a socket file and finds out whether a file that is already there
 * belongs to a living one. Both listen() and isServed() probe by connecting, and remove a dead
 * file only under the lock shared by all sockets. Paths that are too long are replaced by a short
 * name through a descriptor of their folder.
 */
#include "platform/SocketFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <QLocalSocket>

#include "platform/InstanceLock.h"
#include "platform/Rights.h"

namespace {

constexpr int longestSocketPath = 106;
constexpr int lockWaitMs = 5000;
constexpr char socketLock[] = "Sockets";  // held from binding to listening: a socket looks dead meanwhile

}  // namespace

SocketFile::SocketFile(const QString& path) : m_path(path) {
    // The limit is for encoded bytes, not characters: in UTF-8 an umlaut counts twice.
    if (QFile::encodeName(path).size() > longestSocketPath)
        m_folder = ::open(QFile::encodeName(QFileInfo(path).path()), O_PATH | O_DIRECTORY | O_CLOEXEC);
}

SocketFile::~SocketFile() {
    if (m_folder >= 0) ::close(m_folder);
}

QString SocketFile::name() const {
    if (m_folder < 0) return m_path;
    // With descriptor 7 and a file "a.sock" this gives "/proc/self/fd/7/a.sock". The name is valid
    // only in this process and while the descriptor is open.
    return QStringLiteral("/proc/self/fd/%1/%2").arg(m_folder).arg(QFileInfo(m_path).fileName());
}

bool SocketFile::answers() const {
    QLocalSocket probe;
    probe.connectToServer(name());
    // Busy servers refuse nobody: their queue is full, but they live.
    return probe.waitForConnected(1000) || (probe.error() != QLocalSocket::ConnectionRefusedError &&
                                            probe.error() != QLocalSocket::ServerNotFoundError);
}

bool SocketFile::isServed() {
    if (!QFileInfo::exists(m_path)) return false;
    if (answers()) return true;
    InstanceLock lock(socketLock);
    if (!lock.lock(lockWaitMs)) return false;
    // The first probe may have met a server between binding and listening. Such a server held the
    // lock, so it answers now, and its file must not be removed.
    if (answers()) return true;
    QFile::remove(m_path);
    return false;
}

bool SocketFile::listen(QLocalServer& server, QString* error) {
    InstanceLock lock(socketLock);
    if (!lock.lock(lockWaitMs)) {
        *error = lock.errorString();
        return false;
    }
    if (QFileInfo::exists(m_path)) {
        if (answers()) {
            *error = m_path + ": another program serves this name";
            return false;
        }
        QFile::remove(m_path);
    }
    if (server.listen(name())) {
        Rights::closeFile(m_path);
        return true;
    }
    *error = m_path + ": " + server.errorString();
    return false;
}
