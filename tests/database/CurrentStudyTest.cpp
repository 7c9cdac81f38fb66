// Tests the current study, as windows and exports ask for its images and values.
#include <gtest/gtest.h>

#include <QFile>
#include <QLocale>

#include "TestArchive.h"
#include "core/Files.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DcmSRObj.h"
#include "support/FileContent.h"
#include "support/Phantom.h"

namespace {

// One study: a CT of three slices, a clip of four frames, a report, a presentation state and a waveform.
class CurrentStudy : public testing::Test {
protected:
    // The clip takes over the CT's study UID before either is written, so that both land in one
    // study. The report has to come after these imports, since it copies its study tags from a
    // registered file. The study is selected last, when all five series are in.
    CurrentStudy() {
        ct.slices = 3;
        ct.seriesNumber = 2;
        clip.seriesNumber = 10;
        // For the clip, slices count frames: the four end up in a single file with one SOP
        // instance UID.
        clip.slices = 4;
        clip.studyUid = ct.studyUid;
        for (const Phantom* phantom : {&ct, &clip})
            for (const QString& file : phantom->write(archive.installation.path("source"))) import(file);
        reportUid = writeReport();
        other("PR", "1.2.840.10008.5.1.4.1.1.11.2", 11);
        other("ECG", "1.2.840.10008.5.1.4.1.1.9.1.1", 12);
        archive.database.SetStudyInstanceUID(ct.studyUid);
    }
    ~CurrentStudy() override { QLocale::setDefault(QLocale::c()); }

    // RegisterImage takes no argument and works on Filename, so the name must be set before the
    // call.
    void import(const QString& file) {
        archive.database.Filename = file;
        EXPECT_TRUE(archive.database.RegisterImage()) << file.toStdString();
    }
    // Writes a report and returns its series.
    QString writeReport() {
        TdcmSRObj report;
        report.InitializeDataset();
        // FilenameInDatabase here belongs to the image imported last, whose study tags make the
        // report part of the same study. Without an earlier import there would be nothing to copy.
        report.AssignStudyLevelTags(TdcmHdrObj(archive.database.FilenameInDatabase()));
        report.SetSeriesNumber(3);
        const QString file = archive.installation.path("report.dcm");
        EXPECT_TRUE(report.SaveFile(file));
        import(file);
        // The test sets no series UID itself, so it reads back the one that was saved with the
        // file.
        return TdcmHdrObj(file).ReadTagValue({0x0020, 0x000E});
    }
    void other(const char* modality, const char* sopClass, int series) {
        TStudyInfo object = TestArchive::object(1, series, 1);
        // Only the study UID is replaced. The series keeps the UID that TestArchive derives from 1
        // and its number, which is how the waveform is found later as seriesUid(1, 12).
        object.StudyInstanceUID = ct.studyUid;
        object.Series.first().SerModality = modality;
        imageOf(object).SopClassUID = sopClass;
        EXPECT_TRUE(archive.enter(object));
    }

    QStringList bareNames(const QString& series) {
        // getFileNamesInSeries answers for the current series, so the series must be selected
        // first. An unknown series fails the expectation here.
        EXPECT_TRUE(archive.database.SetSeriesInstanceUID(series));
        return archive.database.getFileNamesInSeries();
    }

    TestArchive archive;
    Phantom ct{Phantom::CT}, clip{Phantom::UltrasoundClip};
    QString reportUid;
};

}  // namespace

