/*
 * Drives the viewer as a reader would, with mouse, wheel, keys and menu commands, and checks which
 * image, window, tool or measurement results. A test describes phantom series, changes settings or
 * frame times, and calls Read(), which imports the series as one study and opens them side by
 * side, so that series n stands in view n. Input is then sent through wheel(), key(), run() and
 * pointAt(). Loading and painting go on in the event loop, so a result that needs them is awaited
 * with Until() or comesTo(), while what must happen at once is compared directly.
 */
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDirIterator>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QProcess>
#include <QPushButton>
#include <QScrollBar>
#include <QSignalSpy>
#include <QSlider>
#include <QSpinBox>
#include <QTableWidget>
#include <QTest>
#include <QTimer>
#include <QToolButton>

#include "ViewerInstallation.h"
#include "database/ImportFileToDatabase.h"
#include "database/ReadStudies.h"
#include "imageview/Cursors.h"
#include "imageview/ReadingData.h"
#include "imageview/ViewMarking.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/Measurement.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"
#include "ui/PreparedAnswers.h"
#include "ui/Shortcuts.h"
#include "ui/ThumbBar.h"
#include "ui/controls/SidePanel.h"
#include "ui/dialogs/LightBoxForm.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ViewPool.h"
#include "viewer/display/WindowPresets.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/LupeForm.h"

namespace {

// The values go as plain numbers to SetToolbarMode() and LeftToolBarIndex, so their order has to
// match the tool bar: Sync is 0 and Off is 4.
enum Mode { Sync, Bind, Scope, Lines, Off };

// Reads studies of phantoms as a person does: by mouse, wheel, keys and buttons.
class Reading : public ViewerInstallation {
protected:
    // Opens the series of one study side by side, in views 1, 2, ...
    void Read(const QList<Phantom*>& series) {
        // One study UID joins the phantoms, and the numbers 1, 2, ... follow the order of the
        // list, which puts the first one into view 1.
        for (Phantom* each : series) {
            each->studyUid = series.first()->studyUid;
            each->seriesNumber = int(series.indexOf(each)) + 1;
            Import(*each);
        }
        // The frame time is written into the stored file, found by the UID of its first image, so
        // this comes after Import() and before Open() reads it.
        for (const auto& [clip, time] : frameTimes) {
            QDirIterator stored(installation.path(""), {clip->sopInstanceUid(0) + ".dcm"}, QDir::Files,
                                QDirIterator::Subdirectories);
            ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-m", "(0018,1063)=" + time, stored.next()}), 0);
        }
        // One column for each series. The tool bar starts at Off, so that no view is coupled until
        // a test asks for it.
        Settings().CurrentMonitor1Split = {int(series.size()), 1};
        Settings().LeftToolBarIndex = Off;
        Open({Row(series.first()->studyUid)});
        form->activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(form.get()));
    }

    // Frame times of clips, in ms; set before Read().
    std::vector<std::pair<const Phantom*, QString>> frameTimes;

    TdView* view(int number = 1) { return Parts().views.View(number); }
    // Counts from 0, as do the slice numbers of the phantoms.
    int image(int number = 1) { return view(number)->LoadedImageNumber(); }
    void run(const char* command) {
        QAction* action = form->Commands()->Find(command);
        ASSERT_NE(action, nullptr) << command;
        // QAction::trigger() does nothing for a disabled action, so the commands are brought up to
        // date first; with an old state the call could silently have no effect.
        form->Commands()->Refresh();
        action->trigger();
    }
    void wheel(TdView* target, double notches) {
        // Qt counts 120 for a notch. A positive count gives a negative delta, which pages towards
        // later images; 0.125 notches are -15. The event is delivered at once and does not depend
        // on where the pointer is.
        QWheelEvent event(QPointF(9, 9), target->mapToGlobal(QPointF(9, 9)), {}, {0, int(-120 * notches)}, {},
                          {}, Qt::NoScrollPhase, false);
        QApplication::sendEvent(target, &event);
    }
    void key(int code, Qt::KeyboardModifiers modifiers = {}) {
        // Sent to the window and not to a view, so that the viewer itself has to find out which
        // view is meant.
        QTest::keyClick(form.get(), Qt::Key(code), modifiers);
    }
    // Moves the mouse onto a view, so that Qt sends the same events as for a real mouse.
    void pointAt(TdView* target, QPoint place = {9, 9}) {
        QTest::mouseMove(target, place);
        EXPECT_TRUE(Until([&] { return target->underMouse(); }));
        QApplication::processEvents();
    }
    // Waits until the view has come to the image and shows it.
    bool comesTo(int wanted, int number = 1) {
        return Until([&] { return image(number) == wanted && !view(number)->IsLoading(); });
    }
    void mode(int value) { Parts().sideBar.SetToolbarMode(value); }
    MeasurementStore& measurements() { return Parts().data.measurements; }
    void addLine(TdView* on) {
        MeasurementEntry line;
        line.sopUid = on->DicomData().SopInstUID;
        line.frame = 1;
        line.kind = Measurement::Distance;
        line.points = {{5, 5}, {20, 5}};
        measurements().Add(line);
    }
};

}  // namespace

// --- paging

TEST_F(Reading, NoSliceIsLeftOutHoweverFastTheWheelIsTurned) {
    Phantom ct(Phantom::CT);
    ct.slices = 40;
    Read({&ct});
    QList<int> painted;
    // Painting the same slice again is no step, so repeats are dropped and the list holds the
    // order in which slices appeared.
    QObject::connect(view(), &TdView::Painted, form.get(), [&](TdView* shown, const FrameKey& key) {
        const int slice = shown->Files()->indexOf(key);
        if (painted.isEmpty() || painted.last() != slice) painted << slice;
    });
    for (int notch = 0; notch < 30; ++notch) wheel(view(), 1);
    // value(-1) of an empty list gives 0, so the condition is merely false before the first
    // painting. Thirty notches from slice 0 end at 30, and slices 1 to 30 are the 30 entries asked
    // for below.
    ASSERT_TRUE(Until([&] { return painted.value(painted.size() - 1) == 30; }));
    for (int i = 1; i < painted.size(); ++i) EXPECT_EQ(painted[i], painted[i - 1] + 1);
    EXPECT_GE(painted.size(), 30);

    // Turning the wheel back takes effect at once. The remaining steps are forgotten.
    for (int notch = 0; notch < 9; ++notch) wheel(view(), 1);
    wheel(view(), -1);
    // If the queue were worked off, 9 steps on and one back would end at 38; the bound of 31
    // allows for one step that was already under way.
    QTest::qWait(300);
    EXPECT_LE(image(), 31);
}

TEST_F(Reading, KeysGoThroughImagesAndSeries) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    Read({&first, &second});
    // Each row is a key and the image expected after it. The phantom has 5 images, so End leads to
    // 4 and another Down stays there.
    const struct {
        int key, image;
    } steps[] = {{Qt::Key_Down, 1}, {Qt::Key_Down, 2}, {Qt::Key_Up, 1},
                 {Qt::Key_End, 4},  {Qt::Key_Down, 4}, {Qt::Key_Home, 0}};
    for (const auto& step : steps) {
        key(step.key);
        EXPECT_TRUE(comesTo(step.image)) << QKeySequence(step.key).toString().toStdString();
    }
    key(Qt::Key_Right);
    ASSERT_TRUE(Until([&] { return view()->DicomData().SerInstUID == second.seriesUid; }));
    key(Qt::Key_Right);  // the last series stays
    EXPECT_EQ(Parts().placement.PlaceOf(view()).seriesUid, second.seriesUid);
    key(Qt::Key_PageUp);
    ASSERT_TRUE(Until([&] { return view()->DicomData().SerInstUID == first.seriesUid; }));
}

TEST_F(Reading, TheStackToolStepsWithTheMouse) {
    Phantom ct(Phantom::CT);
    ct.slices = 30;
    Settings().StackSkipImages = false;
    Read({&ct});
    const QPoint start(100, 100);
    QTest::mousePress(view(), Qt::LeftButton, {}, start);
    // Two pixels make one image: 20 moves of 2 pixels reach image 20. One pixel back is less than
    // a step and changes nothing.
    for (int move = 1; move <= 20; ++move) QTest::mouseMove(view(), start + QPoint(0, 2 * move));
    ASSERT_TRUE(comesTo(20));
    QTest::mouseMove(view(), start + QPoint(0, 39));  // back by a single pixel
    QTest::qWait(50);
    EXPECT_EQ(image(), 20);
    QTest::mouseRelease(view(), Qt::LeftButton, {}, start);

    Settings().StackSkipImages = true;  // 200 pixels for the whole series: 7 for an image
    QTest::mousePress(view(), Qt::LeftButton, {}, start);
    // 35 pixels up at 7 pixels an image are 5 images back, from 20 to 15.
    QTest::mouseMove(view(), start - QPoint(0, 35));
    EXPECT_TRUE(comesTo(15));
    QTest::mouseRelease(view(), Qt::LeftButton, {}, start);
}

TEST_F(Reading, TheStackToolStaysCloseToAQuickHand) {
    Phantom ct(Phantom::CT);
    ct.slices = 100;
    Read({&ct});
    int painted = 0;
    QObject::connect(view(), &TdView::Painted, form.get(), [&] { ++painted; });
    const QPoint start(100, 100);
    QTest::mousePress(view(), Qt::LeftButton, {}, start);
    // A single move of 120 pixels asks for 60 images at once. Taking half of what waits gives
    // steps of about 30, 15, 8, 4, 2 and 1, which lies within the 5 to 15 paintings allowed.
    QTest::mouseMove(view(), start + QPoint(0, 120));
    ASSERT_TRUE(comesTo(60));
    EXPECT_LE(painted, 15) << "half of those that wait are taken at once";
    EXPECT_GE(painted, 5) << "the hand sees what it passes";
    QTest::mouseRelease(view(), Qt::LeftButton, {}, start);
    painted = 0;
    wheel(view(), 20);
    ASSERT_TRUE(comesTo(80));
    EXPECT_GE(painted, 20) << "the wheel leaves nothing out";
}

