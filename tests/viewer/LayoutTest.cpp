/*
 * Checks how the viewer divides its window into views, from the pure size rules up to a window
 * that covers two monitors. The first tests call plain functions with numbers; the rest use a
 * fixture that opens made-up studies and then compares the series texts in the visible views with
 * an expected list, where an empty string stands for an empty view. Settings and the split are
 * mostly put in place before a study is opened, because opening is what applies them. Tests that
 * need two real screens start this same program again with a simulated pair and take its exit code
 * as their result.
 */
#include <QProcess>
#include <QScreen>
#include <QTest>
#include <QWindow>

#include "ViewerInstallation.h"
#include "core/Files.h"
#include "database/ImportFileToDatabase.h"
#include "imageview/ViewSetup.h"
#include "ui/CommandTable.h"
#include "ui/ThumbBar.h"
#include "ui/controls/ThumbList.h"
#include "viewer/DualMonitor.h"
#include "viewer/SeriesLayout.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ViewPool.h"

// The grid is columns by rows, and the longer side follows the shape of the area: five series give
// 3 x 2 when it is wide and 2 x 3 when it is not. No series, and even -1, still give one view. The
// upper end is 5 x 5, so with 900 series only 25 have a view.
TEST(SeriesLayout, FollowsTheNumberOfSeries) {
    const struct {
        int series;
        bool wide;
        QPoint grid;
    } cases[] = {{-1, true, {1, 1}}, {0, true, {1, 1}},  {1, true, {1, 1}},  {2, true, {2, 1}},
                 {4, true, {2, 2}},  {5, true, {3, 2}},  {5, false, {2, 3}}, {9, true, {3, 3}},
                 {16, true, {4, 4}}, {17, true, {5, 5}}, {900, true, {5, 5}}};
    for (const auto& one : cases) EXPECT_EQ(AutoSplitLayout(one.series, one.wide), one.grid) << one.series;
}

// The result is the index, in the given list, of the left monitor of the pair, or -1 when there is
// none. List order doesn't matter, so {right, left} gives 1. The two must have the same size and
// touch: left ends where x = 1920 begins, whereas third starts at 3840 and leaves a gap.
TEST(DualMonitor, FindsTheTallestPairOfEqualMonitors) {
    const QRect left(0, 0, 1920, 1080), right(1920, 0, 1920, 1080), third(3840, 0, 1920, 1080);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({left}), -1);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({left, right}), 0);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({right, left}), 1);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({left, QRect(1920, 0, 1280, 1024)}), -1);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({left, third}), -1);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({QRect(-1280, 0, 1280, 1024), right, third}), 1);

    // Height decides between several pairs: 1600 beats 1080, so the upright pair wins although the
    // other one comes first in the list. In the second call diagnostic is at index 1 and is the
    // left one of its pair, hence 1.
    const QRect diagnostic(3840, 0, 1200, 1600), beside(5040, 0, 1200, 1600);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({left, right, diagnostic, beside}), 2);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({beside, diagnostic, left, right}), 1);
    EXPECT_EQ(TDualMonitorHandler::SuggestedPair({left, right, diagnostic}), 0) << "one alone is no pair";
}

// The first number is the wanted size, the second the free memory, and the smaller one wins
// between two limits. 3000 wanted with 700 free gives 700. With only 80 free the result is still
// the lower limit of 100, and 20000 wanted is cut to 3300 however much is free.
TEST(ViewSetup, CacheStaysWithinTheFreeMemory) {
    EXPECT_EQ(ViewerCacheSize(2000, 8000), 2000);
    EXPECT_EQ(ViewerCacheSize(2000, 80), 100);
    EXPECT_EQ(ViewerCacheSize(20000, 64000), 3300);
    EXPECT_EQ(ViewerCacheSize(3000, 700), 700);
}

