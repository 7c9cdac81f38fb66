// Studies of older installations: their text tables, and how they move into the study database.
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QCryptographicHash>
#include <QDir>
#include <QDirIterator>
#include <QElapsedTimer>

#include "TestArchive.h"
#include "core/Files.h"
#include "core/Texts.h"
#include "database/legacy/Migration.h"
#include "database/legacy/PacsDataBase.h"
#include "database/legacy/TableLines.h"
#include "support/FileContent.h"
#include "support/Phantom.h"

namespace {

const QString cyrillic = QString::fromUtf8("Сорокина^Анна");

// An old database with two studies. Their files are in the image box of the new database, which does not know
// them.
class LegacyTest : public testing::Test {
protected:
    // Registers three files for each name. The tests rely on the order: paths 0 to 2 belong to
    // studies[0] with the Cyrillic name, 3 to 5 to studies[1].
    LegacyTest() {
        for (const QString& name : {cyrillic, QStringLiteral("Berg^Ole")}) {
            Phantom phantom(Phantom::CT);
            phantom.patientName = name;
            // Commas separate the fields of the old tables, so this ID and the description below
            // check that a comma within a value survives.
            phantom.patientId = name == cyrillic ? "12,b" : "34";
            phantom.studyDescription = "Head, neck";
            phantom.slices = 3;
            for (const QString& file : phantom.write(archive.installation.path("source"))) {
                old.Filename = file;
                EXPECT_TRUE(old.RegisterImage());
                paths << old.FilenameInDatabase();
            }
            studies << phantom.studyUid;
        }
    }

    // Runs a migration to its end and keeps its counts and failed paths for the test. With cancel
    // it stops at the first progress that reports finished images.
    Migration::Outcome migrate(bool cancel = false) {
        Migration work(folder);
        std::optional<Migration::Outcome> outcome;
        QObject::connect(&work, &Migration::Finished, [&](auto ended) { outcome = ended; });
        // done includes the images that the new database had before. With 6 done and 1 before,
        // taken is 5.
        QObject::connect(&work, &Migration::Progress, [&](int done, int before, int) {
            taken = done - before;
            skipped = before;
            if (cancel && done > 0) work.Cancel();
        });
        work.Start();
        QElapsedTimer elapsed;
        elapsed.start();
        // Events have to be processed for the work to report its end. After 60 seconds without an
        // outcome the loop stops and value() below throws, so the test fails instead of hanging.
        while (!outcome && elapsed.elapsed() < 60000)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 100);
        failed = work.Failed();
        return outcome.value();
    }

    QByteArray checksums() const {
        QCryptographicHash hash(QCryptographicHash::Sha256);
        for (const QString& path : paths) hash.addData(contentOf(path));
        return hash.result();
    }

    // The order of the members matters: folder is built from archive, and old from both.
    TestArchive archive;
    const QString folder = archive.installation.path("old") + '/';
    TPACSDatabaseClass old{folder, archive.boxFolder};
    QStringList studies, paths, failed;
    int taken = 0, skipped = 0;
};

}  // namespace

TEST(LegacyTables, LinesAreReadAsTheyWereWritten) {
    // The byte 0x7F stands for a comma within a field. The literal is split behind it because the
    // following b would otherwise be read as a further hex digit.
    const TStudyDirFields study = ParseStudyDirLine(
        QString::fromUtf8("1.2,20040131,101112,12\x7F"
                          "b,19600229,{{1057\\1086\\}}^,Holm,A-1,CT\\MR,,m ,§20050102,markedbylorimer"));
    EXPECT_EQ(study.StudyInstanceUID, "1.2");
    EXPECT_EQ(ReadLegacyText(study.PatientID), "12,b");
    // 1057 and 1086 are decimal code points, U+0421 and U+043E. The x in the next line makes the
    // group invalid, and such text stays as it is.
    EXPECT_EQ(ReadLegacyText("{{1057\\1086\\}}"), QString::fromUtf8("Со"));
    EXPECT_EQ(ReadLegacyText("{{10x57\\}}"), "{{10x57\\}}");
    EXPECT_EQ(study.StudyDescription, "");
    EXPECT_EQ(study.PatientSex, "M");
    EXPECT_EQ(study.RegistrationDate, "20050102");
    EXPECT_TRUE(study.LockFlag);
    EXPECT_FALSE(study.ReadFlag);
    // A line with fewer fields than usual leaves the missing ones empty.
    EXPECT_EQ(ParseImageDirLine("1,2,1.2.3").ImageType, "");
}