TEST_F(CurrentStudy, ListsWhatEachSeriesShows) {
    const QString clipUid = clip.sopInstanceUid(0);
    EXPECT_EQ(bareNames(ct.seriesUid),
              QStringList({ct.sopInstanceUid(0) + ".dcm", ct.sopInstanceUid(1) + ".dcm",
                           ct.sopInstanceUid(2) + ".dcm"}));
    // No series is selected between this call and the next check, so the setter itself has to
    // reorder the list that is already loaded.
    archive.database.SetImageSortType(stRevInstanceNo);
    EXPECT_EQ(archive.database.SOPInstUIDsInSeriesList().first(), ct.sopInstanceUid(2)) << "sorted at once";
    archive.database.SetImageSortType(stInstanceNo);

    // A file with several frames is listed once per frame, with a suffix that counts from 1,
    // whereas the list of SOP instance UIDs names it once.
    EXPECT_EQ(bareNames(clip.seriesUid), QStringList({clipUid + ".dcm#FRM1", clipUid + ".dcm#FRM2",
                                                      clipUid + ".dcm#FRM3", clipUid + ".dcm#FRM4"}));
    EXPECT_EQ(archive.database.SOPInstUIDsInSeriesList(), QStringList(clipUid));
    EXPECT_TRUE(bareNames(TestArchive::seriesUid(1, 12)).isEmpty()) << "a waveform is no picture";

    // From here on the names carry their folder, which the checks for existing files need.
    archive.database.PathToFileNames = true;
    const QString page = bareNames(reportUid).value(0);
    EXPECT_TRUE(page.endsWith(".HTM"));
    // The list gives the page with an upper-case ending, but the file on disc has a lower-case
    // one. Where file names are case-sensitive, the listed name would not be found, so its four
    // last characters are exchanged.
    const QString written = page.chopped(4) + ".htm";
    EXPECT_TRUE(QFile::exists(written)) << page.toStdString();
    // Known text replaces the page, so that its return to HTML proves that listing the series
    // writes it again.
    WriteFile(written, "former text");
    bareNames(reportUid);
    EXPECT_TRUE(contentOf(written).contains("<html")) << "written anew each time";
    int told = 0;
    archive.database.OnSetSeriesInstanceUID = [&](TSQLiteAdapter&) { ++told; };
    EXPECT_FALSE(archive.database.SetSeriesInstanceUID("1.2.3.99"));
    EXPECT_EQ(told, 1) << "also of a series that is unknown";
}

TEST_F(CurrentStudy, WritesItsValuesIntoAHeader) {
    // The German locale makes the displayed date differ from the DICOM form, so a header filled
    // with display text would be noticed. The destructor sets the C locale again for the tests
    // that follow.
    QLocale::setDefault(QLocale("de_DE"));
    // The constructor selected the study under the former locale, so it is selected again before
    // its date is read as text. Series and image follow from the outer level to the inner one.
    archive.database.SetStudyInstanceUID(ct.studyUid);
    archive.database.SetSeriesInstanceUID(ct.seriesUid);
    archive.database.SetSOPInstUID(ct.sopInstanceUid(1));
    EXPECT_EQ(archive.database.getStudyInfo().StudyDate, "31.01.2024");
    TdcmHdrObj header;
    archive.database.ApplyDataTo(header);
    // Dates must return to the form YYYYMMDD: 31.01.2024 on display becomes 20240131 in the
    // header.
    const std::pair<TTagArray, QString> expected[] = {{{0x0010, 0x0010}, "Phantom^Anna"},
                                                      {{0x0010, 0x0030}, "19600229"},
                                                      {{0x0008, 0x0020}, "20240131"},
                                                      {{0x0008, 0x0030}, "101112"},
                                                      {{0x0020, 0x000E}, ct.seriesUid},
                                                      {{0x0008, 0x0018}, ct.sopInstanceUid(1)},
                                                      {{0x0020, 0x0011}, "2"},
                                                      {{0x0008, 0x0005}, "ISO_IR 100"}};
    for (const auto& [tag, value] : expected)
        EXPECT_EQ(header.ReadTagValue(tag), value) << std::hex << tag.Group << ',' << tag.Element;
}

TEST_F(CurrentStudy, FindsFilesAndTakesTheirNamesApart) {
    TSQLiteAdapter& database = archive.database;
    const QString first = database.GetFirstFilenameInStudy(ct.studyUid);
    EXPECT_TRUE(QFile::exists(first));
    QString study, series, sop;
    // The three UIDs are recovered from the path alone. They must be those of the first CT image,
    // as the CT has the lowest series number in the study.
    database.GetUIDsFromFilename(first, study, series, sop);
    EXPECT_EQ(QStringList({study, series, sop}),
              QStringList({ct.studyUid, ct.seriesUid, ct.sopInstanceUid(0)}));
    EXPECT_EQ(database.GetFirstFilenameInStudy("1.2.3.99"), "");

    // Three CT slices, the clip, the report, the presentation state and the waveform make seven.
    // Unlike the list for a series, this one counts the clip as one file, so each name can be
    // looked up on disc.
    EXPECT_EQ(database.getFileNamesInStudy().size(), 7);
    EXPECT_EQ(database.NumberOfSeriesInStudy(), 5);
    for (const QString& file : database.getFileNamesInStudy()) EXPECT_TRUE(QFile::exists(file));

    QStringList frames;
    database.GetImagesByPhaseIndex(clip.seriesUid, frames, 0);
    ASSERT_EQ(frames.size(), 4);
    // The part before the frame suffix is the path of the real file.
    EXPECT_TRUE(QFile::exists(frames[3].section("#FRM", 0, 0)));
}

