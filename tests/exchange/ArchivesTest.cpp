// Reading zip archives and scrambled folders.
#include <gtest/gtest.h>
#include <zip.h>

#include <QDir>
#include <QFile>

#include "core/Files.h"
#include "core/Texts.h"
#include "core/ValueCoding.h"
#include "exchange/ScrambledFiles.h"
#include "exchange/ZipArchive.h"
#include "exchange/mail/ReceivedArchives.h"
#include "platform/Installation.h"
#include "support/TestInstallation.h"

namespace {

// One entry for makeArchive. For a link, the content is the path it points to.
struct ZipEntry {
    QByteArray name, content;
    bool isLink = false;
};

// An archive already at the path is replaced. With a password, each entry is encrypted with
// AES-256.
void makeArchive(const QString& path, const QList<ZipEntry>& entries, const char* password = nullptr) {
    int error = 0;
    zip_t* archive = zip_open(path.toUtf8().constData(), ZIP_CREATE | ZIP_TRUNCATE, &error);
    ASSERT_TRUE(archive);
    for (const ZipEntry& entry : entries) {
        // The 0 leaves the buffer with the caller: libzip does not copy it and reads it only in
        // zip_close. The entries must therefore live until then, which a list written directly in
        // the call does.
        zip_source_t* source =
            zip_source_buffer(archive, entry.content.constData(), zip_uint64_t(entry.content.size()), 0);
        const auto index =
            zip_uint64_t(zip_file_add(archive, entry.name.constData(), source, ZIP_FL_ENC_UTF_8));
        // Unix archives keep the file mode in the upper 16 bits of the attributes. Octal 0120000
        // marks a symbolic link and 0777 is its permissions.
        if (entry.isLink)
            zip_file_set_external_attributes(archive, index, 0, ZIP_OPSYS_UNIX, zip_uint32_t(0120777) << 16);
        if (password) zip_file_set_encryption(archive, index, ZIP_EM_AES_256, password);
    }
    ASSERT_EQ(zip_close(archive), 0) << zip_strerror(archive);
}

// A file that cannot be opened gives "absent", so that it can be told from an empty one.
QByteArray read(const QString& path) {
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray("absent");
}

// Answers for archives that need none: the empty password counts as giving up, and the second
// function, asked for progress, lets the work go on.
const ZipArchive::Questions noQuestions{[](bool) { return QString(); }, [](int) { return true; }};

}  // namespace

TEST(ZipArchive, NothingLeavesTheTargetFolder) {
    const TestInstallation installation;
    // The target lies deep in the installation, so that an entry climbing out of it with ".."
    // lands in the test's temporary folders.
    const QString target = installation.path("a/b/target/");
    QDir().mkpath(target);
    // The link and the entry after it belong together: if "link" were made, "link/passwd" would be
    // written through it into /etc. The third name is an absolute path, and the fourth climbs only
    // where backslashes are taken for separators.
    makeArchive(installation.path("x.zip"), {{"../up.txt", "x"},
                                             {"sub/../../../up.txt", "x"},
                                             {QFile::encodeName(installation.path("root.txt")), "x"},
                                             {"..\\back.txt", "x"},
                                             {"link", "/etc", true},
                                             {"link/passwd", "x"},
                                             {"sub/good.txt", "good"}});
    QString problem;
    // The bad entries do not fail the whole archive, because "sub/good.txt" can still be unpacked.
    EXPECT_EQ(ZipArchive::Unpack(installation.path("x.zip"), target, noQuestions, problem),
              ZipArchive::Outcome::Unpacked);
    EXPECT_EQ(read(target + "sub/good.txt"), "good");
    EXPECT_FALSE(QFileInfo(target + "link").isSymLink());
    EXPECT_EQ(QDir(installation.path("a/b")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot),
              QStringList("target"));
    EXPECT_FALSE(QFile::exists(installation.path("root.txt")));
}