TEST_F(LegacyTest, FindsAndMarksStudies) {
    QStringList found;
    TStudyInfo filter;
    filter.PatientName = cyrillic;
    old.StudyLevelFind(filter, found);
    EXPECT_EQ(found, QStringList(studies[0]));
    old.UpdateLockFlag(studies[0], true);
    old.UpdateReadFlag(studies[0], true);

    // A second object has to read the tables from disc, so it shows whether the marks were written
    // and not just kept in memory by old.
    TPACSDatabaseClass again(folder, archive.boxFolder);
    ASSERT_TRUE(again.SetStudyInstanceUID(studies[0]));
    const TStudyInfo& study = again.getStudyInfo();
    EXPECT_EQ(study.PatientName, cyrillic);
    EXPECT_TRUE(study.Locked && study.Read);
    QStringList series;
    again.getAllSerInstUIDs(studies[0], series, false, true);
    ASSERT_EQ(series.size(), 1);
    // With this set the names come with their full path and can be compared with paths.
    again.PathToFileNames = true;
    ASSERT_TRUE(again.SetSeriesInstanceUID(series[0]));
    EXPECT_EQ(again.getFileNamesInSeries(), paths.mid(0, 3));
    again.SetImageSortType(stRevInstanceNo);
    EXPECT_EQ(again.getFileNamesInSeries().first(), paths[2]);
}

TEST_F(LegacyTest, DeletesFilesWithTheirLines) {
    QString study, series, sop;
    for (int image = 0; image < 3; ++image) {
        EXPECT_TRUE(QFile::exists(paths[image]));
        old.GetUIDsFromFilename(paths[image], study, series, sop);
        EXPECT_TRUE(old.DeleteImage(study, series, sop));
        EXPECT_FALSE(QFile::exists(paths[image]));
    }
    QStringList left;
    old.getAllSUIDsInDB(left);  // studies without images are left out
    EXPECT_EQ(left, QStringList(studies[1]));
    EXPECT_FALSE(QDir(archive.boxFolder + studies[0]).exists());
    // Joined to the box folder, this name would lead to its parent. It must be refused, and the
    // other study's files must stay.
    EXPECT_FALSE(old.DeleteStudy(".."));
    EXPECT_TRUE(QFile::exists(paths[4]));
}

TEST_F(LegacyTest, StudiesMoveOverWithNamesAndMarksAndFilesStayAsTheyAre) {
    old.UpdateLockFlag(studies[0], true);
    old.UpdateReadFlag(studies[0], true);
    const QByteArray before = checksums();
    // One of the six files is entered beforehand, so the migration has five left to take.
    const auto received =
        PlaceFile(paths[0], {archive.boxFolder, false});  // while the old program was still in use
    ASSERT_TRUE(received && EnterRows(*received));
    ASSERT_EQ(migrate(), Migration::Done);
    EXPECT_EQ(taken, 5);
    EXPECT_TRUE(failed.isEmpty());
    EXPECT_EQ(checksums(), before);
    // The columns are run together: 113 at the end means locked, read and three images; 003 means
    // neither mark and three images.
    EXPECT_EQ(archive.look(
                  "SELECT patient_name || patient_id || study_description || locked || read || COUNT(*) FROM "
                  "image "
                  "JOIN series USING (series_iuid) JOIN study USING (study_iuid) JOIN patient USING "
                  "(local_patient_id) GROUP BY study_iuid ORDER BY patient_id"),
              QStringList({cyrillic + "12,bHead, neck113", "Berg^Ole34Head, neck003"}));
    EXPECT_EQ(migrate(), Migration::NoTable);  // the migration is not offered again
    EXPECT_TRUE(QFile::exists(folder + "LRStudy.dir.imported.bak"));
}

