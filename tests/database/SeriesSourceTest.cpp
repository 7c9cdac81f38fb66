/*
 * Checks that a study looks the same whether its series come from the database or from a record
 * read from its files, and that both keep up with what is read or changed later. Most tests write
 * phantom files or enter objects into a temporary archive, build a source with FromDatabase or
 * FromRecord, and compare its series, entries and planes. Some values arrive in the background, so
 * tests run the event loop until a callback or a new revision tells of them. The remaining tests
 * cover report pages, the merging of files into studies, and the reading of headers.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QProcess>

#include "TestArchive.h"
#include "core/Files.h"
#include "core/Workers.h"
#include "database/HeaderClass.h"
#include "database/HeaderFacts.h"
#include "database/ReadStudies.h"
#include "database/ReportPages.h"
#include "database/SeriesSource.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DcmSRObj.h"
#include "dicom/Tags.h"
#include "platform/Folders.h"
#include "support/Phantom.h"

namespace {

// Two series of one study: a CT, and a clip of four frames.
QStringList writeStudy(const QString& folder) {
    // The clip takes over the study UID before anything is written, which makes both series one
    // study. The CT files come first in the result, and tests that take the first file rely on
    // that. There are five files in all: four slices and one clip.
    Phantom ct(Phantom::CT);
    ct.slices = 4;
    ct.seriesNumber = 2;
    Phantom clip(Phantom::UltrasoundClip);
    clip.slices = 4;
    clip.studyUid = ct.studyUid;
    return ct.write(folder + "/ct") + clip.write(folder + "/clip");
}

// Gives a text such as "1 US 4 images of one file, 2 CT 4 images". Each later arg() fills the
// lowest placeholder that is left, so the order of the calls matters.
QString summaryOf(const SeriesSource& source) {
    QStringList lines;
    for (const SeriesDescription& series : source.Series())
        lines.append(QStringLiteral("%1 %2 %3 images%4")
                         .arg(series.number, series.modality)
                         .arg(series.images)
                         .arg(series.multiFrame ? " of one file" : ""));
    return lines.join(", ");
}

// Takes the place of the series in Series(), not its number, and looks at its first sequence only.
// A frame whose plane is not known appears as "-".
QString positionsOf(SeriesSource& source, int series, TSortDCMImage order) {
    QStringList positions;
    for (const FramePlane& plane : *source.Planes(source.Series().at(series).uid, 0, order))
        positions.append(plane.valid ? QString::number(plane.position.z) : "-");
    return positions.join(' ');
}

// Waits until the source has read the values that only the files have.
void prepare(SeriesSource& source) {
    // The callback writes to this local variable by reference, so the function must not return
    // before it has run. Processing events lets it arrive, and waiting for more events keeps the
    // loop from spinning.
    bool isDone = false;
    source.Prepare([&] { isDone = true; });
    while (!isDone) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

}  // namespace

TEST(SeriesSource, GivesTheSameFromDatabaseAndFiles) {
    TestArchive archive;
    const QStringList files = writeStudy(archive.installation.path("disc"));
    for (const QString& file : files) {
        // RegisterImage takes its file from this field, so it is set anew before each call.
        archive.database.Filename = file;
        ASSERT_TRUE(archive.database.RegisterImage());
    }
    const TArrStudyInfo studies = ReadStudies(files, true);
    ASSERT_EQ(studies.size(), 1);
    const auto database = FromDatabase(studies.first()), record = FromRecord(studies.first());
    prepare(*database);
    prepare(*record);
    EXPECT_EQ(summaryOf(*database), "1 US 4 images of one file, 2 CT 4 images");
    EXPECT_EQ(summaryOf(*record), summaryOf(*database));
    EXPECT_EQ(database->Study().PatientName, "Phantom, Anna");
    EXPECT_EQ(record->Study().PatientName, "Phantom, Anna");
    EXPECT_EQ(record->Study().StudyDate, database->Study().StudyDate);
    // Index 1 is the CT, because the series are ordered by number and the clip has number 1. Its
    // slices lie 3 apart from 50 on, so the reversed order reads 59 56 53 50.
    for (const TSortDCMImage order : {stInstanceNo, stRevInstanceNo, stSlicePos, stRevSlicePos})
        EXPECT_EQ(positionsOf(*record, 1, order), positionsOf(*database, 1, order));
    EXPECT_EQ(positionsOf(*database, 1, stRevInstanceNo), "59 56 53 50");
    EXPECT_TRUE(database->CanStore());
    EXPECT_FALSE(record->CanStore());
    EXPECT_EQ(record->HighestSeriesNumber(), 2);

    // A sequence of -1 asks for the entries of all sequences of the series.
    const auto clip = database->Files(database->Series().first().uid, -1, stInstanceNo);
    ASSERT_EQ(clip->entries.size(), 4);
    // Frames are counted from 1 in the key but entries from 0, so the entry at 2 ends in FRM3. A
    // key parsed back leads to its own entry, and one that is not in the list gives -1.
    EXPECT_TRUE(clip->entries.at(2).key.endsWith(".dcm#FRM3"));
    EXPECT_EQ(clip->indexOf(FrameKey::parse(clip->entries.at(0).key)), 0);
    EXPECT_EQ(clip->indexOf({"elsewhere.dcm", 1}), -1);
}

// Few DICOMDIRs tell how many frames their films have, and some tell it wrongly.
TEST(SeriesSource, FilmsOfADiscAreWholeAndStandByThemselves) {
    TestArchive archive;
    Phantom first(Phantom::UltrasoundClip), second(Phantom::UltrasoundClip);
    second.slices = 7;
    second.studyUid = first.studyUid;
    const QStringList files =
        first.write(archive.installation.path("1")) + second.write(archive.installation.path("2"));
    // Gives the second clip the series UID of the first and instance number 2, so that one series
    // holds two films, of 5 and 7 frames. This has to happen before the files are registered and
    // read.
    const QString seriesElement = "(0020,000e)=" + first.seriesUid;
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-m", seriesElement, "-m", "(0020,0013)=2", files[1]}),
              0);
    for (const QString& file : files) {
        archive.database.Filename = file;
        ASSERT_TRUE(archive.database.RegisterImage());
    }
    TStudyInfo study = ReadStudies(files, true).first();
    ASSERT_EQ(study.Series.size(), 1);
    std::vector<std::unique_ptr<SeriesSource>> sources;
    // Built before the loop below overwrites the frame counts in the record.
    sources.push_back(FromDatabase(study));
    // The claims are missing, zero, too small or too large, and none is true. The four sources
    // made from them must still agree with the one from the database.
    for (const char* claimed : {"", "0", "1", "900"}) {
        for (TImageInfo& image : study.Series.first().Images) image.NumberOfFrames = claimed;
        sources.push_back(FromRecord(study));
    }
    for (const auto& source : sources) {
        // The true frame counts are known only once the files have been read.
        prepare(*source);
        const SeriesDescription series = source->Series().at(0);
        EXPECT_EQ(series.images, 12);
        // Each film is a sequence of its own: 5 frames in sequence 0 and 7 in sequence 1, which
        // makes 12 images.
        EXPECT_EQ(series.sequences, 2);
        EXPECT_TRUE(series.multiFrame);
        EXPECT_EQ(source->Files(series.uid, 0, stRevInstanceNo)->entries.size(), 5);
        const auto other = source->Files(series.uid, 1, stInstanceNo);
        ASSERT_EQ(other->entries.size(), 7);
        // Frame numbers start again in each film: the last entry of the second is frame 7, not 12.
        EXPECT_EQ(other->entries[6].frame, 7);
        EXPECT_EQ(source->Files(series.uid, -1, stInstanceNo)->entries.size(), 12);
        EXPECT_EQ(source->Planes(series.uid, 1, stInstanceNo)->size(), 7u);
    }
}

TEST(SeriesSource, EachFrameHasItsOwnPlaneWhateverTheObjectIs) {
    TestArchive archive;
    Phantom mr(Phantom::EnhancedMR);
    const QString file = mr.write(archive.installation.path("mr")).first();
    // Replaces the SOP class with that of a segmentation but leaves the frames as they are. The
    // planes must therefore come from the frames' own positions and not depend on the class.
    constexpr const char* segmentation = "(0008,0016)=1.2.840.10008.5.1.4.1.1.66.4";
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-m", segmentation, file}), 0);
    archive.database.Filename = file;
    ASSERT_TRUE(archive.database.RegisterImage());
    const TStudyInfo study = ReadStudies({file}, true).first();
    const std::unique_ptr<SeriesSource> sources[] = {FromDatabase(study), FromRecord(study)};
    for (const auto& source : sources) {
        prepare(*source);
        // One file gives five different positions, one for each frame.
        EXPECT_EQ(positionsOf(*source, 0, stInstanceNo), "50 53 56 59 62");
    }
}

TEST(SeriesSource, AnOriginalIsNotOfTheArchiveThatHasItsCopy) {
    TestArchive archive;
    archive.enter(TestArchive::object(1, 1, 1));
    TStudyInfo study;
    study.StudyInstanceUID = TestArchive::studyUid(1);
    study.Server = "Research";
    study.PatientName = "Doe, John";
    study.PatientID = "R1";
    // Both calls ask for the same study UID and differ only in the patient's name. Under the first
    // name the given server is kept, under the second it is empty.
    EXPECT_EQ(FromDatabase(study)->Study().Server, "Research");
    study.PatientName = "Pseudonym, 1";
    EXPECT_EQ(FromDatabase(study)->Study().Server, "");
}

TEST(SeriesSource, GrowsOnlyWithItsStudy) {
    TestArchive archive;
    archive.enter(TestArchive::object(1, 1, 1));
    TStudyInfo study;
    study.StudyInstanceUID = TestArchive::studyUid(1);
    const auto source = FromDatabase(study);
    // Taken before any event is processed, so that the wait below cannot miss the change that the
    // background reading brings.
    const quint64 unread = source->Revision();
    const QString series = source->Series().first().uid;
    while (source->Revision() == unread) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    const auto files = source->Files(series, 0, stInstanceNo);
    const quint64 revision = source->Revision();
    archive.enter(TestArchive::object(2, 1, 1));
    EXPECT_EQ(source->Revision(), revision);
    // Compares the pointers, not the contents: as long as the study is unchanged, the same list is
    // handed out again.
    EXPECT_EQ(source->Files(series, 0, stInstanceNo), files) << "kept";

    archive.enter(TestArchive::object(1, 1, 2));
    EXPECT_GT(source->Revision(), revision);
    EXPECT_EQ(source->Files(series, 0, stInstanceNo)->entries.size(), 2);

    // Writes the row straight into the database, past the archive. No event is processed before
    // the next check, so Files itself has to notice the new image.
    DatabaseFile(archive.installation.path("db"))
        .execute(
            "INSERT INTO image (sop_iuid, sop_cuid, series_iuid) VALUES ('1.2.3.1.1.3', '', '1.2.3.1.1')");
    EXPECT_EQ(source->Files(series, 0, stInstanceNo)->entries.size(), 3) << "another program's image";
    // An unknown series gives an empty list, not a null pointer.
    EXPECT_TRUE(source->Files("1.2.3.9", 0, stInstanceNo)->entries.isEmpty());
}

TEST(SeriesSource, NoticesWhateverAnotherProgramChanges) {
    TestArchive archive;
    archive.enter(TestArchive::object(1, 1, 1));
    TStudyInfo study;
    study.StudyInstanceUID = TestArchive::studyUid(1);
    const auto source = FromDatabase(study);
    // Lets the background reading finish first; otherwise its new revision could pass for the
    // effect of a change below.
    prepare(*source);
    // Joins patient name, study description, series description and image count. In "Doe,
    // John///1" both descriptions are empty.
    const auto all = [&] {
        const TStudyInfo row = source->Study();
        const SeriesDescription series = source->Series().at(0);
        return QStringList{row.PatientName, row.StudyDescription, series.description,
                           QString::number(series.images)}
            .join('/');
    };
    ASSERT_EQ(all(), "Doe, John///1");
    // None of these changes gives a row a newer time.
    const std::pair<const char*, const char*> changes[] = {
        {"UPDATE patient SET patient_name = 'Roe^Jane'", "Roe, Jane///1"},
        {"UPDATE study SET study_description = 'Knee'", "Roe, Jane/Knee//1"},
        {"UPDATE series SET series_description = 'T1'", "Roe, Jane/Knee/T1/1"},
        {"CREATE TEMP TABLE old AS SELECT * FROM image; DELETE FROM image; UPDATE old SET number_of_frames = "
         "7, "
         "created_time = '2020-01-01'; INSERT INTO image SELECT * FROM old",
         "Roe, Jane/Knee/T1/7"}};
    for (const auto& [sql, expected] : changes) {
        const quint64 before = source->Revision();
        DatabaseFile(archive.installation.path("db")).execute(sql);
        // Asked before the study is read again, so the revision alone must show the change.
        EXPECT_GT(source->Revision(), before) << sql;
        EXPECT_EQ(all(), expected) << sql;
    }
}

TEST(SeriesSource, ShowsTickedSeriesOnly) {
    TStudyInfo study = TestArchive::object(1, 1, 1);
    study.Series.append(TestArchive::object(1, 2, 1).Series.first());
    // Without any tick all series are shown; a single tick is enough to hide those without one.
    EXPECT_EQ(FromRecord(study)->Series().size(), 2);
    study.Series[1].Checked = true;
    ASSERT_EQ(FromRecord(study)->Series().size(), 1);
    EXPECT_EQ(FromRecord(study)->Series().first().number, "2");
}

TEST(ReportPage, HasThePresentTextAlsoBesideAFormerPageOfItsDisc) {
    TestInstallation installation;
    const QString disc = installation.path("DICOM_CD"), file = disc + "/DICOM/ST1/SR1.dcm";
    // Creates the folder before the writer runs. It serves both the report object and plain text
    // files.
    const auto write = [](const QString& name, const auto& writer) {
        EXPECT_TRUE(QDir().mkpath(QFileInfo(name).path()));
        writer(name);
    };
    const auto report = [&](const QString& finding) {
        TdcmSRObj object;
        object.InitializeDataset();
        EXPECT_TRUE(object.AddContent("Finding", "209001", finding, VT_Text, RT_Contains));
        write(file, [&](const QString& name) { EXPECT_TRUE(object.SaveFile(name)); });
    };
    report("No fracture");
    EXPECT_TRUE(ReportPage(file).contains("No fracture"));
    // Saves over the same path, so a page kept from the first call would show the old finding.
    report("Fracture");
    EXPECT_TRUE(ReportPage(file).contains("Fracture"));
    // Pages at these two places bear the names that belong to this report, but their text is out
    // of date and must not be shown in its stead.
    for (const char* page : {"/REPORTS/ST1/SR1.HTM", "/IHE_PDI/ST1/SR1.HTM"}) {
        write(disc + page, [](const QString& name) { WriteFile(name, "former text"); });
        EXPECT_TRUE(ReportPage(file).contains("Fracture"));
    }
    EXPECT_EQ(ReportPage(disc + "/DICOM/ST1/SR2.dcm"), "");

    // Without its trailing slash the path can name a file. That file then takes the place of the
    // folder, so nothing can be created below it, yet the page must still be made.
    const QString temp = Folders::temp().chopped(1);
    ASSERT_TRUE(QDir(temp).removeRecursively());
    WriteFile(temp, "");  // nothing can be written there, as on a full disk
    EXPECT_TRUE(ReportPage(file).contains("Fracture"));
}

TEST(SeriesSource, ReadsMissingPositionsInTheBackground) {
    TestInstallation installation;
    TArrStudyInfo studies = ReadStudies(writeStudy(installation.path("disc")), true);
    // Without these positions the record cannot place the CT slices, and they have to be read from
    // the files.
    for (TImageInfo& image : studies.first().Series.last().Images) image.ImPosPat.clear();
    const auto source = FromRecord(studies.first());
    const quint64 revision = source->Revision();
    // The first request returns at once with unknown planes. The revision rises when the positions
    // have been read, and only then does the same request give them.
    EXPECT_EQ(positionsOf(*source, 1, stInstanceNo), "- - - -");
    while (source->Revision() == revision) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_EQ(positionsOf(*source, 1, stInstanceNo), "50 53 56 59");
}

TEST(ReadStudies, MergesFilesAndPassesOverOthers) {
    TestInstallation installation;
    QStringList files = writeStudy(installation.path("disc"));
    const QString text = installation.path("readme.txt");
    QFile readme(text);
    ASSERT_TRUE(readme.open(QIODevice::WriteOnly));
    readme.write("Nothing to see here, but a text that is long enough to be looked at.");
    readme.close();
    // Eight paths in all: the text, a missing file, the five images and the first image once more.
    // The progress count includes those that are passed over, so it ends at 8, while the study
    // counts 5 files.
    files = QStringList{text, installation.path("missing")} + files + files.first(1);
    int done = 0;
    const TArrStudyInfo studies = ReadStudies(files, true, [&](int count) {
        done = count;
        return true;
    });
    EXPECT_EQ(done, files.size());
    ASSERT_EQ(studies.size(), 1);
    EXPECT_EQ(studies.first().Modalities, "CT\\US");
    EXPECT_EQ(studies.first().NumberOfFiles, "5") << "the file that came twice counts once";
    EXPECT_EQ(studies.first().PatientName, "Phantom, Anna");
    EXPECT_EQ(studies.first().Server, "Filesystem");

    // A callback that returns false stops the reading. How much was read by then is left open, so
    // no study or one is accepted.
    EXPECT_LT(ReadStudies(files, true, [](int) { return false; }).size(), 2) << "cancelled";
}

TEST(HeaderClass, MarksWhatTheServerRefuses) {
    TestInstallation installation;
    const QString file = writeStudy(installation.path("disc")).first();
    QFile profile(installation.path("setup.cfg"));
    ASSERT_TRUE(profile.open(QIODevice::WriteOnly));
    // Accepts only MR images, as the line for CT starts with # and does not count. The file read
    // here is a CT slice, which is readable without the profile and of an unknown class with it.
    profile.write(
        "[Default]\nPresentationContexts = Mine\n[Mine]\nPresentationContext1 = "
        "1.2.840.10008.5.1.4.1.1.4\\Any\n"
        "#PresentationContext2 = 1.2.840.10008.5.1.4.1.1.2\\Any\n"
        "[AnyTransferSyntax]\nTransferSyntax1 = 1.2.840.10008.1.2.1\n");
    profile.close();
    THeaderClass reader;
    TStudyInfo study;
    ASSERT_TRUE(reader.ReadImageHeader(file, study, false));
    EXPECT_EQ(study.IsReadable, Readable::Yes) << "without a profile";
    reader.ReadSetupCFG(profile.fileName());
    ASSERT_TRUE(reader.ReadImageHeader(file, study, false));
    EXPECT_EQ(study.IsReadable, Readable::UnknownClass);
    // A dot at the end of the UID does no harm, but the comparison is otherwise whole:
    // 1.2.840.10008.1.2 is the beginning of the accepted syntax and is still refused.
    EXPECT_TRUE(reader.TSIsSupported("1.2.840.10008.1.2.1."));
    EXPECT_FALSE(reader.TSIsSupported("1.2.840.10008.1.2"));
}

TEST(HeaderFacts, OfManyStudiesAtOnceDoNotWaitForEachOther) {
    HeaderFacts facts;
    // Twice as many requests as there are threads. If one held its thread while it waited for
    // another, all threads could be taken and the loop below would not end. The paths do not
    // exist, so a failed reading must give an answer too.
    const int many = 2 * Workers().maxThreadCount();
    int answers = 0;
    for (int i = 0; i < many; ++i)
        facts.fetch({QString("/nowhere/%1").arg(i), QString("/nowhere/%1.dcm").arg(i)}, [&] { ++answers; });
    while (answers < many) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}
