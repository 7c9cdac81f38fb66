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

Reading::Reading(const ViewerParts& parts) : parts(parts), f(std::make_unique<Features>(parts)) {
    addMagnifierWindow();
    buildContextMenu();
    connectFeatures();
    connectStudies();
}

Reading::~Reading() = default;

void Reading::connectFeatures() {
    const auto tellBusy = [this] { emit Busy(f->cine.IsOn() || f->cursor.IsOn()); };
    connect(&f->cine, &CinePlayer::Switched, this, tellBusy);
    connect(&f->cursor, &Cursor3D::Switched, this, tellBusy);
    // The cursor has left the views at other images, and without their lines.
    connect(&f->cursor, &Cursor3D::Switched, this, [this](bool on) {
        if (on) return;
        f->lines.Draw();
        f->sync.UpdateSyncFrameDistances();
    });
    connect(&f->navigation, &Navigation::StudyWanted, this, &Reading::StudyWanted);
    connect(&parts.active, &ActiveView::Updated, &parts.commands, &CommandTable::Refresh);
    connect(&f->mouse, &ViewMouse::Activated, &parts.commands, &CommandTable::Refresh);
    connect(&f->mouse, &ViewMouse::Activated, &f->lines, &ScoutLines::Draw);
}

void Reading::connectStudies() {
    // The active study is that of the active view, also when a series of another one comes into it.
    connect(&parts.placement, &SeriesPlacement::SeriesShown, this,
            [this](const TdView* view, const SeriesPlace& place) {
                const int study = parts.studies.IndexOf(place.studyUid);
                if (view == parts.views.ActiveView()) parts.studies.SetActiveIndex(study);
            });
    connect(f->scoutPanel, &ScoutPanel::SeriesDropped, this, [this](const ThumbDrag& series) {
        const StudyModel& studies = parts.studies;
        const int study = studies.IndexOf(series.StudyInstanceUID);
        const QList<SeriesEntry> images = studies.Files(studies.PlaceOf(study, series.ThumbID))->entries;
        if (!images.isEmpty()) f->scoutPanel->ShowImage(images.first().key);
    });
    connect(&parts.studies, &StudyModel::Opened, this, [this] {
        if (parts.studies.Count() == 0) letGo();
    });
}

// The studies have left the screen: nothing goes on with them, and none of their pictures stays anywhere.
void Reading::letGo() {
    f->cine.Stop();
    f->cursor.Switch(false);
    f->scoutPanel->hide();
    f->scoutPanel->ShowImage({});
    f->magnifier->Clear();
    if (!parts.window.isVisible()) f->magnifier->close();
}

void Reading::addMagnifierWindow() {
    TLupeForm* magnifier = f->magnifier;
    f->tools.MagnifierWindowIsOpen = [magnifier] { return magnifier->isVisible(); };
    parts.commands.Add({.names = {"MagnifierWindow1", "btnMagnWindow"},
                        .caption = "Magnifier Window",
                        .icon = "magnifier",
                        .run =
                            [this, magnifier] {
                                if (!magnifier->isVisible()) f->tools.Choose(ToolSet::Stack);
                                magnifier->setVisible(!magnifier->isVisible());
                            },
                        .checked = [magnifier] { return magnifier->isVisible(); },
                        .shortCaption = "Magn.Win."});
    // Only the stack tool leads it.
    connect(magnifier, &TLupeForm::Activated, this, [this] { f->tools.Choose(ToolSet::Stack); });
    connect(magnifier, &TLupeForm::Shown, this, [this] {
        for (TdView* view : parts.views.Views()) view->SetToolCursor();
        parts.commands.Refresh();
    });
}

// The tools at hand, then all windows. The presets change: the menu is filled when it opens.
void Reading::buildContextMenu() {
    QMenu* menu = parts.commands.Menu(ContextMenu);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] {
        const CommandTable& commands = parts.commands;
        menu->clear();
        for (const char* name : {"Stack1", "Distanzmessung1", "RoundROI2"})
            menu->addAction(commands.Find(name));
        menu->addMenu(parts.commands.Menu("ToolPopup1"));
        menu->addSeparator();
        menu->addActions(parts.commands.Menu("WindowLevelPopup")->actions());
        menu->addSeparator();
        menu->addAction(commands.Find("Rcksetzen1"));
    });
}

void Reading::FillToolPanel() {
    for (const ToolButton& button : toolButtons) {
        // The measuring tools share one button, which shows the one chosen last.
        QAction* command = parts.commands.Find(button.name == QString("ToolsBtn") ? "LineBtn" : button.name);
        if (!command) continue;
        parts.toolPanel.AddTool(button.name, command,
                                *button.menu ? parts.commands.Menu(button.menu) : nullptr);
    }
}

void Reading::FillSideBar() {
    f->modes.Fill(parts.sideBar);
}
