/*
 * Drives the viewer window with mouse, wheel, key, tab and command input and checks which study it
 * takes as the current one, and what follows from that: undo steps, marked images, the scout
 * picture, patient warnings, the report target and the grids on one or two monitors. The fixture
 * opens small made-up studies, acts on a view or a tab, and compares the active study index, the
 * series on screen and the state of single views. Tab numbers follow the order in which studies
 * are handed to Open, so reordering such a list changes what the numbers in a test mean. Loading
 * and painting finish later than the call that starts them, so checks on pictures come after
 * Painted() or a polling Until().
 */
#include <QApplication>
#include <QLabel>
#include <QMenu>
#include <QScrollBar>
#include <QTest>
#include <QThreadPool>

#include "ViewerInstallation.h"
#include "imageview/ReadingData.h"
#include "picture/measuring/Measurement.h"
#include "ui/CommandTable.h"
#include "ui/ThumbBar.h"
#include "ui/controls/SidePanel.h"
#include "ui/controls/ThumbDrag.h"
#include "viewer/ImageSelection.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/StudyTabs.h"
#include "viewer/ViewPool.h"
#include "viewer/hosts.h"

namespace {

// Stands in for the information system and keeps the patient name of each study reported to it.
// Order and repeats are kept, so comparing the list also checks how often a report was sent.
class Listener : public IRisNotifier {
public:
    void CallWindowControl(int) override {}
    void CallStudyOpen(const TStudyInfo& study) override { heard << study.PatientName; }
    QStringList heard;
};

// Two patients, and an earlier study of the first one.
class MeantStudy : public ViewerInstallation {
protected:
    // The values are positions in the list that OpenThree passes to Open. Tests that open another
    // list use plain numbers instead.
    enum Tab { Today, Other, Prior };

    // Views 1 to 4 show series A and B of today's study, series C of the other patient, and the prior study.
    void OpenThree() {
        // Four views without automatic tiling: today's study has two series, so views 3 and 4 are
        // left for the series loaded by hand below.
        Settings().CurrentMonitor1Split = {4, 1};
        Settings().AutoTileViews = false;
        Settings().LeftToolBarIndex = 4;
        form->SetHosts(nullptr, &ris);
        Open({Study("Holm^Ida", {"A", "B"}), Study("Berg^Ole", {"C", "D"}), Study("Holm^Ida", {"Old"})});
        Parts().placement.LoadSeriesIntoView(view(3), Parts().studies.PlaceOf(Other, "1/0"));
        Parts().placement.LoadSeriesIntoView(view(4), Parts().studies.PlaceOf(Prior, "1/0"));
        // A failed ASSERT leaves this helper alone and the calling test goes on, so the first
        // failure reported is the one to read.
        ASSERT_TRUE(Painted());
        ASSERT_EQ(Shown(), grid);
        // Shortcuts such as Ctrl+Z reach their action only in the active window, so the key tests
        // depend on this wait.
        form->activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(form.get()));
        // The listener was connected before the studies were opened. Clearing it here leaves just
        // the reports that the test itself causes.
        ris.heard.clear();
    }
    TdView* view(int number) { return Parts().views.View(number); }
    TThumbBar* thumbs(const char* name = "SeriesScrollBox") { return form->findChild<TThumbBar*>(name); }
    // The point is in the view's own coordinates, so the view has to be larger than 50 by 50
    // pixels.
    void click(TdView* target, Qt::KeyboardModifiers modifiers = {}) {
        QTest::mouseClick(target, Qt::LeftButton, modifiers, {50, 50});
    }
    void clickTab(int index) {
        auto* tabs = form->findChild<StudyTabs*>();
        QTest::mouseClick(tabs, Qt::LeftButton, {}, tabs->tabRect(index).center());
    }
    // Sends one notch towards the user (-120) straight to the view, so the real mouse position
    // plays no part, unlike in pointAt.
    void wheel(TdView* target) {
        QWheelEvent event(QPointF(9, 9), target->mapToGlobal(QPointF(9, 9)), {}, {0, -120}, {}, {},
                          Qt::NoScrollPhase, false);
        QApplication::sendEvent(target, &event);
    }
    // Moves the mouse onto a view, so that Qt sends the same events as for a real mouse.
    void pointAt(TdView* target, QPoint place = {9, 9}) {
        QTest::mouseMove(target, place);
        // The enter event comes through the event loop, so this waits until Qt itself counts the
        // view as being under the mouse.
        EXPECT_TRUE(Until([&] { return target->underMouse(); }));
        QApplication::processEvents();
    }
    void run(const char* command) {
        // Whether a command is enabled depends on the study in front, and trigger() does nothing
        // on a disabled action. Without the refresh the state of an earlier study could decide.
        form->Commands()->Refresh();
        form->Commands()->Find(command)->trigger();
    }
    // Puts a line on the image that the view shows, directly in the store and without drawing by
    // mouse. The count moves the end point, so no two lines of a test are equal: the first ends at
    // (20, 6), the second at (20, 7).
    void addLine(TdView* on) {
        MeasurementEntry line;
        line.sopUid = on->DicomData().SopInstUID;
        line.frame = 1;
        line.kind = Measurement::Distance;
        line.points = {{5, 5}, {20, 5.0 + ++lines}};
        Parts().data.measurements.Add(line);
    }
    // Returns the index of the active study and checks on each call that the tab bar shows the
    // same one.
    int meant() {
        EXPECT_EQ(form->findChild<StudyTabs*>()->currentIndex(), Parts().studies.ActiveIndex());
        return Parts().studies.ActiveIndex();
    }

