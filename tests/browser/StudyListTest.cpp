/*
 * Checks the study list from the sorting functions and search patterns up to gestures with the
 * mouse. Ticks and status filter belong to the model, while the highlight, the opened rows and the
 * scroll position belong to the tables, and many tests make sure that the two sides still agree
 * after rows have come, gone or moved. Signals ask for series and images when they are needed, and
 * the tests answer them on the spot. Rows are mostly looked up again by their numbers, because a
 * row's place can change with each arrival.
 */
#include <gtest/gtest.h>

#include <QAbstractItemModelTester>
#include <QDropEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QRegularExpression>
#include <QSignalSpy>
#include <QTest>

#include "browser/studies/PatientTable.h"
#include "browser/studies/SearchMask.h"
#include "browser/studies/StudyTable.h"
#include "browser/studies/StudyTableModel.h"
#include "core/SettingsRecords.h"

namespace {

// An empty date or number of files, given as {}, leaves that field empty, as the test of partial
// studies needs it.
TStudyInfo studyRow(const QString& uid, const QString& name, const QString& date = "20240101",
                    const QString& files = "1") {
    TStudyInfo study;
    study.StudyInstanceUID = uid;
    study.PatientName = name;
    study.StudyDate = date;
    study.NumberOfFiles = files;
    return study;
}

QList<TSeriesInfo> seriesRow(const QStringList& uids) {
    QList<TSeriesInfo> list;
    for (const QString& uid : uids) {
        TSeriesInfo series;
        series.SerInstUID = uid;
        list << series;
    }
    return list;
}

// Presses a button, slips with it and lets go.
void slip(const QAbstractItemView& view, const QPoint& from, const QPoint& to,
          Qt::MouseButton button = Qt::LeftButton, Qt::KeyboardModifiers keys = {}) {
    // An item view gets its mouse events through the viewport, and the positions are in the
    // coordinates of that viewport.
    QWidget* area = view.viewport();
    QTest::mousePress(area, button, keys, from);
    // Two moves, half way and at the end: a slip by 10 pixels passes 5 and then 10. The view thus
    // sees a movement and not a jump at the release.
    for (const QPoint& place : {from + (to - from) / 2, to}) {
        // The event is built by hand because QTest::mouseMove has no parameter for a button that
        // is held down.
        QMouseEvent move(QEvent::MouseMove, place, area->mapToGlobal(QPointF(place)), Qt::NoButton, button,
                         keys);
        QCoreApplication::sendEvent(area, &move);
    }
    QTest::mouseRelease(area, button, keys, to);
}

// Gives each test an empty model. Shown and Ticked reduce it to lists of study numbers, so that an
// expectation can be written in one line.
class StudyListTest : public testing::Test {
protected:
    // The tester must not load rows in the middle of another change. Only a user who opens a row does.
    StudyListTest() { tester.setUseFetchMore(false); }

    // Studies that the status filter hides are missing here, and the others come in the order of
    // their rows.
    QStringList Shown() const {
        QStringList uids;
        for (const TStudyInfo& study : list.Studies()) uids << study.StudyInstanceUID;
        return uids;
    }
    QStringList Ticked() const {
        QStringList uids;
        for (const TStudyInfo& study : list.TickedStudies()) uids << study.StudyInstanceUID;
        return uids;
    }

    // Has to stand before the tester, which points to it: members are destroyed in reverse order,
    // so the tester goes first.
    StudyTableModel list;
    // Checks at every change that the model keeps the rules of Qt.
    QAbstractItemModelTester tester{&list, QAbstractItemModelTester::FailureReportingMode::Fatal};
};

}  // namespace

// Each column compares in its own way. Names ignore case and put Č before D, patient numbers are
// compared as text, so 10 comes before 9, dates by the day in whichever form they are written, and
// images as numbers, so 9 comes before 10.
TEST(StudySort, EachColumnHasItsOrder) {
    const struct {
        int column;
        QStringList names;  // ascending
    } cases[] = {{colPatientName, {"anna", "Berta", "Zoe"}},
                 {colPatientName, {"Čapek", "Dora", "Özil"}},
                 {colPatientID, {"10", "9", "A"}},
                 {colStudyDate, {"31/12/2023", "01/02/2024", "20240301"}},
                 {colImages, {"9", "10", "200"}}};
    for (const auto& row : cases) {
        TArrStudyInfo studies;
        // Filled in as second, third and first, so that the rows are in order for neither
        // direction before they are sorted.
        for (const int i : {1, 2, 0}) {
            TStudyInfo study;
            // The same text goes into all four fields. Whichever column is sorted, the names then
            // show the order.
            study.PatientName = study.PatientID = study.StudyDate = study.NumberOfFiles = row.names[i];
            studies << study;
        }
        for (const bool descending : {false, true}) {
            SortStudies(studies, row.column, descending);
            QStringList names;
            for (const TStudyInfo& study : studies) names << study.PatientName;
            QStringList expected = row.names;
            if (descending) std::reverse(expected.begin(), expected.end());
            EXPECT_EQ(names, expected) << row.column;
        }
    }
}

TEST(SearchMask, ModalitiesAreThoseThatArePossible) {
    SearchMask mask;
    // Puts a filter into the mask, checks that it comes out of the settings unchanged and returns
    // what a query would ask for. The two can differ: DR is kept as DR but asked for as DR and DX.
    const auto asks = [&](const char* ticked) {
        TCustomSettings settings;
        settings.ModalityFilter = ticked;
        settings.ModalityFilterIsActive = true;
        mask.RestoreSettings(settings);
        TCustomSettings kept;
        mask.KeepSettings(kept);
        EXPECT_EQ(kept.ModalityFilter, ticked);
        return mask.BuildNetworkFilter().Modalities;
    };
    EXPECT_EQ(asks("CT\\MR"), "CT\\MR");
    EXPECT_EQ(asks("DR"), "DR\\DX");
    // With these twelve ticked the query names no modality at all, else it would miss the studies
    // that have no box.
    EXPECT_EQ(asks("US\\CT\\MR\\DR\\OT\\SC\\SR\\RF\\NM\\CR\\XA\\MG"), "")
        << "PET, dental films and others have no box";
}

