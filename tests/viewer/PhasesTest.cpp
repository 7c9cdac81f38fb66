// Regions over the phases of a dynamic study.
#include <QListWidget>
#include <QPushButton>
#include <QTest>

#include "ViewerInstallation.h"
#include "core/Workers.h"
#include "dicom/DcmPDFObj.h"
#include "dicom/Tags.h"
#include "imageview/ReadingData.h"
#include "imageview/ViewMarking.h"
#include "picture/measuring/Kind.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "ui/ThumbBar.h"
#include "viewer/CreatedObjects.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SeriesThumbnails.h"
#include "viewer/ViewPool.h"
#include "viewer/phases/MultiPhaseManager.h"
#include "viewer/phases/TimeIntensityCurveForm.h"
#include "viewer/reading/ToolSet.h"

namespace {

using Points = QList<QPointF>;

// Fixture with one study of four series, three of which are phases. Tests group the phases through
// the dialog, then draw or drag a region with mouse events in the first phase and watch the
// measurement store, where the copies for the other phases arrive later.
class Phases : public ViewerInstallation {
protected:
    // Three phases and a series that is not one of them, each in its own view. The first phase shows its
    // third slice. Its tissue is brighter by 200 than in the second phase.
    void SetUp() override {
        // Taken from the first phantom and given to the others, so that all four series share one
        // study and one frame of reference.
        QString studyUid, frameOfReferenceUid;
        // The phases are imported out of the order of time and run across midnight: the second is
        // the earliest, then the first, then the third. The intercepts 300, 100 and 200 give each
        // phase a brightness of its own.
        for (const auto& [time, intercept] :
             {std::pair("235950", 300), {"235930", 100}, {"000010", 200}, {"101500", 0}}) {
            Phantom phase(Phantom::CT);
            if (studyUid.isEmpty()) {
                studyUid = phase.studyUid;
                frameOfReferenceUid = phase.frameOfReferenceUid;
            }
            phase.studyUid = studyUid;
            phase.frameOfReferenceUid = frameOfReferenceUid;
            phase.seriesNumber = ++m_series;
            phase.studyTime = time;
            // This phase was taken after midnight. With the time of day alone it would count as
            // the earliest, so it gets the date of the next day.
            if (QString(time) == "000010") phase.studyDate = "20240201";
            phase.intercept = intercept;
            phase.patientName = "PHANTOM, ANNA";
            Import(phase);
        }
        Open({Row(studyUid)});
        ASSERT_EQ(Parts().studies.Places(0).size(), 4);
        view = Parts().views.ActiveView();
        // The index counts from 0, so 2 is the third slice.
        Parts().placement.LoadSeriesIntoView(view, Parts().studies.Places(0)[0], 2);
        ASSERT_TRUE(Painted());
    }
    // Ticks the first rows of the list, which has all four series. With 0 or 1 no real group comes
    // about, and one of the tests relies on that.
    void Group(int phases) {
        PreparedAnswers answers;
        answers.Use([&](QDialog& form) {
            auto* list = form.findChild<QListWidget*>();
            EXPECT_EQ(list->count(), 4);
            for (int row = 0; row < phases; ++row) list->item(row)->setCheckState(Qt::Checked);
            return int(QDialog::Accepted);
        });
        Parts().commands.Find("GroupSeries1")->trigger();
    }
    // Draws a rectangle from (30, 20) to (40, 30) in pixels of the image. Tests count on these
    // corners.
    void DrawRegion() {
        Parts().tools.Choose(int(Measurement::Rectangle));
        const auto at = [this](QPointF pixel) {
            // The geometry works in device pixels and mouse events in logical ones, hence the
            // division. Without it the region would land elsewhere on a screen with scaling.
            return (view->Geometry().screenFromImage(pixel) / view->devicePixelRatioF()).toPoint();
        };
        QTest::mousePress(view, Qt::LeftButton, {}, at({30, 20}));
        QTest::mouseMove(view, at({40, 30}));
        QTest::mouseRelease(view, Qt::LeftButton, {}, at({40, 30}));
    }
    // Moves a region in the given view. The start has to lie inside it; (35, 25) is the middle of
    // the one from DrawRegion.
    void DragRegion(TdView* in, QPointF from, QPointF to) {
        Parts().tools.Choose(MouseTool::Modify);
        const auto at = [in](QPointF pixel) {
            return (in->Geometry().screenFromImage(pixel) / in->devicePixelRatioF()).toPoint();
        };
        QTest::mousePress(in, Qt::LeftButton, {}, at(from));
        QTest::mouseMove(in, at(to));
        QTest::mouseRelease(in, Qt::LeftButton, {}, at(to));
    }
    QList<MeasurementStore::Id> Regions() { return Parts().data.measurements.All(); }

