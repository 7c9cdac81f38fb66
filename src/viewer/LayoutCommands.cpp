/*
 * Adds the commands that divide the viewer window and keeps the window fitted to the connected
 * monitors. Most commands write straight into the shared settings and then pass the new state on
 * to the frame, the thumbnails, the views or the placement. Monitor signals and changes of the
 * window state all start one timer, whose timeout leads to followMonitors. ShowWindow relies on
 * the monitor mode that RestoreWindowState has put into the views, since followMonitors compares
 * with it.
 */
#include "viewer/LayoutCommands.h"

#include <QCursor>
#include <QGuiApplication>
#include <QMenu>
#include <QScreen>
#include <QWindow>
#include <algorithm>

#include "core/Config.h"
#include "database/Archive.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"
#include "ui/ThumbBar.h"
#include "ui/controls/SidePanel.h"
#include "viewer/DualMonitor.h"
#include "viewer/SeriesLayout.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ThumbnailPanel.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewerFrame.h"

namespace {

// Menus are found by these exact names, and MenuOrder.cpp uses the same ones. Changing the
// spelling on one side only would leave that menu unordered.
const QString ViewMenu = QStringLiteral("Ansicht1"), ToolsMenu = QStringLiteral("ools1");
// Heights of the thumbnail bar. smallBar is also the lower limit in RestoreWindowState.
constexpr int smallBar = 75, mediumBar = 90, largeBar = 110;
constexpr int monitorPause = 300;  // ms

// Returns a reference to the settings themselves, so that commands can change them in place and
// bind to single fields.
TCustomSettings& custom() {
    return *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
}

TAdditionalSettings& additional() {
    return *TConfig::GetInstance()->GetInfo()->GetAdditionalSettings();
}

// Builds a command that toggles one setting. Both lambdas hold the bool by reference, so the
// settings object must stay in place as long as the command exists.
Command switchFor(const QString& name, const QString& caption, const QString& menu, bool& setting,
                  std::function<void()> then) {
    return {.names = {name},
            .caption = caption,
            .menu = menu,
            .run =
                [&setting, then] {
                    // The setting is flipped first, because the functions passed as `then` read
                    // the new value.
                    setting = !setting;
                    then();
                },
            .checked = [&setting] { return setting; }};
}

}  // namespace

// The frame and the thumbnails are kept as references and must outlive this object.
LayoutCommands::LayoutCommands(const ViewerParts& parts, ViewerFrame& frame, ThumbnailPanel& thumbs)
    : m_parts(parts), m_frame(frame), m_thumbs(thumbs) {
    addGrids();
    addThumbnails();
    addBars();
    addMonitors();
    addAutomatic();
    connect(&frame, &ViewerFrame::BottomBarShown, this, &LayoutCommands::followMouse);
    // Folding the thumbnails changes the room left for the views, so the frame is arranged again
    // after both directions.
    for (auto signal : {&TFoldPanel::AfterCollaps, &TFoldPanel::AfterExpand})
        connect(&thumbs, signal, &frame, &ViewerFrame::Arrange);
    watchMonitors();
}

// A monitor that falls asleep or is plugged in causes several signals. The window is fitted once, after the
// last of them.
void LayoutCommands::watchMonitors() {
    // Starting a running timer begins the pause anew: signals at 0, 100 and 250 ms lead to a
    // single fit at 550 ms.
    m_monitorsChanged.setSingleShot(true);
    m_monitorsChanged.setInterval(monitorPause);
    connect(&m_monitorsChanged, &QTimer::timeout, this, [this] {
        // A hidden window is left alone here, since ShowWindow calls followMonitors itself before
        // showing it.
        if (m_parts.window.isVisible()) followMonitors();
    });
    const auto changed = [this] { m_monitorsChanged.start(); };
    // Also starts the timer, because a monitor that has just been added is itself a change. That
    // lets the same lambda serve the monitors present at the start and those of screenAdded.
    const auto watch = [this, changed](const QScreen* screen) {
        connect(screen, &QScreen::geometryChanged, this, changed);
        changed();
    };
    for (const QScreen* screen : QGuiApplication::screens()) watch(screen);
    connect(qGuiApp, &QGuiApplication::screenAdded, this, watch);
    connect(qGuiApp, &QGuiApplication::screenRemoved, this, changed);
}

