/*
 * Turns a table of five modes into checkable commands and side bar buttons, and switches the view
 * helpers when a mode is chosen. Running a command passes its table index to choose, which stores
 * it in m_mode; the checked callbacks compare against that same number. m_mode starts at Off
 * without a call to choose, so nothing is coupled, released or logged at the start.
 */
#include "viewer/reading/SideBarModes.h"

#include <QMenu>
#include <QToolButton>

#include "core/Logger.h"
#include "ui/CommandTable.h"
#include "ui/Icons.h"
#include "ui/controls/SidePanel.h"
#include "ui/controls/SmallControls.h"
#include "viewer/ViewerParts.h"
#include "viewer/display/ViewCommands.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/ScoutLines.h"
#include "viewer/reading/SliceSync.h"

namespace {

struct ModeEntry {
    const char *name, *caption, *hint, *icon, *logged;
};
// The order must match the enum Mode, since an entry's index is used as its mode: "CrossLineBtn"
// at index 3 is Lines. An empty last field keeps a mode out of the log.
constexpr ModeEntry modes[] = {
    {"SynchBtn", "Sync", "Views go on together, slice by slice", "sync", "Sync Mode"},
    {"BindBtn", "Bind", "The next series follows behind the last image", "bind", "Bind mode"},
    {"ScopeBtn", "Scope", "Changes hold for the series or for one image", "scope-series", ""},
    {"CrossLineBtn", "Lines", "Where the active image lies in the others", "scout-lines", "Scoutlines"},
    {"OffBtn", "Off", "Views are independent", "sync-off", ""}};

void logMode(int mode, const char* what) {
    if (*modes[mode].logged)
        TLogger::getInstance()->Log(LOG_DEBUG, "Viewer", QString(modes[mode].logged) + what);
}

}  // namespace

SideBarModes::SideBarModes(const ViewerParts& parts, SliceSync& sync, ScoutLines& lines)
    : m_sync(sync), m_lines(lines), m_steps(parts.steps) {
    CommandTable& commands = parts.commands;
    int index = 0;
    for (const ModeEntry& entry : modes) {
        commands.Add({.names = {entry.name},
                      .caption = entry.caption,
                      .hint = entry.hint,
                      .icon = entry.icon,
                      .group = "sideBar",
                      .run = [this, index] { choose(index); },
                      .checked = [this, index] { return m_mode == index; }});
        ++index;
    }
    // The lambda outlives this constructor; it refers to the command table itself, which therefore
    // has to live as long as the connection.
    connect(&parts.viewCommands, &ViewCommands::ScopeChanged, this, [&commands](int scope) {
        commands.Find("ScopeBtn")->setIcon(NyIcon(scope == 1 ? "scope-image" : "scope-series"));
    });
    for (const ModeEntry& entry : modes) {
        QToolButton* button = parts.sideBar.AddButton(commands.Find(entry.name));
        if (button->defaultAction() != commands.Find("ScopeBtn")) continue;
        SetCornerMenu(button, commands.Menu("ScopePopup"));
        button->setPopupMode(QToolButton::InstantPopup);  // as a mode it would only end the others
    }
}

void SideBarModes::choose(int next) {
    const int before = m_mode;
    m_mode = next;
    m_steps.ThroughSeries = m_mode == Bind;
    // Choosing Sync again repeats this, which also couples views that have received an image
    // since.
    if (m_mode == Sync) m_sync.CoupleAll();
    if (m_mode == Off) m_sync.ReleaseAll();
    m_lines.SetActive(m_mode == Lines);
    logMode(m_mode, " activated");
    // From Sync to Lines this logs "Scoutlines activated", then "Sync Mode deactivated"; choosing
    // the same mode again logs only the activation.
    if (before != m_mode) logMode(before, " deactivated");
}
