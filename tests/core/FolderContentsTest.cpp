/*
 * Builds small folder trees and checks searching, deleting, moving, copying and creating in them.
 * Most tests make a tree below "t", run one operation and compare the remaining paths with an
 * expected list, so that both missing and surplus files show up. Several cases look at what must
 * stay untouched: the database, the targets of links, and everything outside the given folder.
 */
#include <QDir>
#include <QFileInfo>

#include "CoreInstallation.h"
#include "core/FolderContents.h"

namespace {

class FolderTrees : public CoreInstallation {
protected:
    // Names that end with "/" are folders.
    void Make(const QStringList& names) {
        for (const QString& name : names) {
            // For "t/empty/" the path is "t/empty", so the folder itself is made; for "t/a" it is
            // just the parent.
            QDir().mkpath(QFileInfo(Data(name)).path());
            // Each file holds its own name, so its content still tells where it came from after a
            // move or a copy.
            if (!name.endsWith('/')) Write(Data(name), name.toUtf8());
        }
    }
    // The paths without the folder in front.
    QStringList Short(QStringList paths) const { return paths.replaceInStrings(Data("t/"), ""); }
    // Lists files only, so an empty folder that was left behind does not show here and needs a
    // check of its own.
    QStringList All() const {
        QStringList files;
        ScanSubFolder(Data("t/"), "*.*", files);
        return Short(files);
    }
};

}  // namespace

TEST_F(FolderTrees, MasksSeeEveryName) {
    Make({"t/b.dcm", "t/A", "t/.hidden", "t/sub/c", "t/sub/deep/D.DCM", "t/empty/"});
    // The link leads back to the top of the tree. A scan that followed it would find the same
    // files again and again.
    QFile::link(Data("t"), Data("t/sub/loop"));

    QStringList found;
    FindFilesToList(Data("t/"), "*.*", found);
    // The mask "*.*" also takes names without a dot, hidden names and folders. Capitals sort
    // before small letters.
    EXPECT_EQ(Short(found), QStringList({".hidden", "A", "b.dcm", "empty", "sub"}));
    found.clear();
    FindFoldersToList(Data("t"), "*", found);
    EXPECT_EQ(Short(found), QStringList({"empty", "sub"}));
    EXPECT_EQ(All(), QStringList({".hidden", "A", "b.dcm", "sub/c", "sub/deep/D.DCM"}));
    found.clear();
    ScanSubFolder(Data("t/"), "*.dcm", found);
    // Masks ignore case, so "*.dcm" finds "D.DCM" as well.
    EXPECT_EQ(Short(found), QStringList({"b.dcm", "sub/deep/D.DCM"}));

    EXPECT_TRUE(Logged().isEmpty());
    ScanSubFolder(Data("none"), "*", found);
    // Results are added to the list, and a folder that does not exist leaves the two earlier ones
    // in place.
    EXPECT_EQ(found.size(), 2);
    EXPECT_TRUE(Logged().join('\n').contains("ScanSubFolder"));
}

TEST_F(FolderTrees, DeletingFilesSparesTheDatabase) {
    // SQLite keeps recent changes in the "-wal" file and its index in "-shm", so the database
    // needs all three together.
    Make({"t/Tessaro_Database.db", "t/Tessaro_Database.db-wal", "t/Tessaro_Database.db-shm", "t/study/1.dcm",
          "t/study/x.txt", "t/other/1.dcm", "t/2.dcm"});
    DeleteFilesInFolder(Data("t/"), "*.dcm", true);
    EXPECT_EQ(All(), QStringList({"Tessaro_Database.db", "Tessaro_Database.db-shm", "Tessaro_Database.db-wal",
                                  "study/x.txt"}));
    // A folder that became empty goes too, while "study" stays because of its text file.
    EXPECT_FALSE(SafeDirectoryExists(Data("t/other")));
    DeleteFilesInFolder(Data("t/"), "*.*", true);
    EXPECT_EQ(All().size(), 3);
}

TEST_F(FolderTrees, AFolderGoesWithAllItHoldsButNotWhatItsLinksNameOrWhatLiesElsewhere) {
    Make({"t/a/.hidden/patient", "t/a/readonly/x", "t/outside/kept", "elsewhere/kept"});
    QFile::link(Data("t/outside"), Data("t/a/link"));
    // Without the right to write, nothing inside this folder can be removed by an ordinary user
    // until that right is given back.
    QFile::setPermissions(Data("t/a/readonly"), QFile::ReadOwner | QFile::ExeOwner);

    // Refused are an empty path, the root, the base folder itself in two spellings, paths outside
    // it, also by way of "..", the home folder and a missing one.
    for (const QString& refused : {QString(""), QString("/"), Data("t"), Data("t/."), Data("elsewhere"),
                                   Data("t/../elsewhere"), QDir::homePath(), Data("t/missing")})
        EXPECT_FALSE(DeleteFolder(refused, Data("t"))) << refused.toStdString();
    EXPECT_FALSE(DeleteFolder(Data("t/a"), ""));
    EXPECT_FALSE(DeleteFolder(Data("t/a"), Data("missing")));
    // The home folder lies below "/", yet it is refused even with that base.
    EXPECT_FALSE(DeleteFolder(QDir::homePath(), "/"));
    EXPECT_TRUE(QFile::exists(Data("t/a/.hidden/patient")));

    // A slash at the end must not matter. The link inside is removed as a link, and the folder it
    // names keeps its file.
    EXPECT_TRUE(DeleteFolder(Data("t/a/"), Data("t")));
    EXPECT_FALSE(QFileInfo::exists(Data("t/a")));
    EXPECT_TRUE(QFile::exists(Data("t/outside/kept")));
    EXPECT_TRUE(QFile::exists(Data("elsewhere/kept")));
}

