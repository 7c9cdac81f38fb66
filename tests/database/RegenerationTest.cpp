/*
 * Runs regenerations of the study database against real files in an image box and checks what
 * becomes of rows, marks and files. The fixture registers two studies, a test then changes rows or
 * files, and regenerate() drives the event loop until the work reports its outcome. Afterwards
 * failed and cutOff hold the paths it named, and patientsAndImages() shows what the tables
 * contain. The last two tests go without regenerate(): one renews a single study, the other opens
 * the database anew to recover a study put aside.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QFile>

#include "TestArchive.h"
#include "database/Regeneration.h"
#include "platform/Folders.h"
#include "support/Phantom.h"

namespace {

// Two studies of real files in the image box.
class RegenerationTest : public testing::Test {
protected:
    // files 0 to 2 belong to studies[0], Holm, and 3 to 5 to studies[1], Berg. The tests choose
    // what to damage by these numbers.
    RegenerationTest() {
        for (const char* name : {"Holm^Ida", "Berg^Ole"}) {
            Phantom phantom(Phantom::CT);
            phantom.patientName = name;
            phantom.patientId = name;
            phantom.slices = 3;
            const PlacingOptions options{archive.boxFolder, false};
            for (const QString& file : phantom.write(archive.installation.path(name))) {
                const auto placed = PlaceFile(file, options);
                EXPECT_TRUE(placed && EnterRows(*placed));
                files << placed->path;
            }
            studies << phantom.studyUid;
        }
    }

    // Runs a regeneration to its end and returns the outcome.
    Regeneration::Outcome regenerate(bool cancel = false) {
        Regeneration work;
        std::optional<Regeneration::Outcome> outcome;
        QObject::connect(&work, &Regeneration::Finished, [&](auto ended) { outcome = ended; });
        work.Start();
        if (cancel) work.Cancel();
        QElapsedTimer elapsed;
        elapsed.start();
        // Without an outcome within 60 seconds value() below throws, so the test fails instead of
        // hanging.
        while (!outcome && elapsed.elapsed() < 60000)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 100);
        failed = work.Failed();
        cutOff = work.CutOff();
        return outcome.value();
    }
    // The inner joins drop a study without images, so a study row alone does not appear here.
    QStringList patientsAndImages() {
        return archive.look(
            "SELECT patient_name || ' ' || COUNT(*) FROM image JOIN series USING (series_iuid) "
            "JOIN study USING (study_iuid) JOIN patient USING (local_patient_id) GROUP BY study_iuid "
            "ORDER BY patient_name");
    }

    TestArchive archive;
    QStringList studies, files, failed, cutOff;
};

}  // namespace

TEST_F(RegenerationTest, LostRowsComeBackFromTheFiles) {
    archive.connection.ClearSQLiteDB();
    EXPECT_EQ(regenerate(), Regeneration::Done);
    EXPECT_EQ(patientsAndImages(), QStringList({"Berg^Ole 3", "Holm^Ida 3"}));
    // The cached rows must be filled again as well, not just the tables.
    EXPECT_EQ(archive.connection.ORMCache().KVListStudy.size(), 2);
    EXPECT_EQ(failed, QStringList());
}

TEST_F(RegenerationTest, MarksStayAndRowsWithoutFileGo) {
    archive.database.UpdateLockFlag(studies[0], true);
    archive.database.UpdateReadFlag(studies[0], true);
    // Sorting by locked puts the marked study first, so the same row is read before and after.
    const char* const marks = "SELECT read || locked || created_time FROM study ORDER BY locked DESC LIMIT 1";
    const QStringList before = archive.look(marks);
    ASSERT_TRUE(QFile::remove(files[1]));
    ASSERT_TRUE(QDir(archive.boxFolder + studies[1]).removeRecursively());
    EXPECT_EQ(regenerate(), Regeneration::Done);
    EXPECT_EQ(patientsAndImages(), QStringList("Holm^Ida 2"));
    EXPECT_EQ(archive.look(marks), before);
    // The patient of the removed study must go too, as no study refers to him any more.
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM patient"), QStringList("1"));
}

TEST_F(RegenerationTest, FilesInAWrongPlaceGoToTheirOwnAndUnreadableOnesAreNamed) {
    archive.connection.ClearSQLiteDB();
    // The file now lies directly in the box, without study and series folder. The regeneration
    // must put it back to files[0] and still count three images.
    ASSERT_TRUE(QFile::rename(files[0], archive.boxFolder + "loose.dcm"));
    const QString damaged = archive.boxFolder + studies[1] + "/damaged.dcm";
    QFile file(damaged);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("no image");
    file.close();
    EXPECT_EQ(regenerate(), Regeneration::Done);
    EXPECT_TRUE(QFile::exists(files[0]));
    EXPECT_EQ(patientsAndImages(), QStringList({"Berg^Ole 3", "Holm^Ida 3"}));
    EXPECT_EQ(failed, QStringList(damaged));
    EXPECT_TRUE(QFile::exists(damaged));
}

TEST_F(RegenerationTest, CutOffFilesAreNamedAndStay) {
    // Just the end is missing, so the header can still be read. The image keeps its row and is
    // named in cutOff, not in failed.
    ASSERT_TRUE(QFile::resize(files[1], QFileInfo(files[1]).size() - 100));
    EXPECT_EQ(regenerate(), Regeneration::Done);
    EXPECT_EQ(cutOff, QStringList(files[1]));
    EXPECT_TRUE(failed.isEmpty());
    EXPECT_EQ(patientsAndImages(), QStringList({"Berg^Ole 3", "Holm^Ida 3"}));
}

TEST_F(RegenerationTest, OldStudiesStayOldForTheCleanUp) {
    const QDateTime longAgo(QDate(2020, 1, 1), QTime(10, 0));
    // Rows and files both get a date in 2020. The regeneration must not make the studies look
    // newly created, or they would escape the clean-up.
    DatabaseFile(archive.installation.path("db")).execute("UPDATE study SET created_time = '2020-01-01'");
    for (const QString& path : files) {
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::ReadWrite) && file.setFileTime(longAgo, QFile::FileModificationTime));
    }
    EXPECT_EQ(regenerate(), Regeneration::Done);
    EXPECT_EQ(archive.connection.GetStudiesForOverflowManagement(30).size(), 2);
}

TEST_F(RegenerationTest, AnEmptyFolderAndACancelTakeNothingAway) {
    EXPECT_EQ(regenerate(true), Regeneration::Cancelled);
    EXPECT_EQ(patientsAndImages().size(), 2);
    // The disc with the images is not connected.
    ASSERT_TRUE(QDir().rename(archive.boxFolder, archive.installation.path("away")));
    // A missing folder must not be taken for deleted files, or the rows of both studies would be
    // lost.
    EXPECT_EQ(regenerate(), Regeneration::NoFiles);
    EXPECT_EQ(patientsAndImages().size(), 2);
}

// A server that was killed before it could refuse an object has left its file.
TEST_F(RegenerationTest, AFileWithoutARowTakesNoSeriesFromItsStudy) {
    Phantom other(Phantom::CT);
    other.studyUid = studies[0] + ".1";
    // The foreign file claims a series UID that studies[0] already owns. Renewing the other study
    // must not move that series or its three images.
    other.seriesUid = files[0].section('/', -2, -2);
    other.slices = 1;
    const QString place = archive.boxFolder + other.studyUid + '/' + other.seriesUid;
    other.write(place);
    const ImageBox box(archive.boxFolder);
    archive.connection.RenewStudy(other.studyUid, Regeneration::ReadStudy(box, other.studyUid));
    EXPECT_EQ(patientsAndImages(), QStringList({"Berg^Ole 3", "Holm^Ida 3"}));
}

// The program was killed while it sent a study to the server again. Some files are stored again, others are
// still put aside.
TEST_F(RegenerationTest, AStudyPutAsideComesBackWithAllItsFiles) {
    archive.database.UpdateLockFlag(studies[0], true);
    const QString folder = archive.connection.PutAside(studies[0]);
    ASSERT_TRUE(QDir(folder).exists());
    EXPECT_EQ(patientsAndImages(), QStringList("Berg^Ole 3"));
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM study WHERE locked"), QStringList("1")) << "the study stays";
    ASSERT_TRUE(QDir().mkpath(QFileInfo(files[0]).path()));
    // The three files now differ: the first is whole in its place, the second will hold just the
    // word half, and the third exists in no place but the folder put aside.
    ASSERT_TRUE(QFile::copy(folder + files[0].section('/', -2), files[0]));
    QFile half(files[1]);
    ASSERT_TRUE(half.open(QFile::WriteOnly));
    half.write("half");
    half.close();

    ASSERT_TRUE(QDir().mkpath(Folders::run()));  // the folder of the locks
    FreeAllSingletons();                         // the next start
    // A new adapter is given the same folders, as at a program start. No call asks for the
    // recovery; it has to follow from opening the database.
    TSQLiteAdapter database;
    database.SetIBDirectory(archive.boxFolder);
    database.SetDBDirectory(archive.installation.path("db"));
    EXPECT_EQ(patientsAndImages(), QStringList({"Berg^Ole 3", "Holm^Ida 3"}));
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM study WHERE locked"), QStringList("1"));
    // The size tells whole images from the four bytes written above.
    for (const QString& file : files) EXPECT_GT(QFileInfo(file).size(), 1000) << file.toStdString();
    EXPECT_FALSE(QFileInfo::exists(folder));
}
