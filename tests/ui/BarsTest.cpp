/*
 * Drives the tool panel, side panel, thumbnail bar, folding panel, control arranger and tab
 * control inside the test process, mostly with synthetic input, and checks what a user would see.
 * The tool and side panels take their buttons' actions from a CommandTable, so several tests
 * choose a tool or mode by triggering an action and then look at the panel. The fixtures build on
 * UiInstallation and fill their bars in the constructor, so a test starts from a known set of
 * tools or thumbs. Within a test the order matters, because later checks build on the state that
 * earlier steps left.
 */
#include <QAbstractScrollArea>
#include <QMenu>
#include <QSignalSpy>
#include <QSplitter>
#include <QTest>
#include <QToolButton>

#include "UiInstallation.h"
#include "core/IniFile.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"
#include "ui/ThumbBar.h"
#include "ui/controls/CompCtrl.h"
#include "ui/controls/FoldPanel.h"
#include "ui/controls/SidePanel.h"
#include "ui/controls/TabControl.h"
#include "ui/controls/ThumbDrag.h"

namespace {

// The table is declared after the window it is given, so it is destroyed first. Members of a
// derived fixture are built after both and destroyed before them.
struct Bars : UiInstallation {
    QWidget window;
    CommandTable table{&window};
};

struct ToolPanel : Bars {
    ToolPanel() {
        // Thirteen tools are registered, but the tests count twelve slots, which are filled in
        // this order. PrintBtn comes last and starts without a slot, so a layout that contains it
        // is easy to recognise.
        for (const char* name :
             {"ScrollBtn", "WindowDynBtn", "LUTBtn", "ToolsBtn", "ShortZoomBtn", "ZoomPanBtn", "AdjustBtn",
              "TileBtn", "OverlayBtn", "ReportBtn", "PostProcBtn", "ResetBtn", "PrintBtn"})
            panel.AddTool(name, table.Add({.names = {name}, .caption = name, .group = "tools"}));
        panel.resize(1000, 67);
    }
    // Reads the layout as one list, so that two layouts can be compared whole. It asks for twelve
    // slots even when fewer buttons are visible.
    QStringList Slots() const {
        QStringList names;
        for (int slot = 0; slot < 12; ++slot) names << panel.GetBtnName(slot);
        return names;
    }
    TNyToolPanel panel;
};

QImage grey() {
    QImage picture(40, 30, QImage::Format_RGB32);
    // A new QImage has undefined pixels until it is filled.
    picture.fill(Qt::gray);
    return picture;
}

struct Thumbs : UiInstallation {
    Thumbs() {
        bar.resize(800, 110);
        bar.StudyInstanceUID = "1.2";
        // Series 3 has several entries, "12/0" gets a null picture, and "plain" has no slash. The
        // part before the slash ends the series UID: "3/1" gives "1.2.3", while "plain" is taken
        // whole and gives "1.2.plain".
        const QStringList ids{"1/0", "3/0", "3/1", "3/2", "12/0", "plain"};
        bar.SetNumberOfThumbs(ids.size());
        for (const QString& id : ids)
            bar.AddThumbnail({.ID = id,
                              .Picture = id == "12/0" ? QImage() : grey(),
                              .Description = "series " + id,
                              .SeriesInstanceUID = "1.2." + id.section('/', 0, 0),
                              .IsMemberOfSequenceGroup = id == "3/1"});
        bar.RefreshThumbs();
    }
    TThumbBar bar;
};

}  // namespace

TEST_F(ToolPanel, SlotsAreCentredOnTheBarOrOnOneMonitor) {
    // Twelve slots of 72 pixels take 864 of the 1000, which leaves 68 on either side.
    EXPECT_EQ(panel.SlotLeft(0) + 3, 68);
    panel.SetDualMonitor(true);
    panel.SetMonitor(2);
    panel.SetNumberOfVisibleButtons(6);
    // Six slots are 432 wide and would start at 500 - 216 = 284 if centred on the whole bar. The
    // centre of one monitor lies a quarter of the width away from that, so they start at 534 on
    // monitor 2 and at 34 on monitor 1.
    EXPECT_EQ(panel.SlotLeft(0) + 3, 500 - 6 * 72 / 2 + 250);
    panel.SetMonitor(1);
    EXPECT_EQ(panel.SlotLeft(0) + 3, 500 - 6 * 72 / 2 - 250);
}