    Listener ris;
    int lines = 0;
    const QStringList grid{"A", "B", "C", "Old"};
};

}  // namespace

TEST_F(MeantStudy, IsTheOneInTheFrameHoweverTheFrameGotThere) {
    OpenThree();
    // Each way visits views 3, 4 and 1. Ending on today's study puts the start state back, so the
    // first step of the next way is again a real change.
    const struct {
        const char* way;
        std::function<void(TdView*)> go;
    } ways[] = {{"click", [&](TdView* target) { click(target); }},
                {"wheel", [&](TdView* target) { wheel(target); }},
                {"key",
                 [&](TdView* target) {
                     pointAt(target);
                     // The key goes to the form and not to a view, so the place of the mouse is
                     // what tells the views apart.
                     QTest::keyClick(form.get(), Qt::Key_Down);
                 }},
                {"scroll bar", [](TdView* target) { target->ScrollBar->setValue(3); }}};
    for (const auto& [way, go] : ways) {
        go(view(3));
        EXPECT_EQ(meant(), Other) << way;
        go(view(4));
        EXPECT_EQ(meant(), Prior) << way;
        go(view(1));
        EXPECT_EQ(meant(), Today) << way;
    }
    // The views, the list of series and the information system have not changed.
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), grid);
    EXPECT_EQ(thumbs()->GetAllSeriesDescriptions(), (QStringList{"1: A", "2: B"}));
    EXPECT_EQ(ris.heard, QStringList());

    // View 3 stays in the frame from here on. Emptying it keeps the other patient's tab, and
    // loading today's series into it moves the tab without another click.
    click(view(3));
    Parts().placement.ClearView(view(3));
    EXPECT_EQ(meant(), Other) << "above an empty view the tab stays";
    Parts().placement.LoadSeriesIntoView(view(3), Parts().studies.PlaceOf(Today, "1/0"));
    EXPECT_EQ(meant(), Today);
}

TEST_F(MeantStudy, StaysWhenSomethingIsOnlyShownOrCoupled) {
    OpenThree();
    // With Ctrl the click couples the view but does not move the frame, so the tab must stay.
    click(view(3), Qt::ControlModifier);
    EXPECT_EQ(meant(), Today);
    QMenu* list = form->Commands()->Menu("SeriesList");
    list->popup({});
    list->actions().last()->trigger();  // the prior study
    // trigger() does not close a menu as a mouse click would. It is closed by hand, so that the
    // wait below sees the list come up again, now with the series of the prior study.
    list->close();
    ASSERT_TRUE(Until([&] { return list->isVisible() && list->actions()[2]->text() == "1: Old"; }));
    list->close();
    EXPECT_EQ(meant(), Today);
    // Looking through the series of a study must not make it the second study.
    EXPECT_TRUE(Parts().placement.SecondStudy().isEmpty());
    list->popup({});
    EXPECT_EQ(list->actions()[2]->text(), "1: A") << "the next time it begins with the study in the frame";
    list->close();
}

