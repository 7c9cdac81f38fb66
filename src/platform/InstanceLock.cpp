/*
 * Keeps a write lock on a file in the run folder through an open descriptor, so the kernel ends
 * the lock when that descriptor closes. lock() opens the file and polls for the lock, and unlock()
 * closes the descriptor that lock() left in m_file. isTaken() only asks, on a descriptor of its
 * own, and needs no object.
 */
#include "platform/InstanceLock.h"

#include <fcntl.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QFile>
#include <QThread>
#include <cerrno>
#include <cstring>

#include "platform/Folders.h"
#include "platform/Messages.h"
#include "platform/Rights.h"

namespace {

constexpr int pauseMs = 20;

QString pathOf(const QString& name) {
    const bool perUser = name == Messages::viewerLock;
    return Folders::run() + name + (perUser ? '.' + QString::number(getuid()) : QString()) + ".lock";
}

// l_start and l_len stay 0, which means the whole file, however long. The F_OFD commands also need
// l_pid to be 0.
struct flock wholeFile() {
    struct flock region = {};
    region.l_type = F_WRLCK;
    region.l_whence = SEEK_SET;
    return region;
}

}  // namespace

InstanceLock::InstanceLock(const QString& name) : m_path(pathOf(name)) {}

InstanceLock::~InstanceLock() {
    unlock();
}

bool InstanceLock::lock(int timeoutMs) {
    if (isLocked()) return true;
    m_error.clear();
    const int file = Rights::openLock(m_path);
    if (file < 0) {
        m_error = m_path + ": " + QString::fromLocal8Bit(std::strerror(errno));
        return false;
    }
    const QDeadlineTimer deadline(timeoutMs < 0 ? QDeadlineTimer(QDeadlineTimer::Forever)
                                                : QDeadlineTimer(timeoutMs));
    // A lock of the open file, not of the process: it does not end when some other descriptor of it is
    // closed.
    struct flock region = wholeFile();
    // Tried before the clock is read, so lock(0) makes exactly one attempt.
    while (fcntl(file, F_OFD_SETLK, &region) != 0) {
        if (deadline.hasExpired()) {
            ::close(file);
            return false;
        }
        QThread::msleep(pauseMs);
    }
    m_file = file;
    return true;
}

void InstanceLock::unlock() {
    if (m_file >= 0) ::close(m_file);
    m_file = -1;
}

bool InstanceLock::isTaken(const QString& name) {
    const int file = ::open(QFile::encodeName(pathOf(name)), O_RDWR | O_CLOEXEC);
    if (file < 0) return false;
    struct flock region = wholeFile();
    // F_OFD_GETLK puts a blocking lock into region, or sets l_type to F_UNLCK when none is in the
    // way.
    const bool taken = fcntl(file, F_OFD_GETLK, &region) == 0 && region.l_type != F_UNLCK;
    ::close(file);
    return taken;
}
