/*
 * Checks how files get into the image box and the database, through the adapter's RegisterImage or
 * through PlaceFile, which puts a file into the box, followed by EnterRows, which writes its rows.
 * The tests cover a stop between these two steps, repeated and conflicting objects, and deletion.
 * Results are read from the tables through look(), from the cached row through GetStudyRow() and
 * from the stored file itself. The later tests fix the rules by which a new copy of a known object
 * replaces the stored one or is passed over.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <thread>

#include "TestArchive.h"
#include "core/Logger.h"
#include "database/HeaderClass.h"
#include "database/ImageBox.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "support/FileContent.h"
#include "support/Phantom.h"

namespace {

// One CT slice in a folder outside the image box.
QString writeSlice(const TestArchive& archive, const std::function<void(Phantom&)>& change = {}) {
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    // The caller may alter the phantom here, before it is written; an empty function changes
    // nothing.
    if (change) change(phantom);
    return phantom.write(archive.installation.path("source")).first();
}

// Stores a presentation state for series `shownSeries`. Its station has named the file "PS0.pre".
void storeState(TestArchive& archive, int series, int shownSeries, const char* creator) {
    TdcmHdrObj state;
    state.SetWriteWithPreamble(true);
    state.AddTag({0x0002, 0x0010}, "1.2.840.10008.1.2.1");
    state.AddTag({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.11.1");
    // The UID is made from the state's series and the series shown. A repeated call with the same
    // numbers thus sends the same object again, and another shown series gives another object.
    state.AddTag({0x0008, 0x0018}, TestArchive::sopUid(1, series, shownSeries).toLatin1());
    state.AddTag({0x0008, 0x0060}, "PR");
    state.AddTag({0x0020, 0x000D}, TestArchive::studyUid(1).toLatin1());
    state.AddTag({0x0020, 0x000E}, TestArchive::seriesUid(1, series).toLatin1());
    // The shown series is named in the referenced series sequence, apart from the state's own
    // series UID above.
    state.AddSequence({0x0008, 0x1115})
        ->AddItem()
        ->AddTag({0x0020, 0x000E}, TestArchive::seriesUid(1, shownSeries).toLatin1());
    state.AddTag({0x0070, 0x0082}, "20240131");
    state.AddTag({0x0071, 0x0010}, creator);
    state.AddTag({0x0071, 0x0030}, "PS0.pre");
    archive.database.Filename = archive.installation.path("state.dcm");
    ASSERT_TRUE(state.SaveAsDicom(archive.database.Filename));
    EXPECT_TRUE(archive.database.RegisterImage());
}

}  // namespace

TEST(Registration, CopiesAFileAndWritesItsRows) {
    TestArchive archive;
    const QString source = writeSlice(archive, [](Phantom& phantom) { phantom.patientName = "Müller^Änne"; });
    const QByteArray before = contentOf(source);
    archive.database.Filename = source;
    ASSERT_TRUE(archive.database.RegisterImage());
    EXPECT_EQ(contentOf(archive.database.FilenameInDatabase()), before);
    EXPECT_EQ(contentOf(source), before);
    EXPECT_EQ(archive.look("SELECT patient_name || '|' || patient_id FROM patient"),
              QStringList("Müller^Änne|PH-0001"));
    EXPECT_EQ(archive.look("SELECT study_date || ' ' || study_time || ' ' || patient_birthdate FROM study"),
              QStringList("2024-01-31 10:11:12.000 1960-02-29"));
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM image WHERE echo_time = '' AND number_of_frames = ''"),
              QStringList("1"))
        << "absent texts are empty, not NULL";
    // Filename still names the source. The second registration must find the existing image and
    // not add a row.
    ASSERT_TRUE(archive.database.RegisterImage()) << "once more";
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM image"), QStringList("1"));
}

TEST(Registration, LeavesAFileInItsPlaceUntouched) {
    TestArchive archive;
    archive.database.Filename = writeSlice(archive);
    ASSERT_TRUE(archive.database.RegisterImage());
    const QString stored = archive.database.FilenameInDatabase();
    const QByteArray before = contentOf(stored);
    archive.connection.ClearSQLiteDB();
    // The same file under another spelling: the path goes from the series folder up and back down.
    // It must be recognised as already in place, not treated as a new source for itself.
    archive.database.Filename = QFileInfo(stored).path() + "/../" + QFileInfo(stored).dir().dirName() + '/' +
                                QFileInfo(stored).fileName();
    ASSERT_TRUE(archive.database.RegisterImage());
    EXPECT_EQ(contentOf(stored), before);
}

TEST(Registration, MovesAFileThatLiesInTheImageBoxItself) {
    TestArchive archive;
    const QString inBox = archive.boxFolder + "arrived";
    // Inside the box, but not in a study and series folder. Unlike a source outside, such a file
    // is moved, so no second copy stays in the box.
    ASSERT_TRUE(QFile::rename(writeSlice(archive), inBox));
    archive.database.Filename = inBox;
    ASSERT_TRUE(archive.database.RegisterImage());
    EXPECT_FALSE(QFile::exists(inBox));
    EXPECT_TRUE(QFile::exists(archive.database.FilenameInDatabase()));
}

TEST(Registration, RefusesWhatNamesNoPlaceOfItsOwn) {
    TestArchive archive;
    // Study UIDs become folder names. The list has an empty one, parents, a path with separators
    // and one with a letter; for these studyFolder must answer with an empty text instead of a
    // path.
    for (const char* uid : {"", "..", "../../x", "1.2.3/..", "1.2.x"}) {
        TStudyInfo object = TestArchive::object(1, 1, 1);
        object.StudyInstanceUID = uid;
        EXPECT_FALSE(EnterRows(object, archive.installation.path("db/Tessaro_Database.db"))) << uid;
        EXPECT_EQ(archive.connection.Box().studyFolder(uid), "") << uid;
    }
    archive.database.Filename = archive.installation.path("db/Tessaro_Database.db");
    EXPECT_FALSE(archive.database.RegisterImage()) << "no DICOM file";
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM patient"), QStringList("0"));
}

TEST(Registration, LeavesNothingHalfDone) {
    TestArchive archive;
    TStudyInfo object = TestArchive::object(1, 1, 1);
    // The path is where the object belongs, but no file was written there.
    EXPECT_FALSE(EnterRows(object, archive.pathOf(object))) << "rows without a file";
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM patient"), QStringList("0"));

    // When rows cannot be written, the file in the image box is deleted again, and its source stays.
    DatabaseFile other(archive.installation.path("db"));
    // With its table gone, the image row cannot be written, while the tables of patients and
    // studies still exist. The count of studies below shows that no part of the change remains.
    other.execute("DROP TABLE image");
    const QString source = writeSlice(archive);
    archive.database.Filename = source;
    EXPECT_FALSE(archive.database.RegisterImage());
    EXPECT_TRUE(QFile::exists(source));
    // isEmpty() does not count hidden names, so a working folder whose name begins with a dot may
    // remain.
    EXPECT_TRUE(QDir(archive.boxFolder).isEmpty());
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM study"), QStringList("0"));
}

TEST(Registration, AnImageBelongsToOneStudyOnly) {
    // An archive has corrected a study and sends its images under another study UID.
    TestArchive archive;
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    archive.database.Filename = phantom.write(archive.installation.path("before")).first();
    ASSERT_TRUE(archive.database.RegisterImage());
    const QString before = phantom.studyUid;
    // The series UID stays as it was, and the image is still the one entered before; just the
    // study differs.
    phantom.studyUid += ".1";
    archive.database.Filename = phantom.write(archive.installation.path("after")).first();
    EXPECT_FALSE(archive.database.RegisterImage()) << "it would be in no study's list";
    EXPECT_EQ(archive.look("SELECT study_iuid FROM study"), QStringList(before));
    // The refused file must leave no folder of its own study behind.
    EXPECT_EQ(QDir(archive.boxFolder).entryList(QDir::Dirs | QDir::NoDotAndDotDot), QStringList(before));

    ASSERT_TRUE(archive.database.DeleteStudy(before));
    // Filename still points to the second copy. With the first study gone, the same image is
    // accepted.
    EXPECT_TRUE(archive.database.RegisterImage());

    TStudyInfo object = TestArchive::object(1, 1, 1);
    ASSERT_TRUE(archive.enter(object));
    object.Series.first().SerInstUID = TestArchive::seriesUid(1, 2);
    EXPECT_FALSE(archive.enter(object)) << "one image in two series";
}

TEST(Registration, ANewImageOfADeviceMakesItsStudyUnread) {
    TestArchive archive;
    ASSERT_TRUE(archive.enter(TestArchive::object(1, 1, 1)));
    // Series, image and the end of the class UID describe the object that arrives; staysRead is
    // the mark expected afterwards. The first case repeats the object entered above, so nothing
    // new has come. The others are new, and their class decides: 7.4 keeps the study read, 1.1
    // does not.
    const struct {
        int series, image;
        const char* sopClass;  // the end of its UID
        bool staysRead;
    } cases[] = {{1, 1, "2", true},                                                   // sent again
                 {1, 2, "2", false},    {2, 1, "1.1", false},     {3, 1, "7", true},  // a capture
                 {3, 2, "7.4", true},    // a capture of several frames
                 {4, 1, "11.1", true},   // stored measurements
                 {5, 1, "88.11", true},  // a report
                 {6, 1, "104.1", true}, {7, 1, "77.1.5.1", false}};
    for (const auto& [series, image, sopClass, staysRead] : cases) {
        // A former case may have cleared the mark, so it is set again before the next object.
        archive.database.UpdateReadFlag(TestArchive::studyUid(1), true);
        TStudyInfo object = TestArchive::object(1, series, image), row;
        imageOf(object).SopClassUID = QString("1.2.840.10008.5.1.4.1.1.") + sopClass;
        ASSERT_TRUE(archive.enter(object));
        EXPECT_EQ(archive.look("SELECT read FROM study"), QStringList(staysRead ? "1" : "0")) << sopClass;
        // The list shows a cached row, which must follow the table.
        archive.database.GetStudyRow(TestArchive::studyUid(1), row);
        EXPECT_EQ(row.Read, staysRead) << "in the list: " << sopClass;
    }
}

TEST(Registration, NeverGivesAPatientAnotherOnesNumber) {
    TestArchive archive;
    TStudyInfo first = TestArchive::object(1, 1, 1), second = TestArchive::object(2, 1, 1);
    ASSERT_TRUE(archive.enter(first));
    ASSERT_TRUE(archive.enter(second));
    // SQLite can give the number of a deleted last row to the next one unless the table forbids
    // it. P2 is deleted as the latest patient, so P3 could get its number.
    const QStringList before = archive.look("SELECT local_patient_id FROM patient WHERE patient_id = 'P2'");
    ASSERT_TRUE(archive.database.DeleteStudy(second.StudyInstanceUID));
    ASSERT_TRUE(archive.enter(TestArchive::object(3, 1, 1)));
    EXPECT_NE(archive.look("SELECT local_patient_id FROM patient WHERE patient_id = 'P3'"), before);
}

TEST(Registration, KnowsAPatientInSpiteOfBlanks) {
    TestArchive archive;
    TStudyInfo first = TestArchive::object(1, 1, 1), second = TestArchive::object(2, 1, 1);
    // Blanks around ID and name are padding. The second study must find the patient of the first,
    // so one row is left.
    second.PatientID = " P1 ";
    second.PatientName = "Doe^John  ";
    ASSERT_TRUE(archive.enter(first));
    ASSERT_TRUE(archive.enter(second));
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM patient"), QStringList("1"));
    // 1 is the number of the first patient entered; -1 means that ID and name belong to nobody
    // known.
    EXPECT_EQ(archive.connection.GetLocalPatientID("P1", "Doe^John "), 1);
    EXPECT_EQ(archive.connection.GetLocalPatientID("P9", "Doe^John"), -1);
}

TEST(Registration, StoresDatesThatCanBeCompared) {
    struct Case {
        const char *date, *time, *expected;
    };
    // Missing seconds become zero, and a fraction is filled up to three digits: 101112.5 gives
    // 10:11:12.500. A date that cannot be read, such as 31 February, becomes 1800-01-01, while an
    // empty one stays NULL. A time without minutes or with minute 60 is NULL.
    const Case cases[] = {{"20240131", "101112", "2024-01-31 10:11:12.000"},
                          {"20240131", "101112.5", "2024-01-31 10:11:12.500"},
                          {"20240131", "1230", "2024-01-31 12:30:00.000"},
                          {"no date", "12", "1800-01-01 -"},
                          {"20240231", "1260", "1800-01-01 -"},
                          {"", "", "- -"}};
    TestArchive archive;
    int number = 0;
    for (const Case& one : cases) {
        // A new study for each case, so the row with the highest rowid is the one just entered.
        TStudyInfo object = TestArchive::object(++number, 1, 1);
        object.StudyDate = one.date;
        object.StudyTime = one.time;
        ASSERT_TRUE(archive.enter(object));
        EXPECT_EQ(
            archive.look("SELECT COALESCE(study_date, '-') || ' ' || COALESCE(study_time, '-') FROM study "
                         "ORDER BY rowid DESC LIMIT 1"),
            QStringList(one.expected))
            << one.date << ' ' << one.time;
    }
}

TEST(Registration, KeepsOwnPresentationStatesBesideTheSeries) {
    TestArchive archive;
    struct Case {
        const char *creator, *name, *time, *expected;  // `expected`: the files in the study folder afterwards
    };
    // The cases build on each other. A state of another creator gets no copy. A Windows path is
    // cut down to its name. The copy of 100000 stays against 090000 and gives way to 110000. The
    // last name leads out of the folder and adds nothing, though it carries the latest time.
    const Case cases[] = {{"ANOTHER", "ps1.pre", "100000", ""},
                          {"ORV_TESSARO", "C:\\states\\ps1.pre", "100000", "ps1.pre 100000"},
                          {"ORV_TESSARO", "ps1.pre", "090000", "ps1.pre 100000"},
                          {"ORV_TESSARO", "/other/ps1.pre", "110000", "ps1.pre 110000"},
                          {"ORV_TESSARO", "../../evil.sh", "120000", "ps1.pre 110000"}};
    const QString folder = archive.boxFolder + TestArchive::studyUid(1) + '/';
    int image = 0;
    for (const Case& one : cases) {
        TdcmHdrObj state;
        state.SetWriteWithPreamble(true);
        state.AddTag({0x0002, 0x0010}, "1.2.840.10008.1.2.1");
        state.AddTag({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.11.1");
        // With UIDs of their own the states are five different images; what they compete for is
        // the name of the copy.
        state.AddTag({0x0008, 0x0018}, TestArchive::sopUid(1, 1, ++image).toLatin1());
        state.AddTag({0x0020, 0x000D}, TestArchive::studyUid(1).toLatin1());
        state.AddTag({0x0020, 0x000E}, TestArchive::seriesUid(1, 1).toLatin1());
        state.AddTag({0x0070, 0x0082}, "20240131");
        state.AddTag({0x0070, 0x0083}, one.time);
        state.AddTag({0x0071, 0x0010}, one.creator);
        state.AddTag({0x0071, 0x0030}, one.name);
        archive.database.Filename = archive.installation.path("state.dcm");
        ASSERT_TRUE(state.SaveAsDicom(archive.database.Filename));
        EXPECT_TRUE(archive.database.RegisterImage()) << one.name;

        QStringList found;
        // Looks at files directly in the study folder; the series folder below it is left out.
        for (const QString& name : QDir(folder).entryList(QDir::Files))
            found.append(name + ' ' + TdcmHdrObj(folder + name).ReadTagValue({0x0070, 0x0083}));
        EXPECT_EQ(found.join(", "), one.expected) << one.name;
    }
    // A state that was deleted must not be applied any more.
    for (const auto& [number, left] : {std::pair(5, 1), std::pair(4, 0)}) {
        // State 5 had no copy, so ps1.pre stays. State 4, with the time 110000, is the one it was
        // made from, and its copy must go too.
        ASSERT_TRUE(archive.database.DeleteImage(TestArchive::studyUid(1), TestArchive::seriesUid(1, 1),
                                                 TestArchive::sopUid(1, 1, number)));
        EXPECT_EQ(QDir(folder).entryList(QDir::Files).size(), left);
    }
}

TEST(Registration, DeletingAColleaguesStatesLeavesOwnFindings) {
    TestArchive archive;
    const QString folder = archive.boxFolder + TestArchive::studyUid(1) + '/';
    storeState(archive, 9, 1, "ORV_TESSARO");
    // Both states name their file PS0.pre and show series 1. The name alone must not decide which
    // copy is deleted with series 8.
    storeState(archive, 8, 1, "ANOTHER");
    EXPECT_EQ(archive.look("SELECT modality FROM series"), QStringList({"PR", "PR"}));
    ASSERT_TRUE(archive.database.DeleteSeries(TestArchive::studyUid(1), TestArchive::seriesUid(1, 8)));
    EXPECT_EQ(QDir(folder).entryList(QDir::Files), QStringList("PS0.pre"));
    ASSERT_TRUE(archive.database.DeleteSeries(TestArchive::studyUid(1), TestArchive::seriesUid(1, 9)));
    EXPECT_EQ(QDir(folder).entryList(QDir::Files), QStringList());
}

// Each station numbers its states by itself.
TEST(Registration, StatesOfTwoStationsWithOneNameAreBothKept) {
    TestArchive archive;
    const QString folder = archive.boxFolder + TestArchive::studyUid(1) + '/';
    // The states for series 1 and 2 have different UIDs but one file name, so the second gets
    // PS1.pre. Sending both again must find their own copies and not make a third.
    for (const int series : {1, 2, 2, 1}) storeState(archive, 9, series, "ORV_TESSARO");
    EXPECT_EQ(QDir(folder).entryList(QDir::Files), (QStringList{"PS0.pre", "PS1.pre"}));
}

TEST(Registration, KeepsNoReportPageThatCouldGetOld) {
    TestArchive archive;
    const QString disc = archive.installation.path("DICOM/disc/");
    QDir().mkpath(disc + "dicom");
    QDir().mkpath(disc + "Reports");
    // The disc pairs an image in dicom with a page of the same name, in lower case, in Reports:
    // IM1 and im1.htm.
    ASSERT_TRUE(QFile::rename(writeSlice(archive), disc + "dicom/IM1"));
    QFile page(disc + "Reports/im1.htm");
    ASSERT_TRUE(page.open(QIODevice::WriteOnly));
    page.write("report");
    page.close();
    archive.database.Filename = disc + "dicom/IM1";
    ASSERT_TRUE(archive.database.RegisterImage());
    EXPECT_FALSE(QFile::exists(ImageBox::htmlPage(archive.database.FilenameInDatabase())));
}

TEST(Registration, TwoProgramsCanStartTogether) {
    // Several threads open a folder without a database at once, each with its own connection.
    for (int round = 0; round < 20; ++round) {
        // Each round needs a new folder, as the race lies in creating the database.
        TestInstallation installation;
        std::atomic<int> opened = 0;
        std::vector<std::thread> programs;
        for (int i = 0; i < 4; ++i)
            programs.emplace_back([&] {
                // An exception that left the thread would end the whole test program. Here it just
                // keeps opened from being raised, and the ASSERT below reports it.
                try {
                    DatabaseFile file(installation.path());
                    Change change(file);
                    file.execute("INSERT INTO patient (patient_id, patient_name) VALUES (random(), '')");
                    change.commit();
                    ++opened;
                } catch (const std::exception&) {
                }
            });
        for (std::thread& program : programs) program.join();
        ASSERT_EQ(opened, 4) << "round " << round;
    }
}

TEST(Registration, FinishesWhatAKilledProgramBegan) {
    TestArchive archive;
    const PlacingOptions options{archive.boxFolder, true};
    // PlaceFile without EnterRows is the state after a kill between the two: the file is in the
    // box and has no row.
    const std::optional<PlacedFile> placed = PlaceFile(writeSlice(archive), options);
    ASSERT_TRUE(placed);
    // A partial copy, named like its target with a further ending, is left over as well.
    QFile part(placed->path + ".Xy12");
    ASSERT_TRUE(part.open(QIODevice::WriteOnly));
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM image"), QStringList("0"));
    // A server that started first would have deleted this folder.
    QDir(archive.boxFolder + ".incoming").removeRecursively();

    // Taking the box away and setting it again stands for a new start. It must enter the placed
    // file, delete the partial copy and leave nothing in .importing.
    archive.connection.SetImageBoxDir({});
    archive.connection.SetImageBoxDir(archive.boxFolder);
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM image"), QStringList("1"));
    EXPECT_FALSE(part.exists());
    EXPECT_TRUE(QDir(archive.boxFolder + ".importing").isEmpty());

    // placed dates from before the rows were written. Taking it back now must not remove a file
    // that the database refers to.
    TakeBack(*placed);
    EXPECT_TRUE(QFile::exists(placed->path)) << "it is registered now";
}

TEST(Registration, ACorrectedObjectIsStoredAndItsRowsFollow) {
    TestArchive archive;
    QStringList warnings;
    TLogger::getInstance()->SetLogDestination(TLogger::ToCallback);
    TLogger::getInstance()->SetLogLimit(LOG_BASIC);
    // The callback refers to the local list, so it has to be removed before the test ends, as the
    // last line does.
    TLogger::getInstance()->SetOnLogNotify([&](const TLogRecord& record) {
        if (record.Level == LOG_WARNING) warnings << record.LogMessage;
    });
    Phantom phantom(Phantom::CT);
    phantom.slices = 2;
    PlacingOptions options{archive.boxFolder, false};
    // Writes both slices under the name, with its first letter as patient ID, and stores them one
    // by one. size cuts the files off, first skips leading slices.
    const auto import = [&](const QString& name, int size = 0, int first = 0) {
        phantom.patientName = name;
        phantom.patientId = name.left(1);
        bool isStored = true;
        for (const QString& file : phantom.write(archive.installation.path("source")).mid(first)) {
            if (size > 0) QFile::resize(file, size);
            const std::optional<PlacedFile> placed = PlaceFile(file, options);
            // isStored stands last so that a failure does not keep the later files from being
            // entered.
            isStored = placed && EnterRows(*placed) && isStored;
        }
        return isStored;
    };
    // The patient's name in the database, in the cached row and in the file.
    const auto names = [&] {
        TStudyInfo row;
        archive.database.GetStudyRow(phantom.studyUid, row);
        const QString file = archive.connection.Box().imageFile(phantom.studyUid, phantom.seriesUid,
                                                                phantom.sopInstanceUid(1));
        return archive.look("SELECT patient_name FROM patient") +
               QStringList{row.PatientName, TdcmHdrObj(file).ReadTagValue(Tag::PatientName)};
    };
    ASSERT_TRUE(import("Doe^John"));
    archive.database.UpdateLockFlag(phantom.studyUid, true);
    EXPECT_FALSE(import("Roe^Jane"));
    EXPECT_EQ(names(), QStringList({"Doe^John", "Doe^John", "Doe^John"})) << "nobody has agreed";
    // The option names the studies whose patient may change; without it the import above was
    // refused and altered nothing.
    options.mayChangePatient = {phantom.studyUid};
    // first is 1, so the second slice arrives alone. Its file takes the new name, while the table
    // and the cached row keep the old one.
    ASSERT_TRUE(import("Roe^Jane", 0, 1));
    EXPECT_EQ(names(), QStringList({"Doe^John", "Doe^John", "Roe^Jane"})) << "one image, not the study";
    EXPECT_EQ(warnings.filter("another patient").size(), 1);
    warnings.clear();
    ASSERT_TRUE(import("Roe^Jane"));
    EXPECT_EQ(names(), QStringList({"Roe^Jane", "Roe^Jane", "Roe^Jane"}));
    EXPECT_EQ(archive.look("SELECT locked FROM study"), QStringList("1"));
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM image"), QStringList("2"));

    // 3000 bytes are not the whole image. Permission to change the patient does not let a cut file
    // replace a whole one.
    EXPECT_FALSE(import("Doe^John", 3000)) << "cut off";
    EXPECT_EQ(names(), QStringList({"Roe^Jane", "Roe^Jane", "Roe^Jane"}));

    // Earlier versions marked a corrected series like this.
    const QString series = archive.connection.Box().seriesFolder(phantom.studyUid, phantom.seriesUid);
    // The existence of this empty file is the mark. The import then reports success but leaves the
    // stored images, with one warning for each of the two slices.
    ASSERT_TRUE(QFile(series + ".corrected").open(QFile::WriteOnly));
    EXPECT_TRUE(import("Doe^John"));
    EXPECT_EQ(names(), QStringList({"Roe^Jane", "Roe^Jane", "Roe^Jane"}));
    EXPECT_EQ(warnings.filter("corrected here").size(), 2);

    // Another patient's image with the study's UID.
    const QString study = phantom.studyUid;
    // The new phantom is an image of another kind; just the study UID is put back. It is stored,
    // but the study keeps its patient.
    phantom = Phantom(Phantom::MR);
    phantom.slices = 1;
    phantom.studyUid = study;
    ASSERT_TRUE(import("Doe^John"));
    EXPECT_EQ(archive.look("SELECT patient_name FROM patient"), QStringList("Roe^Jane"));
    EXPECT_EQ(warnings.filter("another patient").size(), 1);
    TLogger::getInstance()->SetOnLogNotify(nullptr);
}

TEST(Registration, AFewImagesWithAnotherNameOrNoneLeaveTheStudysName) {
    TestArchive archive;
    Phantom phantom(Phantom::CT);
    phantom.slices = 4;
    // Writes four files, places the first count of them and enters these in one call. The options
    // let the patient change, so a study that keeps its name does so because too few files carry
    // the new one.
    const auto import = [&](const QString& name, int count) {
        phantom.patientName = name;
        phantom.patientId = phantom.accessionNumber = name.left(1);
        QList<PlacedFile> placed;
        for (const QString& file : phantom.write(archive.installation.path("source")).first(count))
            placed << *PlaceFile(file, {archive.boxFolder, false, false, {phantom.studyUid}});
        return EnterRows(placed).isEmpty();
    };
    ASSERT_TRUE(import("Doe^John", 4));
    archive.connection.SetArchiveOf(phantom.studyUid, "Research");
    // An import puts its files into the study's folder before it writes their rows. A few files must not
    // rename the study.
    ASSERT_TRUE(import("Roe^Jane", 2));
    EXPECT_EQ(archive.look("SELECT patient_name FROM patient"), QStringList("Doe^John"));
    ASSERT_TRUE(import("", 1));
    EXPECT_EQ(archive.look("SELECT patient_name FROM patient"), QStringList("Doe^John"));
    EXPECT_EQ(archive.connection.ArchiveOf(phantom.studyUid), "Research");
    // Now the four files agree on the new name, so the study takes it and loses the archive that
    // was set for the former patient.
    ASSERT_TRUE(import("Roe^Jane", 4));
    EXPECT_EQ(archive.look("SELECT patient_name FROM patient"), QStringList("Roe^Jane"));
    EXPECT_EQ(archive.connection.ArchiveOf(phantom.studyUid), "") << "it has the other patient's study";

    // Separators alone are no name. The patient ID is still R from the last import and fits the
    // stored study, so the file is accepted, but the stored one keeps its content.
    phantom.patientName = "^^^^";
    const auto place = [&] {
        return PlaceFile(phantom.write(archive.installation.path("source"))[0], {archive.boxFolder});
    };
    const auto placed = place();
    ASSERT_TRUE(placed);
    EXPECT_FALSE(placed->isReplacement);
    EXPECT_EQ(TdcmHdrObj(placed->path).ReadTagValue(Tag::PatientName), "Roe^Jane");
    phantom.patientId.clear();
    EXPECT_FALSE(place()) << "nothing says that it is hers";
}

TEST(Registration, ALossyCopyOnADiscReplacesNothing) {
    TestArchive archive;
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    const auto import = [&] {
        archive.database.Filename = phantom.write(archive.installation.path("source"))[0];
        return archive.database.RegisterImage();
    };
    const auto stored = [&] {
        return TdcmHdrObj(archive.connection.Box().imageFile(phantom.studyUid, phantom.seriesUid,
                                                             phantom.sopInstanceUid(0)));
    };
    ASSERT_TRUE(import());
    // The copy is the same image in a lossy syntax. The import reports success, but the stored
    // file must still lack (0028,2110), the element that tells of lossy compression.
    phantom.transferSyntax = "1.2.840.10008.1.2.4.51";
    phantom.patientName = "Other^Name";
    EXPECT_TRUE(import());
    EXPECT_FALSE(stored().TagExists({0x0028, 0x2110}));
    EXPECT_EQ(archive.look("SELECT patient_name FROM patient"), QStringList("Phantom^Anna"));
}

// Discs and archives give back what they got before a report was corrected or approved.
TEST(Registration, AFormerReportReplacesNoLaterOne) {
    TestArchive archive;
    // Both are captured by reference, so the assignments further down change the next reports.
    const char *maker = "ORV_TESSARO", *uid = "1.2.3.1.1";
    const auto import = [&](const char* flag, const char* time, const char* text) {
        TdcmHdrObj report;
        report.SetWriteWithPreamble(true);
        report.AddTag({0x0002, 0x0010}, "1.2.840.10008.1.2.1");
        report.AddTag(Tag::StudyInstanceUID, "1.2.3");
        report.AddTag(Tag::SeriesInstanceUID, "1.2.3.1");
        report.AddTag(Tag::SOPInstanceUID, uid);
        report.AddTag(Tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.88.11");
        report.AddTag({0x0071, 0x0010}, maker);
        report.AddTag(Tag::VerificationFlag, flag);
        report.AddTag(Tag::ContentTime, time);
        // The description serves as a label that tells which version is stored.
        report.AddTag(Tag::StudyDescription, text);
        archive.database.Filename = archive.installation.path("report.dcm");
        EXPECT_TRUE(report.SaveAsDicom(archive.database.Filename));
        // Passing over a former version counts as success too; the text returned shows what is
        // stored.
        EXPECT_TRUE(archive.database.RegisterImage());
        return TdcmHdrObj(archive.database.FilenameInDatabase()).ReadTagValue(Tag::StudyDescription);
    };
    EXPECT_EQ(import("UNVERIFIED", "100000.000000", "first"), "first");
    EXPECT_EQ(import("UNVERIFIED", "110000.000000", "corrected"), "corrected");
    // At the same state of approval the later content time wins: 11:00 stays against 10:00.
    EXPECT_EQ(import("UNVERIFIED", "100000.000000", "first"), "corrected");
    // Approval outranks time: the verified report of 10:30 replaces the unverified one of 11:00
    // and is not replaced by it afterwards.
    EXPECT_EQ(import("VERIFIED", "103000.000000", "approved elsewhere"), "approved elsewhere");
    EXPECT_EQ(import("UNVERIFIED", "110000.000000", "corrected"), "approved elsewhere");

    maker = "";
    EXPECT_EQ(import("VERIFIED", "120000", "amended by another system"), "amended by another system");
    maker = "ORV_TESSARO";
    // Both reports are verified, so time decides again: 10:30 is older than the stored 12:00.
    EXPECT_EQ(import("VERIFIED", "103000.000000", "approved elsewhere"), "amended by another system");

    maker = "";  // an information system gives its reports the study's time, and verifies them once more
    uid = "1.2.3.1.2";
    EXPECT_EQ(import("VERIFIED", "100000", "approved"), "approved");
    // With equal times from another system the last to arrive wins, even unverified over verified.
    EXPECT_EQ(import("UNVERIFIED", "100000", "amended"), "amended");
}

TEST(Registration, ADamagedImageGivesWayToAWholeOne) {
    TestArchive archive;
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    const auto import = [&] {
        archive.database.Filename = phantom.write(archive.installation.path("source"))[0];
        return archive.database.RegisterImage();
    };
    ASSERT_TRUE(import());
    const QString stored =
        archive.connection.Box().imageFile(phantom.studyUid, phantom.seriesUid, phantom.sopInstanceUid(0));
    const qint64 size = QFileInfo(stored).size();
    // Half the size leaves the header but not the whole picture. Sending the same image again must
    // then bring back the full size.
    ASSERT_TRUE(QFile::resize(stored, size / 2));
    EXPECT_TRUE(import());
    EXPECT_EQ(QFileInfo(stored).size(), size);
    ASSERT_TRUE(QFile::resize(stored, size / 2));
    // Against a whole image a lossy copy is passed over; here the stored one was cut again, so the
    // copy is taken.
    phantom.transferSyntax = "1.2.840.10008.1.2.4.51";
    EXPECT_TRUE(import());
    EXPECT_TRUE(TdcmHdrObj(stored).TagExists({0x0028, 0x2110})) << "better a lossy copy than half a picture";
}

TEST(Registration, ManyFilesAreEnteredTogetherAndABadOneStopsNoOther) {
    TestArchive archive;
    const PlacingOptions options{archive.boxFolder};
    Phantom phantom(Phantom::CT);
    phantom.slices = 4;
    QList<PlacedFile> files;
    for (const QString& source : phantom.write(archive.installation.path("source")))
        files << PlaceFile(source, options).value();
    // The file vanishes between placing and entering. EnterRows must return the source of the one
    // it could not enter and still write rows for the three others.
    QFile::remove(files[1].path);  // deleted by somebody meanwhile
    EXPECT_EQ(EnterRows(files), QStringList(files[1].source));
    EXPECT_EQ(archive.look("SELECT COUNT(*) FROM image"), QStringList("3"));
    EXPECT_EQ(archive.database.GetNumberOfFilesByStudyInstanceUID(phantom.studyUid), 3);
    EXPECT_TRUE(QDir(archive.boxFolder + ".importing").isEmpty(QDir::Files));
}