TEST_F(MeantStudy, EachTabBringsBackItsOwnGrid) {
    OpenThree();
    // Image 3 and the two tiles are marks by which the restored grid is recognised further down.
    Parts().placement.ShowSeriesImage(view(2), 3);
    view(2)->SetTiling(2, 1);
    click(view(3));
    // View 3 belongs to today's grid, so this click finds that grid on the screen already and has
    // nothing to rebuild.
    clickTab(Today);
    EXPECT_EQ(meant(), Today) << "the frame goes there, no more";
    EXPECT_EQ(Shown(), grid);

    click(view(3));
    clickTab(Other);  // this study is in front already, but not in its own grid
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"C", "D", "", ""}));
    EXPECT_EQ(thumbs()->GetAllSeriesDescriptions(), (QStringList{"1: C", "2: D"}));
    // Gives the other study a layout of its own. When its tab is clicked again, one view with C
    // must come back and not the four views from before.
    Parts().placement.SetSplitView(1, 1, 1);

    clickTab(Today);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(meant(), Today);
    EXPECT_EQ(Shown(), grid);
    EXPECT_EQ(view(2)->LoadedImageNumber(), 3);
    EXPECT_EQ(view(2)->GetTiling(), QPoint(2, 1));
    clickTab(Other);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), QStringList{"C"});
    // One report for each of the four tab clicks, including the first, which only moved the frame.
    // The clicks on views add none.
    EXPECT_EQ(ris.heard, (QStringList{"Holm, Ida", "Berg, Ole", "Holm, Ida", "Berg, Ole"}));
}

TEST_F(MeantStudy, BringsBackTwoWindowsOfOneSeries) {
    OpenThree();
    // Views 1 and 3 now show the same series. Their different widths, 777 and 333, come back only
    // if the window is kept for each view and not for each series.
    Parts().placement.LoadSeriesIntoView(view(3), Parts().placement.PlaceOf(view(1)));
    ASSERT_TRUE(Painted());
    view(1)->Display().SetWindow(777, 40);
    view(3)->Display().SetWindow(333, 40);
    clickTab(Other);
    ASSERT_TRUE(Painted());
    clickTab(Today);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(view(1)->Display().WindowWidth(), 777);
    EXPECT_EQ(view(3)->Display().WindowWidth(), 333);
}

TEST_F(MeantStudy, ChangesPlacesWithTheOneOnTheSecondMonitor) {
    Settings().AutoTileViews = true;
    Parts().views.SetDualMonitor(true);
    Open({Study("Holm^Ida", {"A", "B"}), Study("Holm^Ida", {"Old", "Older", "Oldest"}),
          Study("Berg^Ole", {"C"})});
    // Two series fill two views of the first monitor. Three series take four views on the second,
    // which leaves the last one empty.
    ASSERT_EQ(Shown(), (QStringList{"A", "B", "Old", "Older", "Oldest", ""}));
    // View 27 is the first view on the second monitor and shows Old. Its image number has to
    // travel with the study when the two change monitors.
    Parts().placement.ShowSeriesImage(view(27), 2);
    clickTab(1);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"Old", "Older", "Oldest", "", "A", "B"}));
    EXPECT_EQ(view(1)->LoadedImageNumber(), 2);
    EXPECT_EQ(form->GetActViewer(), view(1));
    clickTab(2);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"C", ""})) << "the other patient's studies leave together";
    EXPECT_EQ(meant(), 2);
    clickTab(1);
    ASSERT_TRUE(Painted());
    // The pair comes back as it was left, with the prior study on the first monitor, and not in
    // the order of opening.
    EXPECT_EQ(Shown(), (QStringList{"Old", "Older", "Oldest", "", "A", "B"}));
    EXPECT_EQ(view(1)->LoadedImageNumber(), 2);

    QTest::mouseClick(form->findChild<QWidget*>("sbClose"), Qt::LeftButton);
    EXPECT_EQ(Shown(), (QStringList{"Old", "Older", "Oldest", "", "A", "B"})) << "its pictures stay";
}

