/*
 * Checks the modes of created files and folders, and the verdict on a local socket's peer. For the
 * second part connectAs() forks a client that changes its user, connects and then waits until the
 * server closes. Its exit status tells the test whether the connection was made.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QFileInfo>
#include <QLocalServer>
#include <QLocalSocket>
#include <algorithm>

#include "platform/Rights.h"
#include "support/TestInstallation.h"

namespace {

// The mask keeps the set-id and sticky bits besides the nine permission bits. A path that cannot
// be examined gives 0.
unsigned modeOf(const QString& path) {
    struct stat entry = {};
    return stat(QFile::encodeName(path).constData(), &entry) == 0 ? entry.st_mode & 07777 : 0;
}

// Connects to a socket from a new process of `user`. This process may call only functions that are safe after
// fork().
pid_t connectAs(uid_t user, const QByteArray& path) {
    const pid_t child = fork();
    if (child != 0) return child;
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    // The closing zero is not copied but comes from the initialization of the structure.
    std::copy(path.begin(), path.end(), address.sun_path);
    const int handle = socket(AF_UNIX, SOCK_STREAM, 0);
    // The user has to change before connect(), since the kernel records the peer's identity at
    // that moment.
    const bool isConnected = setresuid(user, user, user) == 0 &&
                             connect(handle, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    char end = 0;
    // read() returns 0 when the server closes, so the process still exists while the server
    // examines it. _exit() skips the exit handlers inherited from the test program.
    if (isConnected && read(handle, &end, 1) == 0) _exit(0);
    _exit(1);
}

}  // namespace

TEST(Rights, imagesAreTheUsersAloneWhateverHisUmaskSays) {
    const TestInstallation installation;
    // With an empty umask nothing is taken away from a requested mode, so 0700 and 0600 must come
    // from Rights itself.
    const mode_t before = umask(0);
    EXPECT_TRUE(Rights::makeFolder(installation.path("box/study/series")));
    QFile file(installation.path("box/study/series/image.dcm"));
    EXPECT_TRUE(file.open(QFile::WriteOnly));
    Rights::closeFile(file.fileName());
    umask(before);
    for (const char* folder : {"box", "box/study", "box/study/series"})
        EXPECT_EQ(modeOf(installation.path(folder)), 0700u) << folder;
    EXPECT_EQ(modeOf(file.fileName()), 0600u);
    EXPECT_TRUE(Rights::makeFolder(installation.path("box/study/"))) << "it is there";
    EXPECT_FALSE(Rights::makeFolder(file.fileName() + "/below"));
}

TEST(Rights, programsOfOtherUsersAreNotTrusted) {
    if (getuid() != 0) GTEST_SKIP() << "only root can be somebody else";
    constexpr uid_t nobody = 65534;
    const TestInstallation installation;
    // Other users need the right to pass through the folder, or the client could not reach the
    // socket.
    chmod(QFile::encodeName(installation.path()).constData(), 0711);
    QLocalServer server;
    server.setSocketOptions(QLocalServer::WorldAccessOption);
    ASSERT_TRUE(server.listen(installation.path("socket")));
    for (const uid_t user : {uid_t(0), nobody}) {
        const pid_t peer = connectAs(user, QFile::encodeName(installation.path("socket")));
        ASSERT_TRUE(server.waitForNewConnection(60000));
        const std::unique_ptr<QLocalSocket> connection(server.nextPendingConnection());
        EXPECT_EQ(Rights::isTrusted(*connection), user == 0);
        // This has to come before waitpid(), because the child stays in read() until the
        // connection is closed.
        connection->abort();
        int status = 1;
        waitpid(peer, &status, 0);
        EXPECT_EQ(status, 0);
    }
}