TEST_F(ToolPanel, AButtonIsNotHotAnyMoreWhenTheMouseHasLeftItsMenu) {
    QMenu menu;
    menu.addAction("one");
    panel.AddTool("MoreBtn", table.Add({.names = {"MoreBtn"}, .caption = "More"}), &menu);
    panel.show();
    auto* button = panel.findChild<QToolButton*>("MoreBtn");
    button->setGeometry(10, 10, 50, 50);
    for (const bool stays : {true, false}) {
        // The hover mark is set by hand, so the test does not depend on a real mouse entering the
        // button. When the menu hides, the mark must agree with where the cursor is by then.
        button->setAttribute(Qt::WA_UnderMouse);
        menu.popup(button->mapToGlobal(QPoint(0, 0)));
        // The button is 50 pixels wide and high, so (20, 20) lies inside it and (200, 20) beside
        // it.
        QCursor::setPos(button->mapToGlobal(stays ? QPoint(20, 20) : QPoint(200, 20)));
        menu.hide();
        EXPECT_EQ(button->underMouse(), stays);
    }
}

TEST_F(ToolPanel, TheLayoutSurvivesItsFile) {
    // The name is found without regard to case, and the slot then reports the registered spelling.
    // An unknown name leaves its slot as it was.
    panel.UpdateBtnSlot(0, "printbtn");
    panel.UpdateBtnSlot(1, "NoSuchBtn");
    panel.SetNumberOfVisibleButtons(10);
    ASSERT_TRUE(panel.SaveStateToIni(Path("DefaultTools.ini")));
    EXPECT_EQ(IniFile(Path("DefaultTools.ini")).ReadString("BottomBar", "Slot11"), "INVALID");
    const QStringList saved = Slots();
    EXPECT_EQ(saved[0], "PrintBtn");
    EXPECT_EQ(saved[1], "WindowDynBtn");

    // Reading a file that does not exist brings the standard layout back. Without this step the
    // last comparison would pass even if loading the saved file did nothing.
    panel.UpdateNyToolPanel(Path("missing.ini"), false);
    EXPECT_EQ(Slots().join(' '),
              "ScrollBtn WindowDynBtn LUTBtn ToolsBtn ShortZoomBtn ZoomPanBtn AdjustBtn TileBtn OverlayBtn "
              "ReportBtn "
              "PostProcBtn ResetBtn");
    // With true as the second argument the standard layout is a different one: slot 9 holds
    // PrintBtn, where the list above has ReportBtn.
    panel.UpdateNyToolPanel(Path("missing.ini"), true);
    EXPECT_EQ(panel.GetBtnName(9), "PrintBtn");
    panel.UpdateNyToolPanel(Path("DefaultTools.ini"), false);
    EXPECT_EQ(Slots(), saved);
}

TEST_F(ToolPanel, NumbersOutsideChangeNothing) {
    // Both numbers are ignored, not clamped. Clamping -1 would give 0, and the check expects 12.
    panel.SetNumberOfVisibleButtons(13);
    panel.SetNumberOfVisibleButtons(-1);
    EXPECT_EQ(panel.NumberOfVisibleButtons(), 12);
    // Zero is a valid number: no button shows, even though the panel itself does.
    panel.SetNumberOfVisibleButtons(0);
    panel.show();
    for (const auto& [name, button] : panel.Tools()) EXPECT_FALSE(button->isVisible()) << name.toStdString();
}

TEST_F(ToolPanel, AToolShowsTheVariantChosenLast) {
    table.AddMenu("Measuring", "Measuring", {}, true);
    QAction* distance = table.Add({.names = {"Distance"},
                                   .caption = "Distance",
                                   .icon = "distance",
                                   .menu = "Measuring",
                                   .group = "tools"});
    QAction* angle = table.Add(
        {.names = {"Angle"}, .caption = "Angle", .icon = "angle", .menu = "Measuring", .group = "tools"});
    // The button starts with one variant and offers both through the menu. They share the group
    // "tools" with ScrollBtn, so triggering that one later makes it the active tool in their
    // place.
    panel.AddTool("MeasureBtn", distance, table.Menu("Measuring"));
    panel.UpdateBtnSlot(2, "MeasureBtn");
    angle->trigger();
    EXPECT_EQ(panel.GetBtnObj(2)->defaultAction(), angle);
    EXPECT_TRUE(panel.IsFrameVisible("MeasureBtn"));
    table.Find("ScrollBtn")->trigger();
    EXPECT_FALSE(panel.IsFrameVisible("MeasureBtn")) << "another tool is active";
    // The frame follows the active tool, but the button keeps the variant, so the next click on it
    // starts the angle again.
    EXPECT_EQ(panel.GetBtnObj(2)->defaultAction(), angle);
}

