#include <gtest/gtest.h>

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
    ASSERT_TRUE(QFile::copy(QFileInfo("/bin/sleep").canonicalFilePath(), own));
    const qint64 process = Program::start(own, {"60"});
    ASSERT_GT(process, 0);
    EXPECT_EQ(Program::running(own), process);
    EXPECT_TRUE(Program::end(process));
    EXPECT_EQ(Program::running(own), 0);
    EXPECT_TRUE(Program::end(process));
}

TEST(Program, saysWhyItDidNotStart) {
    QString error;
    EXPECT_EQ(Program::start("no-such-program", {}, &error), 0);
    EXPECT_TRUE(error.contains("no-such-program"));
}