    TdView* view = nullptr;

private:
    int m_series = 0;
};

}  // namespace

TEST_F(Phases, ARegionIsMeasuredInAllPhasesAndGoesFromAllOfThem) {
    Group(3);
    DrawRegion();
    // Drawing adds one region at once; those of the other two phases follow when they have been
    // measured.
    ASSERT_TRUE(Until([&] { return Regions().size() == 3; })) << Regions().size();
    MeasurementStore& store = Parts().data.measurements;
    QList<double> means;
    for (const MeasurementStore::Id id : Regions()) means << store.At(id)->text.toDouble();
    // The differences are those of the intercepts: 300 to 100 is 200 less, 300 to 200 is 100 less.
    EXPECT_EQ(means, QList<double>({means[0], means[0] - 200, means[0] - 100}));

    // Deleting the region in one phase takes the copies along.
    view->Marking().Delete(Regions().first());
    EXPECT_TRUE(Regions().isEmpty());
}

// A drag in the view where the region was drawn moves all copies by the same distance. A drag in
// another phase moves only the copy there, and later common moves keep that offset.
TEST_F(Phases, ARegionIsDraggedInAllPhasesWhereItWasDrawnAndElsewhereAlone) {
    Group(3);
    DrawRegion();
    ASSERT_TRUE(Until([&] { return Regions().size() == 3; }));
    MeasurementStore& store = Parts().data.measurements;
    const auto lefts = [&] {
        QList<double> places;
        for (const MeasurementStore::Id id : Regions()) places << store.At(id)->points[0].x();
        return places;
    };
    // The region and its copies form one step, so a single undo has to remove all three.
    store.Undo().undo();
    EXPECT_TRUE(Regions().isEmpty()) << "drawing is one step";
    store.Undo().redo();

    const MeasurementStore::Id second = Regions()[1];
    TdView* other = Parts().views.VisibleViews()[1];
    Parts().placement.LoadSeriesIntoView(other, Parts().studies.Places(0)[1], 2);
    ASSERT_TRUE(Painted());
    // Makes sure that the view shows the very image the second region belongs to, or the drag
    // below would catch nothing.
    ASSERT_EQ(other->DicomData().SopInstUID, store.At(second)->sopUid);
    // Two pixels to the right in the second phase: only its region goes from 30 to 32.
    DragRegion(other, {35, 25}, {37, 25});
    EXPECT_EQ(lefts(), QList<double>({30, 32, 30}));
    const QString before = store.At(Regions()[2])->text;
    // Ten pixels to the left in the first phase: 30, 32, 30 become 20, 22, 20.
    DragRegion(view, {35, 25}, {25, 25});
    ASSERT_TRUE(Until([&] { return lefts() == QList<double>({20, 22, 20}); })) << "each from its own place";
    EXPECT_NE(store.At(Regions()[2])->text, before) << "and with the values of the new one";
    // The common move is one step again. The undo after it takes back the single move of the
    // second region.
    store.Undo().undo();
    EXPECT_EQ(lefts(), QList<double>({30, 32, 30}));
    store.Undo().undo();
    EXPECT_EQ(lefts(), QList<double>({30, 30, 30}));
}