TEST_F(Bars, TheSidePanelChoosesOneMode) {
    TSidePanel panel;
    bool bindable = false;
    // The name is captured by value, since the loop variable is gone when the condition is asked
    // later. The flag is captured by reference and stays false, so Bind remains disabled
    // throughout.
    for (const char* name : {"Sync", "Bind", "Off"})
        panel.AddButton(table.Add({.names = {name}, .caption = name, .group = "mode", .enabled = [&, name] {
                                       return bindable || name != QString("Bind");
                                   }}));
    panel.resize(100, 400);
    panel.AlignNyButtons();
    QList<int> middles;
    for (const QToolButton* button : panel.findChildren<QToolButton*>())
        middles << button->geometry().center().y();
    // Three buttons divide the height of 400 into four equal parts, so their middles lie 100
    // apart.
    EXPECT_EQ(middles, (QList<int>{100, 200, 300}));

    QSignalSpy selected(&panel, &TSidePanel::OnButtonSelect);
    // Setting a mode from code sends no OnButtonSelect, and repeating it changes nothing.
    // Triggering the action, as for Sync below, does send it.
    panel.SetToolbarMode(2);
    panel.SetToolbarMode(2);
    EXPECT_TRUE(table.Find("Off")->isChecked()) << "choosing it again does not switch it off";
    panel.SetToolbarMode(1);
    EXPECT_EQ(panel.ToolbarMode(), 2) << "a disabled mode keeps the old one";
    EXPECT_EQ(selected.count(), 0) << "no choice of the user's";
    table.Find("Sync")->trigger();
    EXPECT_EQ(selected.count(), 1);
    EXPECT_EQ(panel.ToolbarMode(), 0);
    // A number without a button clears the choice, unlike a disabled mode, which leaves the old
    // one in place.
    panel.SetToolbarMode(7);
    EXPECT_FALSE(table.Find("Sync")->isChecked());
}

TEST_F(Thumbs, SizeFollowsNumberAndRoom) {
    // Seven thumbs of 103 pixels take 721 of the bar's 800. Eight would need 824, so they shrink
    // to 95, which makes 760. Twenty at 85 need 1700, so from some number on the thumbs no longer
    // shrink until they fit.
    const std::pair<int, int> cases[] = {{0, 103}, {7, 103}, {8, 95}, {20, 85}};
    for (const auto& [count, size] : cases) {
        bar.SetNumberOfThumbs(count);
        EXPECT_EQ(bar.GetThumbSize(), size) << count;
    }
}

TEST_F(Thumbs, TheFrameGoesToTheSeriesAndStaysOffStrangers) {
    struct Case {
        const char *id, *full, *series;
    };
    // The order of the rows counts: the last two name thumbs that do not exist and expect the
    // focus that "plain" received before them. For "12/9" it is not enough that series 12 is
    // there. The "5" expected for "plain" equals its place in the list, counted from zero.
    const Case cases[] = {
        {"3/2", "3/2", "3"}, {"plain", "plain", "5"}, {"4/1", "plain", "5"}, {"12/9", "plain", "5"}};
    for (const Case& test : cases) {
        bar.FocusThumb(test.id);
        EXPECT_EQ(bar.FullFocusedThumbID(), test.full) << test.id;
        EXPECT_EQ(bar.FocusedThumbID(), test.series) << test.id;
    }
    EXPECT_EQ(bar.GetThumbSeriesID("1.2.12"), 12);
    EXPECT_EQ(bar.GetThumbSeriesID("9"), -1);
    EXPECT_EQ(bar.GetThumbSequenceID("3/2"), 2);
    // The number is not simply cut out of the ID: "7/2" belongs to no thumb and gives 0, not 2.
    EXPECT_EQ(bar.GetThumbSequenceID("7/2"), 0);
    EXPECT_TRUE(bar.GetThumb("7/2").isNull());
    bar.Clear();
    EXPECT_EQ(bar.GetThumbCount(), 0);
    EXPECT_EQ(bar.FullFocusedThumbID(), "");
    EXPECT_EQ(bar.StudyInstanceUID, "");
}

