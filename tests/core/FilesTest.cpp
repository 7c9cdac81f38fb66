/*
 * Exercises work on single files: telling whether a file changed, splitting and joining, replacing
 * content as a whole, and reading version numbers. The write tests provoke failures and then look
 * at what is left on the disc, since the old content has to survive. The last two tests run their
 * body through RunInSharedInstallation, which reports whether it could do so, and place links in
 * the data folder to see that neither writing nor reading follows them.
 */
#include <sys/resource.h>

#include <QDir>
#include <QFileInfo>
#include <csignal>

#include "CoreInstallation.h"
#include "core/Error.h"
#include "core/Files.h"
#include "core/IniFile.h"
#include "core/Logger.h"
#include "platform/Folders.h"
#include "support/SharedInstallation.h"

namespace {

class FilesOfOneFolder : public CoreInstallation {
protected:
    // Returns the full path, so that a test can create a file and pass it on in one expression.
    QString Make(const QString& name, const QByteArray& content) {
        Write(Data(name), content);
        return Data(name);
    }
};

}  // namespace

TEST_F(FilesOfOneFolder, ARewrittenFileHasAnotherAge) {
    const QString file = Make("a.txt", "one");
    const TFileAge age = ComputeFileAge(file);
    EXPECT_EQ(ComputeFileAge(file), age);
    EXPECT_EQ(age.Size, 3);
    EXPECT_EQ(GetFileDateStamp(file), age.Modified);
    // The new content has the same size, so only the exact time shows the change.
    while (GetFileDateStamp(file) == age.Modified) Make("a.txt", "two");
    EXPECT_NE(ComputeFileAge(file), age);
    EXPECT_TRUE(Logged().isEmpty());

    // A missing file gives the default age and a log entry instead of an exception.
    EXPECT_EQ(ComputeFileAge(Data("missing")), TFileAge());
    EXPECT_TRUE(Logged().join('\n').contains("ComputeFileAge"));
    // A size of 0 therefore does not tell an empty file from a missing one.
    EXPECT_EQ(GetFileSizeByName(Data("missing")), 0);
}

TEST_F(FilesOfOneFolder, PartsMakeTheWholeAgain) {
    struct Case {
        int partSize;
        std::vector<qint64> sizes;
    };
    const QString file = Make("scan.v1.dcm", "0123456789");
    // Ten bytes in parts of 4 give 4, 4 and 2. Where the size divides evenly, an empty part
    // follows: parts of 5 give 5, 5 and 0. A part size beyond the file's gives one part with
    // everything.
    for (const Case& c : {Case{4, {4, 4, 2}}, Case{5, {5, 5, 0}}, Case{20, {10}}}) {
        QStringList parts;
        SplitFile(file, c.partSize, parts);
        // A wrong count must stop the test here, since the loop uses the index of a part for the
        // list of sizes too.
        ASSERT_EQ(size_t(parts.size()), c.sizes.size());
        for (qsizetype i = 0; i < parts.size(); ++i) {
            // The last extension gives way to number and count: "scan.v1.dcm" in three parts
            // starts with "scan.v1.1_3".
            EXPECT_EQ(parts[i], Data(QString("scan.v1.%1_%2").arg(i + 1).arg(parts.size())));
            EXPECT_EQ(QFileInfo(parts[i]).size(), c.sizes[size_t(i)]);
        }
        // From the second round on the target already exists and has to be replaced, not extended.
        JoinFileParts(parts[0], Data("joined"), int(parts.size()));
        EXPECT_EQ(Read(Data("joined")), "0123456789");
    }
}

TEST_F(FilesOfOneFolder, AMissingPartLeavesNoTarget) {
    QStringList parts;
    SplitFile(Make("scan.dcm", "0123456789"), 4, parts);
    QFile::remove(parts[2]);
    // The old target must vanish too, or a caller could take it for the result of this attempt.
    Make("joined", "from an earlier attempt");
    EXPECT_THROW(JoinFileParts(Data("scan.dcm"), Data("joined"), 3), Error);
    EXPECT_FALSE(QFile::exists(Data("joined")));
}

TEST_F(FilesOfOneFolder, AFailedWriteLeavesTheOldContent) {
    const QString file = Make("a.txt", "old");
    // The function fails after some bytes were written, which tests that the old file is replaced
    // only once the new content is complete.
    EXPECT_THROW(WriteFile(file,
                           [](QIODevice& target) {
                               target.write("half");
                               throw Error("stopped");
                           }),
                 Error);
    EXPECT_EQ(Read(file), "old");
    // The pattern also matches names that begin with "a.txt", so an abandoned temporary file
    // beside it would be counted.
    EXPECT_EQ(QDir(Data("")).entryList({"a.txt*"}, QDir::Files).size(), 1);
    EXPECT_THROW(WriteFile(Data("missing/a.txt"), QByteArray("x")), Error);
}

