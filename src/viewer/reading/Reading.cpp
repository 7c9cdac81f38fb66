#include "viewer/reading/Reading.h"

#include <QMenu>

#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "ui/NyToolPanel.h"
#include "ui/controls/ThumbDrag.h"
#include "viewer/ActiveView.h"
#include "viewer/ReadingData.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/display/ImageOrder.h"
#include "viewer/display/MeasurementCommands.h"
#include "viewer/display/PictureCommands.h"
#include "viewer/display/ViewCommands.h"
#include "viewer/display/WindowLevels.h"
#include "viewer/reading/CinePlayer.h"
#include "viewer/reading/Cursor3D.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/LightBox.h"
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

// The buttons of the tool panel, and the menu at the corner of each. The first twelve stand in the panel
// until the reader chooses others.
struct ToolButton {
    const char *name, *menu;
};
constexpr ToolButton toolButtons[] = {{"ScrollBtn", "CineModus1"},
                                      {"WindowDynBtn", "WindowLevelPopup"},
                                      {"LUTBtn", "LUTPopup"},
                                      {"ToolsBtn", "ToolPopup1"},
                                      {"ShortZoomBtn", "miMagnifierMenu"},
                                      {"ZoomPanBtn", "ZoomPopup"},
                                      {"AdjustBtn", "RotatePopup"},
                                      {"TileBtn", "SplitViewMenue"},
                                      {"OverlayBtn", ""},
                                      {"Btn3DCursor", ""},
                                      {"FilterBtn", "FilterPopup"},
                                      {"ResetBtn", ""},
                                      {"HangingBtn", "HPPopup"},
                                      {"WindowBtn", "WindowLevelPopup"},
                                      {"btnScrollZoom", "ZoomPopup"},
                                      {"btnMagnWindow", ""},
                                      {"btnLightBox", ""},
                                      {"btnRotate", ""},
                                      {"PrevImgBtn", ""},
                                      {"NextImgBtn", ""},
                                      {"PreviousSeriesBtn", ""},
                                      {"NextSeriesBtn", ""},
                                      {"PreviousPatientBtn", ""},
                                      {"NextPatientBtn", ""},
                                      {"SortBtn", "Seriessortorder1"},
                                      {"LineBtn", ""},
                                      {"AngleBtn", ""},
                                      {"CobbsBtn", ""},
                                      {"btnInteriorAngle", ""},
                                      {"NorbergAngleBtn", ""},
                                      {"SQRRoiBtn", ""},
                                      {"RoundRoiBtn", ""},
                                      {"PolyRoiBtn", ""},
                                      {"RatioBtn", ""},
                                      {"PerpendicularBtn", ""},
                                      {"btnPointToLineDistance", ""},
                                      {"ShutterBtn", ""},
                                      {"AnnoBtn", ""},
                                      {"CalibrateBtn", ""},
                                      {"ModifyBtn", ""},
                                      {"EraseBtn", ""}};

}  // namespace

// In order of dependence: what stands below uses what stands above.
struct Reading::Features {
    explicit Features(const ViewerParts& p)
        : steps(p.views, p.studies, p.placement),
          tools(p.commands, p.views, p.window),
          navigation(p.commands, p.views, p.studies, p.placement, steps, p.hosts),
          picture(p.commands, p.views),
          view(p.commands, p.views, p.studies, p.placement, p.data),
          windows(p.commands, p.views, tools, p.window),
          order(p.commands, p.views, p.studies, p.placement, steps),
          measurements(p.commands, p.views, p.data.measurements, p.data.selected),
          sync(p.views, p.studies, p.placement, steps),
          scoutPanel(new ScoutPanel(p.commands, p.views)),
          lines(p.commands, p.views, p.active, p.placement, *scoutPanel),
          cursor(p.commands, p.views, p.studies, p.placement),
          modes(p.commands, p.views, sync, lines, steps, view),
          cine(p.commands, p.views, steps),
          lightBox(p.commands, p.active, steps, p.window),
          magnifier(new TLupeForm(&p.window)),
          mouse({p.views, p.studies, p.placement, steps, navigation, tools, sync, cursor, *magnifier,
                 *p.commands.AddMenu(ContextMenu, "Tools", {}, true), *p.commands.Menu("ZoomPopup")}),
          keys({p.window, p.commands, p.views, steps, navigation, cursor, windows, measurements}) {}