TEST_F(Thumbs, ClicksFocusFirstAndThenTell) {
    bar.show();
    Settle(50);
    QWidget* cells = bar.findChild<QAbstractScrollArea*>()->viewport();
    const int size = bar.GetThumbSize();
    QStringList told;
    // Both handlers read the focused ID at the moment the signal arrives, so the expected texts
    // come out only if the focus has moved before the signal is sent.
    QObject::connect(&bar, &TThumbBar::OnDblClick, &bar, [&] { told << "open " + bar.FullFocusedThumbID(); });
    QObject::connect(&bar, &TThumbBar::OnMultiphaseButtonClick, &bar,
                     [&] { told << "phases " + bar.FullFocusedThumbID(); });
    // The thumbs stand side by side from the left. With a size of 103 the first point is (154,
    // 51), in the second thumb. The other lies 14 pixels inside the right and lower edges of the
    // third, which is marked as a member of a sequence group.
    const QPoint inSecond(size + size / 2, size / 2),
        buttonOfThird(3 * size - 14, cells->height() / 2 + size / 2 - 14);
    QTest::mouseDClick(cells, Qt::LeftButton, {}, inSecond);
    // A single click on the picture sends neither signal, so it must leave no entry between the
    // two expected ones.
    QTest::mouseClick(cells, Qt::LeftButton, {}, inSecond);
    QTest::mouseClick(cells, Qt::LeftButton, {}, buttonOfThird);
    EXPECT_EQ(told, (QStringList{"open 3/0", "phases 3/1"}));
}

TEST_F(Thumbs, ARightClickBesideThemAsksForTheMenuToo) {
    bar.show();
    QSignalSpy menus(&bar, &TThumbBar::ContextMenuRequested);
    // The clicks go to the native window, which exists once the bar has been shown, and Qt finds
    // the widget under the point. The first falls on a thumb, the second on the room to the right
    // of them.
    for (const int x : {10, bar.width() - 10})
        QTest::mouseClick(bar.windowHandle(), Qt::RightButton, {}, {x, bar.height() / 2});
    EXPECT_EQ(menus.count(), 2);
}

TEST(ThumbDragData, OnlyItsOwnKindIsRead) {
    const std::unique_ptr<QMimeData> data(ThumbDrag{"3/1", "1.2", "1.2.3"}.ToMimeData());
    const auto read = ThumbDrag::From(data.get());
    ASSERT_TRUE(read);
    EXPECT_EQ(read->ThumbID + ' ' + read->StudyInstanceUID + ' ' + read->SeriesInstanceUID, "3/1 1.2 1.2.3");
    QMimeData text;
    // A matching text is refused because its type is wrong, and so is the right type when its
    // bytes cannot be read as a thumb.
    text.setText("3/1");
    EXPECT_FALSE(ThumbDrag::From(&text));
    text.setData(ThumbDrag::MimeType, "xx");
    EXPECT_FALSE(ThumbDrag::From(&text));
}

TEST_F(Bars, AFoldedPanelComesBackToItsSize) {
    QSplitter splitter;
    auto* panel = new TFoldPanel(TFoldOrientation::foHorizontal);
    splitter.addWidget(panel);
    splitter.addWidget(new QWidget);
    splitter.resize(800, 300);
    splitter.show();
    splitter.setSizes({300, 500});
    // The width is read back and not taken as 300, since the splitter's handle needs some of the
    // 800 pixels too.
    const int width = panel->width();

    panel->Collaps();
    Settle();
    EXPECT_EQ(panel->width(), panel->CollapsedSize());
    EXPECT_FALSE(panel->ContentsWidget()->isVisible());
    // More room for the splitter must go to the other widget while the panel is folded.
    splitter.resize(900, 300);
    Settle();
    EXPECT_EQ(panel->width(), panel->CollapsedSize());
    panel->Expand();
    Settle();
    EXPECT_NEAR(panel->width(), width, 1);

    // The handler gets the decision by reference and can veto it. This works because the call is
    // direct, within one thread, so the panel sees the changed value when the signal returns.
    QObject::connect(panel, &TFoldPanel::OnFoldClick, panel, [](TFoldStatus, bool& fold) { fold = false; });
    panel->findChild<QToolButton*>()->click();
    EXPECT_TRUE(panel->isExpanded());
}