namespace {

// Two images each of two echoes.
Phantom twoEchoes(const QString& folder, QStringList& files) {
    // EXPECT is used in this helper because ASSERT needs a function that returns void. Files at
    // even positions get echo time 10 and those at odd positions 80, so the two echoes alternate
    // through the list instead of lying in two blocks. The -nb option stops dcmodify from leaving
    // backup files beside the images.
    Phantom mr(Phantom::MR);
    mr.slices = 4;
    files = mr.write(folder);
    for (int i = 0; i < files.size(); ++i)
        EXPECT_EQ(
            QProcess::execute("dcmodify", {"-nb", "-i", i % 2 ? "EchoTime=80" : "EchoTime=10", files[i]}), 0);
    return mr;
}

// Automatic tiling is off here so that a grid set by a test is the one that is shown. Tests about
// sharing views out by the number of series turn it on again before they open a study.
class Layout : public ViewerInstallation {
protected:
    Layout() { Settings().AutoTileViews = false; }
    int visible(int monitor = 0) { return int(Parts().views.VisibleViews(monitor).size()); }
};

}  // namespace

TEST_F(Layout, DoubleClickEnlargesAViewAndGoesBack) {
    Open({Study("Patient", {"A", "B", "C", "D"})});
    form->Commands()->Find("SVMenuItem3")->trigger();  // 2 x 2 views
    ASSERT_EQ(visible(), 4);
    ASSERT_TRUE(Painted());
    TdView* third = Parts().views.View(3);
    // The enlarged view is the same object as before, not a copy in view 1, and it becomes the
    // active one. The stored split must stay at 2 x 2, since the enlargement is temporary and the
    // second double click has to find the way back.
    DoubleClick(third, third->rect().center());
    EXPECT_EQ(Parts().views.VisibleViews(), QList<TdView*>{third});
    EXPECT_EQ(form->GetActViewer(), third);
    EXPECT_EQ(Settings().CurrentMonitor1Split, QPoint(2, 2)) << "the next study gets the chosen grid";
    DoubleClick(third, third->rect().center());
    EXPECT_EQ(Shown(), (QStringList{"A", "B", "C", "D"}));
    EXPECT_EQ(Settings().CurrentMonitor1Split, QPoint(2, 2));
}

// The 2 x 1 grid is left for 1 x 1 before the study is opened again. The toggle can only return to
// 2 x 1 if opening a study doesn't wipe out the remembered grid.
TEST_F(Layout, AReopenedGridStillHasOneToReturnTo) {
    const TStudyInfo study = Study("Patient", {"A", "B"});
    Open({study});
    Parts().placement.SetSplitView(2, 1, 1);
    Parts().placement.SetSplitView(1, 1, 1);
    Open({study});
    Parts().placement.ToggleSplitView(form->GetActViewer());
    EXPECT_EQ(Parts().views.Grid(1), QPoint(2, 1));
}

// Each side is limited to 1 to 5 by itself, so {0, 2147483647} becomes 1 x 5, and so does -3 x 99.
// The large value is the highest 32-bit int: adding to it or multiplying it before the limit is
// applied would overflow.
TEST_F(Layout, ImpossibleGridsArePutRight) {
    Settings().CurrentMonitor1Split = {0, 2147483647};
    Open({Study("Patient", {"A"})});
    EXPECT_EQ(Parts().views.Grid(1), QPoint(1, 5));
    Parts().placement.SetSplitView(-3, 99, 1);
    EXPECT_EQ(Parts().views.Grid(1), QPoint(1, 5));
}

TEST_F(Layout, ALargerGridKeepsWhatTheReaderSees) {
    Phantom ct(Phantom::CT);
    ct.slices = 12;
    Import(ct);
    Phantom second(Phantom::CT);
    second.studyUid = ct.studyUid;
    second.seriesNumber = 2;
    second.seriesDescription = "Second";
    Import(second);
    Open({Row(ct.studyUid)});
    TdView* view = form->GetActViewer();
    // The second series is put into the only view at image 2, which differs from what opening the
    // study would show. When a view is added, the first must keep this series and image, and the
    // new one must take the series not yet on screen rather than repeat one.
    Parts().placement.LoadSeriesIntoView(view, {ct.studyUid, second.seriesUid, 0}, 2);
    ASSERT_TRUE(Painted());
    Parts().placement.SetSplitView(2, 1, 1);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(view->LoadedImageNumber(), 2);
    EXPECT_EQ(Shown(), (QStringList{"Second", "Phantom series"})) << "each series once";
}