// The regions come in as stored entries with nothing that links them. Once the phases are grouped,
// the same rectangle in the same slice of each phase has to be recognised as one region.
TEST_F(Phases, StoredRegionsFindEachOtherAgain) {
    MeasurementStore& store = Parts().data.measurements;
    QList<MeasurementEntry> stored;
    for (int phase = 0; phase < 3; ++phase) {
        const auto files = Parts().studies.Files(Parts().studies.Places(0)[phase]);
        MeasurementEntry region;
        region.sopUid = files->entries[2].sopInstanceUid;
        region.frame = 1;
        region.kind = Measurement::Rectangle;
        region.text = "7";
        region.points = {{30, 20}, {40, 30}};
        stored << region;
    }
    store.AddMissing(stored);
    Group(3);
    // Nothing visible tells when the regions have found each other. So events run first, then the
    // workers finish, then events run again to deliver their results.
    QTest::qWait(100);
    Workers().waitForDone();
    QTest::qWait(20);
    view->update();
    DragRegion(view, {35, 25}, {25, 25});
    EXPECT_TRUE(Until([&] { return store.At(Regions()[2])->points[0].x() == 20; }));
}

TEST_F(Phases, TheCurveBecomesADocumentOfTheStudy) {
    Group(3);
    DrawRegion();
    ASSERT_TRUE(Until([&] { return Regions().size() == 3; }));
    Parts().commands.Find("TimeIntensityCurve1")->trigger();
    auto* window = form->findChild<TTimeIntensityCurveForm*>();
    ASSERT_TRUE(window);
    window->findChild<QPushButton*>("ExportButton")->click();
    ASSERT_TRUE(Until([&] { return !Parts().created.Files().isEmpty(); }));
    const TdcmHdrObj object(Parts().created.Files().first());
    EXPECT_EQ(object.ReadTagValue(Tag::PatientName), "PHANTOM, ANNA") << "as in the images";
    EXPECT_EQ(object.ReadTagValue(Tag::PatientsBirthDate), "19600229");
    EXPECT_EQ(object.ReadTagValue(Tag::StudyInstanceUID), Parts().studies.ActiveStudyUid());
    // The four series have the numbers 1 to 4, so the document gets the next free one.
    EXPECT_EQ(object.ReadTagValue(Tag::SeriesNumber), "5");
    EXPECT_TRUE(TdcmPDFObj::DocumentOf(object).startsWith("%PDF"));
    // The document also shows up in the open study as a series of its own.
    EXPECT_EQ(Parts().studies.Places(0).size(), 5);
}

TEST_F(Phases, ComeOneAfterTheOtherAndAllAtOnce) {
    Group(3);
    const QList<SeriesPlace> places = Parts().studies.Places(0);
    // The steps run in a ring: from the third phase on to the first, and from the first back to
    // the third.
    for (const auto& [command, phase] :
         {std::pair("NextPhase1", 1), {"NextPhase1", 2}, {"NextPhase1", 0}, {"PreviousPhase1", 2}}) {
        Parts().commands.Find(command)->trigger();
        EXPECT_EQ(Parts().placement.PlaceOf(view), places[phase]);
        // The slice index set in SetUp must stay the same from phase to phase.
        EXPECT_EQ(view->LoadedImageNumber(), 2);
        ASSERT_TRUE(Painted());
    }
    for (const bool onTwoMonitors : {false, true}) {
        Parts().views.SetDualMonitor(onTwoMonitors);
        emit Parts().thumbnails.GetThumbBarOfStudy(places[0].studyUid).OnMultiphaseButtonClick();
        QList<SeriesPlace> shown;
        // Views without an image are passed over, since there may be more views than phases.
        for (const TdView* other : Parts().views.VisibleViews(1))
            if (!other->Filename().isEmpty()) {
                shown << Parts().placement.PlaceOf(other);
                EXPECT_TRUE(other->Synchronize());
            }
        // The three grouped phases in their order; the fourth series must not appear.
        EXPECT_EQ(shown, places.first(3)) << onTwoMonitors;
    }
}

