/*
 * Makes working folders with random names and removes them again, telling used ones from abandoned
 * ones by a lock on the folder itself. The system drops this lock when the process ends, even by
 * force. make() and removeAbandoned() both go through lockFolder(), so a creator and a process
 * that clears up compete for the same lock.
 */
#include "platform/OwnedFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QRandomGenerator>

namespace {

// The folder's handle with its lock; -1 when somebody has it, or it has gone meanwhile.
int lockFolder(const QString& path, bool* canLock) {
    const QByteArray name = QFile::encodeName(path);
    const int handle = ::open(name, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW);
    if (handle < 0) return -1;
    const bool isLocked = ::flock(handle, LOCK_EX | LOCK_NB) == 0;
    *canLock = isLocked || errno == EWOULDBLOCK;
    struct stat opened = {}, named = {};
    // Between open and flock another process can remove the folder, and the name may then stand
    // for a new one, so the inodes are compared. Where locks are not supported the handle is
    // returned without one, and `canLock` tells the caller.
    if ((isLocked || !*canLock) && fstat(handle, &opened) == 0 && lstat(name, &named) == 0 &&
        opened.st_ino == named.st_ino)
        return handle;
    ::close(handle);
    return -1;
}

}  // namespace

OwnedFolder::~OwnedFolder() {
    // An empty path would mean the current folder to QDir, so it must not get here. The lock is
    // held until the removal is done.
    if (!m_path.isEmpty()) QDir(m_path).removeRecursively();
    giveAway();
}

bool OwnedFolder::make(const QString& prefix) {
    constexpr int attempts = 100;
    for (int i = 0; i < attempts && m_path.isEmpty(); ++i) {
        // A number below 2^30 has at most six digits in base 36. A name that is taken leads to
        // another try, any other error of mkdir ends the search.
        const QString path = prefix + QString::number(QRandomGenerator::global()->bounded(1 << 30), 36);
        if (::mkdir(QFile::encodeName(path), 0700) != 0) {
            if (errno == EEXIST) continue;
            return false;
        }
        bool canLock = false;
        // Another process that clears up can be quicker with the lock. Then another name is tried.
        m_handle = lockFolder(path, &canLock);
        if (m_handle >= 0) m_path = path + '/';
    }
    return !m_path.isEmpty();
}

void OwnedFolder::giveAway() {
    if (m_handle >= 0) ::close(m_handle);
    m_handle = -1;
    m_path.clear();
}

void OwnedFolder::removeAbandoned(const QString& prefix) {
    const QFileInfo place(prefix);
    const QDir parent = place.dir();
    for (const QString& name : parent.entryList(QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot)) {
        if (!name.startsWith(place.fileName())) continue;
        bool canLock = false;
        const int handle = lockFolder(parent.filePath(name), &canLock);
        if (handle < 0) continue;
        if (canLock) QDir(parent.filePath(name)).removeRecursively();
        ::close(handle);
    }
}
