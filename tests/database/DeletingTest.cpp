/*
 * Checks that deleting images, series and studies keeps the files in the image box, the rows in
 * the database and the loaded model in step. Most tests change a small archive and then compare
 * the count of files with the count of rows. Files on their way out pass through the folder
 * .deleted in the box, which is why some tests block that folder or fill it as an interrupted run
 * would. Others write through a second database connection, in the role of another program, and
 * then reload the model, because it does not follow such changes by itself.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QDir>
#include <QFile>
#include <csignal>
#include <thread>

#include "TestArchive.h"
#include "core/FolderContents.h"
#include "core/Workers.h"
#include "database/DeletedFiles.h"
#include "database/DiscReserve.h"
#include "database/ImageBox.h"
#include "database/StudyReading.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"

namespace {

// Two studies of one patient, the first with two series of two images.
class Deleting : public testing::Test {
protected:
    Deleting() {
        // Four images here and one in the second study give the five files and rows from which the
        // tests start.
        for (int series : {1, 2})
            for (int image : {1, 2}) archive.enter(TestArchive::object(1, series, image));
        TStudyInfo other = TestArchive::object(2, 1, 1);
        // Sharing the patient lets a test show that the patient's row outlives the first study and
        // goes with the last.
        other.PatientID = "P1";
        archive.enter(other);
    }

    // The numbers of files and rows, which must always agree.
    QString stock() {
        // Workers may still be busy with files after a deletion has returned, so the count waits
        // for them.
        Workers().waitForDone();
        QStringList files;
        // The scan goes into subfolders and also counts what lies in .deleted, so files that were
        // put aside but not removed show up as a surplus.
        ScanSubFolder(archive.boxFolder, "*.dcm", files);
        // The joins drop an image that lacks its series, study or patient, so the number covers
        // complete chains of rows only.
        const QStringList rows = archive.look(
            "SELECT COUNT(*) FROM image JOIN series USING (series_iuid) "
            "JOIN study USING (study_iuid) JOIN patient USING (local_patient_id)");
        return QStringLiteral("%1 files, %2 rows").arg(files.size()).arg(rows.first());
    }

    TestArchive archive;
};

}  // namespace

TEST_F(Deleting, TakesFilesAndRowsTogether) {
    EXPECT_EQ(stock(), "5 files, 5 rows");
    const QString study = TestArchive::studyUid(1);
    // The steps go from the smallest unit to the largest: one image leaves 4, the second series
    // with its two images leaves 2, and the rest of the study leaves 1.
    ASSERT_TRUE(
        archive.database.DeleteImage(study, TestArchive::seriesUid(1, 1), TestArchive::sopUid(1, 1, 1)));
    EXPECT_EQ(stock(), "4 files, 4 rows");
    ASSERT_TRUE(archive.database.DeleteSeries(study, TestArchive::seriesUid(1, 2)));
    EXPECT_EQ(stock(), "2 files, 2 rows");
    ASSERT_TRUE(archive.database.DeleteStudy(study));
    EXPECT_EQ(stock(), "1 files, 1 rows") << "the patient's other study";
    EXPECT_FALSE(archive.database.SetStudyInstanceUID(study));
    ASSERT_TRUE(archive.database.DeleteStudy(TestArchive::studyUid(2)));
    // With the last study gone, neither the patient's row nor an entry in the cache may remain.
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM patient"), QStringList("0"));
    EXPECT_TRUE(archive.connection.ORMCache().KVListStudy.isEmpty());
}

TEST_F(Deleting, LeavesRoomForTheNextDeletion) {
    const QString reserve = DatabaseFile::pathIn(archive.connection.DatabaseDir()) + "-reserve";
    QFile::remove(reserve);  // the first deletion on a full disc removes it, too
    ASSERT_TRUE(archive.database.DeleteStudy(TestArchive::studyUid(2)));
    Workers().waitForDone();
    // The deletion must have created the reserve again, with at least 1 MiB.
    EXPECT_GE(QFileInfo(reserve).size(), 1 << 20);
}

TEST_F(Deleting, AReserveThatCannotGrowStays) {
    const QString reserve = DatabaseFile::pathIn(archive.connection.DatabaseDir()) + "-reserve";
    QFile::resize(reserve, 2 << 20);
    // A limit for the size of files has the same effect as a disc that others fill meanwhile.
    rlimit before;
    // The former limit and signal handler are kept, because both apply to the whole process and
    // would disturb later tests.
    getrlimit(RLIMIT_FSIZE, &before);
    // By default SIGXFSZ ends the process when a write exceeds the limit. Ignored, it lets the
    // write fail with an error that the code under test can handle.
    const auto signalBefore = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered, to 4 MiB. The hard limit stays as it was, since an ordinary
    // process could not raise it again afterwards.
    const rlimit small{4 << 20, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    DiscReserve(archive.connection.DatabaseDir()).keep();
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, signalBefore);
    // The reserve must have exactly its former 2 MiB, neither removed nor left partly grown.
    EXPECT_EQ(QFileInfo(reserve).size(), 2 << 20);
}

TEST_F(Deleting, ChangesNothingWhenFilesCannotBeMoved) {
    // A plain file with the name of the folder for deleted files prevents that folder from being
    // created, so nothing can be moved there.
    QFile inTheWay(archive.boxFolder + ".deleted");
    ASSERT_TRUE(inTheWay.open(QIODevice::WriteOnly));
    const QString study = TestArchive::studyUid(1), series = TestArchive::seriesUid(1, 1);
    EXPECT_FALSE(archive.database.DeleteStudy(study));
    EXPECT_FALSE(archive.database.DeleteSeries(study, series));
    EXPECT_FALSE(archive.database.DeleteImage(study, series, TestArchive::sopUid(1, 1, 1)));
    // After a refusal at each of the three levels, files and rows must be complete and the study
    // must still be selectable.
    EXPECT_EQ(stock(), "5 files, 5 rows");
    EXPECT_TRUE(archive.database.SetStudyInstanceUID(study));
}

TEST_F(Deleting, NeverLeavesTheFolderNamed) {
    // These names would lead to the box itself, its parent or a folder above the one meant if they
    // were simply appended to a path. 1.2.3 is merely the beginning of real UIDs and must not
    // match them.
    for (const char* uid : {"", "..", ".", "1.2.3", "1.2.3.1/.."}) {
        EXPECT_FALSE(archive.database.DeleteStudy(uid)) << uid;
        EXPECT_FALSE(archive.database.DeleteSeries(TestArchive::studyUid(1), uid)) << uid;
        EXPECT_FALSE(
            archive.database.DeleteImage(TestArchive::studyUid(1), TestArchive::seriesUid(1, 1), uid))
            << uid;
    }
    EXPECT_EQ(stock(), "5 files, 5 rows");
}

TEST_F(Deleting, TakesAStudyWhoseNameIsNoUid) {
    TStudyInfo study;
    // Here the odd name does have a row, so the deletion must succeed and remove it. As a path it
    // would mean the parent of the box, hence the check that all five files are still there.
    study.StudyInstanceUID = "..";
    archive.database.LegacyImportStudy(study);
    EXPECT_TRUE(archive.database.DeleteStudy(".."));
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM study"), QStringList("2"));
    EXPECT_EQ(stock(), "5 files, 5 rows");
}

TEST_F(Deleting, RestoresWhatAKilledProgramPutAside) {
    // The folder below .deleted repeats the layout of the box, with study, series and file, so a
    // study can be moved there and back as a whole.
    const QString study = archive.boxFolder + TestArchive::studyUid(1),
                  aside = archive.boxFolder + ".deleted/run/";
    ASSERT_TRUE(QDir().mkpath(aside + "9.9.9/9.9.9.1"));
    // This file belongs to a study without any row, as if its deletion had already reached the
    // database.
    QFile stray(aside + "9.9.9/9.9.9.1/9.9.9.1.1.dcm");
    ASSERT_TRUE(stray.open(QIODevice::WriteOnly));
    ASSERT_TRUE(QDir().rename(study, aside + TestArchive::studyUid(1)));
    // Four files were put aside with their study, one is in the other study and one is the stray.
    EXPECT_EQ(stock(), "6 files, 5 rows");
    // Taking the box away and setting it again stands for the next start of the program, which
    // deals with what was left aside. The study that still has rows returns, the stray file goes,
    // and 6 files become 5.
    archive.connection.SetImageBoxDir({});
    archive.connection.SetImageBoxDir(archive.boxFolder);
    EXPECT_EQ(stock(), "5 files, 5 rows");
    EXPECT_TRUE(QFile::exists(archive.pathOf(TestArchive::object(1, 2, 2))));
}

TEST_F(Deleting, AStoredFindingStaysDeletedWhenTheProgramIsKilledMeanwhile) {
    // Unlike in the test before, the study's folder is still in its place, so single files have to
    // be sorted back into it.
    const QString folder = archive.boxFolder + TestArchive::studyUid(1) + '/',
                  aside = archive.boxFolder + ".deleted/run/" + TestArchive::studyUid(1) + '/';
    ASSERT_TRUE(QDir().mkpath(aside));
    // The two files differ in the SOP instance UID they contain: the first has no row in the
    // database, the second uses that of an existing image. This decides which one comes back.
    for (const auto& [name, object] :
         {std::pair{"PS0.pre", "1.2.3.1.9.9"}, std::pair{"PS1.pre", "1.2.3.1.1.1"}}) {
        TdcmHdrObj state;
        state.AddTag(Tag::SOPInstanceUID, object);
        state.SetWriteWithPreamble(true);
        ASSERT_TRUE(state.SaveAsDicom(aside + name));
    }
    archive.connection.SetImageBoxDir({});
    archive.connection.SetImageBoxDir(archive.boxFolder);
    EXPECT_FALSE(QFile::exists(folder + "PS0.pre")) << "its row has gone";
    EXPECT_TRUE(QFile::exists(folder + "PS1.pre"));
}

TEST_F(Deleting, SparesLockedAndRecentStudies) {
    archive.enter(TestArchive::object(3, 1, 1));
    archive.enter(TestArchive::object(4, 1, 1));
    archive.enter(TestArchive::object(5, 1, 1));
    DatabaseFile other(archive.installation.path("db"));
    // All studies except the fourth become old, and so do all images entered so far. The image
    // added next is therefore the only recent one.
    other.execute(
        "UPDATE study SET created_time = '2020-01-01 10:00:00.000' WHERE study_iuid <> '1.2.3.4';"
        "UPDATE image SET created_time = '2020-01-01 10:00:00.000'");
    archive.enter(TestArchive::object(5, 2, 1));  // an image that comes today, of a study begun long ago
    // The third study is old enough to go, so the lock alone protects it.
    archive.database.UpdateLockFlag(TestArchive::studyUid(3), true);
    int maximum = 0, steps = 0;
    // The first callback receives the number of studies to delete, the second is called once for
    // each. Studies 1 and 2 qualify; 3 is locked, 4 is recent and 5 has a recent image.
    archive.database.ManageStudyOverflow(
        30, [&](int value) { maximum = value; }, [&] { ++steps; });
    EXPECT_EQ(maximum, 2);
    EXPECT_EQ(steps, 2);
    EXPECT_EQ(archive.look("SELECT study_iuid FROM study ORDER BY study_iuid"),
              QStringList({TestArchive::studyUid(3), TestArchive::studyUid(4), TestArchive::studyUid(5)}));
}

TEST_F(Deleting, ShowsWhatAnotherProgramChanged) {
    const qint64 before = archive.connection.DataVersion();
    // The series are loaded before the other connection writes, so the later load has to correct
    // existing entries and not just fill an empty cache.
    archive.connection.LoadSeriesFromDB(TestArchive::studyUid(1));
    DatabaseFile other(archive.installation.path("db"));
    other.execute(
        "DELETE FROM study WHERE study_iuid = '1.2.3.2';"
        "DELETE FROM image WHERE sop_iuid = '1.2.3.1.1.1';"
        "INSERT INTO image (sop_iuid, sop_cuid, series_iuid) VALUES ('1.2.3.1.1.9', '', '1.2.3.1.1');"
        "UPDATE study SET locked = 1");
    EXPECT_NE(archive.connection.DataVersion(), before);
    // The studies are loaded again first, then the series of the one study, whose image list must
    // lose one entry and gain another.
    archive.connection.LoadModelFromDB();
    archive.connection.LoadSeriesFromDB(TestArchive::studyUid(1));
    EXPECT_FALSE(archive.database.SetStudyInstanceUID(TestArchive::studyUid(2)));
    ASSERT_TRUE(archive.database.SetStudyInstanceUID(TestArchive::studyUid(1)));
    EXPECT_TRUE(archive.database.getStudyInfo().Locked);
    QStringList images = archive.connection.GetSeriesBySeriesIUID("1.2.3.1.1")->Images.keys();
    // The keys are sorted so that the comparison does not depend on the order in which the
    // container returns them.
    images.sort();
    EXPECT_EQ(images, QStringList({"1.2.3.1.1.2", "1.2.3.1.1.9"}));
}

// While a worker reads what other programs have written, the user changes more.
TEST_F(Deleting, WhatAWorkerHasReadNeverUndoesWhatIsNewer) {
    archive.enter(TestArchive::object(3, 1, 1));
    archive.enter(TestArchive::object(4, 1, 1));
    // The reading job is obtained on this thread and run on another. It returns its findings as a
    // list and leaves the model alone until TakeChanges.
    const auto changesOfOthers = archive.connection.ChangesInDB();
    DatabaseFile other(archive.installation.path("db"));
    other.execute(
        "INSERT INTO study (study_iuid, local_patient_id) VALUES ('1.2.3.8', 1);"
        "INSERT INTO series (series_iuid, study_iuid, modality) VALUES ('1.2.3.8.1', '1.2.3.8', 'MR');"
        "DELETE FROM study WHERE study_iuid = '1.2.3.2';"
        "UPDATE study SET study_description = 'Knee' WHERE study_iuid IN ('1.2.3.1', '1.2.3.3')");
    std::vector<StudyChange> changes;
    // Joining at once fixes the order: the worker has finished reading before the lock and the
    // deletion below, so its findings are out of date for studies 3 and 4.
    std::thread([&] { changes = changesOfOthers(); }).join();
    archive.database.UpdateLockFlag("1.2.3.3", true);
    archive.database.DeleteStudy("1.2.3.4");

    QStringList told;
    // The connection is made after the user's own changes, so the list holds just what TakeChanges
    // reports. The last part of the UID is enough to tell the studies apart.
    QObject::connect(archive.connection.Notices(), &StudyNotices::changed,
                     [&](const QString& study) { told.append(study.section('.', -1)); });
    archive.connection.TakeChanges(changes);
    told.sort();
    EXPECT_EQ(told, QStringList({"1", "2", "3", "8"}));
    QStringList rows;
    for (const auto& study : archive.connection.ORMCache().KVListStudy)
        rows << study->Row->study_iuid + ' ' + study->Row->study_description + ' ' + study->Modalities +
                    (study->Row->locked ? " locked" : "");
    rows.sort();
    // Study 3 gets the new description and keeps its newer lock, and study 4 does not come back.
    // Study 8 has no description, which leaves two spaces in its row.
    EXPECT_EQ(rows, QStringList({"1.2.3.1 Knee CT", "1.2.3.3 Knee CT locked", "1.2.3.8  MR"}));
}

TEST_F(Deleting, ShowsTheNewPatientOfAStudyThatWasSentAgain) {
    const QString study = TestArchive::studyUid(1);
    // Loading the series now puts the former patient and descriptions into the cache, where the
    // later load must replace them.
    archive.connection.LoadSeriesFromDB(study);
    DatabaseFile other(archive.installation.path("db"));
    other.execute(
        "INSERT INTO patient (patient_id, patient_name) VALUES ('P8', 'Roe^Jane');"
        "UPDATE study SET created_time = '2031-01-01 10:00:00.000', study_description = 'Knee', "
        "local_patient_id = (SELECT local_patient_id FROM patient WHERE patient_id = 'P8') "
        "WHERE study_iuid = '1.2.3.1';"
        "UPDATE series SET created_time = '2031-01-01 10:00:00.000', series_description = 'New' "
        "WHERE series_iuid = '1.2.3.1.1'");
    archive.connection.LoadModelFromDB();
    archive.connection.LoadSeriesFromDB(study);
    ASSERT_TRUE(archive.database.SetStudyInstanceUID(study));
    EXPECT_EQ(archive.database.getStudyInfo().PatientName, "Roe^Jane");
    EXPECT_EQ(archive.database.getStudyInfo().StudyDescription, "Knee");
    ASSERT_TRUE(archive.database.SetSeriesInstanceUID(TestArchive::seriesUid(1, 1)));
    EXPECT_EQ(archive.database.getSeriesInfo().SerDesc, "New");
    // The series was renewed in place, so its two images must still be listed, neither lost nor
    // doubled.
    EXPECT_EQ(archive.database.SOPInstUIDsInSeriesList().size(), 2);

    // Rows that are made anew from the files keep their former time, which cannot show the change.
    other.execute(
        "UPDATE study SET local_patient_id = (SELECT local_patient_id FROM patient WHERE patient_id = 'P1') "
        "WHERE study_iuid = '1.2.3.1'");
    // The creation time is the same as at the last load, so the change of patient has to be
    // recognised by the patient's key.
    archive.connection.LoadModelFromDB();
    ASSERT_TRUE(archive.database.SetStudyInstanceUID(study));
    EXPECT_EQ(archive.database.getStudyInfo().PatientName, "Doe^John");
}

TEST_F(Deleting, TellsOfEachChange) {
    QStringList told;
    QObject::connect(archive.connection.Notices(), &StudyNotices::changed,
                     [&](const QString& study) { told.append(study.section('.', -1)); });
    archive.enter(TestArchive::object(7, 1, 1));
    archive.database.UpdateReadFlag(TestArchive::studyUid(1), true);
    archive.database.DeleteStudy(TestArchive::studyUid(2));
    archive.database.DeleteStudy(TestArchive::studyUid(9));
    // The order matters here: 7 was entered, 1 was marked as read and 2 was deleted. Study 9 does
    // not exist, so its deletion reports nothing.
    EXPECT_EQ(told.join(""), "712");

    told.clear();
    DatabaseFile(archive.installation.path("db"))
        .execute(
            "DELETE FROM study WHERE study_iuid = '1.2.3.7'; UPDATE study SET locked = 1;"
            "INSERT INTO study (study_iuid, local_patient_id) VALUES ('1.2.3.8', 1)");
    archive.connection.LoadSeriesFromDB(TestArchive::studyUid(1));
    archive.connection.LoadModelFromDB();
    // The second load finds nothing new and must stay silent, so the locked study 1, the deleted 7
    // and the added 8 are each reported once.
    archive.connection.LoadModelFromDB();
    EXPECT_EQ(told.join(""), "178") << "what others did, once";
}
