/*
 * Checks what happens to links in a data folder that several users can write to.
 * RunInSharedInstallation runs a test body with such a folder and returns false where this is
 * impossible, in which case the test is skipped. Most bodies plant a link first, write through the
 * normal functions and then look at both ends. The result depends on who owns the link and whether
 * it stands for a folder or for the file itself.
 */
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>

#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/Rights.h"
#include "platform/SharedFolder.h"
#include "support/FileContent.h"
#include "support/SharedInstallation.h"
#include "support/TestInstallation.h"

namespace {

const QString profile = "/var/lib/home/.profile";

// Every step must succeed, and a short write counts as a failure. Nothing is committed unless the
// whole text was written and flushed.
bool save(const QString& path, const QByteArray& text) {
    SavedFile file(path);
    return file.open(QFile::WriteOnly) && file.write(text) == text.size() && file.flush() && file.commit();
}

// Unlike stat(), lstat() does not follow a link, so a link left in place would show its own mode
// and not that of its target.
unsigned modeOf(const QString& path) {
    struct stat entry = {};
    return lstat(QFile::encodeName(path).constData(), &entry) == 0 ? entry.st_mode & 07777 : 0;
}

}  // namespace

TEST(SharedFolder, nobodyWritesThroughAColleaguesLink) {
    const bool isPossible = RunInSharedInstallation([] {
        ASSERT_TRUE(Folders::isMachineWide());
        const QString data = Folders::data();
        ASSERT_TRUE(save(profile, "mine"));
        ASSERT_TRUE(QFile::link(profile, data + "texts.ini"));
        ASSERT_TRUE(QFile::link("/var/lib/home", data + "folder"));
        chmod(QFile::encodeName(profile).constData(), 0600);

        // This mask would remove the group's rights from a new file, so the 0660 expected below
        // has to be set explicitly.
        umask(077);
        EXPECT_TRUE(save(data + "texts.ini", "new"));
        EXPECT_EQ(contentOf(data + "texts.ini"), "new");
        EXPECT_EQ(modeOf(data + "texts.ini"), 0660u) << "the others write it, too";
        // Hidden files are listed too, so a temporary file left behind by the saving would be
        // noticed.
        EXPECT_EQ(QDir(data).entryList(QDir::Files | QDir::Hidden), QStringList("texts.ini"));
        // Here the link is a folder in the middle of the path. It cannot be replaced like a file,
        // so the saving must fail.
        EXPECT_FALSE(save(data + "folder/.profile", "new"));
        ASSERT_TRUE(QFile::link("/var/lib/home/.bashrc", data + "lock"));
        // The target does not exist. Opening the lock through the link would create it, which the
        // last check of this body rules out.
        EXPECT_LT(Rights::openLock(data + "lock"), 0);
        ASSERT_TRUE(QFile::link(profile, data + "own.dcm"));
        // The profile was set to 0600 above. A change of mode that followed the link would show
        // there.
        Rights::closeFile(data + "own.dcm");
        EXPECT_EQ(modeOf(profile), 0600u);
        EXPECT_EQ(contentOf(profile), "mine");
        EXPECT_FALSE(QFileInfo::exists("/var/lib/home/.bashrc"));
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}

// An administrator can link the images' folder to a larger disc. A viewer imports there, too.
TEST(SharedFolder, anAdministratorsLinkLeadsToAnotherDisc) {
    const bool isPossible = RunInSharedInstallation([] {
        const QString folder = Folders::data() + "Tessaro_Database", image = folder + "/image.dcm";
        ASSERT_TRUE(QDir().mkpath("/var/lib/disc"));
        ASSERT_TRUE(QFile::link("../disc", folder));
        EXPECT_FALSE(save(image, "new")) << "a colleague's link";
        // In a new namespace this user is root, so the link is now an administrator's.
        ASSERT_EQ(unshare(CLONE_NEWUSER), 0);
        for (const char* map : {"/proc/self/uid_map", "/proc/self/gid_map"}) {
            QFile file(map);
            // The line maps user 0 inside the namespace to 1000 outside, for one id. The kernel
            // wants the map in a single write, and without a buffer the result of write() is the
            // kernel's own answer.
            ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Unbuffered) && file.write("0 1000 1") > 0);
        }
        EXPECT_TRUE(save(image, "new"));
        EXPECT_EQ(contentOf("/var/lib/disc/image.dcm"), "new");
        EXPECT_EQ(QDir("/var/lib/disc").entryList(QDir::Files | QDir::Hidden), QStringList("image.dcm"));
        // Even an administrator's link is replaced when it stands for the file itself. The saving
        // succeeds, but the profile is not created.
        ASSERT_TRUE(QFile::link("../home/.profile", Folders::data() + "texts.ini"));
        EXPECT_TRUE(save(Folders::data() + "texts.ini", "new"));
        EXPECT_FALSE(QFileInfo::exists(profile));
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}

TEST(SharedFolder, aFirstStartWritesNoDefaultsThroughALink) {
    const bool isPossible = RunInSharedInstallation([] {
        const QString data = Folders::data();
        ASSERT_TRUE(QDir().mkpath(data + "Server"));
        const QStringList names{"custom.ini", "Tessaro.ini", "installation.ini", "Server/server.xml"};
        for (const QString& name : names) ASSERT_TRUE(QFile::link(profile, data + name));
        QString error;
        EXPECT_TRUE(Installation::prepare(&error)) << error.toStdString();
        // The profile did not exist before, so writing any default through one of the four links
        // would have created it.
        EXPECT_FALSE(QFileInfo::exists(profile));
        for (const QString& name : names) EXPECT_GT(QFileInfo(data + name).size(), 0) << name.toStdString();
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}

TEST(SharedFolder, elsewhereLinksLeadWherePeopleWant) {
    const TestInstallation installation;
    const QString target = installation.path("settings.ini"), link = installation.path("link.ini");
    ASSERT_TRUE(save(target, "old"));
    ASSERT_TRUE(QFile::link(target, link));
    EXPECT_TRUE(save(link, "new"));
    // In an ordinary installation the link survives and its target gets the new text, the opposite
    // of the shared folder.
    EXPECT_TRUE(QFileInfo(link).isSymLink());
    EXPECT_EQ(contentOf(target), "new");
}

// Personal folders are for their user alone, also when an earlier version has let others in.
TEST(Rights, personalFoldersAreClosedAtEachStart) {
    // The same checks run twice, first in a private installation and then in a shared one.
    const auto test = [] {
        const QString before = Folders::userConfig().chopped(1);
        ASSERT_TRUE(QDir().mkpath(before));
        // The folder starts with the set-group bit and write access for the group. Since modeOf
        // keeps that bit, a result of 02700 would fail as well.
        chmod(QFile::encodeName(before).constData(), 02775);
        umask(0);
        EXPECT_TRUE(Installation::prepare());
        for (const QString& folder : {Folders::userConfig(), Folders::userCache(), Folders::temp()})
            EXPECT_EQ(modeOf(folder.chopped(1)), 0700u) << folder.toStdString();
        EXPECT_TRUE(Rights::makePersonalFolder(Folders::personal() + "Scans/"));
        EXPECT_EQ(modeOf(Folders::personal() + "Scans"), 0700u);
    };
    // The body sets the umask to 0, so the old value is kept here and restored after the first
    // run.
    const mode_t mask = umask(022);
    {
        const TestInstallation installation;
        test();
    }
    umask(mask);
    if (!RunInSharedInstallation(test)) GTEST_SKIP() << "no view of its own";
}