TEST(ZipArchive, SoundEntriesComeWhateverTheOthersAre) {
    const TestInstallation installation;
    const QString target = installation.path("target/"), archive = installation.path("x.zip");
    QDir().mkpath(target);
    // "./IM/1" and "IM//2" are unusual spellings of paths inside the target and must not be
    // refused for that; only "../3" leads out of it.
    makeArchive(archive,
                {{"./IM/1", "one"}, {"IM//2", "damaged content"}, {"../3", "three"}, {"IM/4", "four"}});
    QByteArray bytes = read(archive);
    // The capitals have the same length, so all positions in the archive stay right and only the
    // checksum of this entry no longer fits. The text can be found because so short a content is
    // stored uncompressed.
    bytes.replace("damaged content", "DAMAGED CONTENT");
    WriteFile(archive, bytes);
    QString problem;
    QStringList leftOut;
    EXPECT_EQ(ZipArchive::Unpack(archive, target, noQuestions, problem, &leftOut),
              ZipArchive::Outcome::Unpacked);
    EXPECT_EQ(read(target + "IM/1"), "one");
    EXPECT_EQ(read(target + "IM/4"), "four");
    EXPECT_FALSE(QFile::exists(target + "IM/2"));
    // The entries left out are reported in the order of the archive, under the names they have
    // there, and other text may follow the name.
    ASSERT_EQ(leftOut.size(), 2);
    EXPECT_TRUE(leftOut[0].startsWith("IM//2"));
    EXPECT_TRUE(leftOut[1].startsWith("../3"));
}

// A hostile archive gives small sizes for entries that would fill the disc.
TEST(ZipArchive, AnEntryEndsWhereItsSizeSays) {
    const TestInstallation installation;
    const QString target = installation.path("target/"), archive = installation.path("x.zip");
    QDir().mkpath(target);
    makeArchive(archive, {{"a", QByteArray(3000, 'x')}, {"b", QByteArray(3000, 'y')}});
    QByteArray bytes = read(archive);
    // 3000 is 0x0BB8, which zip writes with the lowest byte first as B8 0B 00 00. It becomes 0x10,
    // that is 16 bytes.
    const QByteArray size("\xB8\x0B\0\0", 4);
    // "PK\x01\x02" begins the first record of the central directory. Only the sizes from there on
    // are changed; the data in front of it still unpacks to 3000 bytes per entry.
    const qsizetype directory = bytes.indexOf("PK\x01\x02");
    bytes = bytes.left(directory) + bytes.mid(directory).replace(size, QByteArray("\x10\0\0\0", 4));
    WriteFile(archive, bytes);
    QString problem;
    EXPECT_EQ(ZipArchive::Unpack(archive, target, noQuestions, problem), ZipArchive::Outcome::Failed)
        << "entries that grow beyond their size";
    // What was written before the size was exceeded must be gone as well.
    EXPECT_TRUE(QDir(target).isEmpty());
}

// A small archive can unpack to gigabytes, which must not stay.
TEST(ReceivedArchives, WhatIsCancelledOrOfNoUseLeavesNothing) {
    const TestInstallation installation;
    const QString folder = installation.path("mail/");
    QDir().mkpath(folder);
    makeArchive(folder + "x.zip", {{"a", QByteArray(3000, 'x')}, {"b", QByteArray(3000, 'y')}});
    ReceivedMail mail;
    mail.attachments << folder + "x.zip";
    int left = 3;
    // The function says yes at its first two calls and no at the third, when "left" reaches 0, so
    // the cancelling comes after some work may have been done.
    const ZipArchive::Questions cancelled{noQuestions.password, [&](int) { return --left > 0; }};
    EXPECT_EQ(ReceivedArchives::Unpack({mail}, false, folder, cancelled).outcome,
              ZipArchive::Outcome::Cancelled);
    EXPECT_EQ(QDir(folder).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("x.zip"));
    WriteFile(folder + "Befund.pdf", "%PDF");
    mail.attachments << folder + "Befund.pdf";
    // This attachment has only a name, as there is no file for it.
    mail.notSaved << "knee.jpg";
    const ReceivedArchives result = ReceivedArchives::Unpack({mail}, false, folder, noQuestions);
    // Now the archive is unpacked to the end, but neither "a" nor "b" is counted as a usable file.
    EXPECT_EQ(result.files, 0);
    // Attachments that were not saved come first, then the saved ones that are no archives.
    EXPECT_EQ(result.others, QStringList({"knee.jpg", "Befund.pdf"}));
    // The test wrote this file itself, so it goes before the folder is checked for leftovers.
    QFile::remove(folder + "Befund.pdf");
    EXPECT_EQ(QDir(folder).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("x.zip"));
}