TEST_F(Layout, EmptyViewsSayThatNothingIsLoaded) {
    Settings().AutoLoadSeries = false;
    // Leaves out a margin of 9 pixels so that the border of the view doesn't count. One pixel
    // brighter than black is enough to say that something is drawn, such as a text.
    const auto isBlack = [](TdView* view) {
        const QImage picture = view->grab(view->rect().adjusted(9, 9, -9, -9)).toImage();
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                if (qGray(picture.pixel(x, y)) > 0) return false;
        return true;
    };
    form->ShowStudies({Study("Patient", {"A"})}, false);
    TdView* view = form->GetActViewer();
    EXPECT_TRUE(Until([&] { return !isBlack(view); }));
    EXPECT_TRUE(view->Filename().isEmpty());
    // Turning automatic loading on fills the view of the study that is already open; it needn't be
    // opened again.
    form->Commands()->Find("AutoLoading1")->trigger();
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), QStringList("A"));
    Parts().placement.ClearView(view);
    EXPECT_TRUE(isBlack(view)) << "the reader has emptied it";
}

// Four series are shared out as two and two. Views on the second monitor have their own range of
// numbers, which starts at 27, and later tests use 27 and 28 for its first two views.
TEST_F(Layout, TwoMonitorsShareTheSeriesOfAStudy) {
    Settings().AutoTileViews = true;
    Parts().views.SetDualMonitor(true);
    Open({Study("Patient", {"A", "B", "C", "D"})});
    EXPECT_EQ(visible(1), 2);
    EXPECT_EQ(visible(2), 2);
    EXPECT_EQ(Shown(), (QStringList{"A", "B", "C", "D"}));
    EXPECT_EQ(Parts().views.NumberOf(Parts().views.VisibleViews(2).first()), 27);

    // An added study takes the second monitor, in a grid of its own.
    const TStudyInfo prior = Study("Patient", {"Old", "Older", "Oldest"});
    form->ShowStudies({prior}, true);
    ASSERT_TRUE(Painted());
    // The second study replaces C and D, while the first monitor keeps its two views. Three series
    // get a grid of four, which leaves the empty string at the end.
    EXPECT_EQ(Shown(), (QStringList{"A", "B", "Old", "Older", "Oldest", ""}));
}

// Starts this test in a process of its own, which has two monitors.
bool PassesOnTwoMonitors(const TestInstallation& installation, const char* test, const char* scale = "1") {
    // Two screens of 1200 x 800 side by side, for Qt's offscreen platform. Without frame margins a
    // window's frame geometry equals its content, so tests can compare exact rectangles.
    WriteFile(installation.path("monitors"), R"({"windowFrameMargins": false, "screens": [
        {"name": "L", "x": 0, "y": 0, "width": 1200, "height": 800, "logicalDpi": 96, "dpr": 1},
        {"name": "R", "x": 1200, "y": 0, "width": 1200, "height": 800, "logicalDpi": 96, "dpr": 1}]})");
    QProcess program;
    // Lets the failures of the inner run appear in the output of the outer one, which otherwise
    // learns only that it failed.
    program.setProcessChannelMode(QProcess::ForwardedChannels);
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("QT_QPA_PLATFORM", "offscreen:configfile=" + installation.path("monitors"));
    environment.insert("QT_SCALE_FACTOR", scale);
    program.setProcessEnvironment(environment);
    program.start(QCoreApplication::applicationFilePath(), {QString("--gtest_filter=") + test});
    // A process that can't be started or takes longer than a minute counts as failed, so a hanging
    // window can't block the whole run.
    return program.waitForFinished(60000) && program.exitCode() == 0;
}

