#include "platform/Rights.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QLocalSocket>
#include <cerrno>
#include <optional>
#include <string>

#include "platform/Folders.h"
#include "platform/ServiceManager.h"

namespace {

struct Account {
    uid_t user;
    gid_t group;
};

const std::optional<Account>& serviceAccount() {
    static const std::optional<Account> account = []() -> std::optional<Account> {
        const passwd* entry = getpwnam(ServiceManager::account);
        if (!entry) return {};
        return Account{entry->pw_uid, entry->pw_gid};
    }();
    return account;
}

// Sets the group and mode of an entry through an open descriptor, so that a link put there meanwhile changes
// nothing. When the group cannot be set, since this user is no member, the group gets no access.
void give(const QString& path, mode_t mode) {
    const bool isShared = Folders::isMachineWide();
    const int entry =
        open(QFile::encodeName(path).constData(), O_PATH | O_CLOEXEC | (isShared ? O_NOFOLLOW : 0));
    if (entry < 0) return;
    if (isShared && serviceAccount() &&
        fchownat(entry, "", uid_t(-1), serviceAccount()->group, AT_EMPTY_PATH) != 0)
        mode &= ~mode_t(S_IRWXG);
    chmod(("/proc/self/fd/" + std::to_string(entry)).c_str(), mode);
    close(entry);
}

}  // namespace

bool Rights::makeFolder(const QString& folder) {
    const QString path = QDir::cleanPath(folder);
    if (QFileInfo(path).isDir()) return true;
    const QString above = QFileInfo(path).path();
    if (above == path || !makeFolder(above)) return false;
    const QByteArray name = QFile::encodeName(path);
    if (mkdir(name.constData(), S_IRWXU) != 0) return errno == EEXIST && QFileInfo(path).isDir();
    if (Folders::isMachineWide()) give(path, S_ISGID | S_IRWXU | S_IRWXG);
    return true;
}

bool Rights::makePersonalFolder(const QString& folder) {
    const QString path = QDir::cleanPath(folder), above = QFileInfo(path).path();
    const QByteArray name = QFile::encodeName(path);
    if (mkdir(name.constData(), S_IRWXU) != 0 && errno == ENOENT && makePersonalFolder(above))
        mkdir(name.constData(), S_IRWXU);
    chmod(name.constData(), S_IRWXU);
    // An earlier version gave the folders above to the group of all users, so they are closed again.
    if (above.startsWith(QDir::homePath() + '/') && serviceAccount() &&
        QFileInfo(above).groupId() == serviceAccount()->group)
        makePersonalFolder(above);
    return QFileInfo(path).isDir();
}

void Rights::closeFile(const QString& file) {
    give(file, Folders::isMachineWide() ? S_IRUSR | S_IWUSR | S_IRGRP | S_IWGRP : S_IRUSR | S_IWUSR);
}

int Rights::openLock(const QString& file) {
    const QByteArray name = QFile::encodeName(file);
    constexpr int flags = O_RDWR | O_CLOEXEC | O_NOFOLLOW;
    const int opened = open(name.constData(), flags);
    if (opened >= 0 || errno != ENOENT) return opened;
    const int made = open(name.constData(), flags | O_CREAT, S_IRUSR | S_IWUSR);
    if (made >= 0) closeFile(file);
    return made;
}

bool Rights::leaveRoot() {
    if (geteuid() != 0 || !Folders::isMachineWide()) return true;
    if (!serviceAccount()) return false;
    // setfsuid returns the former user. Called with a number that does not exist, it changes nothing and
    // returns the present one.
    setfsgid(serviceAccount()->group);
    setfsuid(serviceAccount()->user);
    return uid_t(setfsuid(uid_t(-1))) == serviceAccount()->user;
}

Rights::AsRoot::AsRoot() : m_user(unsigned(setfsuid(uid_t(-1)))), m_group(unsigned(setfsgid(gid_t(-1)))) {
    setfsuid(geteuid());
    setfsgid(getegid());
}

Rights::AsRoot::~AsRoot() {
    setfsgid(m_group);
    setfsuid(m_user);
}

bool Rights::isTrusted(const QLocalSocket& peer) {
    ucred who = {};
    socklen_t size = sizeof who;
    if (getsockopt(int(peer.socketDescriptor()), SOL_SOCKET, SO_PEERCRED, &who, &size) != 0) return false;
    return who.uid == getuid() || who.uid == 0 ||
           (Folders::isMachineWide() && serviceAccount() && who.uid == serviceAccount()->user);
}
