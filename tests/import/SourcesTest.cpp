/*
 * Tries the sources from which pictures reach the import: a scanner, a watched folder, files left
 * by a closed window, and a module for stills. For the scanner both ends of the connection live in
 * this process and talk by messages, so these tests wait with qWaitFor, which keeps the event loop
 * running. The other tests call their objects directly and step by step.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QDir>
#include <QPushButton>
#include <QSignalSpy>
#include <QTest>

#include "companions/ScanRequests.h"
#include "core/Files.h"
#include "import/KeptFiles.h"
#include "import/ScanFolder.h"
#include "import/ScannerLink.h"
#include "import/VideoCapture.h"
#include "platform/Installation.h"
#include "platform/Messages.h"
#include "support/TestInstallation.h"

namespace {

// Milliseconds. It is an upper limit: a wait ends as soon as its condition holds.
constexpr int patience = 60000;

// Both ends of the link between the viewer and the scanning program Brisk. The scanner is SANE's own test
// device, whose feeder holds ten pages.
class ScannerTest : public testing::Test {
protected:
    // The configuration names the test device alone, so no real scanner is touched. SANE finds it
    // through the environment variable, which has to be set before the requests are opened.
    void SetUp() override {
        ASSERT_TRUE(Installation::prepare(nullptr));
        WriteFile(folder.path("dll.conf"), "test\n");
        qputenv("SANE_CONFIG_DIR", folder.path().toLocal8Bit());
        QString error;
        ASSERT_TRUE(requests.Open(&error)) << error.toStdString();
    }
    /// Chooses the lowest resolution and scans.
    static void Accept() {
        TScanForm* form = nullptr;
        // The window opens in answer to a message, so it is looked for again at each poll. It
        // counts as ready when its button can be pressed.
        const auto isReady = [&form] {
            for (QWidget* window : QApplication::topLevelWidgets())
                if (auto* found = qobject_cast<TScanForm*>(window); found && found->isVisible()) form = found;
            return form && form->findChild<QPushButton*>("btnScan")->isEnabled();
        };
        ASSERT_TRUE(QTest::qWaitFor(isReady, patience));
        form->findChild<QComboBox*>("cbResolution")->setCurrentIndex(0);
        form->findChild<QPushButton*>("btnScan")->click();
    }

    TestInstallation folder;
    // Declared after the folder and therefore destroyed before it.
    ScanRequests requests;
};

QByteArray utf16(const QString& text) {
    // The size counts units of two bytes, so it is doubled. The bytes are copied, without a
    // terminating zero.
    return QByteArray(reinterpret_cast<const char*>(text.utf16()), text.size() * 2);
}

}  // namespace

TEST_F(ScannerTest, AllPagesOfTheFeederComeInOrder) {
    ScannerLink link;
    QSignalSpy scanned(&link, &ScannerLink::Scanned), failed(&link, &ScannerLink::Failed);
    link.Open();
    link.Scan(folder.path("page"), false);
    Accept();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !link.IsScanning(); }, patience));
    // All pages come with one signal. If none came, the reason is taken from the failure; value()
    // gives an empty text when there is none either.
    ASSERT_EQ(scanned.size(), 1) << failed.value(0).value(0).toString().toStdString();
    const QStringList files = scanned[0][0].toStringList();
    ASSERT_EQ(files.size(), 10);
    // The pages are numbered from 1, so the tenth file has number 10.
    EXPECT_EQ(files[9], folder.path("page(10).bmp"));
    for (const QString& file : files) EXPECT_FALSE(QImage(file).isNull()) << file.toStdString();

    // The user learns that nothing can be written into a folder. No window asks for the scanner, which is
    // known by now.
    link.Scan(folder.path("no folder/page"), false);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !link.IsScanning(); }, patience));
    ASSERT_EQ(failed.size(), 1);
    EXPECT_TRUE(failed[0][0].toString().contains("no folder"));
}

// Speaks to the scanner's end directly, without ScannerLink, so that a request can be sent while
// another is being served.
TEST_F(ScannerTest, ARequestDuringAScanIsRefusedAndLeavesNoNameBehind) {
    QList<quint32> answers;
    Mailbox viewer(Messages::importForm, [&](const MailMessage& message) {
        answers << message.number;
        return qint64(1);
    });
    ASSERT_TRUE(viewer.open());
    const auto pipe = MessagePipe::connectTo(UserPipe(Messages::scannerPipe), patience);
    ASSERT_TRUE(pipe);
    // The name goes through the pipe before the message that asks for the scan, so that it is
    // there when the message is handled.
    const auto ask = [&](const QString& prefix) {
        ASSERT_TRUE(pipe->write(utf16(folder.path(prefix)), patience));
        ASSERT_TRUE(Mailbox::post(Mailbox::find(Messages::scanner), {.number = Messages::scanToFile}));
    };
    ask("first-");
    Accept();
    ask("second-");
    ASSERT_TRUE(QTest::qWaitFor([&] { return answers.size() == 2; }, patience));
    // The refusal of the second request overtakes the first one's success, because the first scan
    // is still running.
    EXPECT_EQ(answers, QList<quint32>({Messages::scanError, Messages::scanFileWritten}));
    ask("third-");
    ASSERT_TRUE(QTest::qWaitFor([&] { return answers.size() == 3; }, patience));
    // If the refused name had stayed in the pipe, the third scan would have been written as
    // "second-".
    EXPECT_EQ(QDir(folder.path()).entryList({"*.bmp"}), QStringList({"first-twain.bmp", "third-twain.bmp"}));
}

TEST_F(ScannerTest, PagesOfAWindowThatIsClosedDoNotComeToTheNext) {
    ScannerLink link;
    const QSignalSpy scanned(&link, &ScannerLink::Scanned), failed(&link, &ScannerLink::Failed);
    link.Open();
    link.Scan(folder.path("before-"), false);
    Accept();
    link.Close();
    link.Open();
    link.Scan(folder.path("next-"), false);  // refused if the scanner is still busy
    ASSERT_TRUE(QTest::qWaitFor([&] { return !link.IsScanning(); }, patience));
    // The scan of the closed window runs to its tenth page. Waiting for that file gives its pages
    // time to arrive wrongly, and leaves the scanner free for the next request.
    ASSERT_TRUE(QTest::qWaitFor([&] { return QFile::exists(folder.path("before-(10).bmp")); }, patience));
    link.Scan(folder.path("next-"), true);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !link.IsScanning() && !scanned.isEmpty(); }, patience))
        << failed.value(0).value(0).toString().toStdString();
    // The first argument of each signal is the list of files.
    for (const QList<QVariant>& files : scanned)
        for (const QString& file : files[0].toStringList())
            EXPECT_TRUE(file.startsWith(folder.path("next-"))) << file.toStdString();
}

// The file grows from 4 to 13 bytes between the first two looks, so the second must not report it
// yet. Once it stays the same it is reported, and further looks do not repeat it. The text file is
// passed over.
TEST(ScanFolderTest, AFileIsTakenWhenNobodyWritesItAnyMore) {
    const TestInstallation installation;
    ScanFolder folder;
    QSignalSpy arrived(&folder, &ScanFolder::Arrived);
    folder.Start(installation.path());
    WriteFile(installation.path("scan.jpg"), "half");
    WriteFile(installation.path("notes.txt"), "no picture");
    folder.Look();
    WriteFile(installation.path("scan.jpg"), "half and half");
    folder.Look();
    EXPECT_EQ(arrived.size(), 0);
    folder.Look();
    folder.Look();
    ASSERT_EQ(arrived.size(), 1) << "and only once";
    EXPECT_EQ(arrived[0][0].toString(), installation.path("scan.jpg"));
}

TEST(KeptFilesTest, WhatAWindowHasLeftComesBack) {
    const TestInstallation installation;
    const QString place = installation.path("watched");
    QDir().mkpath(place);
    const auto write = [&](const QString& name) {
        WriteFile(place + '/' + name, name.toUtf8());
        return place + '/' + name;
    };
    const auto folders = [&] { return QDir(place).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(); };
    auto dead = std::make_unique<KeptFiles>(place);
    // Both files have the same name. The second must not overwrite the first.
    const QString first = dead->Take(write("a.jpg")), second = dead->Take(write("a.jpg"));
    EXPECT_NE(first, second);
    EXPECT_TRUE(QFile::exists(first) && QFile::exists(second));

    KeptFiles next(place);
    EXPECT_TRUE(next.Left().isEmpty()) << "its window lives";
    // The owner is noted while the object lives. Its destruction then turns the files into ones
    // that were left.
    dead->SetOwner("Berg, Anna");
    dead.reset();
    // The temporary object ends with this statement and has no owner, so b.jpg is left without a
    // name.
    KeptFiles(place).Take(write("b.jpg"));  // a file of another patient
    ASSERT_EQ(next.Left().size(), 2);
    const QList<LeftFiles> left = next.Left();
    // The order of the groups is open. If the first has no owner, isEmpty() gives 1 and picks the
    // second; otherwise it gives 0.
    const LeftFiles annas = left[left[0].whose.isEmpty()];
    EXPECT_EQ(annas.whose, "Berg, Anna");
    EXPECT_EQ(annas.day, QDate::currentDate());
    EXPECT_EQ(annas.count, 2);
    const QStringList files = next.TakeLeft(annas);
    ASSERT_EQ(files.size(), 2);
    EXPECT_EQ(folders(), 2);
    EXPECT_EQ(next.PutAside(files[0]), place + "/Failed Import/a.jpg");
    // Anna's files now belong to this window, so just b.jpg is still offered.
    ASSERT_EQ(next.Left().size(), 1);
    EXPECT_EQ(next.Left()[0].count, 1);
}

TEST(VideoCaptureTest, TheModuleGetsTheFolderForItsStills) {
    const TestInstallation folder;
    CaptureStills(folder.path() + '/', "stills.dll");
    EXPECT_EQ(QDir(folder.path()).entryList({"*.bmp"}).size(), 2);
    // Nothing is expected of a missing module except that the call returns.
    CaptureStills(folder.path() + '/', "absent.dll");
}