TEST_F(Phases, ARegionWithoutOtherPhasesStaysAlone) {
    for (const int phases : {0, 1}) {
        Group(phases);
        DrawRegion();
        // Here nothing is supposed to happen, so there is no condition to wait for. The pause
        // gives an unwanted copy time to appear.
        QTest::qWait(100);
        EXPECT_EQ(Regions().size(), 1);
        // Leaves the store empty for the next round, which expects exactly one region again.
        Parts().data.measurements.Undo().undo();
        EXPECT_TRUE(Regions().isEmpty());
    }
}

TEST(TimeCurves, FollowTheirRegionsInTheOrderOfTime) {
    MeasurementStore store;
    TMultiPhaseManager manager(store);
    // The text carries the mean value, and the curve takes its heights from there.
    const auto region = [&](int phase, int mean) {
        MeasurementEntry entry;
        entry.sopUid = QString::number(phase);
        entry.kind = Measurement::Rectangle;
        entry.text = QString::number(mean);
        entry.points = {{1, 1}, {5, 5}};
        return store.Add(entry);
    };
    const QDateTime midnight(QDate(2024, 2, 1), QTime(0, 0));
    const MeasurementStore::Id second = region(2, 50);
    // Passed out of order on purpose. The earliest time, 20 seconds before midnight, becomes 0, so
    // the others lie at 30 and 60.
    manager.AddROIDataSeries("study", {{second, midnight.addSecs(10)},
                                       {region(1, 10), midnight.addSecs(-20)},
                                       {region(3, 30), midnight.addSecs(40)}});
    ASSERT_EQ(manager.Curves("study").size(), 1);
    EXPECT_TRUE(manager.Curves("study")[0].overTime);
    EXPECT_EQ(manager.Curves("study")[0].points, Points({{0, 10}, {30, 50}, {60, 30}}));

    MeasurementEntry moved = *store.At(second);
    moved.text = "70";
    // The curve follows the store: a region replaced under its ID changes the point without a new
    // call to the manager.
    store.Replace(second, moved);
    EXPECT_EQ(manager.Curves("study")[0].points[1], QPointF(30, 70));

    // The study is closed and opens again.
    QList<MeasurementEntry> kept;
    for (const MeasurementStore::Id id : store.All()) kept << *store.At(id);
    store.Clear();
    EXPECT_TRUE(manager.Curves("study").isEmpty());
    // The curve comes back with its regions, although clearing the store had made it disappear.
    store.AddMissing(kept);
    EXPECT_EQ(manager.Curves("study")[0].points, Points({{0, 10}, {30, 70}, {60, 30}}));

    manager.ClearAllROIDataSeries("study");
    EXPECT_TRUE(manager.Curves("study").isEmpty());
    // Only the curves are removed; the regions themselves stay in the store.
    EXPECT_EQ(store.All().size(), 3);
}

// With equal times there is no time axis. The points are then placed at 0, 1, 2 in the order in
// which the regions were given, and overTime tells that these are not seconds.
TEST(TimeCurves, EqualTimesAreNumbered) {
    MeasurementStore store;
    TMultiPhaseManager manager(store);
    MeasurementEntry region;
    region.kind = Measurement::Rectangle;
    region.points = {{1, 1}, {5, 5}};
    const QDateTime time(QDate(2024, 2, 1), QTime(10, 0));
    TROIDataSeries series;
    for (const char* mean : {"7", "5", "9"}) {
        region.text = mean;
        series << PhaseRegion{store.Add(region), time};
    }
    manager.AddROIDataSeries("study", series);
    EXPECT_FALSE(manager.Curves("study")[0].overTime);
    EXPECT_EQ(manager.Curves("study")[0].points, Points({{0, 7}, {1, 5}, {2, 9}}));
}