TEST_F(MeantStudy, HasOnlyStudiesOfItsPatientBesideIt) {
    const TStudyInfo ida = Study("Holm^Ida", {"A"}), ole = Study("Berg^Ole", {"C"}),
                     idasPrior = Study("Holm^Ida", {"Old"}), olesPrior = Study("Berg^Ole", {"Older"});
    const auto beside = [this] { return Parts().placement.SecondStudy(); };
    const auto warns = [this](int number) { return view(number)->State().patientMix.PatientDiffers; };
    for (const bool onTwoMonitors : {true, false}) {
        SCOPED_TRACE(onTwoMonitors);
        Parts().views.SetDualMonitor(onTwoMonitors);
        Settings().CurrentMonitor1Split = {1, 1};
        Open({ida, ole, idasPrior, olesPrior});
        // With two monitors Open has already put the prior study beside the main one. With one
        // monitor the test has to ask for it.
        if (!onTwoMonitors) Parts().placement.OpenSecondStudy(idasPrior.StudyInstanceUID);
        EXPECT_EQ(beside(), idasPrior.StudyInstanceUID);
        clickTab(1);
        EXPECT_EQ(beside(), olesPrior.StudyInstanceUID);
        ASSERT_TRUE(Painted());
        EXPECT_EQ(Shown(), onTwoMonitors ? (QStringList{"C", "Older"}) : QStringList{"C"});
        EXPECT_FALSE(warns(1));
        // View 27 is looked at only in the pass with two monitors, where it is in use.
        EXPECT_FALSE(onTwoMonitors && warns(27));

        // The reader may compare two patients. The warning is on those that the tab does not name.
        Parts().placement.OpenSecondStudy(ida.StudyInstanceUID);
        Parts().placement.SetSplitView(2, 1, 1);
        // Tab 1 names Ole while view 2 now shows Ida's series A, so the warning belongs on view 2
        // and not on view 1.
        Parts().placement.LoadSeriesIntoView(view(2), Parts().studies.PlaceOf(0, "1/0"));
        ASSERT_TRUE(Painted());
        EXPECT_TRUE(!warns(1) && warns(2));
        clickTab(2);
        EXPECT_EQ(beside(), ida.StudyInstanceUID);
        clickTab(1);
        ASSERT_TRUE(Painted());
        EXPECT_EQ(beside(), ida.StudyInstanceUID) << "as the reader left it";
        EXPECT_TRUE(!warns(1) && warns(2));
    }
}

TEST_F(MeantStudy, HasAnotherStudyOfItsPatientOnTheSecondMonitor) {
    const TArrStudyInfo studies{Study("Holm^Ida", {"A"}), Study("Holm^Ida", {"Old"}),
                                Study("Berg^Ole", {"C"})};
    for (const bool fromTheBeginning : {true, false}) {
        SCOPED_TRACE(fromTheBeginning);
        Parts().display.SetDualMonitor(fromTheBeginning);
        Open(studies);
        clickTab(2);
        ASSERT_TRUE(Painted());
        // In the second pass this is where the second monitor is switched on, while the other
        // patient is in front. That patient has a single study, so there is nothing to put beside
        // it.
        Parts().display.SetDualMonitor(true);
        EXPECT_EQ(Parts().placement.SecondStudy(), "");
        // From the beginning with two monitors: tab 1 is clicked, studies[0] goes beside it and
        // the screen shows Old, A. Otherwise tab 0 is clicked, studies[1] goes beside it and the
        // screen shows A, Old.
        const int tab = fromTheBeginning ? 1 : 0;  // the study that was beside the main one, or was it itself
        clickTab(tab);
        EXPECT_EQ(Parts().placement.SecondStudy(), studies[1 - tab].StudyInstanceUID);
        ASSERT_TRUE(Painted());
        EXPECT_EQ(Shown(), fromTheBeginning ? (QStringList{"Old", "A"}) : (QStringList{"A", "Old"}));
    }
}

