/*
 * Checks the sorting, comparing, ticking and merging of study records in memory, without a
 * database. Small builders make records that carry just the values a test needs, and results are
 * mostly compared as joined names, so an expected text shows the whole order at once. Several
 * expectations fix how equal, empty or unreadable values are treated, which a rewritten sort could
 * easily change.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "database/StudyInfo.h"

namespace {

TSeriesInfo series(const QString& uid, const QString& number, const QString& modality = "CT") {
    TSeriesInfo result;
    result.SerInstUID = uid;
    result.SeriesNumber = number;
    result.SerModality = modality;
    return result;
}

TStudyInfo studyOf(const QString& uid, const QString& date, const QString& time = {}) {
    TStudyInfo result;
    result.StudyInstanceUID = uid;
    result.StudyDate = date;
    result.StudyTime = time;
    return result;
}

QString uidsOf(const TArrStudyInfo& studies) {
    QStringList uids;
    for (const TStudyInfo& study : studies) uids.append(study.StudyInstanceUID);
    return uids.join(' ');
}

}  // namespace

// The PR series comes first in spite of its number 9, and the empty number goes before 1. The two
// series numbered 1 keep the order in which they were added.
TEST(StudyInfo, OrdersSeriesByNumberBehindPresentationStates) {
    TStudyInfo study;
    study.Series = {series("three", "3"), series("one", "1"), series("none", ""), series("also one", "1"),
                    series("state", "9", "PR")};
    study.SortSeries();
    QStringList order;
    for (const TSeriesInfo& entry : study.Series) order.append(entry.SerInstUID);
    EXPECT_EQ(order.join(", "), "state, none, one, also one, three");
}

TEST(StudyInfo, OrdersImagesAndKeepsWhatTheyHold) {
    TSeriesInfo record;
    for (const char* number : {"10", "9", "x"}) {
        TImageInfo image;
        image.ImageNumber = number;
        // The position repeats the number, so a sort that moved the numbers without the rest of
        // the record would show.
        image.ImPosPat = QString("at ") + number;
        record.Images.append(image);
    }
    record.SortImages();
    // A number that cannot be read comes first, and 9 stands before 10, which text order would
    // turn round.
    EXPECT_EQ(record.Images.at(0).ImPosPat, "at x");
    EXPECT_EQ(record.Images.at(1).ImPosPat, "at 9");
    EXPECT_EQ(record.Images.at(2).ImPosPat, "at 10");
}

TEST(StudyInfo, SortsStudiesNewestFirst) {
    struct Case {
        const char* what;
        TArrStudyInfo studies;
        const char* expected;
    };
    // The time "0730" has no seconds and still ranks below "080000", and a study without date goes
    // last. Equal dates have no stable order: two stay as they are, three come out reversed. A
    // stable sort would give "a b c" and fail here.
    const Case cases[] = {
        {"by date and time",
         {studyOf("old", "20200101"), studyOf("none", ""), studyOf("late", "20240131", "101112"),
          studyOf("early", "20240131", "0730"), studyOf("morning", "20240131", "080000")},
         "late morning early old none"},
        {"two with one date stay", {studyOf("a", "20240131"), studyOf("b", "20240131")}, "a b"},
        {"three with one date turn round",
         {studyOf("a", "20240131"), studyOf("b", "20240131"), studyOf("c", "20240131")},
         "c b a"},
        {"one", {studyOf("a", "20240131")}, "a"},
        {"none", {}, ""}};
    for (const Case& one : cases) {
        TArrStudyInfo studies = one.studies;
        TStudyInfoHelper::SortByDescendingDateTime(studies);
        EXPECT_EQ(uidsOf(studies), one.expected) << one.what;
    }
}

TEST(StudyInfo, SortsByTextOrNumber) {
    // As integers the rows run 9, 10, 100; as text, which is the default, they run 10, 100, 9.
    // Text that is no number makes the integer sort throw instead of counting as 0.
    QList<TSISortRecord> rows = {{QString("10"), {}}, {QString("9"), {}}, {QString("100"), {}}};
    TStudyInfoHelper::ShellSort(rows, TShellSortType::sstSortAsInteger);
    EXPECT_EQ(std::get<QString>(rows.at(0).Index), "9");
    TStudyInfoHelper::ShellSort(rows);
    EXPECT_EQ(std::get<QString>(rows.at(2).Index), "9");
    rows.append({QString("x"), {}});
    EXPECT_THROW(TStudyInfoHelper::ShellSort(rows, TShellSortType::sstSortAsInteger), std::invalid_argument);
}

TEST(StudyInfo, ComparesSexOneWay) {
    TStudyInfo study;
    // An "O" in the record matches the "m" passed in, but an "O" passed in does not match a record
    // with "M", so the two sides cannot be swapped.
    study.PatientSex = "O";
    EXPECT_TRUE(study.HasEqualPatientSex("m"));
    study.PatientSex = "M";
    EXPECT_FALSE(study.HasEqualPatientSex("O"));
}

TEST(StudyInfo, JoinsBodyPartsAndNames) {
    TStudyInfo study;
    for (const char* part : {"CHEST", "chest", "", "ABDOMEN"}) {
        TSeriesInfo one;
        one.BodyPart = part;
        study.Series.append(one);
    }
    // Parts are sorted and compared without regard to case, so "chest" adds nothing. The empty
    // part counts as an entry: the text is "", ABDOMEN and CHEST, each closed by a line break.
    EXPECT_EQ(study.GetCompositeBodyParts(), "\r\nABDOMEN\r\nCHEST\r\n");
    // The name is lowered in case and cut behind its second part.
    EXPECT_EQ(TStudyInfo::NormalizedPatientName("Doe,John,Dr"), "doe,john");
    EXPECT_EQ(TStudyInfo::NormalizedPatientName("Doe,John"), "doe,john");
}

TEST(StudyInfo, TicksSeriesWithTheirStudies) {
    TArrStudyInfo studies = {studyOf("a", ""), studyOf("b", ""), studyOf("b", "")};
    for (TStudyInfo& study : studies) study.Series = {series("x", "1"), series("y", "2")};
    TStudyInfoHelper::SelectStudies(studies, {"b"});
    EXPECT_FALSE(studies.at(0).Series.at(0).Checked);
    EXPECT_TRUE(studies.at(1).Series.at(1).Checked);
    // An empty list changes no ticks: both studies "b" stay ticked and "a" stays clear.
    TStudyInfoHelper::SelectStudies(studies, {});
    EXPECT_EQ(studies.at(1).Checked, TriStateCheck::Checked);

    QStringList selected;
    TStudyInfoHelper::FindCheckedStudies(selected, studies);
    // The result holds places in the array, not UIDs: "1" is the first "b", and the second one at
    // place 2 is left out because it has the same UID.
    EXPECT_EQ(selected, QStringList("1")) << "each study once";

    TImageInfo image;
    image.ImgFilename = "file";
    studies[0].Checked = TriStateCheck::Mix;
    studies[0].Series[1].Checked = true;
    studies[0].Series[0].Images = {image};
    studies[0].Series[1].Images = {image};
    // The list still holds "1" from the call before, so the names replace its content. The ticked
    // studies "b" have no images and add nothing.
    TStudyInfoHelper::GetCheckedFilenames(studies, selected);
    EXPECT_EQ(selected, QStringList("file")) << "of a partly ticked study only the ticked series";
}

TEST(StudyInfo, MergesAgainstTheRowsThatWereThere) {
    TArrStudyInfo merged = {studyOf("a", "")};
    // The "a" already there is not added again. Both new "b" go in, since the second is not
    // compared with the first one just added.
    TStudyInfoHelper::MergeStudyInfoArrays({studyOf("a", ""), studyOf("b", ""), studyOf("b", "")}, merged);
    EXPECT_EQ(uidsOf(merged), "a b b");
}