TEST_F(Layout, TheWindowHasNoFrameWhileItCoversTwoMonitors) {
    if (!TDualMonitorHandler::HasPair()) {
        EXPECT_TRUE(PassesOnTwoMonitors(installation, "Layout.TheWindowHasNoFrameWhileItCoversTwoMonitors"));
        return;
    }
    const auto isBare = [&] { return form->windowHandle()->flags().testFlag(Qt::FramelessWindowHint); };
    const TStudyInfo study = Study("Patient", {"A"});
    Open({study, Study("Patient", {"Old"})});
    for (const char* command : {"SynchBtn", "Dual1"}) form->Commands()->Find(command)->trigger();
    for (const int monitor : {1, 2}) EXPECT_TRUE(Parts().views.VisibleViews(monitor)[0]->Synchronize());
    // The first pass checks the window after the command, the next two after it was closed and
    // opened again. The expected width is one pixel less than the 2400 of both monitors.
    for (int patient = 0; patient < 3; ++patient) {
        EXPECT_EQ(form->frameGeometry(), QRect(0, 0, 2399, 800));
        EXPECT_TRUE(isBare());
        form->close();
        Open({study});
    }
    form->Commands()->Find("Single1")->trigger();
    EXPECT_TRUE(form->isMaximized());
    EXPECT_FALSE(isBare());
}

TEST_F(Layout, AWindowOverTwoMonitorsThatTheDesktopMovesToOneReturns) {
    if (!TDualMonitorHandler::HasPair()) {
        EXPECT_TRUE(PassesOnTwoMonitors(installation,
                                        "Layout.AWindowOverTwoMonitorsThatTheDesktopMovesToOneReturns"));
        return;
    }
    Open({Study("Patient", {"A"})});
    form->Commands()->Find("Dual1")->trigger();
    QTest::qWait(400);
    form->windowHandle()->setWindowStates(Qt::WindowMaximized);  // tells the form as a desktop does
    // The shrinking to 1200 is awaited first. Without this, the next check could pass on the old
    // geometry before the window had reacted at all.
    EXPECT_TRUE(Until([&] { return form->width() == 1200; }));
    EXPECT_TRUE(Until([&] { return form->frameGeometry() == QRect(0, 0, 2399, 800); }));

    form->move(100, 0);
    QTest::qWait(400);
    form->windowHandle()->setWindowStates(Qt::WindowMinimized);
    // Nothing is expected to happen here, so the test has to leave time in which an unwanted
    // return would show itself.
    QTest::qWait(400);
    EXPECT_TRUE(form->isMinimized()) << "the user has put it away";
}

TEST_F(Layout, AMaximizedWindowIsKeptOnTheMonitorThatItWasMovedTo) {
    if (!TDualMonitorHandler::HasPair()) {
        EXPECT_TRUE(
            PassesOnTwoMonitors(installation, "Layout.AMaximizedWindowIsKeptOnTheMonitorThatItWasMovedTo"));
        return;
    }
    // A reference into the configuration, so the checks below see what the form writes there while
    // it is moved.
    const TFormSizePos& place = TConfig::GetInstance()->GetInfo()->GetApplicationsForms()->ViewerForm;
    Open({Study("Patient", {"A"})});
    form->setGeometry(10, 20, 960, 600);
    EXPECT_TRUE(Until([&] { return place.Left == 10; }));
    form->move(1300, 20);
    form->showMaximized();
    // The stored left edge becomes that of the second monitor, 1200, and not the 1300 of the move.
    // The width stays at 960 although the maximized window is 1200 wide.
    EXPECT_TRUE(Until([&] { return place.Left == 1200; }));
    EXPECT_EQ(place.Width, 960) << "the size to come back to is that of the normal state";
}

TEST_F(Layout, AWindowThatFillsAMonitorStaysAsItIs) {
    const QRect monitor = form->screen()->geometry(), normal(10, 20, 700, 600);
    // Lifts the form's own minimum size, which could otherwise make it larger than the rectangles
    // set below.
    form->setMinimumSize(1, 1);
    // The window starts 20 pixels below the top and its lower edge passes that of the monitor by 1
    // or 2 pixels. One pixel too many still counts as covering, two don't.
    for (const int beyond : {1, 2}) {
        form->setGeometry(monitor.adjusted(0, 20, 0, beyond));
        EXPECT_EQ(TDualMonitorHandler::Covers(*form, false), beyond == 1) << "a scaled size is rounded";
    }
    Open({Study("Patient", {"A"})});
    form->setGeometry(normal);
    form->showMaximized();
    form->Commands()->Find("Single1")->trigger();
    EXPECT_TRUE(form->isMaximized());
    EXPECT_EQ(form->normalGeometry(), normal) << "it was made smaller meanwhile";
}