TEST(SearchCriteria, TypedTextBecomesAPattern) {
    // Each entry holds the typed text, a bar and the expected pattern. A comma becomes ^ and a
    // star is added at the end; a star or ^ before the comma leaves the family name open. The lone
    // bar means that empty text gives an empty pattern and not a star.
    const QStringList names{"Smith|Smith*",    "Smith, John|Smith^John*", "*, John|*^John*",
                            "^, John|*^John*", "Smith,John|Smith^John*",  "|"};
    for (const QString& row : names)
        EXPECT_EQ(SearchCriteria::Name(row.section('|', 0, 0)), row.section('|', 1)) << row.toStdString();
    // A star that is typed already is not doubled, and spaces at the ends go.
    EXPECT_EQ(SearchCriteria::Beginning("Thorax*"), "Thorax*");
    EXPECT_EQ(SearchCriteria::Beginning(" Thorax "), "Thorax*");
    const QDate from(2024, 1, 31), to(2024, 2, 1);
    // A missing end leaves its side of the hyphen empty; without both ends there is no hyphen
    // either, so the date is not restricted.
    EXPECT_EQ(SearchCriteria::DateRange(from, {}), "20240131-");
    EXPECT_EQ(SearchCriteria::DateRange({}, to), "-20240201");
    EXPECT_EQ(SearchCriteria::DateRange(from, to), "20240131-20240201");
    EXPECT_EQ(SearchCriteria::DateRange({}, {}), "");
}

TEST(SearchMask, WhatIsTypedInTheListFindsItsPatient) {
    SearchMask mask;
    TCustomSettings settings;
    settings.ModalityFilter = "CT";
    settings.ModalityFilterIsActive = true;
    mask.RestoreSettings(settings);
    // These numbers come with a call. They have to go when the user begins to type in the list, or
    // the typed name would be sought only within the study of that call.
    mask.SetIdentities("77", "A1", "1.2");
    mask.BeginName("B");
    TStudyInfo filter = mask.BuildNetworkFilter();
    EXPECT_EQ(filter.PatientName, "B*");
    EXPECT_EQ(filter.PatientID + filter.AccessionNumber + filter.StudyInstanceUID, "");
    EXPECT_EQ(filter.Modalities, "CT") << "the room's filter is there for good";
    // A digit begins a patient number and a letter begins a name. The number is sought as it
    // stands, without a star, and the name typed before it is cleared.
    mask.BeginName("4");
    filter = mask.BuildNetworkFilter();
    EXPECT_EQ(filter.PatientID, "4");
    EXPECT_EQ(filter.PatientName, "");
    // The 4 was typed by the user, so typing a name beside it leaves it in place. The number 77 of
    // a call would go.
    QTest::keyClick(mask.findChild<QLineEdit*>("edPatientName"), 'B');
    EXPECT_EQ(mask.BuildNetworkFilter().PatientID, "4") << "only the number of a call goes";

    TStudyInfo study = studyRow("1.1", "Berg");
    study.PatientID = "4712";
    mask.FindStudy = [&](const QString&) { return &study; };
    QMimeData dragged;
    dragged.setData(StudyTableModel::StudyMimeType, "1.1");
    const auto drop = [&](const char* field) {
        QDropEvent event(QPointF(5, 5), Qt::CopyAction, &dragged, Qt::LeftButton, {});
        // eventFilter is public in QObject, so it can be called through the base class whatever
        // the mask declares. As it is virtual, the mask's own function still runs.
        static_cast<QObject&>(mask).eventFilter(mask.findChild<QLineEdit*>(field), &event);
    };
    // Sets the state of a call again. The first drop replaces 77 by 4712, and from then on this
    // number counts as the user's own, so the second drop keeps it while the accession number A1
    // disappears.
    mask.SetIdentities("77", "A1", "");
    drop("edPatientID");
    drop("edPatientName");
    filter = mask.BuildNetworkFilter();
    EXPECT_EQ(filter.PatientID, "4712") << "the user has chosen it";
    EXPECT_EQ(filter.PatientName, "Berg*");
    EXPECT_EQ(filter.AccessionNumber, "") << "of the call";
}

TEST_F(StudyListTest, OfEqualRowsTheNewestComesFirst) {
    SharedStudies studies{studyRow("1", "Berg", "20240101"), studyRow("2", "Berg", "05/03/2026"),
                          studyRow("3", "Berg", "05/03/2026"), studyRow("4", "Adler", "20250101")};
    // Studies 2 and 3 agree in name and date, so the time decides: 14:15 comes before 8:00.
    studies[1].Own().StudyTime = "080000";
    studies[2].Own().StudyTime = "141500";
    list.SetStudies(studies);
    list.sort(colPatientName, Qt::AscendingOrder);
    EXPECT_EQ(Shown(), QStringList({"4", "3", "2", "1"}));
    // Turning the names round moves Adler to the end, but within Berg the newest still comes
    // first. The order among equals does not follow the direction of the column.
    list.sort(colPatientName, Qt::DescendingOrder);
    EXPECT_EQ(Shown(), QStringList({"3", "2", "1", "4"}));
    // The day lies between those of study 2 in 2026 and study 1 in 2024, and an arrival has to
    // find this place by the same rules as a sort.
    list.PutStudy(studyRow("0", "Berg", "20250101"));
    EXPECT_EQ(Shown(), QStringList({"3", "2", "0", "1", "4"}));
}

TEST_F(StudyListTest, HiddenStudiesAreNeverTickedAndComeBack) {
    TStudyInfo locked = studyRow("1.1", "A");
    locked.Locked = true;
    list.SetStudies({locked, studyRow("1.2", "B"), studyRow("1.3", "C")});
    list.TickAll(true);
    // The filter takes the ticks from 1.2 and 1.3 as it hides them, and they do not return with
    // the rows. Otherwise an action on the ticked studies would reach some that nobody sees.
    list.SetStatusFilter(StatusFilter::Locked);
    EXPECT_EQ(Shown(), QStringList("1.1"));
    EXPECT_EQ(Ticked(), QStringList("1.1"));
    list.SetStatusFilter(StatusFilter::All);
    EXPECT_EQ(Shown().size(), 3);
    EXPECT_EQ(Ticked(), QStringList("1.1"));
}