    ImageSteps steps;
    ToolSet tools;
    Navigation navigation;
    PictureCommands picture;
    ViewCommands view;
    WindowLevels windows;
    ImageOrder order;
    MeasurementCommands measurements;
    SliceSync sync;
    ScoutPanel* scoutPanel;  // stands in the views' area, which owns it
    ScoutLines lines;
    Cursor3D cursor;
    SideBarModes modes;
    CinePlayer cine;
    LightBox lightBox;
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
    const auto tellBusy = [this] { emit Busy(m_f->cine.IsOn() || m_f->cursor.IsOn()); };
    connect(&m_f->cine, &CinePlayer::Switched, this, tellBusy);
    connect(&m_f->cursor, &Cursor3D::Switched, this, tellBusy);
    // The cursor has left the views at other images, and without their lines.
    connect(&m_f->cursor, &Cursor3D::Switched, this, [this](bool on) {
        if (on) return;
        m_f->lines.Draw();
        m_f->sync.UpdateSyncFrameDistances();
    });
    connect(&m_f->navigation, &Navigation::StudyWanted, this, &Reading::StudyWanted);
    connect(&m_parts.active, &ActiveView::Updated, &m_parts.commands, &CommandTable::Refresh);
    connect(&m_f->mouse, &ViewMouse::Activated, &m_parts.commands, &CommandTable::Refresh);
    connect(&m_f->mouse, &ViewMouse::Activated, &m_f->lines, &ScoutLines::Draw);
}

void Reading::connectStudies() {
    // The active study is that of the active view, also when a series of another one comes into it.
    connect(&m_parts.placement, &SeriesPlacement::SeriesShown, this,
            [this](const TdView* view, const SeriesPlace& place) {
                const int study = m_parts.studies.IndexOf(place.studyUid);
                if (view == m_parts.views.ActiveView()) m_parts.studies.SetActiveIndex(study);
            });
    connect(m_f->scoutPanel, &ScoutPanel::SeriesDropped, this, [this](const ThumbDrag& series) {
        const StudyModel& studies = m_parts.studies;
        const int study = studies.IndexOf(series.StudyInstanceUID);
        const QList<SeriesEntry> images = studies.Files(studies.PlaceOf(study, series.ThumbID))->entries;
        if (!images.isEmpty()) m_f->scoutPanel->ShowImage(images.first().key);
    });
    connect(&m_parts.studies, &StudyModel::Opened, this, [this] {
        if (m_parts.studies.Count() == 0) letGo();
    });
}

// The studies have left the screen: nothing goes on with them, and none of their pictures stays anywhere.
void Reading::letGo() {
    m_f->cine.Stop();
    m_f->cursor.Switch(false);
    m_f->scoutPanel->hide();
    m_f->scoutPanel->ShowImage({});
    m_f->magnifier->Clear();
    if (!m_parts.window.isVisible()) m_f->magnifier->close();
}

void Reading::addMagnifierWindow() {
    TLupeForm* magnifier = m_f->magnifier;
    m_f->tools.MagnifierWindowIsOpen = [magnifier] { return magnifier->isVisible(); };
    m_parts.commands.Add({.names = {"MagnifierWindow1", "btnMagnWindow"},
                          .caption = "Magnifier Window",
                          .icon = "magnifier",
                          .run =
                              [this, magnifier] {
                                  if (!magnifier->isVisible()) m_f->tools.Choose(ToolSet::Stack);
                                  magnifier->setVisible(!magnifier->isVisible());
                              },
                          .checked = [magnifier] { return magnifier->isVisible(); },
                          .shortCaption = "Magn.Win."});
    // Only the stack tool leads it.
    connect(magnifier, &TLupeForm::Activated, this, [this] { m_f->tools.Choose(ToolSet::Stack); });
    connect(magnifier, &TLupeForm::Shown, this, [this] {
        for (TdView* view : m_parts.views.Views()) view->SetToolCursor();
        m_parts.commands.Refresh();
    });
}

// The tools at hand, then all windows. The presets change: the menu is filled when it opens.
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

void Reading::FillToolPanel() {
    for (const ToolButton& button : toolButtons) {
        // The measuring tools share one button, which shows the one chosen last.
        QAction* command =
            m_parts.commands.Find(button.name == QString("ToolsBtn") ? "LineBtn" : button.name);
        if (!command) continue;
        m_parts.toolPanel.AddTool(button.name, command,
                                  *button.menu ? m_parts.commands.Menu(button.menu) : nullptr);
    }
}

void Reading::FillSideBar() {
    m_f->modes.Fill(m_parts.sideBar);
}