// Fits the window to the monitors that are there. The setting for two monitors stays, so that the second one
// is used again when it is back.
void LayoutCommands::followMonitors() {
    if (!additional().DualMonitor || QGuiApplication::screens().isEmpty()) return;
    const bool hasPair = TDualMonitorHandler::HasPair();
    // Nothing is touched when both the mode of the views and the place of the window already fit.
    // With the second monitor unplugged, hasPair is false while the views still have two, so the
    // window goes to single mode; plugged in again, the same comparison brings the pair back.
    if (hasPair == m_parts.views.DualMonitor() && TDualMonitorHandler::Covers(m_parts.window, hasPair))
        return;
    if (hasPair)
        TDualMonitorHandler::ShowOverPair(m_parts.window);
    else
        TDualMonitorHandler::ApplySingleModeTo(m_parts.window);
    m_parts.display.SetDualMonitor(hasPair);
    followMouse();
}

void LayoutCommands::addGrids() {
    const QString menu = "SplitViewMenue";
    CommandTable& commands = m_parts.commands;
    commands.AddMenu(menu, "Layout", ToolsMenu);
    commands.AddSeparator(menu, "Series", "SERIES1");
    // The menu is sorted by columns and rows. Captions and users' keys name a grid by its number in
    // OfferedGrids, so that list keeps its order.
    const QList<QPoint>& grids = OfferedGrids();
    QList<QPoint> sorted = grids;
    std::sort(sorted.begin(), sorted.end(), [](const QPoint& one, const QPoint& other) {
        // Compares columns first, then rows, so 1X2 comes before 2X1.
        return std::pair(one.x(), one.y()) < std::pair(other.x(), other.y());
    });
    for (const QPoint& grid : std::as_const(sorted)) {
        // The number comes from the unsorted list and starts at 1: the grid at index 3 is
        // SVMenuItem4 wherever it stands in the menu.
        const qsizetype number = grids.indexOf(grid) + 1;
        commands.Add(
            {.names = {"SVMenuItem" + QString::number(number)},
             .caption = QStringLiteral("%1X%2").arg(grid.x()).arg(grid.y()),
             .menu = menu,
             .run =
                 [this, grid] {
                     // Only a grid picked from this menu enters the main study here; the resets to
                     // 1X1 in setDualMonitor do not. The monitor is looked up when the command
                     // runs, not when it is added.
                     m_parts.placement.WithReadersGrid.insert(m_parts.placement.MainStudy());
                     m_parts.placement.SetSplitView(grid.x(), grid.y(), m_parts.views.CurrentMonitor());
                 },
             .checked = [this, grid] { return m_parts.views.Grid(m_parts.views.CurrentMonitor()) == grid; }});
    }
    commands.AddSeparator(menu);
    commands.Menu(menu)->addMenu(commands.Menu("miTilesOfImage"));
    // Has no menu entry of its own and opens the whole layout menu at the mouse. The captured
    // `commands` refers to the table itself, so it stays valid after this method has returned.
    commands.Add({.names = {"TileBtn"},
                  .caption = "Layout",
                  .hint = "Grid of views",
                  .icon = "layout",
                  .run = [&commands, menu] { commands.Menu(menu)->popup(QCursor::pos()); }});
}