TEST_F(StudyListTest, AHiddenStudyThatIsUnreadAgainIsShown) {
    TStudyInfo read = studyRow("1.1", "A");
    read.Read = true;
    list.SetStatusFilter(StatusFilter::Unread);
    list.SetStudies({read, studyRow("1.2", "B")});
    // The same state once more: the study is replaced where it is hidden and does not appear.
    list.PutStudy(read);
    EXPECT_EQ(Shown(), QStringList("1.2"));
    // Read is not set in this row. It takes the place of the hidden entry with the same number,
    // which is why the count of hidden studies falls to 0 and the list has two rows, not three.
    list.PutStudy(studyRow("1.1", "A"));
    EXPECT_EQ(Shown(), QStringList({"1.2", "1.1"}));
    EXPECT_EQ(list.HiddenByStatus(), 0);
}

TEST_F(StudyListTest, EqualStudiesKeepTheirPlacesWhateverIsFiltered) {
    list.sort(colStudyDate, Qt::DescendingOrder);
    TStudyInfo locked = studyRow("2", "B");
    locked.Locked = true;
    // The three studies have the same date, so the sorted column does not decide between them.
    // Their places must not depend on which of them were hidden in between.
    list.SetStudies({studyRow("3", "C"), locked, studyRow("1", "A")});
    const QStringList before = Shown();
    list.SetStatusFilter(StatusFilter::Locked);
    EXPECT_EQ(Shown(), QStringList("2"));
    list.SetStatusFilter(StatusFilter::All);
    EXPECT_EQ(Shown(), before);
    // The same has to hold for a study that was sorted in later and not loaded with the others.
    list.PutStudy(studyRow("0", "D"));
    const QStringList after = Shown();
    list.SetStatusFilter(StatusFilter::Locked);
    list.SetStatusFilter(StatusFilter::All);
    EXPECT_EQ(Shown(), after);
}

TEST_F(StudyListTest, ArrivingStudiesAreSortedInWithoutTouchingTheOthers) {
    list.sort(colStudyDate, Qt::DescendingOrder);
    list.SetStudies({studyRow("1.1", "A", "20240101"), studyRow("1.3", "C", "20240301")});
    list.TickStudy("1.3", true);
    // A reset would cost a table its highlight and its opened rows, so arrivals have to come as
    // changes of single rows. The spy is made after SetStudies, so that loading the list does not
    // count.
    const QSignalSpy resets(&list, &QAbstractItemModel::modelReset);
    list.PutStudy(studyRow("1.2", "B", "20240201"));
    EXPECT_EQ(Shown(), QStringList({"1.3", "1.2", "1.1"}));
    // The number 1.3 is known already, so this replaces the row: the tick stays and the number of
    // images becomes 50.
    TStudyInfo grown = studyRow("1.3", "C", "20240301", "50");
    list.PutStudy(grown);
    EXPECT_EQ(Ticked(), QStringList("1.3"));
    EXPECT_EQ(list.index(0, colImages).data().toString(), "50");
    list.RemoveStudy("1.2");
    EXPECT_EQ(Shown(), QStringList({"1.3", "1.1"}));
    EXPECT_EQ(resets.count(), 0);
}

TEST_F(StudyListTest, TicksOfSeriesAndStudiesFollowEachOther) {
    list.SetStudies({studyRow("1.1", "A")});
    list.TickStudy("1.1", true);
    list.SetSeries("1.1", {}, seriesRow({"1.1.1", "1.1.2"}));
    const QModelIndex study = list.IndexOf("1.1");
    // The first row below a study holds the headings of the series, so the series themselves begin
    // at row 1.
    EXPECT_TRUE(list.IsHeading(list.index(0, 0, study)));
    const QModelIndex first = list.IndexOf("1.1", "1.1.1");
    // The series of a ticked study are ticked, also when they are read later.
    EXPECT_EQ(first.data(Qt::CheckStateRole), Qt::Checked);

    // One of two ticked series is left, so the study is ticked in part; after the other has gone
    // too, it is not ticked at all.
    list.ToggleTick(first);
    EXPECT_EQ(study.data(Qt::CheckStateRole), Qt::PartiallyChecked);
    list.ToggleTick(list.IndexOf("1.1", "1.1.2"));
    EXPECT_EQ(study.data(Qt::CheckStateRole), Qt::Unchecked);

    // More series have arrived: the tick of the one that was known stays.
    list.ToggleTick(first);
    // The new series 1.1.0 moves the others down by one row, so a tick bound to a row number would
    // now belong to the wrong series. The study is ticked only in part, and so the newcomer gets
    // no tick.
    list.SetSeries("1.1", {}, seriesRow({"1.1.0", "1.1.1", "1.1.2"}));
    EXPECT_EQ(list.IndexOf("1.1", "1.1.1").data(Qt::CheckStateRole), Qt::Checked);
    EXPECT_EQ(list.IndexOf("1.1", "1.1.0").data(Qt::CheckStateRole), Qt::Unchecked);
}

TEST_F(StudyListTest, ARefreshKeepsWhatThePersonSees) {
    StudyTable table(&list);
    // The model asks for the series of a study by this signal, and the answer comes while the
    // signal is still being handled.
    QObject::connect(&list, &StudyTableModel::SeriesWanted, &list, [this](const TStudyInfo& study) {
        list.SetSeries(study.StudyInstanceUID, study.Server, seriesRow({study.StudyInstanceUID + ".1"}));
    });
    list.SetStudies({studyRow("1.1", "A"), studyRow("1.2", "B")});
    table.expand(list.IndexOf("1.2"));
    table.setCurrentIndex(list.IndexOf("1.2"));
    list.TickStudy("1.2", true);
    // 1.1 is missing from the new list, 1.0 and 1.3 are new. What is open, ticked and highlighted
    // belongs to 1.2 and has to stay with it; it stands in row 1 before and after, with another
    // study above it.
    list.RefreshStudies({studyRow("1.0", "0"), studyRow("1.2", "B"), studyRow("1.3", "C")});
    EXPECT_EQ(Shown(), QStringList({"1.0", "1.2", "1.3"}));
    EXPECT_EQ(Ticked(), QStringList("1.2"));
    EXPECT_TRUE(table.isExpanded(list.IndexOf("1.2")));
    EXPECT_EQ(table.currentIndex().row(), 1);
    EXPECT_EQ(list.rowCount(list.IndexOf("1.2")), 2);  // headings and one series
}

