/*
 * Adds the window's own commands to the command table and makes the row with menu bar and study
 * tabs. The empty top menus must be there first, then the commands that name them, and the header
 * is filled last. Commands for the study browser look up their host only when they run, because
 * the browser is set after the window has been built.
 */
#include "viewer/ViewerMenus.h"

#include <QBoxLayout>
#include <QMenuBar>

#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "ui/NyToolPanel.h"
#include "ui/Shortcuts.h"
#include "ui/dialogs/KeyboardForm.h"
#include "viewer/StudyTabs.h"
#include "viewer/ToolButtonsForm.h"
#include "viewer/ViewerParts.h"
#include "viewer/hosts.h"

namespace {

constexpr int tabsMargin = 12;

// Adds a command of the study browser. It is disabled when there is no browser.
void addHostCommand(const ViewerParts& parts, const char* name, const char* caption, const QString& menu,
                    void (IStudyBrowser::*call)()) {
    // The lambdas keep this reference and not the browser's pointer, so they see a browser that is
    // set later. The hosts must therefore outlive the commands. `run` does not test the pointer
    // itself and relies on `enabled`.
    const ViewerHosts& hosts = parts.hosts;
    parts.commands.Add({.names = {name},
                        .caption = caption,
                        .menu = menu,
                        .run = [&hosts, call] { (hosts.browser->*call)(); },
                        .enabled = [&hosts] { return hosts.browser != nullptr; }});
}

void addShortcutOverview(const ViewerParts& parts) {
    TNyForm& window = parts.window;
    parts.commands.Add(
        {.names = {"ShortCuts1"},
         .caption = "ShortCuts",
         .run = [&window] { TKeyboardForm(&window, window.Commands(), ShortCuts.get()).ShowModal(); },
         .enabled = [] { return ShortCuts != nullptr; }});
}

void addToolSelection(const ViewerParts& parts) {
    const QAction* command = parts.commands.Add({.names = {"oolsSelection1"},
                                                 .caption = "Tools Selection",
                                                 .icon = "tools",
                                                 .run = [&window = parts.window, &panel = parts.toolPanel] {
                                                     TToolButtonsForm(&window, panel).ShowModal();
                                                 }});
    // A double click on the panel triggers the same action as the menu, so it does nothing while
    // the command is disabled.
    QObject::connect(&parts.toolPanel, &TNyToolPanel::DoubleClicked, command, &QAction::trigger);
}

}  // namespace

void AddTopMenus(CommandTable& commands) {
    // The first text is the key by which commands choose their menu, as "Hilfe1" below, and must
    // match exactly. The & marks the Alt key; Filter uses L because File has F.
    commands.AddMenu("Datei1", "&File");
    commands.AddMenu("ools1", "&Tools");
    commands.AddMenu("Ansicht1", "&View");
    commands.AddMenu("Filter1", "Fi&lter");
    commands.AddMenu("Auswahl1", "&Image selection");
    commands.AddMenu("Navigation1", "&Navigation");
    commands.AddMenu("Hilfe1", "&Help");
}

void AddWindowCommands(const ViewerParts& parts) {
    TNyForm& window = parts.window;
    // One command under two names: the window looks for CloseBtn to make the end button of the
    // tool panel. It calls close(), so closeEvent can still refuse.
    parts.commands.Add({.names = {"CloseViewer1", "CloseBtn"},
                        .caption = "Close Viewer",
                        .icon = "close",
                        .key = Qt::Key_B,
                        .run = [&window] { window.close(); },
                        .shortCaption = "Close"});
    addShortcutOverview(parts);
    addToolSelection(parts);
    addHostCommand(parts, "StudyBrowserFront1", "Bring Study Browser to Front", {},
                   &IStudyBrowser::BringToFront);
    addHostCommand(parts, "PellamVersion1", "Manual", "Hilfe1", &IStudyBrowser::ShowManual);
    addHostCommand(parts, "Pellamversioninfo1", "About", "Hilfe1", &IStudyBrowser::ShowAboutForm);
}

QWidget* MakeViewerHeader(const CommandTable& commands, StudyTabs* tabs) {
    // Has no parent yet. The caller must put it into a window, which then owns it together with
    // the tabs.
    auto* header = new QWidget;
    auto* menuBar = new QMenuBar;
    // A native menu bar would leave this row on systems such as macOS, where it stands at the top
    // of the screen.
    menuBar->setNativeMenuBar(false);
    commands.FillMenuBar(menuBar);
    // Keeps the menu bar at its own width, so that the tabs get all the remaining room.
    menuBar->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    auto* layout = new QHBoxLayout(header);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(tabsMargin);
    layout->addWidget(menuBar, 0, Qt::AlignVCenter);
    layout->addWidget(tabs, 1);
    return header;
}