TEST_F(Bars, ControlsCanBeArrangedWhileSwitchedOn) {
    window.resize(300, 200);
    auto* view = new QWidget(&window);
    view->setGeometry(20, 20, 100, 50);
    window.show();
    TCompCtrl arrange(&window);
    // Plays a mouse move of 5 to the right and 3 up without a pressed button, then lets the key
    // go. With Shift the view moves from (20, 20) to (25, 17). With Control its size changes from
    // 100 x 50 to 105 x 47.
    const auto drag = [&](Qt::KeyboardModifiers keys) {
        for (const QPoint& point : {QPoint(10, 10), QPoint(15, 7)}) {
            const QPointF global = view->mapToGlobal(point);
            QMouseEvent move(QEvent::MouseMove, point, global, Qt::NoButton, {}, keys);
            QCoreApplication::sendEvent(view, &move);
        }
        QKeyEvent release(QEvent::KeyRelease, Qt::Key_Shift, {});
        QCoreApplication::sendEvent(view, &release);
    };
    drag(Qt::ShiftModifier);
    EXPECT_EQ(view->geometry(), QRect(20, 20, 100, 50)) << "off at first";
    arrange.SetEnabled(true);
    drag(Qt::ShiftModifier);
    EXPECT_EQ(view->geometry(), QRect(25, 17, 100, 50));
    drag(Qt::ControlModifier);
    EXPECT_EQ(view->geometry(), QRect(25, 17, 105, 47));
    // Neither of the last two drags may change anything: one has no modifier, the other comes
    // after moving was switched off.
    drag(Qt::NoModifier);
    arrange.EnableMove = false;
    drag(Qt::ShiftModifier);
    EXPECT_EQ(view->geometry(), QRect(25, 17, 105, 47));
}

TEST_F(Bars, TabsShareTheirRoomAndShortOnesKeepTheirText) {
    TCEOTabControl tabs;
    for (const char* name : {"Os", "Müller, Hans Joachim Ferdinand: CT (Thorax and abdomen)", "Berg",
                             "Lindqvist, Annemarie: MR (Lumbar spine)"})
        tabs.addTab(QString::fromUtf8(name));
    tabs.resize(2000, 30);
    tabs.show();
    // These are the widths with ample room, the measure for everything below. In 360 pixels the
    // two short tabs keep theirs, and the two long ones share the rest equally.
    QList<int> whole;
    for (int i = 0; i < 4; ++i) whole << tabs.tabRect(i).width();
    tabs.resize(360, 30);
    Settle();
    EXPECT_EQ(tabs.tabRect(0).width(), whole[0]);
    EXPECT_EQ(tabs.tabRect(2).width(), whole[2]);
    EXPECT_NEAR(tabs.tabRect(1).width(), tabs.tabRect(3).width(), 1);
    EXPECT_LE(tabs.tabRect(3).right(), 360);
    tabs.resize(2000, 30);
    Settle();
    EXPECT_EQ(tabs.tabRect(1).width(), whole[1]) << "where there is room again";
}

TEST_F(Bars, ATabBlinksWhereverItMoves) {
    TCEOTabControl tabs;
    // The study is stored as the tab's data, and the helper finds the tab by it. An index would go
    // wrong as soon as the user moves a tab.
    for (const char* study : {"1.1", "1.2", "1.3"}) tabs.setTabData(tabs.addTab(study), study);
    TTabBlinkHelper blink(&tabs);
    blink.StartBlinking("9");
    EXPECT_FALSE(blink.IsActive());
    blink.StartBlinking("1.2");
    EXPECT_FALSE(tabs.tabIcon(1).isNull());
    // The order is now 1.1, 1.3, 1.2, so the icon to be taken away is at index 2, not where the
    // blinking began.
    tabs.moveTab(1, 2);
    blink.StartBlinking("1.1");
    EXPECT_TRUE(tabs.tabIcon(2).isNull()) << "a new blink ends the old one";
    EXPECT_FALSE(tabs.tabIcon(0).isNull());
    // This removes the very tab that blinks. The blinking must still come to an end, within 50
    // rounds of waiting, and leave no icon on the others.
    tabs.removeTab(0);
    for (int i = 0; i < 50 && blink.IsActive(); ++i) Settle(100);
    EXPECT_FALSE(blink.IsActive());
    for (int i = 0; i < tabs.count(); ++i) EXPECT_TRUE(tabs.tabIcon(i).isNull());
}