TEST_F(StudyListTest, PartialStudiesAreSortedByWhatIsHere) {
    // These are the numbers of files that are here: 3, 5 and 20. Study b is partial and shows "5
    // of 100" but is sorted by the 5; by the 100 it would come last.
    const QHash<QString, int> files{{"a", 3}, {"b", 5}, {"c", 20}};
    list.SetFileCounter([&](const QString& study) { return files[study]; }, [] {});
    list.SetExpectedFiles([](const QString&) { return 100; });
    TStudyInfo partial = studyRow("b", "B", {}, {});
    partial.Partial = true;
    TStudyInfo withStates = studyRow("c", "C", {}, {});
    // PR among the modalities lets the presentation states be taken off: 20 files less 2 give 18.
    // The counter would answer 2 for b as well, but b has no PR and keeps its 5.
    withStates.Modalities = "MR\\PR";
    list.SetStateCounter([](const QString&) { return 2; });
    list.SetStudies({withStates, partial, studyRow("a", "A", {}, {})});
    list.sort(colImages, Qt::AscendingOrder);
    EXPECT_EQ(Shown(), QStringList({"a", "b", "c"}));
    EXPECT_EQ(list.index(1, colImages).data(), "5 of 100");
    EXPECT_EQ(list.index(2, colImages).data(), "18") << "presentation states are no images";
}

TEST_F(StudyListTest, AHintTellsTheArchiveOfAStudyThatTwoHave) {
    TStudyInfo first = studyRow("1.1", "A"), second = first;
    first.Server = "Main";
    second.Server = "Night";
    list.SetStudies({first, second});
    QStringList hints;
    for (const int row : {0, 1}) hints << list.index(row, colStatus).data(Qt::ToolTipRole).toString();
    // The two rows are equal but for their archive, and which of them comes first does not matter
    // here.
    hints.sort();
    EXPECT_EQ(hints, QStringList({"Main", "Night"}));
}

TEST_F(StudyListTest, ARowIsAStudyOfAnArchive) {
    StudyTable table(&list);
    TStudyInfo first = studyRow("1.1", "A"), second = first;
    first.Server = "Main";
    second.Server = "Night";
    // Number and archive together make a row. The third entry repeats the first and adds nothing,
    // and neither does the second call.
    list.AppendStudies({first, second, first});
    list.AppendStudies({second});
    ASSERT_EQ(list.Count(), 2) << "what a second search finds again stands there already";
    // The images of a series arrive while only the second archive has sent its list of series.
    list.SetSeries("1.1", "Night", seriesRow({"1.1.1"}));
    // The archive Main has no series yet when this image arrives, and it must not land in the row
    // of Night. There the series has three rows below it: the headings and the two images of the
    // next line.
    list.SetImages("1.1", "Main", "1.1.1", {TImageInfo()});
    list.SetImages("1.1", "Night", "1.1.1", {TImageInfo(), TImageInfo()});
    const QModelIndex night = list.IndexOf(StudyTableModel::RowKey(second));
    EXPECT_EQ(list.PlaceOf(night).study->Server, "Night");
    EXPECT_EQ(list.rowCount(list.IndexOf(StudyTableModel::RowKey(second), "1.1.1")), 3);
    table.expand(night);
    table.setCurrentIndex(night);
    // The new row can move the others, so the keys are looked up again. Opened and highlighted is
    // the row of Night, not that of Main with the same study number.
    list.AppendStudies({studyRow("1.0", "B")});
    EXPECT_TRUE(table.isExpanded(list.IndexOf(StudyTableModel::RowKey(second))));
    EXPECT_FALSE(table.isExpanded(list.IndexOf(StudyTableModel::RowKey(first))));
    EXPECT_EQ(list.PlaceOf(table.currentIndex()).study->Server, "Night");
    list.TickAll(true);
    // Called with the bare study number, this takes the ticks from the rows of both archives.
    list.TickStudy("1.1", false);
    EXPECT_EQ(Ticked(), QStringList("1.0"));
}