TEST_F(FilesOfOneFolder, AFullDiscLeavesTheOldContent) {
    const QString file = Make("a.txt", "old");
    // A limit for the size of files has the same effect as a full disc.
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // By default SIGXFSZ ends the process. Once it is ignored, a write beyond the limit fails with
    // an error that the code under test can report.
    const auto signalBefore = std::signal(SIGXFSZ, SIG_IGN);
    // The hard limit stays as it was, because an ordinary process could not raise it again
    // afterwards.
    const rlimit small{100, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // A small text can wait in a buffer and fail only when it is flushed, while a large one can
    // fail during the write itself. Both must end in an exception.
    for (const int size : {200, 100'000}) EXPECT_THROW(WriteFile(file, QByteArray(size, 'x')), Error) << size;
    // The limit holds for the whole process, so it has to be lifted before other tests write. The
    // expectations above do not leave the function, so this line is reached even if they fail.
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, signalBefore);
    EXPECT_EQ(Read(file), "old");
}

TEST_F(FilesOfOneFolder, SecretsAreForTheUserAlone) {
    const QString file = Make("a.txt", "old");
    // The old file can be read by others; the new content must not inherit that.
    QFile::setPermissions(file, QFile::ReadOwner | QFile::WriteOwner | QFile::ReadOther);
    WriteFile(file, "new", SecretFilePermissions());
    EXPECT_FALSE(QFile::permissions(file) & (QFile::ReadOther | QFile::ReadGroup));
    EXPECT_EQ(Read(file), "new");
}

TEST_F(FilesOfOneFolder, VersionsAreReadAndComparedAsNumbers) {
    const QString program = QFileInfo("/proc/self/exe").canonicalFilePath();
    const QString vendor = Folders::library() + "libvendor.so";
    const QString version = GetFileVersionString(vendor, 0);
    EXPECT_EQ(version.count('.'), 3) << version.toStdString();
    EXPECT_EQ(GetFileVersionString(vendor, 2), version.section('.', 0, 1));
    TEXEVersionData info;
    ReadFileVersionInfo(info, vendor);
    EXPECT_EQ(info.FileVersion, version);
    EXPECT_EQ(info.CompanyName, "Veltmark");
    // A file without version data gives an empty text here but an exception from
    // ReadFileVersionInfo.
    EXPECT_EQ(GetFileVersionString(Make("a.txt", "text"), 4), "");
    EXPECT_THROW(ReadFileVersionInfo(info, Data("a.txt")), Error);

    struct Case {
        const char* actual;
        bool isEnough;
    };
    for (const Case& c :
         {Case{"4.1.0.0", true}, {"10.0.0.0", true}, {"4.0.9.9", false}, {"4.2", false}, {"", false}})
        EXPECT_EQ(VersionIsAtLeast(c.actual, "4.1.0.0"), c.isEnough) << c.actual;
}

// In a shared folder a colleague can put a link where the viewer is going to write a log or a text.
TEST(SharedTexts, GoThroughNobodysLink) {
    const bool isPossible = RunInSharedInstallation([] {
        // This file does not exist, so a write that followed one of the links would create it, and
        // the check for it below would fail.
        const QString profile = "/var/lib/home/.profile";
        for (const char* name : {"custom.ini.old", "today.log"})
            ASSERT_TRUE(QFile::link(profile, Folders::data() + name));
        WriteFile(Folders::data() + "custom.ini.old", QByteArray("run this"));
        TLogger::getInstance()->SetFilePath(Folders::data() + "today.log");
        TLogger::getInstance()->SetLogDestination(TLogger::ToFile);
        TLogger::getInstance()->LogError("and this");
        EXPECT_FALSE(QFile::exists(profile));
        // An ordinary path in the same folder must still work, which shows that the logger refuses
        // the link and not the folder.
        TLogger::getInstance()->SetFilePath(Folders::data() + "own.log");
        TLogger::getInstance()->LogError("for all");
        EXPECT_GT(QFileInfo(Folders::data() + "own.log").size(), 0);
        EXPECT_FALSE(QFileInfo(Folders::data() + "custom.ini.old").isSymLink());
    });
    // Where the body could not run, none of its checks were made, so the test counts as skipped
    // and not as passed.
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}

// Such a link can also lead to this user's private key. The next save would show it to everybody.
TEST(SharedTexts, TakeNothingFromWhereALinkLeads) {
    const bool isPossible = RunInSharedInstallation([] {
        const QString key = "/var/lib/home/key", settings = Folders::data() + "Tessaro.ini";
        WriteFile(key, QByteArray("[KEY]\nPRIVATE=1\n"));
        ASSERT_TRUE(QFile::link(key, settings));
        IniFile file(settings);
        // The link counts as unreadable, so the sections of the key are not loaded and cannot be
        // written out with the next save.
        EXPECT_EQ(file.FileState(), IniFile::Unreadable);
        file.WriteString("A", "B", "C");
        ASSERT_TRUE(file.UpdateFile());
        EXPECT_EQ(IniFile(settings).ReadSections(), QStringList("A"));
        // The target keeps its content, and the same kind of file is read normally when it is
        // opened by its own path.
        EXPECT_EQ(IniFile(key).ReadSections(), QStringList("KEY")) << "the user's own folder";
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}
