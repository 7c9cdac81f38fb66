/*
 * Offers window values for the active picture through a menu: the presets of the dialog, a
 * computed window, the region tool and a reset. Preset entries carry a property as their mark and
 * are rebuilt when the dialog reports a new list or was accepted. A new window goes to the display
 * that meant() picks by the scope, and the other views are refreshed afterwards. addCommands has
 * to run before the first build, since it creates the menu and m_before.
 */
#include "viewer/display/WindowLevels.h"

#include <QMenu>
#include <cmath>

#include "core/Logger.h"
#include "imageview/View.h"
#include "picture/pixels/WindowChoice.h"
#include "ui/CommandTable.h"
#include "ui/language/Texts.h"
#include "viewer/ActiveView.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewerParts.h"
#include "viewer/display/PictureCommands.h"
#include "viewer/display/WinSettingsDialog.h"
#include "viewer/reading/ToolSet.h"

namespace {
// One for each digit from 1 to 9. It cannot simply be raised, since Key_1 + 9 is no digit key.
constexpr int presetsWithKey = 9;
constexpr const char* isPreset = "preset";
}  // namespace

WindowLevels::WindowLevels(const ViewerParts& parts)
    : m_views(parts.views),
      m_tools(parts.tools),
      m_window(parts.window),
      m_dialog(new TWinSettingsDialog(&parts.window)) {
    addCommands(parts.commands);
    BuildWindowLevelPopup();
    connect(&parts.active, &ActiveView::Updated, this, &WindowLevels::enablePresets);
    connect(m_dialog, &TWinSettingsDialog::PresetsChanged, this, &WindowLevels::BuildWindowLevelPopup);
}

bool WindowLevels::hasGreyPicture() const {
    // Asks the active tile rather than the whole view, and its data only once it has an image.
    const TdView* view = m_views.ActiveView()->GetActiveView();
    return view->HasImage() && view->DicomData().HasGreyValues();
}

ViewDisplay& WindowLevels::meant() const {
    TdView* view = m_views.ActiveView();
    // The scope is read from the whole view, even when its tile is then chosen.
    return (view->Display().Scope() == 1 ? view->GetActiveView() : view)->Display();
}

void WindowLevels::enablePresets() {
    // Entries without the property read as false and are left to the command table.
    for (QAction* action : WindowLevelPopup->actions())
        if (action->property(isPreset).toBool() && !action->isSeparator())
            action->setEnabled(hasGreyPicture());
}

void WindowLevels::addCommands(CommandTable& commands) {
    const QString menu = "WindowLevelPopup";
    WindowLevelPopup = commands.AddMenu(menu, "Window Presets", {}, true);
    // The reset needs just an image, while auto contrast and the region window also need grey
    // values.
    const auto possible = [this] { return m_views.ActiveView()->GetActiveView()->HasImage(); };
    const auto isGrey = [this] { return hasGreyPicture(); };
    commands.Add({.names = {"Item1"},
                  .caption = "Auto Contrast",
                  .menu = menu,
                  .run = [this] { autoContrast(); },
                  .enabled = isGrey});
    commands.Add({.names = {"Item2"},
                  .caption = "ROI Window",
                  .menu = menu,
                  .run = [this] { m_tools.Choose(MouseTool::WindowFromRegion); },
                  .enabled = isGrey,
                  .checked = [this] { return m_tools.Current() == MouseTool::WindowFromRegion; }});
    commands.Add({.names = {"Item3"},
                  .caption = "Reset Window",
                  .menu = menu,
                  .run =
                      [this] {
                          meant().ResetWindowValues();
                          RefreshOtherViews(m_views, *m_views.ActiveView()->GetActiveView());
                      },
                  .enabled = possible});
    m_before = commands.AddSeparator(menu);
    commands.Add(
        {.names = {"Item100"}, .caption = "Custom Settings", .menu = menu, .run = [this] { editPresets(); }});
}

void WindowLevels::BuildWindowLevelPopup() {
    // actions() returns a list of its own, so deleting does not disturb the loop, and a deleted
    // action leaves its menu. The separator made below carries the mark too, or each rebuild would
    // leave one more behind.
    for (QAction* action : WindowLevelPopup->actions())
        if (action->property(isPreset).toBool()) delete action;
    QAction* line = new QAction(WindowLevelPopup);
    line->setSeparator(true);
    line->setProperty(isPreset, true);
    WindowLevelPopup->insertAction(m_before, line);
    const QList<WindowPreset>& presets = m_dialog->Presets();
    for (int index = 0; index < presets.size(); ++index) {
        QString caption = AsCaption(presets[index].name);
        // Index 0 gets the digit 1 and index 8 the digit 9. The text after the tab is only shown
        // in the shortcut column; no shortcut is registered here.
        if (index < presetsWithKey) {
            const QKeySequence withCtrl(Qt::CTRL | Qt::Key(Qt::Key_1 + index));
            caption +=
                QStringLiteral("\t%1, %2").arg(index + 1).arg(withCtrl.toString(QKeySequence::NativeText));
        }
        auto* action = new QAction(caption, WindowLevelPopup);
        action->setProperty(isPreset, true);
        action->setData(index);
        // The action holds a place in the list, not the preset, so the menu must be rebuilt
        // whenever the list changes, or a click could apply a different preset.
        connect(action, &QAction::triggered, this, [this, index] { ApplyWindowPreset(index); });
        WindowLevelPopup->insertAction(m_before, action);
    }
    enablePresets();
}

bool WindowLevels::ApplyWindowPreset(int index) {
    const QList<WindowPreset>& presets = m_dialog->Presets();
    if (index < 0 || index >= presets.size()) return false;
    // Load takes the texts from the file as they are, so they may still fail to be numbers here.
    const std::optional<WindowValues> values = ValuesOf(presets[index]);
    if (!values) {
        TLogger::getInstance()->LogError("Could not apply window level.", "Viewer");
        return false;
    }
    if (!hasGreyPicture()) return false;
    TdView* whole = m_views.ActiveView();
    // The width goes first here, while WindowValues has the centre first.
    meant().SetWindow(values->width, values->center);
    if (whole->Display().Scope() == 0) whole->FUseLastWindowValues = true;
    RefreshOtherViews(m_views, *whole->GetActiveView());
    return true;
}

void WindowLevels::autoContrast() {
    const TdView* view = m_views.ActiveView()->GetActiveView();
    // Computed from the active tile, also when the scope applies the result to the whole view. It
    // needs an image, which holds because the command is enabled for grey pictures only.
    const GreyWindow found = ComputedWindow(*view->State().image->frame, view->State().grey, true);
    meant().SetWindow(found.width, found.center);
    RefreshOtherViews(m_views, *view);
}

void WindowLevels::editPresets() {
    m_dialog->CenterInRect(m_window.GetAbsoluteClientRect());
    // Saving sends no PresetsChanged, so the menu is rebuilt here. After Cancel, the rebuild made
    // when the dialog opened is enough.
    if (m_dialog->ShowModal() == QDialog::Accepted) BuildWindowLevelPopup();
}