TEST_F(StudyListTest, AClickChoosesTheRowUntilSeveralAreTicked) {
    StudyTable table(&list);
    table.resize(1200, 300);
    table.show();
    list.SetStudies({studyRow("1", "A"), studyRow("2", "B"), studyRow("3", "C")});
    list.SetSeries("2", {}, seriesRow({"2.1", "2.2"}));
    table.expand(list.IndexOf("2"));
    QStringList opened;
    // Notes the ticks at the moment of the signal, so they have to be right before Opened is sent.
    QObject::connect(&table, &StudyTable::Opened, &table, [&] { opened = Ticked(); });
    // Clicks into the name, away from the tick mark and the arrow, and returns what is ticked
    // after it.
    const auto click = [&](const QModelIndex& row, Qt::KeyboardModifiers keys = {}) {
        const QRect cell = table.visualRect(row.siblingAtColumn(colPatientName));
        QTest::mouseClick(table.viewport(), Qt::LeftButton, keys, cell.center());
        return Ticked();
    };
    list.TickStudy("1", true);
    EXPECT_EQ(click(list.IndexOf("3")), QStringList("3"));
    // A click on a series ticks this series alone, so its study is ticked in part. The click on
    // the study itself, further down, makes that whole again.
    EXPECT_EQ(click(list.IndexOf("2", "2.1")), QStringList("2"));
    EXPECT_EQ(list.IndexOf("2").data(Qt::CheckStateRole), Qt::PartiallyChecked);
    EXPECT_EQ(click(list.IndexOf("2")), QStringList("2"));
    EXPECT_EQ(list.IndexOf("2").data(Qt::CheckStateRole), Qt::Checked)
        << "the study, not what was seen before";
    list.RefreshStudies(list.AllStudies());  // other studies have arrived
    click(list.IndexOf("2", "2.1"));
    EXPECT_EQ(list.IndexOf("2").data(Qt::CheckStateRole), Qt::PartiallyChecked) << "nor the whole study";
    // The study is ticked, and then one of its series is unticked as if by hand. This choice has
    // to survive a click on the study, unlike the partial tick that a click on a series left
    // behind.
    list.TickOnly({"2"});
    list.ToggleTick(list.IndexOf("2", "2.1"));
    click(list.IndexOf("2"));
    EXPECT_EQ(list.IndexOf("2").data(Qt::CheckStateRole), Qt::PartiallyChecked) << "unticked by hand";

    EXPECT_EQ(click(list.IndexOf("1")), QStringList("1"));
    // While study 2 is open, the Down key would go from it to its headings instead of to study 3.
    table.collapse(list.IndexOf("2"));
    QTest::keyClick(&table, Qt::Key_Down);
    EXPECT_EQ(Ticked(), QStringList("2")) << "the choice goes where the colour goes";
    // The tick goes and comes back, so it looks as before, but now it was set by hand. The next
    // Down moves the highlight to study 3 and leaves the tick at 2.
    QTest::keyClick(&table, Qt::Key_Space);
    QTest::keyClick(&table, Qt::Key_Space);
    QTest::keyClick(&table, Qt::Key_Down);
    EXPECT_EQ(Ticked(), QStringList("2")) << "what was ticked by hand stays";

    // With two studies ticked a click only highlights. Return on a ticked row opens the ticked
    // studies together; on the row of study 2, which has no tick, it chooses and opens that study
    // alone.
    list.TickOnly({"1", "3"});
    EXPECT_EQ(click(list.IndexOf("2")), QStringList({"1", "3"}));
    table.setCurrentIndex(list.IndexOf("3"));
    QTest::keyClick(&table, Qt::Key_Return);
    EXPECT_EQ(opened, QStringList({"1", "3"}));
    table.setCurrentIndex(list.IndexOf("2"));
    QTest::keyClick(&table, Qt::Key_Return);
    EXPECT_EQ(opened, QStringList("2"));
}

TEST_F(StudyListTest, ThePressTicksWhatItHighlights) {
    StudyTable table(&list);
    table.resize(1200, 300);
    table.show();
    list.SetStudies({studyRow("father", "A"), studyRow("son", "B"), studyRow("other", "C")});
    list.SetSeries("other", {}, seriesRow({"1", "2"}));
    // The places are measured once for the whole table of gestures. They stay valid because the
    // loop closes the rows before each gesture.
    const QRect mark = table.visualRect(list.index(0, colModality)),
                cell = table.visualRect(list.index(0, colPatientName));
    // The point named border lies at the lower edge of the first row, so 5 pixels further down the
    // mouse is over the son.
    const QPoint middle = cell.center(), tick = {mark.left() + 14, middle.y()}, arrow = {8, middle.y()},
                 below(0, 5), border(middle.x(), cell.bottom() - 1);
    // The defaults describe the usual case: the left button without keys, after which the father
    // alone is ticked and highlighted. An entry names a result only where it differs.
    const struct {
        const char* name;
        QPoint from, to;
        Qt::MouseButton button = Qt::LeftButton;
        Qt::KeyboardModifiers keys = {};
        QString ticked = "father", highlighted = "father";
    } gestures[] = {
        {"a click", middle, middle},
        {"slips to the son", border, border + below},
        {"slips to another column", {cell.left(), middle.y()}, {cell.left() - 5, middle.y()}},
        {"the first pixel of a column", {cell.left(), middle.y()}, {cell.left(), middle.y()}},
        {"the wheel", middle, middle, Qt::MiddleButton},
        {"a thumb button", border, border + below, Qt::BackButton},
        {"the other thumb button", middle, middle, Qt::ForwardButton},
        {"the right button", middle, middle, Qt::RightButton},
        {"Shift", middle, middle, Qt::LeftButton, Qt::ShiftModifier},
        {"Ctrl", middle, middle, Qt::LeftButton, Qt::ControlModifier, "father son"},
        {"Ctrl, slips", border, border + below, Qt::LeftButton, Qt::ControlModifier, "father son"},
        {"the tick mark", tick, tick, Qt::LeftButton, {}, "father son"},
        {"leaves the tick mark", tick, middle, Qt::LeftButton, {}, "father son"},
        {"the wheel on the tick mark", tick, tick, Qt::MiddleButton},
        {"an arrow", arrow, arrow, Qt::LeftButton, {}, "son", "son"},
        {"slips from an arrow", arrow, middle, Qt::LeftButton, {}, "son", "son"},
    };
    // Also checks that exactly one row is selected and that it is the current one, since mouse and
    // keyboard could drive the two apart. Headings have no study and give an empty text.
    const auto highlighted = [&] {
        const QModelIndexList rows = table.selectionModel()->selectedRows();
        EXPECT_EQ(rows.size(), 1);
        EXPECT_EQ(rows.value(0).row(), table.currentIndex().row());
        const auto place = list.PlaceOf(rows.value(0));
        return place.study ? place.study->StudyInstanceUID : QString();
    };
    const QPoint son = table.visualRect(list.index(1, colPatientName)).center();
    for (const auto& gesture : gestures) {
        // Undoes what the gesture before has opened. The click on the son then gives each gesture
        // the same start, so "father son" means that a tick was added and "son" that nothing has
        // changed.
        table.collapseAll();
        list.TickAll(false);
        slip(table, son, son);
        slip(table, gesture.from, gesture.to, gesture.button, gesture.keys);
        EXPECT_EQ(Ticked().join(' '), gesture.ticked) << gesture.name;
        EXPECT_EQ(highlighted(), gesture.highlighted) << gesture.name;
    }

    // Ctrl again takes the tick away, and the arrow of the row does not bring it back.
    table.collapseAll();
    list.TickAll(false);
    slip(table, son, son);
    slip(table, son, son, Qt::LeftButton, Qt::ControlModifier);
    EXPECT_EQ(Ticked(), QStringList());
    EXPECT_EQ(highlighted(), "son");
    slip(table, {arrow.x(), son.y()}, {arrow.x(), son.y()});
    EXPECT_EQ(Ticked(), QStringList());

    table.expand(list.IndexOf("other"));
    const QRect series = table.visualRect(list.IndexOf("other", "1").siblingAtColumn(colPatientName));
    // Presses on series 1 and lets go one row lower, on series 2. The row of the press has to win:
    // row 1 below the study is series 1, since row 0 holds the headings.
    slip(table, series.center(), series.center() + QPoint(0, series.height()));
    EXPECT_EQ(Ticked(), QStringList("other"));
    EXPECT_EQ(list.IndexOf("other", "1").data(Qt::CheckStateRole), Qt::Checked);
    EXPECT_EQ(list.IndexOf("other", "2").data(Qt::CheckStateRole), Qt::Unchecked);
    EXPECT_EQ(table.currentIndex().row(), 1) << "the mouse has slipped to the next series";
}