TEST_F(Reading, AnotherSeriesInTheViewBeginsWhereItIsOpened) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    first.slices = second.slices = 15;
    Read({&first, &second});
    const SeriesPlace other = Parts().placement.PlaceOf(view(2));
    wheel(view(), 40);
    // Some of the 40 steps may still be waiting when the series is replaced. They belong to the
    // old series, so the new one has to stay at its first image.
    Parts().placement.LoadSeriesIntoView(view(), other);
    ASSERT_TRUE(Until([&] { return !Parts().steps.IsBusy(); }));
    EXPECT_EQ(Parts().placement.PlaceOf(view()), other);
    EXPECT_EQ(image(), 0);

    // Opened at image 10 of 15: four steps reach 14, the fifth enters the next series at 0, and
    // the remaining four end at 4.
    Parts().placement.LoadSeriesIntoView(view(), {other.studyUid, first.seriesUid}, 10);
    Parts().steps.ThroughSeries = true;  // steps that lead into the next series go on there
    wheel(view(), 9);
    ASSERT_TRUE(Until([&] { return !Parts().steps.IsBusy(); }));
    EXPECT_EQ(Parts().placement.PlaceOf(view()), other);
    EXPECT_EQ(image(), 4);
}

TEST_F(Reading, TheScrollBarAndItsWheelMeanImages) {
    Phantom ct(Phantom::CT);
    ct.slices = 30;
    Read({&ct});
    view()->ScrollBar->setValue(17);
    ASSERT_TRUE(comesTo(17));
    // Qt's own scroll bars move by several lines for a notch, 3 by default; here a notch has to be
    // exactly one image, from 17 to 18.
    QWheelEvent event(QPointF(2, 9), view()->ScrollBar->mapToGlobal(QPointF(2, 9)), {}, {0, -120}, {}, {},
                      Qt::NoScrollPhase, false);
    QApplication::sendEvent(view()->ScrollBar, &event);
    EXPECT_TRUE(comesTo(18));
}

TEST_F(Reading, WheelKeysAndLinesMeanTheViewUnderTheMouse) {
    Phantom first(Phantom::CT), second(Phantom::CT), sagittal(Phantom::CT), prior(Phantom::CT);
    second.frameOfReferenceUid = sagittal.frameOfReferenceUid = first.frameOfReferenceUid;
    sagittal.rowDirection = {0, 1, 0};
    sagittal.columnDirection = {0, 0, -1};
    Import(prior);
    Read({&first, &second, &sagittal});
    form->ShowStudies({Row(prior.studyUid)}, true);
    mode(Lines);
    wheel(view(2), 2);
    ASSERT_TRUE(comesTo(2, 2));
    // The wheel over view 2 has also made it the one whose slice is drawn, without a click.
    EXPECT_EQ(view(3)->Marking().Snapshot()->pilot->position, view(2)->DicomData().ImagePosPat);

    pointAt(view(1));
    key(Qt::Key_1);
    EXPECT_EQ(view(1)->Display().WindowWidth(), 80) << "Brain";
    EXPECT_EQ(view(2)->Display().WindowWidth(), second.windowWidth);
    pointAt(view(2));
    key(Qt::Key_End);
    EXPECT_TRUE(comesTo(4, 2));
    EXPECT_EQ(image(1), 0);

    // The images of another study bring its tab to the front.
    Parts().placement.LoadSeriesIntoView(view(3), Parts().studies.PlaceOf(1, "1/0"));
    ASSERT_TRUE(Painted());
    wheel(view(3), 1);
    ASSERT_TRUE(comesTo(1, 3));
    pointAt(view(3));
    key(Qt::Key_Right);
    EXPECT_EQ(Parts().studies.ActiveIndex(), 1);

    // With the setting off the wheel belongs to the active view: the event arrives at view 1, yet
    // view 3 goes from 1 to 2.
    TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->ScrollViewUnderMouse = false;
    wheel(view(1), 1);
    EXPECT_TRUE(comesTo(2, 3));
    EXPECT_EQ(image(1), 0);
}

TEST_F(Reading, WhatLayUnderAMenuIsNotMeant) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    Read({&first, &second});
    const auto width = [&](int number) { return view(number)->Display().WindowWidth(); };
    // Leaves the pointer over the view without the hand having gone there: the pointer is placed
    // while the menu is open, and the view lies under it when the menu closes.
    const auto openAndClose = [&](QMenu& menu, TdView* above) {
        menu.popup(above->mapToGlobal(QPoint(20, 20)));
        QCursor::setPos(above->mapToGlobal(QPoint(40, 40)));
        menu.close();
        form->activateWindow();
        ASSERT_TRUE(Until([&] { return QApplication::activeWindow() == form.get(); }));
    };
    pointAt(view(1));
    key(Qt::Key_1);
    ASSERT_EQ(width(1), 80) << "Brain";
    QMenu menu;
    menu.addAction("Entry");
    openAndClose(menu, view(2));
    // The menu left the pointer at (40, 40). Moves to (41, 41) and (44, 40) are too small to mean
    // the view, so the digit still goes to view 1; (80, 80) further down is far enough.
    pointAt(view(2), {41, 41});
    pointAt(view(2), {44, 40});  // a small movement, as when the hand leaves the mouse
    key(Qt::Key_Shift);
    EXPECT_EQ(Parts().views.ActiveView(), view(1));
    key(Qt::Key_3);
    EXPECT_EQ(width(1), 1400) << "Lung";
    EXPECT_EQ(width(2), second.windowWidth);
    pointAt(view(2), {80, 80});
    key(Qt::Key_3);
    EXPECT_EQ(width(2), 1400) << "after a clear movement it is meant";

    pointAt(view(1));
    pointAt(view(2));
    key(Qt::Key_1);
    EXPECT_EQ(width(2), 80) << "from another view it points again";

    openAndClose(menu, view(1));
    wheel(view(1), 1);
    key(Qt::Key_1);
    EXPECT_EQ(width(1), 80) << "so does a notch of the wheel";

    QWidget preview;  // like the header viewer: neither menu nor dialog
    preview.show();
    preview.activateWindow();
    ASSERT_TRUE(Until([&] { return QApplication::activeWindow() == &preview; }));
    // The pointer enters view 2 while another window is active, so this does not count as
    // pointing, and after closing the digit goes to view 1, where the last wheel notch was.
    pointAt(view(2));
    preview.close();
    form->activateWindow();
    ASSERT_TRUE(Until([&] { return QApplication::activeWindow() == form.get(); }));
    key(Qt::Key_3);
    EXPECT_EQ(width(1), 1400) << "what another window has covered is not meant either";
}

TEST_F(Reading, EscapeFromAMenuGivesTheKeysBack) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    auto* bar = form->findChild<QMenuBar*>();
    QTest::mouseClick(bar, Qt::LeftButton, {}, bar->actionGeometry(bar->actions().first()).center());
    ASSERT_TRUE(Until([] { return QApplication::activePopupWidget(); }));
    QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Escape);
    form->activateWindow();
    // An active window is not enough; the keys work again once the views hold the focus, which End
    // then proves by going to the last image.
    ASSERT_TRUE(Until([&] { return Parts().views.hasFocus(); }));
    key(Qt::Key_End);
    EXPECT_TRUE(comesTo(4));
}

// --- views together

TEST_F(Reading, SynchronisedViewsGoOnByDistance) {
    Phantom thick(Phantom::CT), thin(Phantom::CT), down(Phantom::CT);
    // One step of the first series is 5 mm, so the thin one goes two images of 2.5 mm. The third
    // is stacked the other way and starts at its far end, so it goes from 4 to 3.
    thick.sliceDistance = 5;
    thin.sliceDistance = 2.5;
    thin.slices = 20;
    down.sliceDistance = -5;
    Read({&thick, &thin, &down});
    Parts().placement.ShowSeriesImage(view(3), 4);
    mode(Sync);
    wheel(view(1), 1);
    ASSERT_TRUE(comesTo(1));
    EXPECT_EQ(image(2), 2);
    EXPECT_EQ(image(3), 3) << "sorted the other way";

    QTest::mouseClick(view(2), Qt::LeftButton, Qt::ControlModifier, {50, 50});
    EXPECT_FALSE(view(2)->Synchronize());
    EXPECT_EQ(Parts().views.ActiveView(), view(1)) << "coupling activates no view";
    // Released, view 2 stays at 2 while view 1 goes on; coupled it would have come to 4.
    wheel(view(1), 1);
    ASSERT_TRUE(comesTo(2));
    EXPECT_EQ(image(2), 2);

    mode(Bind);
    EXPECT_TRUE(view(1)->Synchronize()) << "only Off takes the marks away";
    mode(Off);
    EXPECT_FALSE(view(1)->Synchronize());
}

TEST_F(Reading, CoupledViewsOfOneBodyKeepTheirLevelAndOtherPlanesStay) {
    Phantom axial(Phantom::CT), sparse(Phantom::CT), sagittal(Phantom::CT), further(Phantom::CT);
    axial.slices = 30;
    axial.sliceDistance = 2;
    sparse.slices = 9;
    sparse.origin[2] += 12;  // the series begins higher in the body
    sparse.sliceDistance = 5;
    sagittal.rowDirection = {0, 1, 0};
    sagittal.columnDirection = {0, 0, -1};
    further.rowDirection = sagittal.rowDirection;
    further.columnDirection = sagittal.columnDirection;
    further.origin = sagittal.position(0, 0, 3);
    further.slices = 9;
    for (Phantom* other : {&sparse, &sagittal, &further})
        other->frameOfReferenceUid = axial.frameOfReferenceUid;
    Read({&axial, &sparse, &sagittal, &further});
    Parts().placement.ShowSeriesImage(view(1), 6);  // the level where the sparse series begins
    ASSERT_TRUE(comesTo(6));
    mode(Sync);
    // Image 6 of the axial series lies at 12 mm, where the sparse one begins. Ten images on, it is
    // at 32 mm, and (32 - 12) / 5 makes image 4 there. The sagittal series lies across these
    // slices and stays at 0.
    wheel(view(1), 10);  // 10 images, or 20 mm
    ASSERT_TRUE(comesTo(16));
    EXPECT_TRUE(comesTo(4, 2)) << image(2);
    EXPECT_EQ(image(3), 0);
    wheel(view(3), 2);
    ASSERT_TRUE(comesTo(2, 3));
    EXPECT_EQ(image(1), 16);
}