TEST_F(Layout, MonitorsThatAreScaledAreAPairToo) {
    const char* scale = "1.75";  // 1200 pixels become 686, which are 1200.5
    // Here the scale tells the inner process from the outer one, not HasPair as in the other
    // tests. HasPair is what is being tested: if it failed, the process would start itself again
    // without end.
    if (qEnvironmentVariable("QT_SCALE_FACTOR") == scale)
        EXPECT_TRUE(TDualMonitorHandler::HasPair());
    else
        EXPECT_TRUE(PassesOnTwoMonitors(installation, "Layout.MonitorsThatAreScaledAreAPairToo", scale));
}

// The setting asks for two monitors, but the test is run where there is no pair, and a new window
// has to go by what is there.
TEST_F(Layout, ANewWindowKnowsThatTheSecondMonitorIsAway) {
    TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->DualMonitor = true;
    MakeWindow();
    EXPECT_FALSE(Parts().views.DualMonitor()) << "otherwise it is enlarged when it opens";
}

// The window comes back inside the screen and the first monitor's area is the whole view area, so
// no half is kept free for the absent one. The user's choice stays checked, ready for the
// monitor's return.
TEST_F(Layout, WithoutASecondMonitorTheWholeWindowIsUsed) {
    TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->DualMonitor = true;
    Parts().views.SetDualMonitor(true);
    form->resize(2 * form->screen()->size());  // the monitor has gone while the window was closed
    Open({Study("Patient", {"A"})});
    EXPECT_TRUE(form->screen()->geometry().contains(form->frameGeometry()));
    EXPECT_EQ(Parts().views.MonitorArea(1), Parts().views.rect());
    form->Commands()->Refresh();
    EXPECT_TRUE(form->Commands()->Find("Dual1")->isChecked()) << "it may only sleep";
}

TEST_F(Layout, OverTwoMonitorsTheWindowKeepsItsStateOnOne) {
    const TFormSizePos& place = TConfig::GetInstance()->GetInfo()->GetApplicationsForms()->ViewerForm;
    const TStudyInfo study = Study("Patient", {"A"});
    for (const bool onTwo : {true, false}) {
        Open({study});
        Parts().views.SetDualMonitor(onTwo);
        // The same call is made in both passes, but only the window on one monitor stores it as 0.
        // Over two monitors the stored state is 2, so the normal state of the wide window doesn't
        // replace the one meant for a single monitor.
        form->showNormal();
        form->close();
        EXPECT_EQ(place.State, onTwo ? 2 : 0);
    }
}

TEST_F(Layout, AMonitorThatSleepsTakesNothingAway) {
    Settings().AutoTileViews = true;
    Parts().views.SetDualMonitor(true);
    Open({Study("Patient", {"A", "B"}), Study("Patient", {"Old", "Older", "Oldest"})});
    ASSERT_EQ(Shown(), (QStringList{"A", "B", "Old", "Older", "Oldest", ""}));
    // The click makes the second study the active one, which decides what remains when one monitor
    // goes.
    QTest::mouseClick(Parts().views.View(28), Qt::LeftButton, {}, {50, 50});
    Parts().display.SetDualMonitor(false);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"Old", "Older", "Oldest", ""})) << "the half with the frame";
    // View 28 was the second on its monitor, and its series is now in the second view of the
    // first: 28 - 26 = 2.
    EXPECT_EQ(form->GetActViewer(), Parts().views.View(2));
    EXPECT_EQ(Parts().studies.ActiveIndex(), 1);
    Parts().display.ShowStudy(0);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"A", "B"})) << "the other one is behind its tab";
    Parts().display.SetDualMonitor(true);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"A", "B", "Old", "Older", "Oldest", ""}));
    // The active study is now the one chosen by ShowStudy, not the one clicked before the monitor
    // went.
    EXPECT_EQ(Parts().studies.ActiveIndex(), 0);
}

