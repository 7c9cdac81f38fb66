/*
 * Checks how programs are found by their stored names, started, looked up by path and ended. The
 * process test works on a private copy of sleep, because running() searches by path and could
 * otherwise meet a process of somebody else.
 */
#include <fcntl.h>
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

#include "platform/Folders.h"
#include "platform/Program.h"

TEST(Program, findsTheSuitesProgramsUnderTheirStoredNames) {
    const QString file = Folders::program() + "platform_peer";
    for (const char* name : {"platform_peer", "Win32\\platform_peer.exe", "platform_peer.EXE"})
        EXPECT_EQ(Program::find(name), file) << name;
    EXPECT_EQ(Program::find("/bin/sh"), "/bin/sh");
    EXPECT_EQ(Program::find("no-such-program"), QString());
}

TEST(Program, startsFindsAndEnds) {
    // A program that nobody else on this computer runs.
    const QTemporaryDir folder;
    const QString own = folder.filePath("sleeper");
    // The canonical path is copied because /bin/sleep can be a link.
    ASSERT_TRUE(QFile::copy(QFileInfo("/bin/sleep").canonicalFilePath(), own));
    QFile open(folder.filePath("open"));
    ASSERT_TRUE(open.open(QIODevice::WriteOnly));
    // Programs that are started would inherit it, like the connections of some libraries.
    fcntl(open.handle(), F_SETFD, 0);
    const qint64 process = Program::start(own, {"60"});
    ASSERT_GT(process, 0);
    EXPECT_EQ(Program::running(own), process);
    const QDir descriptors(QStringLiteral("/proc/%1/fd").arg(process));
    // Each entry in this folder is a link to what the process has open, so none may lead to the
    // file opened above.
    for (const QFileInfo& entry : descriptors.entryInfoList(QDir::Files | QDir::System))
        EXPECT_NE(entry.symLinkTarget(), open.fileName()) << "what is open here stays here";
    EXPECT_TRUE(Program::end(process));
    EXPECT_EQ(Program::running(own), 0);
    // Ending a process that is already gone counts as success.
    EXPECT_TRUE(Program::end(process));
}

TEST(Program, saysWhyItDidNotStart) {
    QString error;
    EXPECT_EQ(Program::start("no-such-program", {}, &error), 0);
    EXPECT_TRUE(error.contains("no-such-program"));
}