TEST_F(Reading, AnEarlierExaminationGoesAlongAtOneLevel) {
    Phantom today(Phantom::CT), bolus(Phantom::CT), thick(Phantom::CT), thin(Phantom::CT);
    today.slices = thin.slices = 20;
    // Three series share one body; `today` has a frame of reference of its own. The bolus images
    // lie in one place, with no distance between them, so paging has no level to offer them.
    bolus.sliceDistance = 0;
    bolus.origin = thin.position(0, 0, 15);
    thick.sliceDistance = 2 * thin.sliceDistance;
    thick.slices = 9;
    thick.frameOfReferenceUid = bolus.frameOfReferenceUid = thin.frameOfReferenceUid;
    Read({&today, &bolus, &thick, &thin});
    const auto shown = [this] { return QList{image(1), image(2), image(3), image(4)}; };
    Parts().placement.ShowSeriesImage(view(4), 2);
    mode(Sync);
    EXPECT_EQ(shown(), (QList{0, 0, 0, 2})) << "nothing moves before the first step";
    // Two images on takes the thin series from 2 to 4, and the thick one, with twice the distance,
    // to 2 at the same level. The lead of 2 images that the thin series has over today stays: thin
    // 10 goes with today 8.
    Parts().steps.Jump(view(1), 2);
    EXPECT_EQ(shown(), (QList{2, 0, 2, 4})) << "the bolus tracking does not lead";
    Parts().steps.Jump(view(3), 5);
    EXPECT_EQ(shown(), (QList{8, 0, 5, 10}));
    // Today stops at 19 and the thin series too, though its partner would be 21. Going back to 0
    // must give 2 again and not count from the end it waited at.
    Parts().steps.Jump(view(1), 99);
    Parts().steps.Jump(view(1), 0);
    EXPECT_EQ(shown(), (QList{0, 0, 1, 2})) << "it has waited at its end";
    Parts().steps.Jump(view(1), 99);
    mode(Off);
    // With the coupling off, today goes to 12 beside the thin series at 19. That sets a new
    // distance of 7, so 7 goes with 14 and with 7 in the thick series.
    Parts().steps.Jump(view(1), 12);
    mode(Sync);
    Parts().steps.Jump(view(1), 7);
    EXPECT_EQ(shown(), (QList{7, 0, 7, 14})) << "the end has been put beside another slice";
    Parts().steps.Jump(view(4), 19);
    for (const int released : {4, 3, 2})
        QTest::mouseClick(view(released), Qt::LeftButton, Qt::ControlModifier, {50, 50});
    mode(Sync);
    EXPECT_EQ(shown(), (QList{12, 0, 8, 19})) << "nobody has paged in between";
}

TEST_F(Reading, AReleasedPriorGoesOnFromWhatIsSeen) {
    Phantom today(Phantom::CT), earlier(Phantom::CT);
    today.slices = 20;
    earlier.slices = 9;
    Read({&today, &earlier});
    const auto shown = [this] { return QList{image(1), image(2)}; };
    // The same sequence releases the second view once through Off and once with Ctrl and a click;
    // both ways have to end alike.
    for (const bool withCtrl : {false, true}) {
        SCOPED_TRACE(withCtrl);
        mode(Sync);
        Parts().steps.Jump(view(1), 19);
        EXPECT_EQ(shown(), (QList{19, 8})) << "it waits at its end";
        if (withCtrl)
            QTest::mouseClick(view(2), Qt::LeftButton, Qt::ControlModifier, {50, 50});
        else
            mode(Off);
        Parts().steps.Jump(view(1), 12);
        // The series is opened again while it is released. Coupling then brings it to level 12,
        // which is past its end, so it shows its last image, 8.
        Parts().placement.LoadSeriesIntoView(view(2), Parts().placement.PlaceOf(view(2)));
        mode(Sync);
        EXPECT_EQ(shown(), (QList{12, 8})) << "a series opened meanwhile comes to the level";
        // What counts is the pair last seen, 12 beside 8: a distance of 4 puts image 0 beside
        // image 4.
        Parts().steps.Jump(view(1), 4);
        EXPECT_EQ(shown(), (QList{4, 0}));
    }
}

TEST_F(Reading, ReleasedPicturesDoNotGoToThoseOfAHiddenView) {
    Phantom today(Phantom::CT), earlier(Phantom::CT), hidden(Phantom::CT);
    earlier.sliceDistance = 4.4;
    hidden.sliceDistance = 2.5;
    hidden.frameOfReferenceUid = today.frameOfReferenceUid;
    Read({&today, &earlier, &hidden});
    mode(Sync);
    // Slices of the first series are 3 mm apart. 4.4 mm lie nearest to its image 1 and, at 2.5 mm
    // a slice, to image 2 of the hidden series at 5 mm.
    Parts().steps.Jump(view(2), 1);
    EXPECT_EQ(image(3), 2);
    // Two views remain, so the third series is hidden but shares the body of the first. Coupling
    // again must not take the level from it, or the first view would go to 2.
    Parts().placement.SetSplitView(2, 1, 1);
    mode(Off);
    mode(Sync);
    EXPECT_EQ(image(1), 1) << "4.4 mm are nearer to 3 mm, but the hidden 5 mm to 6 mm";
}

TEST_F(Reading, APriorLeadsFromItsFirstPictureOnAndGoesAlongWhileItIsInNoView) {
    Phantom today(Phantom::CT), sagittal(Phantom::CT), earlier(Phantom::CT);
    today.slices = earlier.slices = 20;
    sagittal.frameOfReferenceUid = today.frameOfReferenceUid;
    sagittal.rowDirection = {0, 1, 0};
    sagittal.columnDirection = {0, 0, -1};
    // Tilted slices: their normal is (0, -0.6, 0.8), so a way along the body counts 0.8 of its
    // length across them.
    earlier.columnDirection = {0, 0.8, 0.6};
    Read({&today, &sagittal});
    form->ShowStudies({ReadStudies(earlier.write(installation.path("disc")), true).first()}, true);
    const SeriesPlace other = Parts().placement.PlaceOf(view(2)), prior = Parts().studies.PlaceOf(1, "1/0");
    mode(Sync);
    Parts().placement.LoadSeriesIntoView(view(2), prior);
    wheel(view(2), 1);
    ASSERT_TRUE(comesTo(1, 2));
    EXPECT_EQ(image(1), 0) << "before the first picture of the prior is there";
    wheel(view(2), 1);
    ASSERT_TRUE(comesTo(2, 2));
    EXPECT_EQ(image(1), 1);

    Parts().placement.LoadSeriesIntoView(view(2), other);
    // While the prior is in no view, today goes from 1 to 11, which is 30 mm. Across the tilted
    // slices that is 24 mm or 8 images, so the prior comes back at 2 + 8 = 10.
    Parts().steps.Jump(view(1), 11);
    Parts().placement.LoadSeriesIntoView(view(2), prior);
    EXPECT_TRUE(comesTo(10, 2)) << "30 mm along the patient are 24 mm across tilted slices";

    Parts().placement.LoadSeriesIntoView(view(2), other);
    // Without its cached pictures the prior is paged before one is loaded, as at the first notch
    // above, and the first view again stays where it was.
    for (const LoadedImagePtr& image : view(2)->CacheList->ImagesOf(earlier.studyUid))
        view(2)->CacheList->Drop(image);
    Parts().placement.LoadSeriesIntoView(view(2), prior);
    Parts().steps.Jump(view(2), 9);
    ASSERT_TRUE(comesTo(9, 2));
    EXPECT_EQ(image(1), 11) << "paged before its picture is there again";
}

TEST_F(Reading, AViewCoupledWithCtrlKeepsItsDistance) {
    Phantom first(Phantom::CT), second(Phantom::CT), earlier(Phantom::CT);
    first.slices = second.slices = earlier.slices = 20;
    second.frameOfReferenceUid = first.frameOfReferenceUid;
    Read({&first, &second, &earlier});
    const auto shown = [this] { return QList{image(1), image(2), image(3)}; };
    const auto toggle = [this](int number) {
        QTest::mouseClick(view(number), Qt::LeftButton, Qt::ControlModifier, {50, 50});
    };
    mode(Sync);
    toggle(2);
    // Paged while released, view 2 is 4 images ahead, and coupling it again by click keeps that: 3
    // goes with 7, and 5 with 9. Choosing the mode anew drops the distance and brings it to 5.
    Parts().steps.Jump(view(2), 4);  // its breath was held otherwise
    toggle(2);
    EXPECT_EQ(shown(), (QList{0, 4, 0}));
    Parts().steps.Jump(view(1), 3);
    EXPECT_EQ(shown(), (QList{3, 7, 3}));
    Parts().steps.Jump(view(3), 5);
    EXPECT_EQ(shown(), (QList{5, 9, 5}));
    mode(Sync);
    EXPECT_EQ(shown(), (QList{5, 5, 5}));

    toggle(1);
    // View 1 was paged last, so it gives the level and view 2 comes to 8. The third series belongs
    // to another body and stays at 5, now 3 images behind.
    Parts().steps.Jump(view(1), 8);
    mode(Off);
    mode(Sync);
    EXPECT_EQ(shown(), (QList{8, 8, 5})) << "where the reader has paged last";

    toggle(3);
    // Image 2 beside 8 is a distance of 6, so 12 goes with 6. No other view shows this body, so
    // choosing the mode anew has no level to bring it to.
    Parts().steps.Jump(view(3), 2);
    toggle(3);
    Parts().steps.Jump(view(1), 12);
    mode(Sync);
    EXPECT_EQ(shown(), (QList{12, 12, 6})) << "the only view of its body";
}