TEST_F(MeantStudy, KeepsBothMonitorsWhenAnotherPatientIsAdded) {
    Parts().display.SetDualMonitor(true);
    Open({Study("Holm^Ida", {"A", "B"})});
    Parts().studies.Add({Study("Holm^Ida", {"Old"})});  // a prior study that has come later, only as a tab
    // Neither the new patient nor the prior study that waits as a tab may take a view from A or B.
    form->ShowStudies({Study("Berg^Ole", {"C"})}, true);
    ASSERT_TRUE(Painted());
    EXPECT_EQ(Shown(), (QStringList{"A", "B"}));
}

TEST_F(MeantStudy, OnBothMonitorsComesBackWithTheFirstActive) {
    Parts().display.SetDualMonitor(true);
    Open({Study("Holm^Ida", {"A", "B"}), Study("Berg^Ole", {"C"})});
    ASSERT_EQ(Shown(), QStringList({"A", "B"}));
    // Leaves for the other patient and returns, so that both monitors are filled again from the
    // remembered grid.
    for (const int tab : {1, 0}) {
        clickTab(tab);
        ASSERT_TRUE(Painted());
    }
    EXPECT_EQ(Shown(), QStringList({"A", "B"}));
    EXPECT_EQ(Parts().views.ActiveView(), view(1)) << "keys mean the active view";
}

TEST_F(MeantStudy, WarnsAsSoonAsItsPatientIsKnown) {
    Phantom late(Phantom::CT);
    // With a UID and no patient name there is nothing to compare yet, so Ole's series in view 1
    // cannot be judged at this point.
    TStudyInfo main;  // no image of this study has come yet
    main.StudyInstanceUID = late.studyUid;
    form->ShowStudies({main, Study("Berg^Ole", {"C"})}, false);
    Parts().placement.LoadSeriesIntoView(view(1), Parts().studies.PlaceOf(1, "1/0"));
    ASSERT_TRUE(Painted());
    // The patient is known before the search for replaced images ends.
    QThreadPool::globalInstance()->setMaxThreadCount(1);
    Import(late);
    // Calls the timer's handler directly, so the test need not wait for the next tick.
    Parts().display.UpdateTimerTimer();
    // An EXPECT and not an ASSERT, so that the line below is reached even on failure. The thread
    // pool belongs to the whole process, and later tests would otherwise run with one thread.
    EXPECT_TRUE(QTest::qWaitFor([&] { return view(1)->State().patientMix.PatientDiffers; }));
    QThreadPool::globalInstance()->setMaxThreadCount(QThread::idealThreadCount());
}