TEST_F(Layout, AStudyOnBothMonitorsComesIntoOneGrid) {
    Settings().AutoTileViews = true;
    Parts().views.SetDualMonitor(true);
    Open({Study("Patient", {"A", "B", "C", "D"})});
    // View 27 holds C, the third series of the study. In the joint grid C is in view 3, so the
    // active view follows its series and not its place on the monitor.
    Parts().views.SetActiveView(Parts().views.View(27));
    Parts().display.SetDualMonitor(false);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"A", "B", "C", "D"}));
    EXPECT_EQ(visible(1), 4);
    EXPECT_EQ(form->GetActViewer(), Parts().views.View(3));
    Parts().display.SetDualMonitor(true);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"A", "B", "C", "D"}));
    EXPECT_EQ(visible(1), 2);
    EXPECT_EQ(visible(2), 2);
}

TEST_F(Layout, WhatArrivesWhileTheReaderWorksInTheSecondStudyStaysOnItsMonitor) {
    Phantom ct(Phantom::CT);
    ct.patientName = ct.patientId = "Patient";
    ct.seriesDescription = "A";
    Import(ct);
    Settings().CurrentMonitor1Split = Settings().CurrentMonitor2Split = {2, 1};
    Parts().views.SetDualMonitor(true);
    Open({Row(ct.studyUid), Study("Patient", {"Old", "Older", "Oldest"})});
    ASSERT_EQ(Shown(), (QStringList{"A", "", "Old", "Older"}));
    QTest::mouseClick(Parts().views.View(27), Qt::LeftButton, {}, {50, 50});
    ASSERT_EQ(Parts().studies.ActiveIndex(), 1);
    // The same phantom is written again with more slices, so new images arrive for the first study
    // while the second is active. The timer's handler is called directly to avoid waiting for it.
    // Had the update gone to the active monitor, "Old" would no longer be in its first view.
    ct.slices = 9;
    Import(ct);
    form->UpdateTimerTimer();
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"A", "", "Old", "Older"}));
}

TEST_F(Layout, SeriesOfSeveralEchoesAreSplitOnDemand) {
    QStringList files;
    const Phantom mr = twoEchoes(installation.path("echoes"), files);
    for (const QString& file : files) ASSERT_FALSE(ImportFileToDatabase(file, false).isEmpty());
    // Two views are needed before opening, so that the second echo gets one of its own.
    Parts().placement.SetSplitView(2, 1, 1);
    Open({Row(mr.studyUid)});
    const auto* thumbs = form->findChild<TThumbBar*>("SeriesScrollBox");
    EXPECT_EQ(thumbs->GetAllSeriesDescriptions(),
              (QStringList{"1: Phantom series (1/2)", "1: Phantom series (2/2)"}));
    EXPECT_EQ(thumbs->GetAllSeriesThumbIDs(), (QStringList{"1/0", "1/1"}));
    // Reads the model afresh on each call, because the thumbs change when the split is turned off.
    // "2/4" means two of the four images of the series.
    const auto count = [&] { return thumbs->findChild<ThumbList*>()->Model()->Thumbs.front().Count; };
    EXPECT_EQ(count(), "2/4");
    EXPECT_EQ(Parts().views.View(2)->Files()->entries.size(), 2);
    EXPECT_EQ(Parts().views.View(2)->DicomData().TE, 80);

    // Splitting was on, so the command turns it off: both parts become one thumb with all four
    // images in view 1, and view 2 must be emptied instead of keeping the second echo.
    form->Commands()->Find("Autosplit1")->trigger();
    ASSERT_TRUE(Painted());
    EXPECT_EQ(thumbs->GetAllSeriesThumbIDs(), QStringList{"1/0"});
    EXPECT_EQ(count(), "4");
    EXPECT_EQ(Parts().views.View(1)->Files()->entries.size(), 4);
    EXPECT_TRUE(Parts().views.View(2)->Filename().isEmpty());
}