TEST_F(Reading, SeriesWithoutPositionsWaitAtTheirEnds) {
    Phantom ct(Phantom::CT), clip(Phantom::UltrasoundClip), longer(Phantom::UltrasoundClip),
        stored(Phantom::CT);
    ct.slices = clip.slices = 9;
    longer.slices = 30;
    stored.studyUid = ct.studyUid;
    Read({&ct, &clip, &longer});
    mode(Sync);
    // Without positions images are counted. Both shorter series stop at 8 while the third goes to
    // 25; when it is back at 7 they have to show 7, since the 18 images back must not be taken
    // from 8.
    Parts().steps.Jump(view(3), 25);
    Import(stored);
    // The study is refreshed in between, which must not make the views forget where they waited.
    Parts().studies.Refresh(0);
    Parts().steps.Jump(view(3), 7);
    EXPECT_EQ((QList{image(1), image(2)}), (QList{7, 7}));
}

TEST_F(Reading, BoundSeriesFollowEachOther) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    Read({&first, &second});
    key(Qt::Key_End);
    ASSERT_TRUE(comesTo(4));
    // At the last image one more notch opens the next series in the same view at its beginning,
    // and a notch back returns to the end of the first.
    mode(Bind);
    wheel(view(), 1);
    ASSERT_TRUE(Until([&] { return view()->DicomData().SopInstUID == second.sopInstanceUid(0); }));
    wheel(view(), -1);
    ASSERT_TRUE(Until([&] { return view()->DicomData().SopInstUID == first.sopInstanceUid(4); }));
}

TEST_F(Reading, ScoutLinesShowTheActiveImage) {
    Phantom axial(Phantom::CT), sagittal(Phantom::CT);
    sagittal.frameOfReferenceUid = axial.frameOfReferenceUid;
    sagittal.rowDirection = {0, 1, 0};
    sagittal.columnDirection = {0, 0, -1};
    Read({&axial, &sagittal});
    const auto pilot = [&](int number) { return view(number)->Marking().Snapshot()->pilot; };
    mode(Lines);
    ASSERT_TRUE(pilot(2));
    EXPECT_FALSE(pilot(1)) << "not on the image itself";
    const QString before = pilot(2)->position;
    wheel(view(1), 1);
    ASSERT_TRUE(Until([&] { return pilot(2)->position != before; })) << "the line follows the image";
    // The click makes view 2 the active one, so the line changes sides.
    QTest::mouseClick(view(2), Qt::LeftButton, {}, {50, 50});
    EXPECT_TRUE(pilot(1));
    EXPECT_FALSE(pilot(2));
    mode(Off);
    EXPECT_FALSE(pilot(1));
}

TEST_F(Reading, TheScopeIsChosenFromItsButtonAndLinesStay) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    mode(Lines);
    // The click opens a menu and may not return before it is closed, so the keys are scheduled
    // first and run while the menu is open. Down twice and Return choose its second entry.
    QTimer::singleShot(0, form.get(), [] {
        QWidget* menu = QApplication::activePopupWidget();
        ASSERT_NE(menu, nullptr);
        for (const int key : {Qt::Key_Down, Qt::Key_Down, Qt::Key_Return})
            QTest::keyClick(menu, Qt::Key(key));
    });
    QTest::mouseClick(form->findChild<QToolButton*>("ScopeBtnButton"), Qt::LeftButton);
    QApplication::processEvents();
    EXPECT_EQ(view()->Display().Scope(), 1) << "for one image";
    EXPECT_TRUE(form->Commands()->Find("CrossLineBtn")->isChecked());
}

TEST_F(Reading, The3DCursorFindsThePointedPlace) {
    Phantom axial(Phantom::CT), sagittal(Phantom::CT), elsewhere(Phantom::CT);
    const auto marker = axial.markerPosition();
    sagittal.frameOfReferenceUid = axial.frameOfReferenceUid;
    sagittal.rowDirection = {0, 1, 0};
    sagittal.columnDirection = {0, 0, -1};
    sagittal.slices = 9;
    sagittal.sliceDistance = -2;  // along the normal, which points to the left
    sagittal.origin = {marker[0] - 8, marker[1] - 20, marker[2] + 20};
    Read({&axial, &sagittal, &elsewhere});
    Parts().placement.ShowSeriesImage(view(1), axial.markerSlice);
    ASSERT_TRUE(comesTo(axial.markerSlice));

    // The expected slice comes from the phantom's geometry. The slices start 8 mm beside the
    // marker and lie 2 mm apart, so it is the fifth, number 4.
    int expected = 0;
    for (int slice = 1; slice < sagittal.slices; ++slice)
        if (std::abs(sagittal.position(0, 0, slice)[0] - marker[0]) <
            std::abs(sagittal.position(0, 0, expected)[0] - marker[0]))
            expected = slice;
    run("Btn3DCursor");
    QTest::mouseMove(view(1), {9, 9});
    // Half a pixel is added to point at the centre of the marker's pixel.
    QTest::mouseMove(
        view(1),
        view(1)->Geometry().screenFromImage({axial.markerColumn + 0.5, axial.markerRow + 0.5}).toPoint());
    ASSERT_TRUE(comesTo(expected, 2));
    EXPECT_TRUE(view(2)->Marking().Snapshot()->cursor3D);
    EXPECT_EQ(image(3), 0) << "another frame of reference";
    const QString before = view(2)->Marking().Snapshot()->pilot->position;
    // The pointer rests, but the image under it changes, so the place in the other view has to be
    // found again and still be marked as pointed.
    Parts().steps.Step(view(1), 1);  // a step without the mouse
    EXPECT_TRUE(Until([&] {
        const auto& pilot = view(2)->Marking().Snapshot()->pilot;
        return pilot && pilot->position != before && pilot->pointed.x() >= 0;
    }));
    run("Btn3DCursor");
    EXPECT_FALSE(view(2)->Marking().Snapshot()->pilot);
}

TEST_F(Reading, AltForAnotherWindowMovesNothing) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    const auto moveTo = [&](QPointF place) {
        // The events are made by hand because QTest::mouseMove() takes no modifiers. Moves of a
        // few pixels with Alt held, as on switching windows, must not start the cursor.
        QMouseEvent move(QEvent::MouseMove, place, view()->mapToGlobal(place), Qt::NoButton, {},
                         Qt::AltModifier);
        QApplication::sendEvent(view(), &move);
    };
    moveTo({50, 50});
    QTest::keyPress(form.get(), Qt::Key_Alt, Qt::AltModifier);
    moveTo({52, 51});
    EXPECT_FALSE(view()->Marking().Cursor3D());
    QTest::keyRelease(form.get(), Qt::Key_Alt);
}

TEST_F(Reading, TheDoubleClickThatClosesAPolygonDoesNothingMore) {
    Phantom ct(Phantom::CT), other(Phantom::CT);
    Read({&ct, &other});
    run("PolyRoiBtn");
    const auto at = [&](QPointF pixel) { return view()->Geometry().screenFromImage(pixel).toPoint(); };
    const QPoint first = at({10, 10});
    // Three clicks set corners and the double click on the first closes the shape: one
    // measurement. With the scroll tool the same double click hides view 2 instead.
    for (const QPoint corner : {first, at({40, 10}), at({40, 30})})
        QTest::mouseClick(view(), Qt::LeftButton, {}, corner);
    DoubleClick(view(), first);
    EXPECT_EQ(measurements().All().size(), 1);
    EXPECT_FALSE(view(2)->isHidden());
    run("ScrollBtn");
    DoubleClick(view(), first);
    EXPECT_TRUE(view(2)->isHidden());
}

// --- cine

TEST_F(Reading, CinePlaysEveryImageAndBeginsAgain) {
    Phantom ct(Phantom::CT);
    ct.slices = 8;
    Read({&ct});
    QList<int> played;
    QObject::connect(view(), &TdView::Painted, form.get(),
                     [&](TdView* shown, const FrameKey& key) { played << shown->Files()->indexOf(key); });
    run("N32fps");
    run("Startautoplay1");
    // More than 12 paintings of 8 images pass the end at least once, so the loop below also sees 7
    // followed by 0.
    ASSERT_TRUE(Until([&] { return played.count(0) >= 1 && played.size() > 12; }));
    for (int i = 1; i < played.size(); ++i)
        ASSERT_EQ(played[i], (played[i - 1] + 1) % ct.slices) << "image " << i;

    run("btnPause");
    const int held = image();
    QTest::qWait(150);
    EXPECT_EQ(image(), held);
    run("Backwards1");
    run("btnPlayCine");
    ASSERT_TRUE(Until([&] { return image() != held; }));
    // One image back, counted round the end: held 0 gives 7, held 5 gives 4.
    EXPECT_EQ(image(), (held + ct.slices - 1) % ct.slices);
    run("BtnStopCine");
    EXPECT_FALSE(form->findChild<QWidget*>("pnCine")->isVisible());
    run("Startautoplay1");
    EXPECT_EQ(form->findChild<QSlider*>("TrackBar1")->value(), 32) << "the next film runs forward";
}

TEST_F(Reading, EachFilmHasItsOwnSpeedUnlessTheReaderChoosesOne) {
    Phantom heart(Phantom::UltrasoundClip), kidney(Phantom::UltrasoundClip), ct(Phantom::CT);
    heart.slices = kidney.slices = 12;
    // Frame times of 20 and 100 ms are 50 and 10 images a second. The CT is given no frame time
    // and plays at 25.
    frameTimes = {{&heart, "20"}, {&kidney, "100"}};
    Read({&heart, &kidney, &ct});
    const QList<SeriesPlace> series = Parts().studies.Places(0);
    const auto show = [&](int number) {
        Parts().placement.LoadSeriesIntoView(view(), series[number]);
        return Until([&] { return !view()->IsLoading(); });
    };
    const auto* speed = form->findChild<QSlider*>("TrackBar1");
    ASSERT_TRUE(show(1) && show(0));
    run("Startautoplay1");
    EXPECT_EQ(speed->value(), 50);
    ASSERT_TRUE(show(1));
    EXPECT_TRUE(Until([&] { return speed->value() == 10; }));
    ASSERT_TRUE(show(2));
    EXPECT_TRUE(Until([&] { return speed->value() == 25; })) << "says nothing";

    // From here on the reader's own choice wins, so the clip with 20 ms runs at 30 and not at 50.
    form->findChild<QSlider*>("TrackBar1")->setValue(30);
    ASSERT_TRUE(show(0));
    const int now = image();
    ASSERT_TRUE(Until([&] { return image() != now; }));
    EXPECT_EQ(speed->value(), 30);
}