void LayoutCommands::addThumbnails() {
    const QString menu = "SerienVorschau1";
    CommandTable& commands = m_parts.commands;
    commands.AddMenu(menu, "Thumbnails", ViewMenu);
    // The sizes behave like a choice of one, since each is checked when the stored height equals
    // its own. A stored height of 80 would leave all three unchecked.
    const auto size = [&](const char* name, const char* caption, int height) {
        commands.Add({.names = {name},
                      .caption = caption,
                      .menu = menu,
                      .run = [this, height] { setPreviewBarSize(height); },
                      .checked = [height] { return custom().ViewerPreviewBarHeight == height; }});
    };
    size("AlleSerienAnzeigen1", "Small", smallBar);
    size("KeineSerien4Bilder1", "Medium", mediumBar);
    size("gro1", "Large", largeBar);
    commands.AddSeparator(menu);
    // Hiding and showing do not write the setting; SaveWindowState records the fold state.
    commands.Add({.names = {"HidePrvPanel"},
                  .caption = "Hide",
                  .menu = menu,
                  .run = [this] { m_thumbs.Collaps(); },
                  .enabled = [this] { return m_thumbs.isExpanded(); }});
    commands.Add({.names = {"ShowPrvPanel"},
                  .caption = "Show",
                  .menu = menu,
                  .run = [this] { m_thumbs.Expand(); },
                  .enabled = [this] { return m_thumbs.isCollapsed(); }});
}

void LayoutCommands::addBars() {
    // Both switches share one function, because the frame takes the two states together.
    const auto fix = [this] { fixBars(); };
    m_parts.commands.Add(
        switchFor("FixBottombar", "Fixed Bottombar", ViewMenu, custom().BottomToolBarFixed, fix));
    m_parts.commands.Add(switchFor("FixSidebar", "Fixed Sidebar", ViewMenu, custom().SideToolBarFixed, fix));
}

void LayoutCommands::addMonitors() {
    const QString menu = "Monitor1";
    m_parts.commands.AddMenu(menu, "Monitor", ViewMenu);
    // The check marks show the setting, not the present mode. With the setting on and one monitor
    // missing, "Dual" stays checked although the window covers one monitor.
    m_parts.commands.Add({.names = {"Single1"},
                          .caption = "Single",
                          .menu = menu,
                          .run = [this] { setDualMonitor(false); },
                          .checked = [] { return !additional().DualMonitor; }});
    m_parts.commands.Add({.names = {"Dual1"},
                          .caption = "Dual",
                          .menu = menu,
                          .run = [this] { setDualMonitor(true); },
                          .enabled = &TDualMonitorHandler::HasPair,
                          .checked = [] { return additional().DualMonitor; }});
}

void LayoutCommands::addAutomatic() {
    // Only switching on changes the layout; switching off leaves the views as they are.
    m_parts.commands.Add(switchFor("AutoTile1", "Automatic tiling", ViewMenu, custom().AutoTileViews, [this] {
        if (custom().AutoTileViews) m_parts.placement.ApplyAutoSplitLayout();
    }));
    m_parts.commands.Add(
        switchFor("AutoLoading1", "Automatic loading", ViewMenu, custom().AutoLoadSeries, [this] {
            m_parts.placement.AutoLoadSeries(1);
            if (m_parts.views.DualMonitor()) m_parts.placement.AutoLoadSeries(2);
        }));
    m_parts.commands.Add(
        switchFor("Autosplit1", "Automatic splitting", ViewMenu, custom().AutoSplitSeries, [this] {
            // The archive must know the new value before the layout is refreshed, or the refresh
            // would still work with the old division of the series.
            Archive::Instance().SetSplitsSeries(custom().AutoSplitSeries);
            m_parts.display.RefreshAutoLayoutForMultiSequence(true);
        }));
}

void LayoutCommands::fixBars() {
    // The side bar comes first, then the bottom bar. Both are bool, so the compiler would not
    // notice an exchange.
    m_frame.SetFixed(custom().SideToolBarFixed, custom().BottomToolBarFixed);
}