// The new database was made from the files before the old one was taken over.
TEST_F(LegacyTest, MarksCountForStudiesThatAreThereAlready) {
    Phantom later(Phantom::CT);
    later.studyUid = studies[1];
    later.slices = 1;
    for (const QString& study : std::as_const(studies)) {
        old.UpdateLockFlag(study, true);
        old.UpdateReadFlag(study, true);
    }
    // The six old files and one new image of the second study are entered first, so the migration
    // finds its images there already and has just the marks to bring.
    for (const QString& file : paths + later.write(archive.installation.path("later"))) {
        const auto placed = PlaceFile(file, {archive.boxFolder, false});
        ASSERT_TRUE(placed && EnterRows(*placed));
    }
    ASSERT_EQ(migrate(), Migration::Done);
    EXPECT_EQ(skipped, 6);
    // The second study has got an image since, so it counts as unread.
    const QString marks = "SELECT locked || read FROM study ORDER BY study_iuid = '" + studies[1] + "'";
    EXPECT_EQ(archive.look(qPrintable(marks)), QStringList({"11", "10"}));
}

TEST_F(LegacyTest, AStoppedMigrationGoesOnWithTheRest) {
    ASSERT_EQ(migrate(true), Migration::Cancelled);
    // Three images are one study: the stop has left the second study untouched.
    EXPECT_EQ(taken, 3);
    QFile::remove(paths[5]);
    ASSERT_EQ(migrate(), Migration::Done);
    EXPECT_EQ(skipped, 3);
    EXPECT_EQ(failed, QStringList(paths[5]));
    // Three images from the first run and two from the second; the removed file gets no row.
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM image"), QStringList("5"));
}

TEST_F(LegacyTest, AStudyWithoutAnyFileStaysBehind) {
    for (int image = 3; image < 6; ++image) QFile::remove(paths[image]);
    ASSERT_EQ(migrate(), Migration::Done);
    EXPECT_EQ(failed.size(), 3);
    EXPECT_EQ(archive.look("SELECT study_iuid FROM study"), QStringList(studies[0]));
}

TEST_F(LegacyTest, WhereATableIsLostTheFilesCount) {
    // One study loses its list of series, the other gets an empty list of images. Both losses must
    // be made good from the files in the box, with no path reported as failed.
    ASSERT_TRUE(QFile::remove(folder + studies[0] + "/Series.dir"));
    QFile images(folder + studies[1] + '/' + paths[3].section('/', -2, -2) + "/Image.dir");
    ASSERT_TRUE(images.exists() && images.resize(0));
    ASSERT_EQ(migrate(), Migration::Done);
    EXPECT_EQ(taken, 6);
    EXPECT_EQ(failed, QStringList());
}

TEST_F(LegacyTest, InAnotherImageBoxNothingIsTakenForDone) {
    for (const QString& study : std::as_const(studies))
        ASSERT_TRUE(QDir(archive.boxFolder + study).removeRecursively());
    // A file of a foreign study keeps the box from being empty, so NoFiles must come from the lack
    // of the old studies' own files.
    Phantom(Phantom::MR).write(archive.boxFolder + "1.2.3.4/1.2.3.5");
    EXPECT_EQ(migrate(), Migration::NoFiles);
    // The table keeps its name, so a later migration with the right box is still possible.
    EXPECT_TRUE(QFile::exists(folder + "LRStudy.dir"));
}
