/*
 * Holds the order of the menu entries and the list of tool panel buttons, and applies both to a
 * filled command table. ArrangeMenus does not sort: it appends the listed entries one after
 * another to their menu, which moves those already there to the end. AddToolButtons goes through
 * its list first and then through the kinds of measurement. Names without a command or menu are
 * passed over when menus are arranged, and buttons without a command are left out.
 */
#include "viewer/MenuOrder.h"

#include <QMenu>

#include "picture/measuring/Kind.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"

namespace {

// The entries are names of commands or of submenus, separated by one space each.
struct MenuOrder {
    const char *menu, *entries;  // "-" among the entries is a separator line
};
// The pieces of a long string are joined without anything between them, so each piece but the last
// must end with a space; otherwise two names would merge into one unknown name. A leading "-"
// divides the listed entries from the unlisted ones above. A name may stand in several menus, as
// ShortCuts1 does.
constexpr MenuOrder orders[] = {
    {"Datei1",
     "Bilderexportieren1 miCopyImageToClipboard PostProcPopup - TransPopup JobsBtn btnRead - Druckvorschau1 "
     "- StudyBrowserFront1 CloseViewer1"},
    {"ools1",
     "CineModus1 Stack1 Fenstern1 miWindowForAllImages WindowLevelPopup miMagnifierMenu MagnifierWindow1 "
     "MultiPhase1 ScrollZoom1 ZoomPan1 ZoomPopup miAdjustAngle - LUTPopup RotatePopup ToolPopup1 - "
     "CreateSecondaryCaptureImage1 Report1 - Overlay1 BitmapOverlay1 miEmbeddedShutters VOILUT1 - "
     "SplitViewMenue Scoutpilot1 SeriesPopupList1 DICOMHeaderDump1 - "
     "Clearallmeassurements1 Clearlastmeassurement1 ClearPresentationState1 popupStore - "
     "Rcksetzen1 ClearView1"},
    {"Ansicht1",
     "SerienVorschau1 FixBottombar FixSidebar Monitor1 miLightBox - Scoutlines1 ScopePopup Autokontrast1 "
     "AutoTile1 AutoLoading1 Autosplit1 HangingProtocolls1 Previousstudiesmanagement1 - "
     "ShortCuts1 oolsSelection1 Seriessortorder1 N3DLocalizerpressALTkey1"},
    {"Navigation1",
     "NextImage1 PreviousImage1 NextFileinSequence1 PreviousFileinSequence1 FirstImageinseries1 "
     "LastImageinseries1 - NextSeries1 PreviousSequence1 FirstSequence1 LastSequence1 - NextStudy1 "
     "PreviousStudy1 NextPatientinList1 PreviousPatientinList1 - NextHangingProtokol1 "
     "PreviousHangingProtokol1"},
    {"PostProcPopup",  // these entries are below the programs that the user has named
     "- Ny3DMPRVRTMIPSDD1 OrthoViewprothesisplanning1 SeqTool1 - miConfigurateExternalTools"},
    {"Hilfe1", "PellamVersion1 ShortCuts1 Pellamversioninfo1"},
    {"Filter1", "Sharpen1 EdgeEnhance1 Soften1 Blur1 LowPass HighPass1 - Reset1"},
    {"ToolPopup1", "- Modify2 Erase1 CopyMeasurement2"}};  // these entries are below the measurements

// The buttons that the tool panel offers, with the menu at the corner of each. The first twelve are in the
// panel until the reader chooses others. AddToolButtons adds one for each kind of measurement.
struct ToolButton {
    // The name is that of the button and also of its command, except for ToolsBtn. An empty menu
    // name means a button without a menu at its corner.
    const char *name, *menu;
};
// The order matters: ResetBtn is the twelfth, and a button inserted before it would push it out of
// the initial panel.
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
                                      {"CalibrateBtn", ""},
                                      {"ModifyBtn", ""},
                                      {"EraseBtn", ""},
                                      {"ReportBtn", ""},
                                      {"PostProcBtn", "PostProcPopup"},
                                      {"TransferBtn", "TransPopup"},
                                      {"JobsBtn", ""},
                                      {"PrintBtn", ""},
                                      {"DictateBtn", ""},
                                      {"SecCapBtn", ""},
                                      {"btnStore", "popupStore"},
                                      {"btnRead", ""}};

// Returns null for an unknown name, which ArrangeMenus uses to skip menus and entries that do not
// exist.
QMenu* menuNamed(const CommandTable& commands, const QString& name) {
    for (QMenu* menu : commands.Menus())
        if (menu->objectName() == name) return menu;
    return nullptr;
}

}  // namespace

void ArrangeMenus(const CommandTable& commands) {
    for (const MenuOrder& order : orders) {
        QMenu* menu = menuNamed(commands, order.menu);
        if (!menu) continue;
        // The old separators must go first, or they would pile up above the ordered entries.
        // actions() returns a list of its own, so removing from the menu does not disturb the
        // loop.
        for (QAction* action : menu->actions())
            if (action->isSeparator()) menu->removeAction(action);
        // Adding an action that is already in the menu moves it to the end. A menu X A B with the
        // order "B A" becomes X B A: the unlisted X stays on top. A command is preferred to a
        // submenu of the same name.
        for (const QString& entry : QString(order.entries).split(' ')) {
            if (entry == "-")
                menu->addSeparator();
            else if (QAction* command = commands.Find(entry))
                menu->addAction(command);
            else if (QMenu* part = menuNamed(commands, entry))
                menu->addMenu(part);
        }
    }
}

void AddToolButtons(CommandTable& commands, TNyToolPanel& panel) {
    // ToolsBtn keeps its own name in the panel but is given the command LineBtn to begin with.
    for (const ToolButton& button : toolButtons) {
        // The measuring tools share one button, which shows the tool chosen last.
        QAction* command = commands.Find(button.name == QString("ToolsBtn") ? "LineBtn" : button.name);
        if (command) panel.AddTool(button.name, command, *button.menu ? commands.Menu(button.menu) : nullptr);
    }
    for (const MeasurementKind* kind : MeasurementKinds()) {
        // A kind can list several command names separated by spaces, and the last one is its
        // button: "One1 TwoBtn" gives TwoBtn, and a single name gives itself. These buttons have
        // no corner menu.
        const QString name = QString(kind->facts.commands).section(' ', -1);
        if (QAction* command = commands.Find(name)) panel.AddTool(name, command);
    }
}