TEST_F(MeantStudy, HasStepsOfItsOwn) {
    OpenThree();
    // Two lines in each of two studies, four in all. The prior study in view 4 gets none.
    for (const int number : {1, 3}) {
        click(view(number));
        addLine(view(number));
        addLine(view(number));
    }
    const auto lines = [&](int number) {
        return int(Parts().data.measurements.Of(view(number)->DicomData().SopInstUID, 1).size());
    };
    click(view(4));
    // Undo is tried as a command and as a key. With the prior study in front neither may reach the
    // steps of the others, so 2 + 2 lines remain.
    run("OneStepBack1");
    QTest::keyClick(form.get(), Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(lines(1) + lines(3), 4) << "this one has none";
    click(view(1));
    run("OneStepBack1");
    EXPECT_EQ(lines(1), 1);
    click(view(3));
    run("Clearallmeassurements1");
    EXPECT_EQ(lines(1), 1);
    EXPECT_EQ(lines(3), 0);
    form->Commands()->Refresh();
    EXPECT_FALSE(form->Commands()->Find("Clearallmeassurements1")->isEnabled());
    click(view(1));
    // The latest act was the clearing in the other study. Redo still brings back the line undone
    // in this one, from 1 to 2, and leaves the other at 0.
    QTest::keyClick(form.get(), Qt::Key_Y, Qt::ControlModifier);
    EXPECT_EQ(lines(1), 2);
    EXPECT_EQ(lines(3), 0);
    EXPECT_EQ(Shown(), grid);
}

TEST_F(MeantStudy, GivesAwayTheMarkedImagesOfItsPatientAlone) {
    OpenThree();
    const auto mark = [&](int number) {
        click(view(number));
        run("Selectactiveimage1");
        return view(number)->Key();
    };
    // Braces are evaluated from left to right, so view 4 is clicked last and Ida's study is in
    // front for the check below.
    const QList<FrameKey> other{mark(3)}, patient{mark(1), mark(4)};
    EXPECT_EQ(MarkedImages(Parts()), patient) << "today's and the prior study's belong together";
    click(view(3));
    EXPECT_EQ(MarkedImages(Parts()), other);
    // Takes back the marks of the study in front, Ole's. The command that needs marks is then
    // disabled, while Ida's two marks must survive.
    run("GanzeStudieabwhlen1");
    form->Commands()->Refresh();
    EXPECT_FALSE(form->Commands()->Find("AktuelleAuswahl1")->isEnabled());
    click(view(1));
    EXPECT_EQ(MarkedImages(Parts()), patient);
}

TEST_F(MeantStudy, KeepsItsOwnPictureInTheScoutPanel) {
    OpenThree();
    run("Scoutpilot1");
    const auto* scout = form->findChild<TdView*>("scoutAX");
    // The scout picture is loaded after the click, so its series description is polled.
    const auto shows = [&](const QString& description) {
        return Until([&] { return scout->DicomData().SerDescr == description; });
    };
    ASSERT_TRUE(shows("A"));
    EXPECT_GT(scout->parentWidget()->x(), form->width() / 2);
    click(view(3));
    EXPECT_TRUE(shows("C")) << "never another patient's under this name";
    // View 2 shows series B, yet the scout returns to A: its picture goes with the study and not
    // with the series clicked.
    click(view(2));
    EXPECT_TRUE(shows("A"));
    clickTab(Other);
    EXPECT_TRUE(shows("C"));
}

TEST_F(MeantStudy, ChangesReachEveryViewAndTileOfTheirScopeAtOnce) {
    OpenThree();
    const SeriesPlace series = Parts().placement.PlaceOf(view(1));
    // Views 1 and 2 start on the same image of one series and view 3 on another image of it. This
    // lets the end of the test tell a change to the series from a change to one image.
    Parts().placement.LoadSeriesIntoView(view(2), series);
    Parts().placement.LoadSeriesIntoView(view(3), series, 2);
    view(2)->SetTiling(2, 1);
    ASSERT_TRUE(Painted());
    // Put together anew on each poll, so the check looks at the tiles that view 2 has at that
    // moment.
    const auto parts = [&] { return view(2)->Tiles() + QList{view(1), view(3)}; };
    const auto all = [&](const std::function<bool(const TdView*)>& fact) {
        return Until([&] {
            const QList<TdView*> views = parts();
            return std::all_of(views.begin(), views.end(), fact);
        });
    };
    const struct {
        const char* command;
        std::function<bool(const TdView*)> fact;
    } changes[] = {{"Vertikalspiegel1", [](const TdView* part) { return part->Display().ImageFlipRight(); }},
                   {"Negativ1", [](const TdView* part) { return part->Display().ColorScheme() == -1; }},
                   {"N2X1", [](const TdView* part) { return part->Display().ImageZoomPct() == 200; }},
                   {"Sharpen1", [](const TdView* part) { return part->State().filters.any(); }}};
    // The changes are not taken back between rounds. In particular the mirroring stays on until
    // the command is run a second time below.
    for (const auto& [command, fact] : changes) {
        run(command);
        EXPECT_TRUE(all(fact)) << command;
    }
    // Two windows of one series, side by side.
    click(view(2)->Tiles().first());
    run("Item1");  // auto contrast
    const double width = view(2)->Tiles().first()->Display().WindowWidth();
    EXPECT_EQ(view(2)->Tiles().last()->Display().WindowWidth(), width);
    // Views 1 and 3 get widths 50 and 99 above that of view 2, so a window copied from one view to
    // another would show in the checks below.
    view(1)->Display().SetWindow(width + 50, 10);
    click(view(3));
    view(3)->Display().SetWindow(width + 99, 10);
    // This second run turns the mirroring off in all parts. It must carry over that change alone
    // and not the window of view 3, where it was given.
    run("Vertikalspiegel1");
    EXPECT_TRUE(all([](const TdView* part) { return !part->Display().ImageFlipRight(); }));
    ASSERT_TRUE(Painted());
    EXPECT_EQ(view(1)->Display().WindowWidth(), width + 50) << "each view keeps the window chosen in it";
    EXPECT_EQ(view(3)->Display().WindowWidth(), width + 99);

    // From here changes apply to one image. View 2 shows the same image as view 1 and follows;
    // view 3 does not. Waiting for view 2 first gives a wrong change time to arrive in view 3 as
    // well.
    run("Image4");
    click(view(1));
    run("Vertikalspiegel1");
    EXPECT_TRUE(Until([&] { return view(2)->Tiles().first()->Display().ImageFlipRight(); }));
    EXPECT_FALSE(view(3)->Display().ImageFlipRight()) << "another image of the series";
}

// A click on a tab also counts for the prior study, since the reader may have opened it to write its report.
TEST_F(MeantStudy, OfReportDictationAndReadMarkIsTheOneWhoseTabWasClicked) {
    OpenThree();
    const auto isRead = [this](int tab) { return Row(Parts().studies.StudyUid(tab)).Read; };
    // Turns the UID of the study being read into its tab index, so it can be compared with the Tab
    // values. It may differ from meant().
    const auto read = [this] { return Parts().studies.IndexOf(Parts().placement.StudyBeingRead()); };
    click(view(4));
    ASSERT_EQ(meant(), Prior);
    EXPECT_EQ(read(), Today) << "the prior one is compared with it";
    click(view(3));
    EXPECT_EQ(read(), Other) << "nobody's report is written for another patient";
    // The click on a view showing the prior study left the report with today's. The click on its
    // tab moves the report, and the read mark with it.
    clickTab(Prior);
    EXPECT_EQ(read(), Prior);
    run("btnRead");
    EXPECT_TRUE(isRead(Prior) && !isRead(Today));
    clickTab(Today);
    EXPECT_EQ(read(), Today);
}

TEST_F(MeantStudy, TheBarsSayOfWhichDayTheirStudiesAre) {
    TStudyInfo prior = Study("Holmchristophersonsen^Ida", {"Old"});
    // Collects the visible labels that carry the patient's name and checks on the way that each is
    // wide enough for its text. The long surname makes a label of fixed narrow width fail.
    const auto names = [&] {
        QStringList shown;
        for (const QLabel* label : form->findChild<QWidget*>("fpSeriesThumb")->findChildren<QLabel*>())
            if (label->isVisible() && label->text().contains("Holm")) {
                EXPECT_GE(label->width(), label->minimumSizeHint().width()) << "all of a long name";
                shown << label->text();
            }
        return shown;
    };
    Open({Study("Holmchristophersonsen^Ida", {"A"})});
    EXPECT_EQ(names().size(), 0) << "there is no other";
    Open({prior}, true);
    // Two studies are now on show, so each gets a label with its name, although the patient is the
    // same.
    Parts().placement.SetSecondStudy(prior.StudyInstanceUID);
    EXPECT_EQ(names().size(), 2) << "also of one patient";
}

// A worker makes the copies while the reader goes on.
TEST_F(MeantStudy, CopiesAreUndoneInTheStudyThatTheyBelongTo) {
    OpenThree();
    click(view(1));
    addLine(view(1));
    // The store should end with one line for each image of the series, the original counted in.
    const int images = int(view(1)->Files()->entries.size());
    run("CopyToAllImagesOfSeries1");
    // Leaves the study without waiting for the copies, so they may arrive while another patient is
    // in front.
    click(view(3));
    ASSERT_EQ(meant(), Other);
    const MeasurementStore& measured = Parts().data.measurements;
    ASSERT_TRUE(Until([&] { return measured.All().size() == images; }));
    run("OneStepBack1");
    EXPECT_EQ(measured.All().size(), images) << "nothing was done in this study";
    EXPECT_EQ(Shown(), grid);
    click(view(1));
    // All copies are one step: a single undo goes from one line per image back to the line that
    // was drawn first.
    run("OneStepBack1");
    EXPECT_EQ(measured.All().size(), 1) << "the copies alone";
}