TEST_F(FolderTrees, MovingReplacesNothing) {
    Make({"t/s/1/a", "t/s/2/b", "t/s/Tessaro_Database.db", "t/s/.x", "t/d/2/old"});
    // The target already has a folder "2", so that one stays behind and makes the result false,
    // while "1" is moved all the same.
    EXPECT_FALSE(MoveFolderContents(Data("t/s"), Data("t/d")));
    EXPECT_EQ(All(), QStringList({"d/1/a", "d/2/old", "s/.x", "s/Tessaro_Database.db", "s/2/b"}));
    QFile::remove(Data("t/s/2/b"));
    QDir().rmdir(Data("t/s/2"));
    // The database and the hidden file still stay in the source, but they do not count as a
    // failure.
    EXPECT_TRUE(MoveFolderContents(Data("t/s"), Data("t/d")));
}

TEST_F(FolderTrees, MovingCrossesFileSystems) {
    // On Linux this folder usually lies in memory and is a file system of its own. Renaming does
    // not work across that border, so the files have to be copied and then removed.
    QTemporaryDir other("/dev/shm/core-XXXXXX");
    if (!other.isValid()) GTEST_SKIP() << "no second file system";
    Make({"t/s/study/series/a", "t/s/study/b"});
    EXPECT_TRUE(MoveFolderContents(Data("t/s"), other.path()));
    EXPECT_EQ(Read(other.filePath("study/series/a")), "t/s/study/series/a");
    EXPECT_EQ(All(), QStringList());
}

TEST_F(FolderTrees, CopiesKeepTheirSources) {
    Make({"t/s/sub/a", "t/s/b", "t/d/b"});
    // A folder is copied into an existing target under its own name, as "d/sub", and a file of the
    // same name there is overwritten.
    EXPECT_TRUE(ShellCopyFiles({Data("t/s/sub"), Data("t/s/b")}, Data("t/d")));
    EXPECT_EQ(Read(Data("t/d/b")), "t/s/b");
    // This target does not exist yet and becomes the copy itself: "copy/b" and not "copy/s/b".
    EXPECT_TRUE(ShellCopyFiles({Data("t/s")}, Data("t/copy")));
    EXPECT_EQ(All(), QStringList({"copy/b", "copy/sub/a", "d/b", "d/sub/a", "s/b", "s/sub/a"}));
    EXPECT_FALSE(ShellCopyFiles({Data("t/none"), Data("t/s/b")}, Data("t/d")));
    // Here source and target are the same file. Opening it for writing would empty it before it
    // was read, so the copy is refused.
    EXPECT_FALSE(ShellCopyFiles({Data("t/s/b")}, Data("t/s")));
    EXPECT_EQ(Read(Data("t/s/b")), "t/s/b");
}

TEST_F(FolderTrees, WhatIsThrownAwayLiesInTheRecycleBin) {
    qputenv("HOME", Data("").toUtf8());  // on the disc of the files, since each disc has its own trash
    qputenv("XDG_DATA_HOME", Data("share").toUtf8());
    Make({"t/a"});
    EXPECT_TRUE(DeleteToRecycleBin(Data("t/a")));
    EXPECT_FALSE(QFile::exists(Data("t/a")));
    QStringList thrown;
    // The trash also keeps a note named "a.trashinfo", which the mask "a" does not match, so one
    // hit is the file itself.
    ScanSubFolder(Data("share"), "a", thrown);
    EXPECT_EQ(thrown.size(), 1);
    EXPECT_FALSE(DeleteToRecycleBin(Data("t/a")));
    qunsetenv("XDG_DATA_HOME");
}

TEST_F(FolderTrees, FoldersAreMadeWithTheirParents) {
    EXPECT_TRUE(CreateDirectoryLogged(Data("x/y/z")));
    // A folder that already exists counts as success.
    EXPECT_TRUE(CreateDirectoryLogged(Data("x/y/z")));
    Make({"file"});
    EXPECT_FALSE(CreateDirectoryLogged(Data("file/x")));
    EXPECT_FALSE(CreateDirectoryLogged(""));
    // Two entries for four calls also show that the successful ones log nothing. Stopping here
    // protects the access by index below.
    ASSERT_EQ(Logged().size(), 2);
    EXPECT_TRUE(Logged()[0].startsWith("Creation of directory " + Data("file/x") + " failed. "));
    EXPECT_EQ(Logged()[1], "No directory specified.");
}