void LayoutCommands::setPreviewBarSize(int height) {
    custom().ViewerPreviewBarHeight = height;
    // Expanded as well, so that choosing a size also brings back hidden thumbnails.
    m_thumbs.Expand();
    m_frame.SetThumbsHeight(height);
}

// Moves the tool panel to the monitor with the mouse, when the window covers two monitors.
void LayoutCommands::followMouse() {
    m_parts.toolPanel.SetDualMonitor(m_parts.views.DualMonitor());
    m_parts.toolPanel.SetMonitor(m_parts.views.CurrentMonitor());
    m_frame.SetDualMonitor(m_parts.views.DualMonitor());
}

void LayoutCommands::setDualMonitor(bool on) {
    if (on)
        on = TDualMonitorHandler::ApplyDualModeTo(m_parts.window);
    else
        TDualMonitorHandler::ApplySingleModeTo(m_parts.window);
    additional().DualMonitor = on;
    // Comes before followMouse, which reads the mode from the views.
    m_parts.views.SetDualMonitor(on);
    followMouse();
    if (!on) m_parts.placement.SetSecondStudy({});
    // Monitor 1 starts again with a single view after a change in either direction; monitor 2 is
    // set only in dual mode.
    m_parts.placement.SetSplitView(1, 1, 1);
    if (!on) return;
    m_parts.placement.SetSplitView(1, 1, 2);
    if (const QString beside = m_parts.placement.StudyToStandBeside(); !beside.isEmpty())
        m_parts.placement.OpenSecondStudy(beside);
    m_parts.sideBar.SetToolbarMode(m_parts.sideBar.ToolbarMode());  // also for the second monitor
}

void LayoutCommands::RestoreWindowState() {
    for (TThumbBar* bar : {m_thumbs.SeriesScrollBox, m_thumbs.SeriesScrollBox2}) {
        bar->SetShowNumberOfImages(custom().ShowNumberOfImagesInPreviewIcon);
        bar->SetShowSeriesDescription(custom().ShowSeriesDescriptionHint);
    }
    m_thumbs.SetFoldStatus(custom().HideSeriesThumbBar ? TFoldStatus::fsCollapsed : TFoldStatus::fsExpanded);
    // Raises a height that is too small without changing the setting: 0 becomes 75, while 90 stays
    // 90.
    m_frame.SetThumbsHeight(std::max(custom().ViewerPreviewBarHeight, smallBar));
    // Needs both the setting and a connected pair. With one monitor the window starts in single
    // mode, and the setting is kept for later.
    m_parts.views.SetDualMonitor(additional().DualMonitor && TDualMonitorHandler::HasPair());
    m_parts.views.SetLastGrid(1, custom().CurrentMonitor1Split);
    m_parts.views.SetLastGrid(2, custom().CurrentMonitor2Split);
    fixBars();
    followMouse();
}

void LayoutCommands::ShowWindow() {
    // Called directly, since the timer ignores a window that is not yet visible.
    followMonitors();
    m_parts.window.show();
    // The window handle exists only once the window has been shown, so this must follow show().
    // Qt::UniqueConnection keeps repeated calls from connecting twice; it works with a member
    // function but not with a lambda.
    connect(m_parts.window.windowHandle(), &QWindow::windowStateChanged, this, &LayoutCommands::followDesktop,
            Qt::UniqueConnection);
    m_monitorsChanged.start();  // fits the window once the desktop has shown it
}

// Fits the window again when the desktop has moved it from two monitors to one, as GNOME does on a busy
// computer. A minimized window is left alone, since it would open again.
void LayoutCommands::followDesktop(Qt::WindowState state) {
    // Goes through the timer, so that several state changes in a row lead to one fit.
    if (m_parts.views.DualMonitor() && state != Qt::WindowMinimized) m_monitorsChanged.start();
}

void LayoutCommands::SaveWindowState() {
    // The bar height and the fixed bars are already stored by their own commands when they change.
    custom().HideSeriesThumbBar = m_thumbs.isCollapsed();
}