TEST(ZipArchive, AsksUntilThePasswordIsRight) {
    const TestInstallation installation;
    const QString target = installation.path("target/");
    QDir().mkpath(target);
    makeArchive(installation.path("x.zip"), {{"a.txt", "first"}, {"b.txt", "second"}}, "secret");
    QList<bool> asked;
    QStringList answers{"wrong", "secret"};
    QString problem;
    const ZipArchive::Questions questions{[&](bool again) {
                                              asked << again;
                                              return answers.takeFirst();
                                          },
                                          [](int) { return true; }};
    EXPECT_EQ(ZipArchive::Unpack(installation.path("x.zip"), target, questions, problem),
              ZipArchive::Outcome::Unpacked);
    // The flag is false for the first question and true when the password before was wrong. Two
    // questions for two entries also show that the right password is kept for the second file; a
    // third would find "answers" empty.
    EXPECT_EQ(asked, QList<bool>({false, true}));
    EXPECT_EQ(read(target + "b.txt"), "second");
    // The archive still needs its password, and the empty answer ends the asking. That is a
    // cancellation, not a failure.
    EXPECT_EQ(ZipArchive::Unpack(installation.path("x.zip"), target, noQuestions, problem),
              ZipArchive::Outcome::Cancelled);

    WriteFile(installation.path("broken.zip"), QByteArray("no archive"));
    EXPECT_EQ(ZipArchive::Unpack(installation.path("broken.zip"), target, noQuestions, problem),
              ZipArchive::Outcome::Failed);
    EXPECT_TRUE(problem.contains("broken.zip"));
}

TEST(ScrambledFiles, AreReadAgainAndAgainAndStayAsTheyAre) {
    const TestInstallation installation;
    ASSERT_TRUE(Installation::prepare());
    const quint16 key = CodingKeys::Installed().FileKey;
    const QString folder = installation.path("mail/");
    QDir().mkpath(folder);
    QStringList lines;
    // The password stands in the 27th of 65 lines, behind a UTF-8 byte order mark and with Windows
    // line ends. The mark must not disturb the counting of the lines.
    for (int i = 0; i < 65; ++i) lines << (i == 26 ? "open sesame" : "noise");
    WriteFile(folder + "plain", QByteArray("\xEF\xBB\xBF") + lines.join("\r\n").toUtf8());
    EncryptFile(folder + "plain", folder + "KEY.ENC", key);
    // The same plain file is used again for the image, so the key file has to be written before
    // this line.
    WriteFile(folder + "plain", "image");
    EncryptFile(folder + "plain", folder + "1.2.3.enc", key);
    const QByteArray scrambled = read(folder + "1.2.3.enc");

    const QStringList files{folder + "1.2.3.enc", folder + "KEY.ENC", folder + "other.dcm"};
    ASSERT_EQ(ScrambledFiles::KeysIn(files), QStringList(folder + "KEY.ENC"));
    EXPECT_EQ(ScrambledFiles::PasswordOf(folder + "KEY.ENC"), "open sesame");
    for (int time = 0; time < 2; ++time) {
        const QStringList plain =
            ScrambledFiles::Unscramble(files, folder + "KEY.ENC", installation.path("temp/"));
        // Three files go in and two come out: the key file itself gives none.
        ASSERT_EQ(plain.size(), 2);
        EXPECT_EQ(read(plain.first()), "image");
        // Unscrambling writes to the other folder only. The second round shows that the source
        // still works and that results of the first round are no obstacle.
        EXPECT_EQ(read(folder + "1.2.3.enc"), scrambled);
    }
    EXPECT_EQ(QDir(folder).entryList(QDir::Files), QStringList({"1.2.3.enc", "KEY.ENC", "plain"}));
}