TEST_F(StudyListTest, TheTickOfOneRowGoesWhereTheHighlightGoes) {
    StudyTable table(&list);
    table.resize(1200, 300);
    table.show();
    list.SetStudies({studyRow("1", "A"), studyRow("2", "B"), studyRow("3", "C")});
    const QPoint first = table.visualRect(list.index(0, colPatientName)).center();
    QTest::mouseClick(table.viewport(), Qt::LeftButton, {}, first);
    // The double click comes after a plain click on the same row. The tick must still count as one
    // set by the highlight and not by hand, or the Down key would leave it behind.
    QTest::mouseDClick(table.viewport(), Qt::LeftButton, {}, first);
    QTest::keyClick(&table, Qt::Key_Down);
    EXPECT_EQ(Ticked(), QStringList("2")) << "after a double click, too";
    // None of the studies is read, so this filter hides nothing and must not make the tick look
    // like one set by hand.
    list.SetStatusFilter(StatusFilter::Unread);
    table.GoTo(list.IndexOf("1"));
    EXPECT_EQ(Ticked(), QStringList("1")) << "also after a filter that shows both";
    list.TickOnly({"1", "3"});
    table.GoTo(list.IndexOf("2"));
    EXPECT_EQ(Ticked(), QStringList({"1", "3"})) << "ticked by hand";
    // In contrast to GoTo, this also drops ticks that were set by hand, and afterwards the tick
    // follows the highlight again.
    table.ChooseOnly(list.IndexOf("3"));
    EXPECT_EQ(Ticked(), QStringList("3"));
    QTest::keyClick(&table, Qt::Key_Up);
    EXPECT_EQ(Ticked(), QStringList("2"));

    // An image has no tick that Ctrl could change.
    list.SetSeries("3", {}, seriesRow({"3.1"}));
    list.SetImages("3", {}, "3.1", {TImageInfo()});
    table.expand(list.IndexOf("3"));
    const QModelIndex series = list.IndexOf("3", "3.1");
    table.expand(series);
    // Row 0 below the series holds the headings, so the image is in row 1.
    const QRect image = table.visualRect(list.index(1, colPatientName, series));
    // The tick stood at study 2 and followed the highlight. The highlight now goes to an image of
    // study 3, so the tick leaves 2, and the image has none to take.
    QTest::mouseClick(table.viewport(), Qt::LeftButton, Qt::ControlModifier, image.center());
    EXPECT_GE(list.PlaceOf(table.currentIndex()).image, 0);
    EXPECT_EQ(Ticked(), QStringList()) << "another study";

    list.TickOnly({"1"});
    const QRect heading = table.visualRect(list.index(0, colPatientName, list.IndexOf("3")));
    QTest::mouseDClick(table.viewport(), Qt::LeftButton, {}, heading.center());
    EXPECT_EQ(Ticked(), QStringList("1")) << "headings mean no study";
}

TEST_F(StudyListTest, TheDescriptionIsSeenAndOnlyDraggedWidthsAreKept) {
    StudyTable table(&list);
    TStudyTableSettings settings;
    table.RestoreColumns(settings);
    // The left edge of the description as the person sees it; the test wants at least 100 pixels
    // of that column inside the view at each of the three widths.
    const auto description = [&] { return table.header()->sectionViewportPosition(colDescription); };
    for (const int width : {900, 1400, 2000}) {
        table.resize(width, 300);
        table.show();
        EXPECT_LE(description() + table.header()->sectionSize(colDescription),
                  std::max(width, table.header()->length()));
        EXPECT_LE(description() + 100, table.viewport()->width()) << width;
    }
    table.KeepColumns(settings);
    // The table has fitted its columns to three widths by now. No number may be stored for that,
    // or a width made for one window would be forced upon the next.
    EXPECT_FALSE(settings.Columns.contains(QRegularExpression("[0-9]"))) << settings.Columns.toStdString();
    // A change of width from outside the table counts like one dragged by the user and is stored
    // with the name of the column.
    table.header()->resizeSection(colPatientName, 333);
    table.KeepColumns(settings);
    EXPECT_TRUE(settings.Columns.contains("PatientName 333")) << settings.Columns.toStdString();
    StudyTable next(&list);
    next.RestoreColumns(settings);
    EXPECT_EQ(next.header()->sectionSize(colPatientName), 333);

    next.header()->hideSection(colRegistration);
    int shown = 0;
    // A hidden column has the size 0 here, so the sum is that of the visible ones.
    for (int column = 0; column < StudyColumnCount; ++column) shown += next.header()->sectionSize(column);
    EXPECT_EQ(next.header()->length(), shown) << "no gap where a column is hidden";
}

