#include "viewer/reading/Reading.h"

#include <QMenu>

#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "ui/controls/ThumbDrag.h"
#include "viewer/ActiveView.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ViewPool.h"
#include "viewer/display/MeasurementCommands.h"
#include "viewer/display/WindowLevels.h"
#include "viewer/reading/CinePlayer.h"
#include "viewer/reading/Cursor3D.h"
#include "viewer/reading/LupeForm.h"
#include "viewer/reading/Navigation.h"
#include "viewer/reading/ScoutLines.h"
#include "viewer/reading/ScoutPanel.h"
#include "viewer/reading/SideBarModes.h"
#include "viewer/reading/SliceSync.h"
#include "viewer/reading/ToolSet.h"
#include "viewer/reading/ViewMouse.h"
#include "viewer/reading/ViewerKeys.h"

namespace {

const QString ContextMenu = QStringLiteral("pmContextPopup");

}  // namespace

// The features in the order of their dependence: each uses only those above it.
struct Reading::Features {
    explicit Features(const ViewerParts& p)
        : navigation(p),
          windows(p),
          measurements(p),
          sync(p.views, p.studies, p.placement, p.steps),
          scoutPanel(new ScoutPanel(p.commands, p.views, p.active, p.studies)),
          lines(p.commands, p.views, p.active, p.placement, *scoutPanel),
          cursor(p.commands, p.views, p.studies, p.placement),
          modes(p, sync, lines),
          cine(p.commands, p.views, p.steps),
          magnifier(new TLupeForm(&p.window)),
          mouse({p.views, p.steps, navigation, p.tools, sync, cursor, *magnifier,
                 *p.commands.AddMenu(ContextMenu, "Tools", {}, true), *p.commands.Menu("ZoomPopup")}),
          keys({p.window, p.commands, p.views, p.steps, navigation, cursor, windows, measurements, p.work}) {}

    Navigation navigation;
    WindowLevels windows;
    MeasurementCommands measurements;
    SliceSync sync;
    ScoutPanel* scoutPanel;  // owned by the views' area
    ScoutLines lines;
    Cursor3D cursor;
    SideBarModes modes;
    CinePlayer cine;
    TLupeForm* magnifier;  // owned by the window
    ViewMouse mouse;
    ViewerKeys keys;
};

Reading::Reading(const ViewerParts& parts) : m_parts(parts), m_f(std::make_unique<Features>(parts)) {
    addMagnifierWindow();
    buildContextMenu();
    connectFeatures();
    connectStudies();
}

Reading::~Reading() = default;

void Reading::connectFeatures() {
    // No study is read or laid out while a film plays or the 3D cursor is on.
    const auto holdTimers = [this] {
        m_parts.display.SetTimersEnabled(!m_f->cine.IsOn() && !m_f->cursor.IsOn());
    };
    connect(&m_f->cine, &CinePlayer::Switched, this, holdTimers);
    connect(&m_f->cursor, &Cursor3D::Switched, this, holdTimers);
    // Lines and levels are renewed, since the 3D cursor has moved the views to other images and removed
    // their lines.
    connect(&m_f->cursor, &Cursor3D::Switched, this, [this](bool on) {
        if (on) return;
        m_f->lines.Draw();
        m_f->sync.ForgetLevels();
    });
    connect(&m_parts.active, &ActiveView::Updated, &m_parts.commands, &CommandTable::Refresh);
    connect(&m_f->mouse, &ViewMouse::Activated, &m_parts.commands, &CommandTable::Refresh);
    connect(&m_f->mouse, &ViewMouse::Activated, &m_f->lines, &ScoutLines::Draw);
    // A click into another view ends the film; keys and wheel may go through other images beside it.
    connect(&m_f->mouse, &ViewMouse::Activated, &m_f->cine, [this] {
        if (m_f->cine.View() != m_parts.views.ActiveView()) m_f->cine.Stop();
    });
}

void Reading::connectStudies() {
    connect(&m_parts.display, &StudyDisplay::TabLeaves, &m_f->sync, &SliceSync::KeepTab);
    connect(&m_parts.display, &StudyDisplay::TabIsBack, &m_f->sync, &SliceSync::BringTabBack);
    connect(m_f->scoutPanel, &ScoutPanel::SeriesDropped, this, [this](const ThumbDrag& series) {
        const StudyModel& studies = m_parts.studies;
        const int study = studies.IndexOf(series.StudyInstanceUID);
        const QList<SeriesEntry> images = studies.Files(studies.PlaceOf(study, series.ThumbID))->entries;
        if (!images.isEmpty()) m_f->scoutPanel->ChooseImage(images.first().key);
    });
    connect(&m_parts.studies, &StudyModel::Opened, this, [this] {
        if (m_parts.studies.Count() == 0) letGo();
    });
}

// Called when the studies have left the screen. Stops all features, so that none keeps a picture.
void Reading::letGo() {
    m_f->cine.Stop();
    m_f->cursor.Switch(false);
    m_f->scoutPanel->Clear();
    m_f->magnifier->Clear();
    if (!m_parts.window.isVisible()) m_f->magnifier->close();
}

void Reading::addMagnifierWindow() {
    TLupeForm* magnifier = m_f->magnifier;
    m_parts.tools.MagnifierWindowIsOpen = [magnifier] { return magnifier->isVisible(); };
    m_parts.commands.Add({.names = {"MagnifierWindow1", "btnMagnWindow"},
                          .caption = "Magnifier Window",
                          .icon = "magnifier",
                          .run =
                              [this, magnifier] {
                                  if (!magnifier->isVisible()) m_parts.tools.Choose(MouseTool::Stack);
                                  magnifier->setVisible(!magnifier->isVisible());
                              },
                          .checked = [magnifier] { return magnifier->isVisible(); },
                          .shortCaption = "Magn.Win."});
    // The magnifier needs the stack tool, since it follows the mouse only with that.
    connect(magnifier, &TLupeForm::Activated, this, [this] { m_parts.tools.Choose(MouseTool::Stack); });
    connect(magnifier, &TLupeForm::Shown, this, [this, magnifier](bool on) {
        TdView* view = m_parts.views.ActiveView()->GetActiveView();
        if (on) magnifier->Follow(view, QRect({}, view->State().client).center());
        for (TdView* view : m_parts.views.Views()) view->SetToolCursor();
        m_parts.commands.Refresh();
    });
}

// Makes the menu: the usual tools, then the window presets. It is filled when it opens, since the presets can
// change.
void Reading::buildContextMenu() {
    QMenu* menu = m_parts.commands.Menu(ContextMenu);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] {
        const CommandTable& commands = m_parts.commands;
        menu->clear();
        for (const char* name : {"Stack1", "Distanzmessung1", "RoundROI2"})
            menu->addAction(commands.Find(name));
        menu->addMenu(m_parts.commands.Menu("ToolPopup1"));
        menu->addSeparator();
        menu->addActions(m_parts.commands.Menu("WindowLevelPopup")->actions());
        menu->addSeparator();
        menu->addAction(commands.Find("Rcksetzen1"));
    });
}