TEST_F(Reading, AFilmFasterThanTheScreenLeavesImagesOut) {
    Phantom clip(Phantom::UltrasoundClip);
    clip.slices = 40;
    frameTimes = {{&clip, "5"}};
    Read({&clip});
    QList<int> played;
    QObject::connect(view(), &TdView::Painted, form.get(),
                     [&](TdView* shown, const FrameKey& key) { played << shown->Files()->indexOf(key); });
    run("Startautoplay1");
    ASSERT_TRUE(Until([&] { return played.size() > 11; }));
    run("btnPause");
    // At 5 ms an image the film goes on by 4 at a time, which is a picture every 20 ms. The end is
    // not jumped over: 32, 36, 39, 0.
    for (int i = 1; i < 12; ++i)
        EXPECT_EQ(played[i], played[i - 1] == 39 ? 0 : std::min(played[i - 1] + 4, 39)) << "also at its end";
    wheel(view(), 1);
    const int held = image();
    wheel(view(), 1);
    EXPECT_TRUE(comesTo(held + 1)) << "by hand all come";
}

TEST_F(Reading, CoupledFilmsPlayForTheSameTime) {
    Phantom fast(Phantom::UltrasoundClip), slow(Phantom::UltrasoundClip);
    fast.slices = 6;
    slow.slices = 7;
    frameTimes = {{&slow, "80"}};  // the other clip has 40 ms
    Read({&fast, &slow});
    mode(Sync);
    int steps = 0;
    // The common step is 40 ms, so the slow clip changes at every second one: after 13 steps the
    // first shows 13 % 6 = 1 and the second 6. More than 16 steps pass both ends, at 6 and at 14.
    QObject::connect(&Parts().steps, &ImageSteps::Moved, form.get(), [&] {
        ++steps;
        EXPECT_EQ(image(1), steps % 6);
        EXPECT_EQ(image(2), steps / 2 % 7) << steps;
    });
    run("Startautoplay1");
    ASSERT_TRUE(Until([&] { return steps > 16; })) << "round the end of both";
    run("btnPause");
    // Steps by hand do not follow the film's arithmetic, so the handler has to go before the wheel
    // is turned.
    Parts().steps.disconnect(form.get());
    const int own = image(1), other = image(2);
    wheel(view(1), -1);
    // At its first image the leading clip cannot go back, and then the other stays as well;
    // otherwise both go back by one, whatever their frame times.
    ASSERT_TRUE(comesTo(own == 0 ? 0 : own - 1));
    EXPECT_EQ(image(2), own == 0 ? other : std::max(0, other - 1)) << "by hand image by image";
}

// --- tools and pictures

TEST_F(Reading, ExactlyOneToolIsChosenForAllViews) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    // Two pairs share a tool number: 7 for btnScrollZoom and ZoomPanBtn, 23 for PerpendicularBtn
    // and btnPointToLineDistance. The checked command tells them apart, and FPointToLineMode does
    // so too for the second pair. EraseBtn has to stay the last before ScrollBtn, because the
    // measuring button is compared with it after the loop.
    const struct {
        const char* command;
        int tool;
    } tools[] = {{"WindowDynBtn", 1},
                 {"ShortZoomBtn", 3},
                 {"btnScrollZoom", 7},
                 {"ZoomPanBtn", 7},
                 {"btnRotate", 19},
                 {"LineBtn", 5},
                 {"AngleBtn", 8},
                 {"SQRRoiBtn", 9},
                 {"RoundRoiBtn", 17},
                 {"PolyRoiBtn", 20},
                 {"CobbsBtn", 14},
                 {"btnInteriorAngle", 24},
                 {"RatioBtn", 21},
                 {"NorbergAngleBtn", 22},
                 {"PerpendicularBtn", 23},
                 {"ShutterBtn", 12},
                 {"btnPointToLineDistance", 23},
                 {"AnnoBtn", 13},
                 {"ModifyBtn", 16},
                 {"EraseBtn", 15},
                 {"ScrollBtn", 0}};
    for (const auto& tool : tools) {
        run(tool.command);
        for (const auto& other : tools) {
            const bool checked = form->Commands()->Find(other.command)->isChecked();
            EXPECT_EQ(checked, other.command == tool.command) << other.command << " with " << tool.command;
        }
        // Views 30 and 52 are not on the screen; they must have the tool as well when they appear.
        for (int number : {1, 30, 52}) EXPECT_EQ(view(number)->Tool(), tool.tool) << tool.command;
        EXPECT_EQ(view(52)->FPointToLineMode, QString(tool.command) == "btnPointToLineDistance");
    }
    EXPECT_EQ(Parts().toolPanel.GetBtnObj(3)->defaultAction(), form->Commands()->Find("EraseBtn"))
        << "the measuring button shows the tool chosen last";
}

TEST_F(Reading, FlipsMeanTheScreenHoweverThePictureIsTurned) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    const auto corner = [&] { return view()->Geometry().screenFromImage({0, 0}); };
    // Mirroring moves the corner to the other side of the picture's centre in one direction. With
    // the centre at (100, 100) a corner at (20, 30) goes to (180, 30) left to right and to (20,
    // 170) top to bottom. Less than two pixels are allowed for rounding.
    const auto mirrored = [&](QPointF before, bool leftAndRight) {
        const QRect picture = view()->Geometry().pictureRect();
        const QPointF opposite = 2 * QRectF(picture).center() - before;
        const QPointF wanted =
            leftAndRight ? QPointF(opposite.x(), before.y()) : QPointF(before.x(), opposite.y());
        return QLineF(corner(), wanted).length() < 2;
    };
    for (int quarter = 0; quarter < 4; ++quarter) {
        QPointF before = corner();
        // Despite its name this command swaps left and right, and the other one top and bottom.
        // N45Drehung1 turns by a quarter, since four runs come back to 0.
        run("Vertikalspiegel1");
        EXPECT_TRUE(mirrored(before, true)) << quarter;
        before = corner();
        run("Horizontalspiegeln1");
        EXPECT_TRUE(mirrored(before, false)) << quarter;
        run("N45Drehung1");
    }
    EXPECT_EQ(view()->Display().ImageRotationAngle(), 0) << "four quarter turns";
    run("N90Drehung1");
    EXPECT_TRUE(form->Commands()->Find("AdjustBtn")->isChecked());
    run("Original1");
    EXPECT_FALSE(form->Commands()->Find("AdjustBtn")->isChecked());
}

TEST_F(Reading, ATypedAngleTurnsFurther) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    const auto turn = [&](int typed, QDialog::DialogCode result) {
        PreparedAnswers answers;
        answers.Use([=](QDialog& dialog) {
            dialog.findChild<QSpinBox*>()->setValue(typed);
            return int(result);
        });
        run("Winkelangeben1");
        return view()->Display().ImageRotationAngle();
    };
    // The typed angle is added and brought into one full turn: -90 gives 270, and 270 + 105 = 375
    // gives 15. A rejected dialog and a typed 0 leave it alone.
    EXPECT_EQ(turn(-90, QDialog::Accepted), 270);
    EXPECT_EQ(turn(30, QDialog::Rejected), 270);
    EXPECT_EQ(turn(0, QDialog::Accepted), 270);
    EXPECT_EQ(turn(105, QDialog::Accepted), 15);
    EXPECT_TRUE(form->Commands()->Find("AdjustBtn")->isChecked());
}

TEST_F(Reading, WindowsComeByDigitsAndGoBack) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    key(Qt::Key_3);
    EXPECT_EQ(view()->Display().WindowWidth(), 1400) << "Lung";
    EXPECT_EQ(view()->Display().WindowCenter(), -400);
    // The digits of the keypad arrive with a modifier of their own and have to work like the
    // others.
    QTest::keyClick(form.get(), Qt::Key_1, Qt::KeypadModifier);
    EXPECT_EQ(view()->Display().WindowWidth(), 80) << "Brain";
    key(Qt::Key_3, Qt::ControlModifier);
    EXPECT_EQ(view()->Display().WindowWidth(), 1400) << "also while letters go into a report";
    key(Qt::Key_1);
    wheel(view(), 1);
    ASSERT_TRUE(comesTo(1));
    EXPECT_EQ(view()->Display().WindowWidth(), 80) << "the preset holds for the next images";
    run("Item3");
    EXPECT_EQ(view()->Display().WindowWidth(), ct.windowWidth);
}

TEST_F(Reading, AWindowForOneImageLeavesTheOthersAlone) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    run("Image4");
    run("WindowDynBtn");
    // After Image4 the window counts for the image it was set on: the next one shows its own, and
    // 1000 is there again on the way back.
    view()->Display().SetWindow(1000, 7);
    wheel(view(), 1);
    ASSERT_TRUE(comesTo(1));
    EXPECT_EQ(view()->Display().WindowWidth(), ct.windowWidth);
    wheel(view(), -1);
    ASSERT_TRUE(comesTo(0));
    EXPECT_EQ(view()->Display().WindowWidth(), 1000);

    Phantom next(Phantom::CT);  // the choice does not apply to the next study
    Read({&next});
    EXPECT_FALSE(form->Commands()->Find("Image4")->isChecked());
    view()->Display().SetWindow(1000, 7);
    wheel(view(), 1);
    ASSERT_TRUE(comesTo(1));
    EXPECT_EQ(view()->Display().WindowWidth(), 1000);
}