TEST(PatientList, FindsEachPatientInEveryOrder) {
    PatientTableModel patients;
    const auto patient = [](const QString& id, const QString& name, const QString& born = {}) {
        TStudyInfo study = studyRow("1." + id, name);
        study.PatientID = id;
        study.PatientBD = born;
        return study;
    };
    // Five studies but four patients: Cox and cox have the same number and differ only in case.
    const SharedStudies studies{patient("1", "Berg"), patient("2", "Äberg"), patient("3", "Berg"),
                                patient("4", "Cox"), patient("4", "cox")};
    for (const auto order : {Qt::AscendingOrder, Qt::DescendingOrder})
        for (const int column : {-1, 0, 1, 2}) {
            patients.SetStudies(studies);
            patients.sort(column, order);
            EXPECT_EQ(patients.rowCount(), 4);
            // A new number makes a fifth patient although the name Berg is there twice already.
            // The next line adds none: number 3 is known, and its birth date does not make it
            // someone else.
            patients.AddPatientOf(patient("5", "Berg"));
            patients.AddPatientOf(patient("3", "Berg", "01/02/1950"));  // not every study has the birth date
            EXPECT_EQ(patients.rowCount(), 5) << column;
            patients.RemovePatientOf(studies[0]);
            EXPECT_EQ(patients.RowOf(studies[0]), -1);
            for (const QString id : {"2", "3", "4", "5"}) {
                // Asks without a birth date, also for patient 3, who was just added with one. He
                // has to be found even when the table is sorted by that date.
                const TStudyInfo asked = patient(id, id == "2" ? "Äberg" : id == "4" ? "Cox" : "Berg");
                const int row = patients.RowOf(asked);
                ASSERT_GE(row, 0) << id.toStdString() << " by " << column;
                EXPECT_EQ(patients.At(row).PatientID, id);
            }
            // The names are compared for the column of names alone; elsewhere it is enough that
            // each patient is found in the row that RowOf gives.
            if (column != 0) continue;
            QStringList names;
            for (int row = 0; row < 4; ++row) names << patients.At(row).PatientName;
            QStringList expected{"Äberg", "Berg", "Berg", "Cox"};
            if (order == Qt::DescendingOrder) std::reverse(expected.begin(), expected.end());
            EXPECT_EQ(names, expected);
        }
}

TEST(PatientList, TheChosenPatientStaysWhileOthersCome) {
    const auto patient = [](int number) {
        TStudyInfo study = studyRow("1." + QString::number(number), "A");
        study.PatientID = QString::number(number);
        return study;
    };
    SharedStudies studies;
    // Row 0 holds number 100, so row 50 holds 150 and row 52 holds 152.
    for (int number = 100; number < 200; ++number) studies << patient(number);
    PatientTableModel patients;
    PatientTable table(&patients);
    patients.SetStudies(studies);
    patients.sort(PatientTableModel::ID, Qt::AscendingOrder);
    table.resize(300, 300);
    table.show();
    table.scrollTo(patients.index(50, 0), QAbstractItemView::PositionAtTop);
    table.setCurrentIndex(patients.index(52, 0));
    // Tells the number at the upper edge and the highlighted one. Without a highlight the second
    // part is empty, which leaves "150 " with its space.
    const auto seen = [&] {
        const auto idOf = [&](const QModelIndex& row) { return row.siblingAtColumn(1).data().toString(); };
        return idOf(table.indexAt({1, 1})) + ' ' + idOf(table.currentIndex());
    };
    ASSERT_EQ(seen(), "150 152");
    // Sorted by number, 1 comes before 100, and so a row is inserted above what is seen. Removing
    // 120 takes one away above it. In both cases the view has to shift along with its rows.
    patients.AddPatientOf(patient(1));
    EXPECT_EQ(patients.rowCount(), 101);
    EXPECT_EQ(seen(), "150 152");
    patients.RemovePatientOf(patient(120));
    EXPECT_EQ(seen(), "150 152");
    const QSignalSpy all(&table, &PatientTable::AllChosen);
    table.RefreshStudies(studies);
    EXPECT_EQ(seen(), "150 152");
    EXPECT_EQ(all.count(), 0);
    // This is patient 152, the chosen one. The highlight must not pass to a neighbour; the table
    // tells once that all patients are meant again.
    studies.remove(52);
    table.RefreshStudies(studies);
    EXPECT_EQ(seen(), "150 ");
    EXPECT_EQ(all.count(), 1) << "else the list goes on showing the studies of one who has gone";
}

TEST_F(StudyListTest, ThePatientWhoIsHighlightedIsTheChosenOne) {
    SharedStudies studies;
    for (const char* id : {"1", "2", "3"}) {
        studies << studyRow(id, id);
        studies.last().Own().PatientID = id;
    }
    PatientTableModel patients;
    patients.SetStudies(studies);
    PatientTable table(&patients);
    table.resize(300, 300);
    table.show();
    QString chosen, searched;
    QObject::connect(&table, &PatientTable::PatientChosen, &table,
                     [&](const TStudyInfo& patient) { chosen = patient.PatientID; });
    QObject::connect(&table, &PatientTable::SearchWanted, &table,
                     [&](const TStudyInfo& patient) { searched = patient.PatientID; });
    const QRect second = table.visualRect(patients.index(1, 0)),
                third = table.visualRect(patients.index(2, 0));
    const QPoint border(second.center().x(), second.bottom() - 1), below(0, 5);
    const auto highlighted = [&] {
        const QModelIndexList rows = table.selectionModel()->selectedRows(PatientTableModel::ID);
        return rows.value(0).data().toString();
    };
    const auto buttons = {Qt::LeftButton, Qt::MiddleButton, Qt::RightButton, Qt::BackButton};
    for (const auto button : buttons)
        for (const auto keys : {Qt::NoModifier, Qt::ControlModifier}) {
            // Begins at the third patient each time, so that the second has to be chosen anew by
            // the gesture.
            slip(table, third.center(), third.center());
            // The second press meets a patient who is highlighted already. With Ctrl a view of Qt
            // would normally take the highlight away, and then no row would show who is chosen.
            for (int press = 0; press < 2; ++press) {
                slip(table, border, border + below, button, keys);
                EXPECT_EQ(chosen, "2") << button << ' ' << keys;
                EXPECT_EQ(highlighted(), "2") << button << ' ' << keys;
            }
        }
    // The second press of a double click slips to the next patient.
    QTest::mouseDClick(table.viewport(), Qt::LeftButton, {}, third.center());
    EXPECT_EQ(searched, "3");
    EXPECT_EQ(highlighted(), "3");
}

