#include "platform/SharedNames.h"

#include <fcntl.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QFile>
#include <QThread>
#include <QtEndian>
#include <cerrno>

#include "platform/Folders.h"

namespace {

// The byte that stands for a name in the lock file. It is far behind the end of the empty file.
struct flock byteOf(const QString& name, short type) {
    const QByteArray hash = QCryptographicHash::hash(name.toUtf8(), QCryptographicHash::Sha256);
    struct flock region = {};
    region.l_type = type;
    region.l_whence = SEEK_SET;
    region.l_start = off_t(qFromLittleEndian<quint64>(hash.constData()) >> 2);
    region.l_len = 1;
    return region;
}

constexpr int pauseMs = 20, mostMs = 10'000;

// False when another program's lock is in the way. True where the file system has no locks.
bool set(int file, struct flock region) {
    return fcntl(file, F_OFD_SETLK, &region) == 0 || (errno != EAGAIN && errno != EACCES);
}

}  // namespace

SharedNames::SharedNames(const QString& path)
    : m_file(open(QFile::encodeName(path).constData(), O_RDWR | O_CREAT | O_CLOEXEC,
                  Folders::isMachineWide() ? 0660 : 0600)) {}

SharedNames::~SharedNames() {
    if (m_file >= 0) close(m_file);
}

void SharedNames::Use(const QString& name) {
    const QDeadlineTimer deadline(mostMs);
    while (!set(m_file, byteOf(name, F_RDLCK)) && !deadline.hasExpired()) QThread::msleep(pauseMs);
}

bool SharedNames::Claim(const QString& name) {
    return set(m_file, byteOf(name, F_WRLCK));
}

void SharedNames::Release(const QString& name) {
    set(m_file, byteOf(name, F_UNLCK));
}

bool SharedNames::IsUsedByOthers(const QString& name) const {
    struct flock region = byteOf(name, F_WRLCK);
    return fcntl(m_file, F_OFD_GETLK, &region) == 0 && region.l_type != F_UNLCK;
}