TEST_F(Reading, SavingAChangedPresetChangesItsRowUnlessItHasAnotherName) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    const auto save = [&](const QString& before, const QString& after) {
        PreparedAnswers answers;
        int rows = 0;
        answers.Use([&](QDialog& dialog) {
            auto* table = dialog.findChild<QTableWidget*>("WindowGrid");
            table->selectRow(0);
            // The field is found by its present text, so `before` has to be a value of the first
            // row. The number of rows is taken while the dialog still exists.
            for (QLineEdit* edit : dialog.findChildren<QLineEdit*>())
                if (edit->text() == before) edit->setText(after);
            dialog.findChild<QPushButton*>("btnSave")->click();
            rows = table->rowCount();
            return dialog.result();
        });
        run("Item100");
        return rows;
    };
    // The six presets stay six when a width changes, since the row is overwritten. With another
    // name the preset is added as a seventh.
    EXPECT_EQ(save("80", "90"), 6);
    key(Qt::Key_1);
    EXPECT_EQ(view()->Display().WindowWidth(), 90);
    EXPECT_EQ(save("Brain", "My brain"), 7);
}

TEST_F(Reading, EnterAfterDeletingAPresetSavesAndDeletesNoOther) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    PreparedAnswers answers;
    answers.Use([](QDialog& dialog) {
        dialog.show();
        auto* table = dialog.findChild<QTableWidget*>("WindowGrid");
        auto* remove = dialog.findChild<QPushButton*>("btnDelete");
        const auto name = [&] { return dialog.findChild<QLineEdit*>()->text(); };
        table->setFocus();
        table->selectRow(1);
        EXPECT_EQ(name(), "Skull");
        // A click on the header clears the selection: the fields are empty for a new preset,
        // nothing can be deleted, and the typed text goes to the name field without a further
        // click.
        QTest::mouseClick(table->horizontalHeader()->viewport(), Qt::LeftButton);
        EXPECT_EQ(name(), "") << "for a new preset";
        EXPECT_FALSE(remove->isEnabled());
        QTest::keyClicks(dialog.focusWidget(), "Inner ear");
        EXPECT_EQ(name(), "Inner ear");
        table->selectRow(1);
        remove->setFocus();
        remove->click();
        // Return goes to whatever has the focus after the deletion. If that were still the delete
        // button, a second preset could go; five of six are expected, and the name typed before
        // must not add one.
        QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
        return dialog.result();
    });
    run("Item100");
    EXPECT_EQ(WindowPresets::Load().size(), 5);
}

TEST_F(Reading, APresetForOneImageLeavesTheOthersTheEarlierOne) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    key(Qt::Key_1);
    // The preset before this command holds for the series, the one after it for a single image;
    // the others have to keep the earlier 80 and not fall back to the file's window.
    run("Image4");
    key(Qt::Key_3);
    EXPECT_EQ(view()->Display().WindowWidth(), 1400);
    wheel(view(), 1);
    ASSERT_TRUE(comesTo(1));
    EXPECT_EQ(view()->Display().WindowWidth(), 80);
    wheel(view(), -1);
    ASSERT_TRUE(comesTo(0));
    EXPECT_EQ(view()->Display().WindowWidth(), 1400);
}

TEST_F(Reading, ResetBringsTheUntouchedViewBackAndUndoTheMeasurements) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    addLine(view());
    view()->Display().SetWindow(1000, 7);
    view()->Display().AdjustImageToZoomPct(300);
    run("N45Drehung1");
    run("Rcksetzen1");
    ASSERT_TRUE(Painted());
    EXPECT_TRUE(measurements().IsEmpty());
    EXPECT_EQ(view()->Display().WindowWidth(), ct.windowWidth);
    EXPECT_EQ(view()->Display().ImageRotationAngle(), 0);
    EXPECT_TRUE(view()->Display().FitInZoom());
    key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(measurements().All().size(), 1);
}

TEST_F(Reading, WhatIsUndoneIsSeen) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    Read({&first, &second});
    addLine(view(1));
    key(Qt::Key_End);
    ASSERT_TRUE(comesTo(4));
    key(Qt::Key_Z, Qt::ControlModifier);
    // Undo does not change what is out of sight: from image 4 the view first goes back to image 0,
    // and the line disappears after that. One key press does both.
    EXPECT_EQ(measurements().All().size(), 1) << "its image comes first";
    ASSERT_TRUE(Until([&] { return measurements().IsEmpty(); }));
    EXPECT_EQ(view(1)->DicomData().SopInstUID, first.sopInstanceUid(0));

    // The series has left the screen.
    Parts().placement.LoadSeriesIntoView(view(1), Parts().placement.PlaceOf(view(2)));
    ASSERT_TRUE(Painted());
    // Redo has to find the series although no view shows it any more, and opens it again in view
    // 1.
    key(Qt::Key_Y, Qt::ControlModifier);
    ASSERT_TRUE(Until([&] { return !measurements().IsEmpty(); }));
    EXPECT_EQ(view(1)->DicomData().SopInstUID, first.sopInstanceUid(0));
}

TEST_F(Reading, TheOrderOfImagesBelongsToTheSeries) {
    Phantom first(Phantom::CT), second(Phantom::CT);
    Read({&first, &second});
    // The command turns the active series round, so its view now shows slice 4; the one beside it
    // keeps its order until keep1 has saved the choice and the study is opened again.
    run("Slicepositiondown1");
    ASSERT_TRUE(Until([&] { return view(1)->DicomData().SopInstUID == first.sopInstanceUid(4); }));
    EXPECT_TRUE(form->Commands()->Find("Slicepositiondown1")->isChecked());
    EXPECT_EQ(view(2)->DicomData().SopInstUID, second.sopInstanceUid(0));
    run("keep1");
    EXPECT_EQ(Settings().ImageSortOrder, "stRevSlicePos");

    // The saved order applies when a study opens, not to series that are already shown in another order.
    key(Qt::Key_End);
    ASSERT_TRUE(comesTo(4));
    mode(Sync);
    // In the turned series index 4 is slice 0, so two images back lead to slice 2; view 2, still
    // in the old order, goes from 0 to 2.
    wheel(view(1), -2);
    ASSERT_TRUE(comesTo(2));
    ASSERT_TRUE(comesTo(2, 2));
    EXPECT_EQ(view(2)->DicomData().SopInstUID, second.sopInstanceUid(2));
    Open({Row(first.studyUid)});
    EXPECT_EQ(view(2)->DicomData().SopInstUID, second.sopInstanceUid(4));
}

TEST_F(Reading, CopiedRegionsAreMeasuredWhereTheyLie) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    MeasurementEntry region;
    region.sopUid = ct.sopInstanceUid(0);
    region.frame = 1;
    region.kind = Measurement::Rectangle;
    region.points = {{2, 2}, {9, 9}};
    measurements().Add(region);
    // Five images, five regions; the copies count as one step, so a single undo leaves the
    // original.
    run("CopyToAllImagesOfSeries1");
    ASSERT_TRUE(Until([&] { return measurements().All().size() == ct.slices; }));
    run("OneStepBack1");
    EXPECT_EQ(measurements().All().size(), 1) << "a copy is one step";

    run("CopyToClipboard1");
    wheel(view(), 1);
    ASSERT_TRUE(comesTo(1));
    run("InsertFromClipboard1");
    // Pasted twice on the same image, the second copy has to lie elsewhere, as it would otherwise
    // cover the first exactly.
    run("InsertFromClipboard1");
    const QList<MeasurementStore::Id> pasted = measurements().Of(ct.sopInstanceUid(1), 1);
    ASSERT_EQ(pasted.size(), 2);
    EXPECT_NE(measurements().At(pasted[0])->points, measurements().At(pasted[1])->points);
    view()->Marking().Snapshot();
    double sum = 0;
    // From 2 up to but not including 9 are 7 x 7 = 49 pixels. The values are those of slice 1,
    // where the copy lies, not of slice 0, where the region was made. 0.06 leaves room for a text
    // rounded to one decimal.
    for (int y = 2; y < 9; ++y)
        for (int x = 2; x < 9; ++x) sum += ct.value(x, y, 1);
    EXPECT_NEAR(measurements().At(pasted[0])->text.toDouble(), sum / 49, 0.06);
}

TEST_F(Reading, ANorbergAngleIsPastedAsAWhole) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    MeasurementEntry empty;
    empty.sopUid = view()->DicomData().SopInstUID;
    empty.frame = 1;
    // The right femoral head touches the image's edge. Pasted alone it would be shifted another way than the
    // left one.
    const QList<MeasurementEntry> parts =
        KindOfTool(int(Measurement::NorbergAngle))->Made(empty, {{8, 24}, {16, 24}, {56, 24}, {64, 24}}, {});
    measurements().Add(parts);
    run("CopyToClipboard1");
    run("InsertFromClipboard1");
    const QList<MeasurementStore::Id> all = measurements().All();
    ASSERT_EQ(all.size(), 8);
    // Entries 0 to 3 are the original parts and 4 to 7 the pasted ones. The shift of the first
    // part is the measure: it must not be zero, and the other three have to have the same.
    const QPointF way = measurements().At(all[4])->points[0] - parts[0].points[0];
    EXPECT_FALSE(way.isNull());
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(measurements().At(all[4 + i])->points[0] - parts[i].points[0], way) << i;
}

TEST_F(Reading, ACalibrationHoldsForItsFileOnce) {
    Phantom film(Phantom::EnhancedMR);
    Read({&film});
    // A line of 20 pixels is taken as 50. After copying there is one line for each frame but a
    // single calibration, since the frames are in one file: slices + 1 entries.
    ASSERT_TRUE(view()->Marking().CalibrateFromLength(50, {5, 5}, {25, 5}));
    run("CopyToAllImagesOfSeries1");
    ASSERT_TRUE(Until([&] { return measurements().All().size() > 2; }));
    int calibrations = 0;
    for (const MeasurementStore::Id id : measurements().All())
        calibrations += measurements().At(id)->IsCalibration();
    EXPECT_EQ(calibrations, 1);
    EXPECT_EQ(measurements().All().size(), film.slices + 1);
}