TEST(ScrambledFiles, AreOpenedByTheirPassword) {
    const TestInstallation installation;
    ASSERT_TRUE(Installation::prepare());
    const QString folder = installation.path("mail/");
    QDir().mkpath(folder);
    WriteFile(folder + "1.2.3.dcm", "image");
    ScrambledFiles::Scramble(folder + "1.2.3.dcm");
    ScrambledFiles::WriteKey(folder, "Öffne dich");
    // Scramble has put the .enc file in place of the .dcm file. The key is written in small
    // letters here, while the test above reads one named in capitals.
    EXPECT_EQ(QDir(folder).entryList(QDir::Files), QStringList({"1.2.3.enc", "key.enc"}));
    EXPECT_NE(read(folder + "1.2.3.enc"), "image");
    EXPECT_EQ(ScrambledFiles::PasswordOf(folder + "key.enc"), "Öffne dich");
    const QStringList plain =
        ScrambledFiles::Unscramble({folder + "1.2.3.enc"}, folder + "key.enc", installation.path("temp/"));
    // value(0) gives an empty name if the list is empty, so the check fails with "absent" instead
    // of stopping the program.
    EXPECT_EQ(read(plain.value(0)), "image");
}

TEST(ZipArchive, WhatIsPackedComesBackWithItsPasswordOnly) {
    const TestInstallation installation;
    const QString archive = installation.path("x.zip"), target = installation.path("target/");
    QDir().mkpath(target);
    // 100000 equal bytes shrink to far less than the 1000 allowed below, so an archive that is
    // merely stored would be noticed.
    WriteFile(installation.path("a.dcm"), QByteArray(100000, 'a'));
    WriteFile(installation.path("b.enc"), "b");
    const QStringList files{installation.path("a.dcm"), installation.path("b.enc")};
    const auto goOn = [](int) { return true; };
    for (const QString& password : {QString(), QString("geheim"), QString("Schlüssel"), QString("Привет")}) {
        ASSERT_TRUE(ZipArchive::Pack(archive, files, password, goOn));
        EXPECT_LT(QFileInfo(archive).size(), 1000) << "packed";
        // The first password is wrong: Windows writes "?" for letters that it does not know.
        QStringList answers{"??????", password};
        const ZipArchive::Questions questions{[&](bool) { return answers.takeFirst(); }, goOn};
        QString problem;
        EXPECT_EQ(ZipArchive::Unpack(archive, target, questions, problem), ZipArchive::Outcome::Unpacked);
        // Without a password nothing is asked and both answers remain. Otherwise the wrong and the
        // right one are both used up, which leaves 0.
        EXPECT_EQ(answers.size(), password.isEmpty() ? 2 : 0);
        // The archive and target are the same in each round, so Pack and Unpack must also replace
        // what the round before has written.
        EXPECT_EQ(read(target + "a.dcm"), QByteArray(100000, 'a'));
        EXPECT_EQ(read(target + "b.enc"), "b");
    }
    // Pack has two ways to end early: it returns false when the progress function stops it, and it
    // throws when a file cannot be read or the archive cannot be made.
    EXPECT_FALSE(ZipArchive::Pack(archive, files, {}, [](int) { return false; }));
    EXPECT_ANY_THROW(ZipArchive::Pack(archive, {installation.path("absent")}, {}, goOn));
    EXPECT_ANY_THROW(ZipArchive::Pack(installation.path("no/folder/x.zip"), files, {}, goOn));
}
