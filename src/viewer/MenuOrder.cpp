#include "viewer/MenuOrder.h"

#include <QMenu>

#include "ui/CommandTable.h"

namespace {

struct MenuOrder {
    const char *menu, *entries;  // "-" is a line
};
constexpr MenuOrder orders[] = {
    {"ools1",
     "CineModus1 Stack1 Fenstern1 miWindowForAllImages WindowLevelPopup miMagnifierMenu MagnifierWindow1 "
     "MultiPhase1 ScrollZoom1 ZoomPan1 ZoomPopup miAdjustAngle - LUTPopup RotatePopup ToolPopup1 - "
     "CreateSecondaryCaptureImage1 Report1 - Overlay1 BitmapOverlay1 miEmbeddedShutters VOILUT1 - "
     "SplitViewMenue Scoutpilot1 SeriesPopupList1 DICOMHeaderDump1 - "
     "Clearallmeassurements1 Clearlastmeassurement1 ClearPresentationState1 Storemeasurements1 - "
     "Rcksetzen1 ClearView1"},
    {"Ansicht1",
     "SerienVorschau1 FixBottombar FixSidebar Monitor1 miLightBox - Scoutlines1 ScopePopup Autokontrast1 "
     "AutoTile1 AutoLoading1 Autosplit1 HangingProtocolls1 Previousstudiesmanagement1 - "
     "ShortCuts1 oolsSelection1 Seriessortorder1 N3DLocalizerpressALTkey1"},
    {"Filter1", "Sharpen1 EdgeEnhance1 Soften1 Blur1 LowPass HighPass1 - Reset1"},
    {"ToolPopup1",
     "Distanzmessung1 Angle1 ROIDichtemessung1 RoundROI2 PolygonalROI2 CobbsAngle2 miInteriorAngle "
     "NorbergAngle2 Ratio2 PerpendicularDistance2 miPointToLineDistance Shutter Annotation2 miCalibrate - "
     "Modify2 Erase1 CopyMeasurement2"}};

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
        for (QAction* action : menu->actions())
            if (action->isSeparator()) menu->removeAction(action);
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
