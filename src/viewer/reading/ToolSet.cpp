/*
 * Registers a command for each mouse tool and hands the chosen tool to all views. The tools stand
 * in one list, built at first use, and m_chosen is a place in that list, so the commands, Chosen
 * and choose agree by index. A tool is changed through the private choose, except for the passing
 * WindowFromRegion, which sets m_takesWindow and leaves m_chosen as the tool to return to. Signals
 * of the views lead back here when a tool is to be restored, a gesture ends or a calibration ends.
 */
#include "viewer/reading/ToolSet.h"

#include "core/Config.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "picture/measuring/Kind.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "viewer/ViewPool.h"

namespace {

struct ToolEntry {
    const char* names;  // names of the tool's command; the menu entry has the first one
    const char* caption;
    const char* shortCaption;
    const char* icon;
    ToolChoice choice;
};

// The order matters: the constructor chooses place 0 and tells these entries from the measurements
// by their number. Where a tool has two entries, the way tells them apart: Window is at places 1
// and 2, ZoomPan at 4 and 5.
constexpr ToolEntry viewTools[] = {
    {"Stack1 ScrollBtn", "Stack", "", "stack", {MouseTool::Stack}},
    {"Fenstern1 WindowDynBtn", "Window (dynamic)", "Window", "window", {MouseTool::Window}},
    {"miWindowForAllImages WindowBtn", "Window", "", "window", {MouseTool::Window, ToolChoice::AllAlike}},
    {"miMagnifier ShortZoomBtn", "Magnifier", "", "magnifier", {MouseTool::Magnifier}},
    {"ScrollZoom1 btnScrollZoom",
     "Scroll Zoom",
     "Zoom",
     "zoom-in",
     {MouseTool::ZoomPan, ToolChoice::WithWheel}},
    {"ZoomPan1 ZoomPanBtn", "Zoom/Pan", "", "zoom-pan", {MouseTool::ZoomPan}},
    {"miAdjustAngle btnRotate", "Adjust Angle", "Angle", "rotate", {MouseTool::Rotate}},
};
constexpr ToolEntry editTools[] = {
    {"Modify2 Modify1 ModifyBtn", "Modify", "", "modify", {MouseTool::Modify}},
    {"Erase1 Erasemeasurement1 EraseBtn", "Erase", "", "erase", {MouseTool::Erase}},
};

// The list must not change once it is built, since each command captures its index and m_chosen is
// one, too.
const std::vector<ToolEntry>& tools() {
    static const std::vector<ToolEntry> all = [] {
        std::vector<ToolEntry> list(std::begin(viewTools), std::end(viewTools));
        for (const MeasurementKind* kind : MeasurementKinds()) {
            const MeasurementKind::Facts& facts = kind->facts;
            // The way becomes part of the choice, from which choose sets FPointToLineMode in the
            // views.
            const auto way =
                facts.gesture == Gesture::LineAndPoint ? ToolChoice::FromPoint : ToolChoice::Usual;
            // Kinds without a gesture get no entry, and so no tool command.
            if (facts.gesture != Gesture::None)
                list.push_back({facts.commands,
                                facts.caption,
                                facts.shortCaption,
                                facts.icon,
                                {int(facts.number), way}});
        }
        list.insert(list.end(), std::begin(editTools), std::end(editTools));
        return list;
    }();
    return all;
}

const QString Group = QStringLiteral("tool"), MeasurementMenu = QStringLiteral("ToolPopup1"),
              MagnifierMenu = QStringLiteral("miMagnifierMenu");

// Returns a reference, so that the magnifier commands change the setting itself and not a copy.
TAdditionalSettings& settings() {
    return *TConfig::GetInstance()->GetInfo()->GetAdditionalSettings();
}

}  // namespace

ToolSet::ToolSet(CommandTable& commands, ViewPool& views, TNyForm& window)
    : m_commands(commands), m_views(views), m_window(window) {
    commands.AddMenu(MeasurementMenu, "Measure", {}, true);
    commands.AddMenu(MagnifierMenu, "Magnifier", {}, true);
    int index = 0;
    for (const ToolEntry& tool : tools()) {
        // Blanks separate the names: "Stack1 ScrollBtn" becomes the two names Stack1 and
        // ScrollBtn. Places 0 to 6 are view tools; from place 7 on the commands go to the
        // measurement menu.
        commands.Add({.names = QString(tool.names).split(' '),
                      .caption = tool.caption,
                      .icon = tool.icon,
                      .menu = index >= int(std::size(viewTools)) ? MeasurementMenu : QString(),
                      .group = Group,
                      .run = [this, index] { choose(index); },
                      .enabled =
                          [this, wanted = tool.choice.tool] {
                              const TdView* view = m_views.ActiveView();
                              // A PDF document or a report in the active view leaves only the
                              // Stack tool enabled.
                              if (view->IsPDFViewerActive() || view->IsReportActive())
                                  return wanted == MouseTool::Stack;
                              // The function may be unset, which counts as a closed window, so it
                              // is tested before it is called.
                              return wanted != MouseTool::Magnifier || !MagnifierWindowIsOpen ||
                                     !MagnifierWindowIsOpen();
                          },
                      .checked = [this, index] { return m_chosen == index && !m_takesWindow; },
                      .shortCaption = tool.shortCaption});
        ++index;
    }
    // Has no group and no check mark, since it starts an action. During a calibration the distance
    // tool is the chosen one.
    commands.Add({.names = {"miCalibrate", "miCalibratePopup", "actCalibrate", "CalibrateBtn"},
                  .caption = "Calibrate",
                  .icon = "calibrate",
                  .menu = MeasurementMenu,
                  .run = [this] { StartCalibration(); },
                  .enabled = [this] { return m_views.ActiveView()->GetActiveView()->HasImage(); }});
    addMagnifierCommands();
    for (TdView* view : views.Views()) {
        connect(view, &TdView::OnCalibEnd, this, &ToolSet::endCalibration);
        connect(view, &TdView::OnUpdateTool, this, &ToolSet::windowTaken);
        connect(view, &TdView::OndViewMouseUp, this, &ToolSet::gestureEnded);
    }
    // Gives the views the Stack tool, so that they agree with m_chosen from the start.
    choose(0);
}

