#include "platform/SharedUse.h"

#include <fcntl.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QThread>

#include "platform/Rights.h"

namespace {

constexpr int pauseMs = 20;

// A lock of the open file, not of the process, so it does not end when another descriptor is closed.
bool lock(int file, short type) {
    struct flock region = {};
    region.l_type = type;
    region.l_whence = SEEK_SET;
    return fcntl(file, F_OFD_SETLK, &region) == 0;
}

}  // namespace

SharedUse::SharedUse(const QString& path) : m_file(Rights::openLock(path)) {}

SharedUse::~SharedUse() {
    if (m_file >= 0) close(m_file);
}

bool SharedUse::Share(int timeoutMs) {
    const QDeadlineTimer deadline(timeoutMs);
    while (!lock(m_file, F_RDLCK)) {
        if (deadline.hasExpired()) return false;
        QThread::msleep(pauseMs);
    }
    return true;
}

bool SharedUse::BeAlone() {
    return lock(m_file, F_WRLCK);
}