TEST_F(Reading, ADoseComesWhenItIsAskedFor) {
    Phantom ct(Phantom::CT), dose(Phantom::EnhancedMR);
    dose.studyUid = ct.studyUid;
    dose.frameOfReferenceUid = ct.frameOfReferenceUid;
    dose.seriesNumber = 2;
    const QString file = dose.write(installation.path("dose")).first();
    // A multi-frame phantom file is turned into a dose by changing its modality and SOP class, and
    // imported afterwards, so that the database gets the changed values.
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-m", "(0008,0060)=RTDOSE", "-m",
                                             "(0008,0016)=1.2.840.10008.5.1.4.1.1.481.2", file}),
              0);
    ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    Read({&ct});
    Parts().placement.SetSplitView(2, 1, 1);
    // A second view is free, yet the dose does not take it by itself. Put there by hand it opens
    // at the level of the CT, image 3.
    EXPECT_TRUE(view(2)->Filename().isEmpty());
    wheel(view(), 3);
    ASSERT_TRUE(comesTo(3));
    const SeriesPlace place = Parts().studies.Places(0).value(1);
    ASSERT_EQ(place.seriesUid, dose.seriesUid);
    Parts().placement.LoadSeriesIntoView(view(2), place);
    EXPECT_TRUE(comesTo(3, 2)) << "the level of the CT";
}

TEST_F(Reading, TheViewThatTheLineIsDrawnInIsCalibrated) {
    Phantom front(Phantom::Radiograph), side(Phantom::Radiograph);
    Read({&front, &side});
    run("CalibrateBtn");
    PreparedAnswers answers;
    // The answer is prepared before the drawing, because the dialog asks for the length while the
    // mouse events are handled.
    answers.Use([](QDialog& form) {
        form.findChild<QLineEdit*>()->setText("25");
        return int(QDialog::Accepted);
    });
    const QPoint from = view(2)->Geometry().screenFromImage({100, 100}).toPoint();
    QTest::mousePress(view(2), Qt::LeftButton, {}, from);
    QTest::mouseRelease(view(2), Qt::LeftButton, {}, from + QPoint(40, 0));
    // The line drawn in view 2 calibrates that view alone, although view 1 was there first, and
    // view 1 no longer waits for a line afterwards.
    const auto isCalibrated = [](TdView* view) {
        return CalibrationOf(*view->Marking().Snapshot()).has_value();
    };
    EXPECT_TRUE(isCalibrated(view(2)));
    EXPECT_FALSE(isCalibrated(view(1)));
    EXPECT_FALSE(view(1)->Marking().IsCalibrating()) << "once is enough";
}

TEST_F(Reading, CopiesGoOnlyToImagesThatTheyFit) {
    Phantom ct(Phantom::CT), colour(Phantom::Ultrasound), small(Phantom::CT);
    small.columns = small.rows = 16;
    Read({&ct, &colour, &small});
    MeasurementEntry region;
    region.sopUid = ct.sopInstanceUid(0);
    region.frame = 1;
    region.kind = Measurement::Rectangle;
    region.points = {{20, 20}, {30, 30}};
    measurements().Add(region);
    run("CopyToClipboard1");
    // No answer is prepared, so a dialog is merely noted; the returned text tells whether and what
    // the viewer asked.
    const auto paste = [&](int number) {
        PreparedAnswers answers;
        Parts().views.SetActiveView(view(number));
        key(Qt::Key_V, Qt::ControlModifier);
        return answers.Asked().join(' ');
    };
    EXPECT_TRUE(paste(2).contains("RGB"));
    EXPECT_TRUE(measurements().Of(colour.sopInstanceUid(0), 1).isEmpty());
    EXPECT_EQ(paste(3), "");
    const QList<MeasurementStore::Id> moved = measurements().Of(small.sopInstanceUid(0), 1);
    ASSERT_EQ(moved.size(), 1);
    // The region ends at 30, past the 16 x 16 image, so it is moved by -14 in both directions: its
    // size of 10 x 10 stays and its far corner touches the edge.
    EXPECT_EQ(measurements().At(moved[0])->points, (QList<QPointF>{{6, 6}, {16, 16}}));
    EXPECT_FALSE(measurements().At(moved[0])->text.isEmpty());
}

TEST_F(Reading, TheCopyKeyTakesThePictureAndTheMeasurement) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    // The old text stands for another patient's data. It has to be gone at once, although the
    // picture comes into the clipboard later.
    QGuiApplication::clipboard()->setText("of another patient");
    addLine(view());
    key(Qt::Key_C, Qt::ControlModifier);
    EXPECT_NE(QGuiApplication::clipboard()->text(), "of another patient")
        << "gone before the picture is made";
    EXPECT_TRUE(Until([] { return !QGuiApplication::clipboard()->image().isNull(); }));
    key(Qt::Key_Down);
    ASSERT_TRUE(comesTo(1));
    key(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(measurements().Of(ct.sopInstanceUid(1), 1).size(), 1);
}

TEST_F(Reading, TheWindowOfARegionGivesTheToolBefore) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    for (const char* before : {"ScrollBtn", "WindowBtn", "WindowDynBtn"}) {
        run(before);
        // Item2 replaces the tool for one drag. Afterwards the former one is chosen again, and the
        // drag pages no images even if that was ScrollBtn.
        run("Item2");
        EXPECT_TRUE(form->Commands()->Find("Item2")->isChecked());
        EXPECT_FALSE(form->Commands()->Find(before)->isChecked());
        const double width = view()->Display().WindowWidth();
        const QPoint from = view()->Geometry().screenFromImage({5, 5}).toPoint();
        QTest::mousePress(view(), Qt::LeftButton, {}, from);
        QMouseEvent move(QEvent::MouseMove, QPointF(from + QPoint(20, 20)),
                         view()->mapToGlobal(QPointF(from + QPoint(20, 20))), Qt::NoButton, Qt::LeftButton,
                         {});
        QApplication::sendEvent(view(), &move);
        QTest::mouseRelease(view(), Qt::LeftButton, {}, from + QPoint(20, 20));
        EXPECT_EQ(image(), 0) << "the images stay";
        EXPECT_NE(view()->Display().WindowWidth(), width) << before;
        EXPECT_TRUE(form->Commands()->Find(before)->isChecked());
        EXPECT_FALSE(form->Commands()->Find("Item2")->isChecked());
        // Brings the image's own window back, so that the next round starts from the same width
        // and can see a change.
        run("Item3");
    }
}

TEST_F(Reading, WhatWasCopiedLastIsPastedByKeyAndMenu) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    addLine(view());
    addLine(view());
    // This command takes both lines, Ctrl+C later one. The number pasted tells which copy was
    // used: 2 by key after the command, 1 by command after the key.
    run("CopyToClipboard1");
    key(Qt::Key_Down);
    ASSERT_TRUE(comesTo(1));
    key(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(measurements().Of(ct.sopInstanceUid(1), 1).size(), 2);
    key(Qt::Key_C, Qt::ControlModifier);
    key(Qt::Key_Down);
    ASSERT_TRUE(comesTo(2));
    run("InsertFromClipboard1");
    EXPECT_EQ(measurements().Of(ct.sopInstanceUid(2), 1).size(), 1);
}

TEST_F(Reading, AFilterReachesAllViewsOfTheImage) {
    Phantom ct(Phantom::CT), other(Phantom::CT);
    Read({&ct, &other});
    Parts().placement.LoadSeriesIntoView(view(2), Parts().placement.PlaceOf(view(1)));
    ASSERT_TRUE(Painted());
    // A filtered view holds a picture of its own in place of the one that belongs to the image, so
    // comparing the two is enough.
    const auto isFiltered = [&](int number) {
        return view(number)->State().picture != view(number)->State().image->picture;
    };
    run("Soften1");
    EXPECT_TRUE(Until([&] { return isFiltered(1) && isFiltered(2); }));
    run("Reset1");
    EXPECT_TRUE(Until([&] { return !isFiltered(1) && !isFiltered(2); }));
}

TEST_F(Reading, WhatCannotBeDoneIsGreyed) {
    Phantom colour(Phantom::Ultrasound), grey(Phantom::EnhancedMR);
    Read({&colour, &grey});
    const auto isOffered = [&](const QString& preset) {
        form->Commands()->Refresh();
        QMenu* menu = form->Commands()->Menu("WindowLevelPopup");
        for (const QAction* action : menu->actions())
            if (action->text().startsWith(preset)) return action->isEnabled();
        return false;
    };
    // The grey image allows a window preset and the colour one does not. The change comes with the
    // active view, so it is awaited.
    QTest::mouseClick(view(2), Qt::LeftButton, {}, {50, 50});
    EXPECT_TRUE(Until([&] { return isOffered("Brain"); }));
    QTest::mouseClick(view(1), Qt::LeftButton, {}, {50, 50});
    EXPECT_TRUE(Until([&] { return !isOffered("Brain"); }));
    EXPECT_FALSE(form->Commands()->Find("Dual1")->isEnabled()) << "there is one monitor";

    QFile page(installation.path("report.htm"));
    ASSERT_TRUE(page.open(QIODevice::WriteOnly));
    page.write("<p>Findings</p>");
    page.close();
    // A report takes the view: measuring and calibrating are disabled, the scroll tool stays. The
    // copy key then gives the plain text of the page without its tags.
    view(1)->SetFilename(page.fileName());
    ASSERT_TRUE(Until([&] { return view(1)->IsReportActive(); }));
    form->Commands()->Refresh();
    EXPECT_FALSE(form->Commands()->Find("LineBtn")->isEnabled());
    EXPECT_FALSE(form->Commands()->Find("CalibrateBtn")->isEnabled());
    EXPECT_TRUE(form->Commands()->Find("ScrollBtn")->isEnabled());
    QTest::mouseClick(view(1), Qt::LeftButton, {}, {50, 50});
    key(Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "Findings") << "nothing is marked: all of it";
}