TEST_F(StudyListTest, PatientsNeedNoScrollingSidewaysAfterARestart) {
    SharedStudies studies;
    for (int i = 100; i < 200; ++i) studies << studyRow("1." + QString::number(i), QString::number(i));
    PatientTableModel patients;
    patients.SetCaptions({"Name", "ID", "Date of Birth"});
    patients.SetStudies(studies);
    PatientTable table(&patients);
    // These widths were stored with fewer patients, when the table had no scroll bar.
    table.RestoreColumns({.ColumnWidths = {100, 100, 400}, .ColumnPositions = {0, 1, 2}});
    table.show();
    // The needed width is that of the contents, so the frame is added on both sides.
    table.resize(table.NeededWidth() + 2 * table.frameWidth(), 300);
    // Makes sure that the hundred rows do need a scroll bar; without it the next line would prove
    // nothing about the width that the bar takes.
    EXPECT_GT(table.verticalScrollBar()->maximum(), 0);
    EXPECT_EQ(table.horizontalScrollBar()->maximum(), 0);
}

TEST_F(StudyListTest, RowsStayWhereTheyAreWhileOthersComeAndGoAboveThem) {
    // Sorted downwards, so that higher numbers arrive above the others: 199 is at the top, and 200
    // comes before it.
    list.sort(colPatientID, Qt::DescendingOrder);
    SharedStudies studies;
    for (int i = 100; i < 200; ++i) {
        TStudyInfo study = studyRow("1." + QString::number(i), "A");
        study.PatientID = QString::number(i);
        studies << study;
    }
    list.SetStudies(studies);
    StudyTable table(&list);
    table.resize(800, 300);
    table.show();
    const auto atTop = [&] { return table.indexAt({1, 1}).siblingAtColumn(colPatientID).data().toString(); };
    ASSERT_EQ(atTop(), "199");
    TStudyInfo newest = studies.last();
    newest.StudyInstanceUID = "2";
    newest.PatientID = "200";
    // The change has to be done when this returns, since the next line already looks for the new
    // row.
    table.WhenPointerRests([&] { list.PutStudy(newest); });
    EXPECT_EQ(atTop(), "200") << "at the very top what is new is seen";

    table.scrollTo(list.IndexOf("1.150"), QAbstractItemView::PositionAtTop);
    ASSERT_EQ(atTop(), "150");
    // From here on the view is in the middle of the list. One row is added above it, one is
    // removed, and the refresh drops number 201; 150 stays at the upper edge each time.
    newest.StudyInstanceUID = "3";
    newest.PatientID = "201";
    table.WhenPointerRests([&] { list.PutStudy(newest); });
    EXPECT_EQ(atTop(), "150");
    table.WhenPointerRests([&] { list.RemoveStudy("2"); });
    EXPECT_EQ(atTop(), "150");
    table.WhenPointerRests([&] { list.RefreshStudies(studies); });
    EXPECT_EQ(atTop(), "150");
}

TEST_F(StudyListTest, ImagesArriveBelowAnOpenedStudyWithoutMovingIt) {
    StudyTable table(&list);
    QStringList images{"b"};
    const auto imagesOf = [&] {
        QList<TImageInfo> rows;
        for (const QString& uid : images) {
            rows.append(TImageInfo());
            rows.last().SopInstUID = uid;
        }
        return rows;
    };
    // Reads the list of images at the time of asking, so a later change of it reaches the model
    // with the next request.
    QObject::connect(&list, &StudyTableModel::ImagesWanted, &list,
                     [&](const TStudyInfo& study, const QString& series) {
                         list.SetImages(study.StudyInstanceUID, study.Server, series, imagesOf());
                     });
    list.SetStudies({studyRow("1.1", "A")});
    list.SetSeries("1.1", {}, seriesRow({"2"}));
    table.expand(list.IndexOf("1.1"));
    table.expand(list.IndexOf("1.1", "2"));
    const QModelIndex series = list.IndexOf("1.1", "2");
    table.visualRect(series);  // lays the rows out
    ASSERT_EQ(list.rowCount(series), 2);
    table.setCurrentIndex(list.index(1, 0, series));
    // This is the only series, so its tick makes the study ticked as a whole. That decides below
    // whether a series that arrives later gets a tick.
    list.ToggleTick(series);

    const QSignalSpy removed(&list, &QAbstractItemModel::rowsRemoved);
    images = {"a", "b", "c"};
    // The series 2 stands between two new ones and has more files than before. Its images are
    // asked for again, and a, b and c take the place of b alone.
    QList<TSeriesInfo> grown = seriesRow({"1", "2", "3"});
    grown[1].NumberOfFiles = "3";
    list.SetSeries("1.1", {}, grown);
    // Removing rows and adding them again would lose the highlight on image b and close the
    // series, so the new ones have to be inserted around what is there.
    EXPECT_EQ(removed.count(), 0);
    const auto place = list.PlaceOf(table.currentIndex());
    EXPECT_EQ(place.study->Series[place.series].Images[place.image].SopInstUID, "b");
    EXPECT_TRUE(table.isExpanded(list.IndexOf("1.1", "2")));
    EXPECT_EQ(list.rowCount(list.IndexOf("1.1", "2")), 4);
    EXPECT_EQ(list.IndexOf("1.1", "2").data(Qt::CheckStateRole), Qt::Checked);
    EXPECT_EQ(list.IndexOf("1.1", "3").data(Qt::CheckStateRole), Qt::Checked) << "the study is ticked whole";
}
