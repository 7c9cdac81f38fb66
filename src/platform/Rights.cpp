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

// A group that this user does not belong to is refused; then the folder above has set it, or nobody can.
void give(const QByteArray& path, mode_t mode) {
    if (Folders::isMachineWide() && serviceAccount() &&
        chown(path.constData(), uid_t(-1), serviceAccount()->group) != 0)
        mode &= ~mode_t(S_IRWXG);
    chmod(path.constData(), mode);
}

}  // namespace

bool Rights::makeFolder(const QString& folder) {
    const QString path = QDir::cleanPath(folder);
    if (QFileInfo(path).isDir()) return true;
    const QString above = QFileInfo(path).path();
    if (above == path || !makeFolder(above)) return false;
    const QByteArray name = QFile::encodeName(path);
    if (mkdir(name.constData(), S_IRWXU) != 0) return errno == EEXIST && QFileInfo(path).isDir();
    if (Folders::isMachineWide()) give(name, S_ISGID | S_IRWXU | S_IRWXG);
    return true;
}

void Rights::closeFile(const QString& file) {
    give(QFile::encodeName(file),
         Folders::isMachineWide() ? S_IRUSR | S_IWUSR | S_IRGRP | S_IWGRP : S_IRUSR | S_IWUSR);
}

int Rights::openLock(const QString& file) {
    const QByteArray name = QFile::encodeName(file);
    const int opened = open(name.constData(), O_RDWR | O_CLOEXEC);
    if (opened >= 0 || errno != ENOENT) return opened;
    const int made = open(name.constData(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (made >= 0) closeFile(file);
    return made;
}

bool Rights::leaveRoot() {
    if (geteuid() != 0 || !Folders::isMachineWide()) return true;
    if (!serviceAccount()) return false;
    // Each answers what was before; asked again with a number that does not exist, it tells what is.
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