TEST_F(Reading, TheRightButtonOpensTheMenuOrZooms) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    QMenu* menu = form->Commands()->Menu("pmContextPopup");
    // Twice, because an entry that is added each time the menu opens would be there two times in
    // the second round.
    for (int time = 0; time < 2; ++time) {
        QTest::mouseClick(view(), Qt::RightButton, {}, {80, 80});
        ASSERT_TRUE(menu->isVisible());
        EXPECT_EQ(menu->actions().count(form->Commands()->Find("Distanzmessung1")), 1);
        menu->close();
    }
    const int before = view()->Display().ImageZoomPct();
    QTest::mousePress(view(), Qt::RightButton, {}, {80, 80});
    // Dragging 50 pixels up in steps of 4 is a zoom, so the menu must not open on release.
    for (int y = 78; y >= 30; y -= 4) {
        QMouseEvent move(QEvent::MouseMove, QPointF(80, y), view()->mapToGlobal(QPointF(80, y)), Qt::NoButton,
                         Qt::RightButton, {});
        QApplication::sendEvent(view(), &move);
    }
    QTest::mouseRelease(view(), Qt::RightButton, {}, {80, 30});
    EXPECT_FALSE(menu->isVisible());
    EXPECT_GT(view()->Display().ImageZoomPct(), before);
}

TEST_F(Reading, TheMagnifierFollowsTheMouse) {
    Phantom ct(Phantom::CT);
    ct.windowCenter = 0;
    ct.windowWidth = 3000;  // so that no part of the picture looks like another
    Read({&ct});
    auto* magnifier = form->findChild<TLupeForm*>();
    run("btnMagnWindow");
    ASSERT_TRUE(magnifier->isVisible());
    EXPECT_FALSE(form->Commands()->Find("ShortZoomBtn")->isEnabled());
    auto* slider = magnifier->findChild<QAbstractSlider*>("tbZoom");
    slider->setValue(203);
    // 203 is rounded down to a multiple of five; the nearest one would be 205.
    EXPECT_EQ(magnifier->Zoom(), 200) << "steps of five";
    EXPECT_EQ(Settings().MagnifierZoomValue, 200);
    slider->setValue(1000);  // only an enlarged part moves with the mouse
    const auto picture = [&] {
        return magnifier->findChild<QLabel*>("Image")->pixmap(Qt::ReturnByValue).toImage();
    };
    const QImage first = picture();
    EXPECT_FALSE(first.isNull()) << "before the mouse has moved";
    QMouseEvent move(QEvent::MouseMove, QPointF(60, 60), view()->mapToGlobal(QPointF(60, 60)), Qt::NoButton,
                     {}, {});
    QApplication::sendEvent(view(), &move);
    const QImage second = picture();
    EXPECT_NE(second, first) << "no button is needed";
    // The pointer does not move here, so the magnifier has to follow the change of the image by
    // itself.
    wheel(view(), 1);
    ASSERT_TRUE(comesTo(1));
    EXPECT_NE(picture(), second) << "another image under the same pointer";
    wheel(view(), -1);
    ASSERT_TRUE(comesTo(0));

    // 60 pixels would page with the stack tool; while the magnifier is open they must not.
    QTest::mousePress(view(), Qt::LeftButton, {}, {100, 100});
    QTest::mouseMove(view(), {100, 160});
    QTest::mouseRelease(view(), Qt::LeftButton, {}, {100, 160});
    EXPECT_EQ(image(), 0) << "it leads the magnifier and steps no images";
    magnifier->close();
    EXPECT_FALSE(form->Commands()->Find("btnMagnWindow")->isChecked());
}

TEST_F(Reading, TheMagnifierShowsNothingOfAViewThatHasBeenEmptied) {
    // The second study has one series, so showing it empties view 2, which the magnifier was
    // following.
    const TStudyInfo first = Study("Patient", {"A", "B"}), next = Study("Other", {"C"});
    Settings().CurrentMonitor1Split = {2, 1};
    Open({first, next});
    run("btnMagnWindow");
    const auto* picture = form->findChild<TLupeForm*>()->findChild<QLabel*>("Image");
    for (const bool isTiled : {false, true}) {
        Parts().display.ShowStudy(0);
        ASSERT_TRUE(Until([&] { return view(2)->HasImage() && !view(2)->IsLoading(); }));
        // Tiled, the magnifier follows a part of the view and not the view itself, so it has to
        // let go of that as well.
        if (isTiled) view(2)->SetTiling(2, 1);
        TdView* part = isTiled ? view(2)->Tiles().first() : view(2);
        ASSERT_TRUE(Until([&] { return part->HasImage(); }));
        form->findChild<TLupeForm*>()->Follow(part, {20, 20});
        ASSERT_FALSE(picture->pixmap(Qt::ReturnByValue).isNull());
        Parts().display.ShowStudy(1);
        ASSERT_FALSE(view(2)->HasImage());
        EXPECT_TRUE(Until([&] { return picture->pixmap(Qt::ReturnByValue).isNull(); })) << isTiled;
    }
}

TEST_F(Reading, TheLightBoxFollowsTheActiveViewAndNoOldPatientStays) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    run("actShowLightBox");
    auto* box = form->findChild<TLightBoxForm*>();
    auto* large = box->findChild<TdView*>();
    ASSERT_TRUE(Until([&] { return large->HasImage(); }));
    key(Qt::Key_Down);
    ASSERT_TRUE(Until([&] { return large->DicomData().SopInstUID == ct.sopInstanceUid(1); }));
    // Eight events of an eighth of a notch, -15 each, add up to one image, from 1 to 2.
    for (int i = 0; i < 8; ++i) wheel(large, 0.125);  // as a touch pad turns it
    EXPECT_TRUE(Until([&] { return large->DicomData().SopInstUID == ct.sopInstanceUid(2); }));
    EXPECT_TRUE(view()->Display().FitInZoom());
    form->ClearViewer();
    EXPECT_FALSE(box->isVisible());
    EXPECT_FALSE(large->HasImage());
}

TEST_F(Reading, TheTabFollowsTheViewInWhichTheReaderWorks) {
    const TStudyInfo first = Study("Patient", {"A", "B"}), prior = Study("Patient", {"Old"});
    Settings().CurrentMonitor1Split = {2, 1};
    Open({first, prior});
    Parts().placement.SetSecondStudy(prior.StudyInstanceUID);
    auto* main = form->findChild<TThumbBar*>("SeriesScrollBox");
    ASSERT_TRUE(Parts().placement.LoadSeriesIntoView(view(1), Parts().studies.PlaceOf(1, "1/0")));
    // Loading the prior into view 1 makes its tab active, but the main thumbnail bar stays with
    // the first study. A click into view 2 brings the first tab back without changing what the
    // views show.
    EXPECT_EQ(Parts().studies.ActiveIndex(), 1);
    EXPECT_EQ(main->StudyInstanceUID, first.StudyInstanceUID) << "both studies keep their thumbnails";
    QTest::mouseClick(view(2), Qt::LeftButton, {}, {50, 50});
    EXPECT_EQ(Parts().studies.ActiveIndex(), 0);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"Old", "B"})) << "nothing is laid out anew";
}

TEST_F(Reading, NothingOfAPatientStaysWhenTheWindowCloses) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    // Three places besides the views hold pictures or run on: magnifier, scout and film. The click
    // gives the magnifier something to show.
    run("btnMagnWindow");
    run("Scoutpilot1");
    QTest::mouseClick(view(), Qt::LeftButton, {}, {100, 100});
    auto* magnifier = form->findChild<TLupeForm*>();
    auto* scout = form->findChild<TdView*>("scoutAX");
    ASSERT_TRUE(Until([&] { return scout->HasImage(); }));
    run("Startautoplay1");

    form->ShowStudies({Row(ct.studyUid)}, false);  // opened anew: the magnifier stays, its picture does not
    EXPECT_TRUE(magnifier->isVisible());
    EXPECT_TRUE(magnifier->findChild<QLabel*>("Image")->pixmap(Qt::ReturnByValue).isNull());
    EXPECT_FALSE(scout->HasImage());
    EXPECT_FALSE(form->findChild<QWidget*>("pnCine")->isVisible());
    form->close();
    EXPECT_FALSE(magnifier->isVisible());
}

TEST_F(Reading, WhoTypesIntoAFieldDoesNotSetTheWindow) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    QComboBox list(form.get());
    list.setEditable(true);
    QSpinBox counter(form.get());
    counter.setMaximum(99);
    // 4 and 2 could also choose window presets, so they must reach the field alone and leave the
    // window as it is.
    for (QWidget* field : std::initializer_list<QWidget*>{&list, &counter}) {
        field->show();
        field->setFocus();
        QTest::keyClick(field, Qt::Key_4, Qt::NoModifier);
        QTest::keyClick(field, Qt::Key_2, Qt::NoModifier);
        EXPECT_EQ(view()->Display().WindowWidth(), ct.windowWidth);
        QTest::keyClick(field, Qt::Key_Return);
        EXPECT_TRUE(Until([&] { return Parts().views.hasFocus(); })) << "the next keys are the view's again";
    }
    // The list holds 42. In the counter the 4 goes before the 0 that is there, and a 2 would make
    // 420, past the limit of 99, so 40 remains.
    EXPECT_EQ(list.currentText() + counter.cleanText(), "4240");
    key(Qt::Key_Down);
    EXPECT_TRUE(comesTo(1));
}

TEST_F(Reading, TheReadersOwnKeysGoBeforeTheBuiltInOnes) {
    Phantom ct(Phantom::CT);
    Read({&ct});
    ShortCuts = std::make_unique<TShortCuts>(installation.path("ShortCuts.ini"));
    ShortCuts->AddShortCut(TShortCuts::GetKeyValue("1"), 0, form->Commands()->Find("Vertikalspiegel1"));
    // The second argument is 1 for the key with Ctrl and 0 without: Ctrl+Down chooses the line
    // tool, number 5, while Down alone keeps paging.
    ShortCuts->AddShortCut(TShortCuts::GetKeyValue("Arrow Down Key"), 1, form->Commands()->Find("LineBtn"));
    QTest::keyClick(form.get(), Qt::Key_1, Qt::KeypadModifier);
    EXPECT_TRUE(view()->Display().ImageFlipRight());
    EXPECT_EQ(view()->Display().WindowWidth(), ct.windowWidth) << "the preset of that key is not applied";
    key(Qt::Key_Down, Qt::ControlModifier);
    EXPECT_EQ(view()->Tool(), 5);
    key(Qt::Key_Down);
    EXPECT_TRUE(comesTo(1));
    // The assigned keys refer to actions of this form and must not outlive it.
    ShortCuts.reset();
}
