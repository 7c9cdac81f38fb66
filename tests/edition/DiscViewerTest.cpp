/*
 * Builds a temporary viewer disc from the built Pellam folder and a phantom study, then runs the
 * viewer on it or inspects the files it ships with. SetUp lays out the disc and an environment
 * whose home folder is empty. Start launches the program in it and waits for its log, and Left
 * lists the files found in that home, which is how the tests see traces on the machine. The last
 * two tests read the built folder directly and start no process.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>

#include "core/Texts.h"
#include "dicom/DcmDirObj.h"
#include "support/Phantom.h"

namespace {

// A disc with one study and its viewer, and the home folder of somebody who has never used it.
class DiscViewer : public testing::Test {
protected:
    void SetUp() override {
        const QString built = QCoreApplication::applicationDirPath() + "/Pellam/";
        ASSERT_TRUE(QDir(disc.path()).mkdir("Library"));
        // Links are enough for most files and save copying. Library is left out because it must be
        // a real folder, in which single entries can be replaced.
        for (const QString& name : QDir(built).entryList(QDir::AllEntries | QDir::NoDotAndDotDot))
            if (name != "Library") QFile::link(built + name, disc.filePath(name));
        // The programs look for the disc around their own file.
        for (const char* program : {"Pellam", "Library/Viewer"}) {
            // "Pellam" is a link by now, so it is removed first, because QFile::copy does not
            // overwrite. "Library/Viewer" does not exist yet. Its copy has to be made before the
            // next loop, whose link of the same name then fails and leaves the copy in place.
            QFile::remove(disc.filePath(program));
            ASSERT_TRUE(QFile::copy(built + program, disc.filePath(program)));
        }
        for (const QString& name : QDir(built + "Library").entryList(QDir::AllEntries | QDir::NoDotAndDotDot))
            QFile::link(built + "Library/" + name, disc.filePath("Library/" + name));

        Phantom phantom(Phantom::CT);
        TdcmDirObj directory;
        int number = 0;
        for (const QString& file : phantom.write(disc.filePath("DICOM"))) {
            // The files become DICOM/I1, DICOM/I2 and so on, and the directory gets them as
            // DICOM\I1, since a DICOMDIR separates the parts of a file's path with backslashes.
            const QString name = "DICOM/I" + QString::number(++number);
            ASSERT_TRUE(QFile::rename(file, disc.filePath(name)));
            TdcmHdrObj header(disc.filePath(name));
            directory.AddDatasetToDir(header, QString(name).replace('/', '\\'));
        }
        ASSERT_TRUE(directory.WriteToFile(disc.filePath("DICOMDIR")));

        environment = QProcessEnvironment::systemEnvironment();
        // With the XDG variables set, caches and settings could go to folders outside the
        // temporary home, where Left() does not look. Without them the defaults below HOME apply.
        for (const char* name : {"TESSARO_ROOT", "XDG_CACHE_HOME", "XDG_CONFIG_HOME", "XDG_RUNTIME_DIR"})
            environment.remove(name);
        environment.insert("HOME", home.path());
        // The screen description lies in a folder of its own, not in home, because Left() would
        // otherwise count it as something the viewer left behind.
        QFile file(settings.filePath("screen.json"));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(R"({"screens": [{"name": "0", "x": 0, "y": 0, "width": 1600, "height": 1000}]})");
        environment.insert("QT_QPA_PLATFORM", "offscreen:configfile=" + file.fileName());
    }

    // Returns once a new log names the database, or after 60 seconds with a failure that shows the
    // program's error output. A failed ASSERT in here ends only this helper, not the test that
    // called it.
    void Start(QProcess& viewer) {
        viewer.setProcessEnvironment(environment);
        viewer.start(disc.filePath("Pellam"), {});
        ASSERT_TRUE(viewer.waitForStarted());
        // The viewer logs its database once its windows are open.
        const auto isReady = [this, before = Left("*.log")] {
            QDirIterator logs(home.path(), {"*.log"}, QDir::Files | QDir::Hidden,
                              QDirIterator::Subdirectories);
            while (logs.hasNext()) {
                QFile log(logs.next());
                // Logs that were there when the wait began do not count, so that one from an
                // earlier run cannot pass for this viewer's.
                if (!before.contains(log.fileName()) && log.open(QFile::ReadOnly) &&
                    DecodeFileText(log.readAll()).contains("Database [direct]"))
                    return true;
            }
            return false;
        };
        EXPECT_TRUE(QTest::qWaitFor(isReady, 60000)) << viewer.readAllStandardError().toStdString();
    }
    // Searches the home folder at all depths, hidden files included. Only files are listed, so
    // empty folders do not count as something left.
    QStringList Left(const QString& mask = "*") const {
        QStringList files;
        QDirIterator entries(home.path(), {mask}, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
        while (entries.hasNext()) files << entries.next();
        return files;
    }

    const QTemporaryDir disc, home, settings;
    QProcessEnvironment environment;
};

}  // namespace

TEST_F(DiscViewer, LeavesNothingOnTheMachineAlsoWhenItIsKilled) {
    QProcess killed;
    Start(killed);
    EXPECT_TRUE(Left("*.dcm").isEmpty() && Left("I1").isEmpty()) << "images stay on the disc";
    // The killed process gets no chance to clear up after itself. The files therefore may go a
    // little after its end, and the next check polls for up to 60 seconds.
    killed.kill();
    ASSERT_TRUE(killed.waitForFinished(60000));
    EXPECT_TRUE(QTest::qWaitFor([this] { return Left().isEmpty(); }, 60000)) << "its starter clears up";

    QProcess viewer;
    Start(viewer);
    viewer.terminate();
    ASSERT_TRUE(viewer.waitForFinished(60000));
    EXPECT_EQ(viewer.exitStatus(), QProcess::NormalExit);
    // After terminate() there is no such grace: the home must be empty as soon as the process has
    // finished.
    EXPECT_EQ(Left(), QStringList());
}

TEST_F(DiscViewer, WaitsForOneThatIsEndingWithoutAWindow) {
    // This is the default cache folder below HOME, which applies because SetUp removes
    // XDG_CACHE_HOME. The lock's name holds the user's number, so it must be made with getuid() to
    // be the one the viewer tries.
    const QString run = home.filePath(".cache/Pellam/Run/");
    ASSERT_TRUE(QDir().mkpath(run));
    QFile lock(run + "Tessaro." + QString::number(getuid()) + ".lock");
    ASSERT_TRUE(lock.open(QFile::ReadWrite));
    // Zero for start and length means the whole file, and F_OFD_SETLK requires l_pid to be zero,
    // too. Such a lock belongs to the open file and not to the process, so closing the file gives
    // it up.
    struct flock whole = {};
    whole.l_type = F_WRLCK;
    ASSERT_EQ(fcntl(lock.handle(), F_OFD_SETLK, &whole), 0);

    // The lock belongs to a viewer that is ending. It is given up as soon as the new viewer has tried to take
    // it.
    QProcess viewer;
    QTimer ending;
    ending.callOnTimeout([&] {
        // The entries in /proc/<pid>/fd are links to the files a process has open. As soon as one
        // of them points to the lock file, the new viewer has opened it, and the test closes its
        // own handle.
        const QDir open("/proc/" + QString::number(viewer.processId()) + "/fd");
        for (const QFileInfo& file : open.entryInfoList(QDir::Files | QDir::System))
            if (file.symLinkTarget() == lock.fileName()) lock.close();
    });
    // The timer fires while Start() waits, because qWaitFor processes events. It must therefore
    // run before Start() is called.
    ending.start(10);
    Start(viewer);
    viewer.terminate();
    EXPECT_TRUE(viewer.waitForFinished(60000));
}

TEST_F(DiscViewer, TheStarterNeedsOnlyTheComputersOwnLibraries) {
    QProcess objdump;
    objdump.start("objdump", {"-p", disc.filePath("Pellam")});
    ASSERT_TRUE(objdump.waitForFinished(60000));
    const QString needed = objdump.readAll();
    // Without this check, empty output from objdump would pass the test, since it names no foreign
    // library either.
    ASSERT_TRUE(needed.contains("libc.so.6"));
    // The possessive "++" takes all the spaces and gives none back. With a plain "+", the match
    // could end one space earlier, where the lookahead sees a space instead of "libc." and even
    // libc.so.6 would count as foreign.
    static const QRegularExpression foreign("NEEDED\\s++(?!libc\\.|libm\\.|ld-linux)");
    EXPECT_FALSE(needed.contains(foreign)) << qPrintable(needed);
}

TEST_F(DiscViewer, ItsLibrariesNameNoFolderOfThisMachine) {
    QStringList files;
    for (const QFileInfo& file : QDir(disc.filePath("Library")).entryInfoList({"*.so*"}, QDir::Files))
        files << file.filePath();
    QProcess objdump;
    objdump.start("objdump", QStringList{"-p"} + files);
    ASSERT_TRUE(objdump.waitForFinished(60000));
    const QString headers = objdump.readAll();
    ASSERT_TRUE(headers.contains("NEEDED"));
    // Both entries hold folders in which the loader searches for libraries, so one left from the
    // build would name a folder of the building machine.
    EXPECT_FALSE(headers.contains("RPATH") || headers.contains("RUNPATH"));
}

TEST_F(DiscViewer, IsReadFromTheDiscInOrder) {
    const QDir library(QCoreApplication::applicationDirPath() + "/Pellam/Library");
    QFile list(library.filePath("ReadFirst.txt"));
    ASSERT_TRUE(list.open(QFile::ReadOnly));
    // The list has one file name per line, relative to the Library folder.
    const QStringList names = QString::fromUtf8(list.readAll()).split('\n', Qt::SkipEmptyParts);
    for (const char* name : {"Viewer", "libtolvane.so", "libQt6Widgets.so.6"})
        EXPECT_TRUE(names.contains(name)) << name;
    EXPECT_FALSE(names.contains("libpdfreader.so")) << "few studies have a document";
    // Each listed name must exist in the built folder, so a library that is renamed or dropped has
    // to be changed in the list as well.
    for (const QString& name : names) EXPECT_TRUE(library.exists(name)) << qPrintable(name);
}

TEST_F(DiscViewer, CarriesOnlyWhatItNeeds) {
    const QDir library(QCoreApplication::applicationDirPath() + "/Pellam/Library");
    // The dot in "libcurl.*" matters: it matches libcurl.so.4 but not a name such as
    // libcurl-gnutls.so.4.
    EXPECT_EQ(library.entryList({"libav*", "libx26*", "libgmime*", "libcurl.*", "libdcmnet*"}),
              QStringList());
    for (const char* name : {"dicom.dic", "Licences"}) EXPECT_TRUE(library.exists(name)) << name;
    EXPECT_EQ(library.entryList({"libglib*", "libgobject*", "libgio*", "libcrypto*", "libssl*"}),
              QStringList())
        << "these fit each other, so all are the computer's";
    EXPECT_TRUE(QFile::exists(library.filePath("../CD-Viewer-Manual.pdf")));
}