TEST_F(CurrentStudy, AListedRowGetsNewSeriesAndKeepsItsTicks) {
    TArrStudyInfo rows(1);
    rows[0].StudyInstanceUID = ct.studyUid;
    // The row knows no more than its study UID; the call fills in the series.
    archive.database.UpdateSeriesLevelOfArrStudyInfo(rows, 0);
    QStringList numbers;
    for (const TSeriesInfo& series : std::as_const(rows[0].Series)) numbers << series.SeriesNumber;
    // The order is numeric, as text would put 10 before 2. Series 11 is the presentation state and
    // is left out.
    EXPECT_EQ(numbers.join(' '), "2 3 10 12") << "no presentation states";

    rows[0].Series[1].Checked = true;
    Phantom late(Phantom::CT);
    late.slices = 1;
    // Number 1 sorts before all others, so the new series moves the ticked report from index 1 to
    // index 2. A tick kept by position instead of by series would end up on the wrong row.
    late.seriesNumber = 1;
    late.studyUid = ct.studyUid;
    import(late.write(archive.installation.path("late")).first());
    archive.database.UpdateSeriesLevelOfArrStudyInfo(rows, 0);
    ASSERT_EQ(rows[0].Series.size(), 5);
    EXPECT_EQ(rows[0].Series[0].SerInstUID, late.seriesUid);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(rows[0].Series[i].Checked, i == 2) << i;
}

TEST_F(CurrentStudy, AnswersSmallQuestions) {
    TSQLiteAdapter& database = archive.database;
    // Compared as text, 3 would be the highest of 2, 3, 10, 11 and 12. A study that is unknown
    // gives -1.
    EXPECT_EQ(database.GetHighestSeriesNumber(ct.studyUid), 12) << "10 is more than 2";
    EXPECT_EQ(database.GetHighestSeriesNumber("1.2.3.99"), -1);
    EXPECT_EQ(database.GetNumberOfFilesBySeriesInstanceUID(ct.seriesUid), 3);
    // The phantom was born on 29 February 1960 and examined on 31 January 2024. The years differ
    // by 64, but the birthday is still to come, which leaves 63.
    EXPECT_EQ(database.GetPatientAgeBySUID(ct.studyUid), "63Y");
    EXPECT_TRUE(database.SeriesContainsStructuredReport(reportUid));
    EXPECT_FALSE(database.SeriesContainsStructuredReport(ct.seriesUid));
    EXPECT_FALSE(database.SeriesContainsEncapsulatedPDF(reportUid));
    EXPECT_FALSE(database.StudyContainsMultiSequenceSeries(ct.studyUid));
    EXPECT_TRUE(database.StudyToLogString(ct.studyUid).startsWith("PH-0001;A-1;CT\\"));

    EXPECT_EQ(database.CreateExtendedSRItem(ct.seriesUid).NumberOfImagesInSeries, 3);
    EXPECT_EQ(database.CreateExtendedSRItem(ct.seriesUid).SeriesDescription, "Phantom series");
    // A report counts no images, and an unknown series gives an item with an empty UID.
    EXPECT_EQ(database.CreateExtendedSRItem(reportUid).NumberOfImagesInSeries, 0);
    EXPECT_EQ(database.CreateExtendedSRItem("1.2.3.99").SeriesInstanceUID, "");

    // Digits are kept and filled with zeros on the left to ten places; of a longer number the last
    // ten remain. Empty text stays empty, while text without digits becomes ten zeros.
    const std::pair<const char*, const char*> padded[] = {
        {"", ""}, {"x", "0000000000"}, {"12a3", "0000000123"}, {"123456789012", "3456789012"}};
    for (const auto& [text, number] : padded)
        EXPECT_EQ(TSQLiteAdapter::AllowNumbersOnlyAndPad(text), number) << text;
}