void ToolSet::addMagnifierCommands() {
    for (int factor = 2; factor <= 6; ++factor)
        m_commands.Add({.names = {QStringLiteral("actMagnifierMenuMagn%1x").arg(factor)},
                        .caption = QStringLiteral("%1x").arg(factor),
                        .menu = MagnifierMenu,
                        .group = "magnifier",
                        .run =
                            [this, factor] {
                                // Must be stored before Choose, because choose copies the setting
                                // into the views. If the magnifier is chosen already, Choose(int)
                                // chooses it again, so a new factor still reaches them.
                                settings().MagnifierScaleFactor = factor;
                                if (!MagnifierWindowIsOpen || !MagnifierWindowIsOpen())
                                    Choose(MouseTool::Magnifier);
                            },
                        .checked = [factor] { return settings().MagnifierScaleFactor == factor; }});
}

ToolChoice ToolSet::Chosen() const {
    // m_chosen still holds the former tool while WindowFromRegion is in use, so the flag is asked
    // first.
    return m_takesWindow ? ToolChoice{MouseTool::WindowFromRegion} : tools()[size_t(m_chosen)].choice;
}

void ToolSet::Choose(const ToolChoice& wanted) {
    // Number and way must both fit: ZoomPan with WithWheel finds place 4, with Usual place 5.
    for (int index = 0; index < int(tools().size()); ++index)
        if (tools()[size_t(index)].choice == wanted) {
            choose(index);
            m_commands.Refresh();
            return;
        }
}

void ToolSet::Choose(int tool) {
    // This tool is in neither table above, so it is set in the views directly. m_chosen stays as
    // it is, for windowTaken to restore.
    if (tool == MouseTool::WindowFromRegion) {
        if (m_calibrating) endCalibration();
        m_takesWindow = true;
        for (TdView* view : m_views.Views()) view->Set_DCMtool(tool);
        m_commands.Refresh();
    } else if (tool == tools()[size_t(m_chosen)].choice.tool) {
        choose(m_chosen);
        m_commands.Refresh();
    } else {
        // The way is Usual here, so Window alone leads to place 1, not to the entry for all
        // images.
        Choose(ToolChoice{tool});
    }
}

// Does not refresh the commands; callers such as Choose and windowTaken do so afterwards.
void ToolSet::choose(int index) {
    const auto [tool, way] = tools()[size_t(index)].choice;
    if (m_calibrating) endCalibration();
    m_chosen = index;
    m_takesWindow = false;
    for (TdView* view : m_views.Views()) {
        // Set for every tool, so that FromPoint does not outlast its measurement. The flags below
        // are written only for their own tool and keep their last value under others.
        view->FPointToLineMode = way == ToolChoice::FromPoint;
        // With the scope "Image" a new window must not change other images.
        if (tool == MouseTool::Window)
            view->DynWindow = way != ToolChoice::AllAlike && view->Display().Scope() == 0;
        if (tool == MouseTool::ZoomPan) view->FUseScrollZoom = way == ToolChoice::WithWheel;
        if (tool == MouseTool::Magnifier) view->FShortZoomFactor = settings().MagnifierScaleFactor;
        // Comes last, so that the flags are in place when the view gets its tool.
        view->Set_DCMtool(tool);
    }
}

void ToolSet::windowTaken() {
    choose(m_chosen);
    m_commands.Refresh();
}

void ToolSet::gestureEnded() {
    // A drawing with many points is rarely right at once, so its points can be moved now.
    if (Current() == int(Measurement::Polygon) || Current() == int(Measurement::NorbergAngle))
        Choose(MouseTool::Modify);
}

void ToolSet::StartCalibration() {
    // Must come before the flag is set: choose ends a running calibration, and would end the new
    // one at once.
    Choose(int(Measurement::Distance));
    m_calibrating = true;
    for (TdView* view : m_views.Views()) view->Marking().StartCalibration();
}

void ToolSet::endCalibration() {
    m_calibrating = false;
    // The signal comes from one view, but the calibration was started in all of them and ends in
    // all.
    for (TdView* view : m_views.Views()) view->Marking().EndCalibration();
}

void ToolSet::Pressed(TdView* view) {
    const MeasurementKind* kind = KindOfTool(Current());
    const TdView* part = view->GetActiveView();
    // A message needs a region tool and a picture without grey values. Tools that measure nothing
    // have no kind and end here, too.
    if (!kind || !kind->facts.isRegion || !part->HasImage() || part->DicomData().HasGreyValues()) return;
    // Queued, since the view is still handling the press.
    QMetaObject::invokeMethod(this, &ToolSet::TellNoRegions, Qt::QueuedConnection);
}

void ToolSet::TellNoRegions() const {
    ShowMessage(&m_window, {.text = TNyLocalize::Localize("NoRegionOnColour",
                                                          "ROI measurement not available for RGB images."),
                            .type = QMessageBox::Warning});
}
