#include "platform/SharedFolder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QRandomGenerator>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>

#include "platform/Folders.h"

namespace {

constexpr int folderFlags = O_PATH | O_DIRECTORY | O_CLOEXEC;

// Follows root's link to a folder, by which an administrator moves the images to a larger disc. The target is
// read from the opened link, which nobody can exchange meanwhile.
int openWhereRootLeads(int folder, const QByteArray& name) {
    const int link = openat(folder, name.constData(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
    struct stat entry = {};
    QByteArray target(PATH_MAX, '\0');
    const bool isRoots = link >= 0 && fstat(link, &entry) == 0 && S_ISLNK(entry.st_mode) &&
                         entry.st_uid == 0 && readlinkat(link, "", target.data(), PATH_MAX - 1) > 0;
    if (link >= 0) ::close(link);
    errno = ENOTDIR;
    return isRoots ? openat(folder, target.constData(), folderFlags) : -1;
}

}  // namespace

bool SharedFolder::holds(const QString& path) {
    return Folders::isMachineWide() && QDir::cleanPath(path).startsWith(Folders::data());
}

int SharedFolder::open(const QString& path, int flags, mode_t mode) {
    flags |= O_CLOEXEC;
    if (!holds(path)) return ::open(QFile::encodeName(path).constData(), flags, mode);
    const QString data = Folders::data();
    int opened = ::open(QFile::encodeName(data).constData(), folderFlags);
    const QByteArrayList way = QFile::encodeName(QDir::cleanPath(path).mid(data.size())).split('/');
    for (qsizetype i = 0; i < way.size() && opened >= 0; ++i) {
        const int folder = opened;
        const bool isLast = i + 1 == way.size();
        const int wanted = isLast ? flags : folderFlags;
        opened = openat(folder, way[i].constData(), O_NOFOLLOW | wanted, mode);
        if (opened < 0 && errno == ENOTDIR && (wanted & O_DIRECTORY))
            opened = openWhereRootLeads(folder, way[i]);
        const int error = errno;
        ::close(folder);
        errno = error;
    }
    return opened;
}

bool SharedFolder::open(QFile& file, QIODevice::OpenMode mode) {
    if (!holds(file.fileName())) return file.open(mode);
    const int flags = mode & QFile::Append      ? O_WRONLY | O_APPEND | O_CREAT
                      : mode & QFile::WriteOnly ? O_RDWR | O_CREAT
                                                : O_RDONLY;
    const int opened = open(file.fileName(), flags, 0666);
    return opened >= 0 && file.open(opened, mode, QFile::AutoCloseHandle);
}

SavedFile::~SavedFile() {
    if (m_folder < 0) return;
    // The unfinished file is removed while its folder is still open. On a network disc each failed attempt
    // would leave one.
    if (isOpen()) {
        cancelWriting();
        QSaveFile::commit();
    }
    ::close(m_folder);
}

bool SavedFile::fail() {
    setErrorString(QString::fromLocal8Bit(std::strerror(errno)));
    return false;
}

// QSaveFile would follow a link under the file's name. So it writes under a new random name, where there is
// none, and commit() renames.
bool SavedFile::open(OpenMode mode) {
    const QFileInfo target(fileName());
    if (!SharedFolder::holds(fileName())) return QSaveFile::open(mode);
    m_folder = SharedFolder::open(target.path(), O_PATH | O_DIRECTORY);
    if (m_folder < 0) return fail();
    m_name = QFile::encodeName(target.fileName());
    setFileName(QStringLiteral("/proc/self/fd/%1/%2.%3")
                    .arg(m_folder)
                    .arg(target.fileName(), QString::number(QRandomGenerator::system()->generate64(), 36)));
    return QSaveFile::open(mode) && setPermissions(ReadOwner | WriteOwner | ReadGroup | WriteGroup);
}

bool SavedFile::commit() {
    if (!QSaveFile::commit()) return false;
    if (m_folder < 0) return true;
    const QByteArray written = QFile::encodeName(fileName());
    if (renameat(AT_FDCWD, written.constData(), m_folder, m_name.constData()) == 0) return true;
    fail();
    unlink(written.constData());
    return false;
}
