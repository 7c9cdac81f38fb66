/*
 * Builds the browser's commands in the constructor: first the menus, then the commands, then two
 * context menus that look the commands up by name. Each command becomes an action in the form's
 * CommandTable, with a function to run and, where needed, a condition for being enabled. A command
 * without a function of its own stays hidden until Provide stores one under its name, and its
 * action fetches that function when it is triggered. Whenever actions of the tool bar appear or
 * vanish, ArrangeLines has to run again to fit the separators.
 */
#include "browser/StudyActions.h"

#include <QMenu>

#include "browser/StudyBrowserForm.h"
#include "browser/StudyOpening.h"
#include "ui/CommandTable.h"

// The calls of Add fill these fields by position, so a new field belongs at the end; in the middle
// it would shift the values of every call. The commands that leave the menu empty are reached
// through the context menus.
struct StudyActions::Entry {
    const char* name;
    const char* caption;
    const char* icon;
    const char* menu;
    std::function<void()> run = {};  // empty when Provide sets it
    std::function<bool()> enabled = {};
    QKeySequence key = {};
};

// Needs a form whose command table and StudyOpening exist already, since AddStudyCommands asks
// Opening() for the second viewer. The popups come last because MakePopup finds only commands that
// have been added.
StudyActions::StudyActions(TStudyBrowserForm* form) : QObject(form), m_form(form) {
    AddMenus();
    AddStudyCommands();
    AddOtherCommands();
    AddTreeCommands();
    // An empty name makes a separator. The others must be spelled exactly as in the calls of Add.
    m_studyPopup = MakePopup("StudyPopup", {"BitBtn1",
                                            "miAppendSelectionInViewer",
                                            "miOpenWithSecViewer",
                                            "miPreview",
                                            "",
                                            "miTakeOver",
                                            "btnTransfer",
                                            "btnMail",
                                            "btnBurn",
                                            "miCopyToFolder",
                                            "miBrowseToDirectory",
                                            "",
                                            "miLock",
                                            "miUnlock",
                                            "SetStatusRead1",
                                            "SetStatusUnread1",
                                            "",
                                            "miModify",
                                            "miMerge",
                                            "miDelete"});
    m_treePopup = MakePopup("TreePopup", {"ScanFolder1", "RefreshTree1"});
}

// The form builds its tool bar from these names after this object has been made, so that the table
// already holds the commands.
QStringList StudyActions::ToolButtons() {
    return {"BitBtn1",  "", "btnTransfer", "btnMail", "btnBurn", "",       "btnImport",
            "miModify", "", "btnJobs",     "btnLog",  "",        "BitBtn7"};
}

void StudyActions::AddMenus() {
    CommandTable& table = *m_form->Commands();
    table.AddMenu("File1", "&File");
    table.AddMenu("Study1", "&Study");
    table.AddMenu("Settings1", "S&ettings");
    table.AddMenu("Help1", "&Help");
}

void StudyActions::Add(const Entry& entry) {
    const QString name = entry.name;
    std::function<void()> run = entry.run;
    // The function is looked up when the command is triggered and not when it is added, so one
    // that is provided later, or replaced, takes effect. Until then a trigger does nothing.
    if (!run)
        run = [this, name] {
            if (const auto provided = m_provided.value(name)) provided();
        };
    QAction* action = m_form->Commands()->Add({.names = {name},
                                               .caption = entry.caption,
                                               .icon = entry.icon,
                                               .menu = entry.menu,
                                               .key = entry.key,
                                               .run = run,
                                               .enabled = entry.enabled});
    // Visible at once only with a function of its own. Callers that want such a command hidden
    // have to hide it after Add.
    action->setVisible(bool(entry.run));
}

// The command must have been added before, and the form's tool bar must exist. A second call for
// the same command replaces the function. For a command that was added with a function of its own,
// the one stored here is not called.
void StudyActions::Provide(const QString& command, std::function<void()> run) {
    QAction* action = m_form->Commands()->Find(command);
    Q_ASSERT_X(action, "Provide", qPrintable(command));
    m_provided.insert(command, std::move(run));
    action->setVisible(true);
    // The new button may be the first visible one of its group, which then needs its separator.
    ArrangeLines(m_form->ToolBar());
    // The commands for jobs and log work in every window of the program.
    if (command == "btnJobs" || command == "btnLog") action->setShortcutContext(Qt::ApplicationShortcut);
}

// Leaves one line between two groups with visible buttons, even when the groups between them are
// hidden. With a button, a line, a hidden button, a line and a button, the first line is
// remembered, the second is hidden because nothing visible came since, and the last button shows
// the first line. Lines at either end stay hidden.
void StudyActions::ArrangeLines(QWidget* bar) const {
    QAction* line = nullptr;  // the last separator; it is hidden unless a button follows
    bool something = false;
    for (QAction* action : bar->actions()) {
        if (action->isSeparator()) {
            action->setVisible(false);
            if (something) line = action;
            something = false;
        } else if (action->isVisible()) {
            if (line) line->setVisible(true);
            line = nullptr;
            something = true;
        }
    }
}

void StudyActions::AddStudyCommands() {
    TStudyBrowserForm* form = m_form;
    const auto ticked = [form] { return form->TickedCount() > 0; };
    const auto tickedLocal = [form] { return form->TickedCount() > 0 && form->DatabaseIsActive(); };
    // Returns a condition with the wanted number copied into it: count(2) enables merging only
    // with exactly two ticked studies of the local database.
    const auto count = [form](int wanted) {
        return [form, wanted] { return form->TickedCount() == wanted && form->DatabaseIsActive(); };
    };
    const auto line = [form] { form->Commands()->AddSeparator("Study1"); };

    // While the viewer is showing, this command needs no ticked study.
    Add({"BitBtn1", "&Viewer", "viewer", "Study1", [form] { form->ViewerButtonClick(); },
         [form, ticked] { return ticked() || form->ViewerIsShowing(); }});
    Add({"miAppendSelectionInViewer", "&Append selection in the viewer", "", "Study1",
         [form] { form->miAppendSelectionInViewerClick(); },
         [form, ticked] { return ticked() && form->ViewerIsShowing(); }});
    Add({"miOpenWithSecViewer", "open with secondary viewer", "", "",
         [form] { form->Opening()->OpenWithSecViewer(); }, ticked});
    // Must follow Add, which has just made the action visible. The second viewer is looked for
    // only here, once.
    form->Commands()->Find("miOpenWithSecViewer")->setVisible(form->Opening()->HasSecondViewer());
    Add({"miPreview", "Preview", "image", "", {}, [form] { return form->FocusedRowHasFile(); }});
    line();
    Add({"miTakeOver", "&Copy into the local database", "database", "Study1", [form] { form->TakeOver(); },
         [form, ticked] { return ticked() && !form->DatabaseIsActive(); }});
    Add({"btnTransfer", "&Send", "send", "Study1",
         [form] { form->ShowTransferPopup(TransferKind::CheckedStudies); }, ticked});
    line();
    Add({"miLock", "&Lock", "lock", "Study1", [form] { form->LockTicked(true); }, tickedLocal});
    Add({"miUnlock", "&Unlock", "unlock", "Study1", [form] { form->LockTicked(false); }, tickedLocal});
    Add({"SetStatusRead1", "Mark as &read", "read", "Study1", [form] { form->SetStatusRead1Click(true); },
         tickedLocal});
    Add({"SetStatusUnread1", "Mark as u&nread", "unread", "Study1",
         [form] { form->SetStatusRead1Click(false); }, tickedLocal});
    line();
    Add({"miModify", "&Modify", "modify", "Study1", {}, count(1)});
    Add({"miMerge", "Mer&ge studies", "merge", "Study1", {}, count(2)});
    // Uses the form's CanDelete instead of the ticks. The table's own wish to delete triggers this
    // action too, so the condition holds for both ways.
    Add({"miDelete", "&Delete", "delete", "Study1", [form] { form->DeleteSelection(form); },
         [form] { return form->CanDelete(); }});
}

void StudyActions::AddOtherCommands() {
    TStudyBrowserForm* form = m_form;
    // Without the test for the local database, so mail, disc and copying are enabled for ticked
    // studies of every page.
    const auto ticked = [form] { return form->TickedCount() > 0; };
    const auto line = [form](const char* menu) { form->Commands()->AddSeparator(menu); };

    // Like a drop of files, this is refused while a scan runs.
    Add({"miOpenFolder", "&Open folder...", "folder-open", "File1", [form] { form->OpenFolder(); },
         [form] { return !form->ScanRuns(); }, QKeySequence::Open});
    Add({"btnImport", "&Import", "import", "File1"});
    line("File1");
    Add({"btnMail", "Send by &e-mail", "email", "File1", {}, ticked});
    Add({"btnBurn", "Crea&te disc", "disc", "File1", {}, ticked});
    Add({"miCopyToFolder", "Copy to &folder", "export", "File1", [form] { form->CopyToFolder(); }, ticked});
    line("File1");
    Add({"miExit", "E&xit", "power", "File1", [form] { form->close(); }, {}, QKeySequence("Ctrl+Q")});

    Add({"miDicomSettings", "&DICOM configuration", "network", "Settings1",
         [form] { form->ShowDicomSettings(); }});
    Add({"miLocalSettings", "&Local settings", "settings", "Settings1"});
    Add({"miMailSettings", "&Mail settings", "email", "Settings1"});
    Add({"miAddressBook", "&Address book", "patients", "Settings1"});

    Add({"BitBtn7", "&Manual", "manual", "Help1", [form] { form->ShowManual(); }});
    // Add has made the manual visible; without a manual file it is hidden again.
    if (form->ManualFile().isEmpty()) form->Commands()->Find("BitBtn7")->setVisible(false);
    Add({"btnJobs", "&Jobs", "jobs", "Help1", {}, {}, QKeySequence("Ctrl+J")});
    Add({"btnLog", "&Log", "log", "Help1", {}, {}, QKeySequence("Ctrl+L")});
    line("Help1");
    Add({"miAbout", "&About", "information", "Help1"});
    Add({"miBrowseToDirectory", "Open folder", "folder", "", [form] { form->miBrowseToDirectoryClick(); },
         [form] { return form->FocusedRowHasFile(); }});
}

void StudyActions::AddTreeCommands() {
    const auto free = [form = m_form] { return !form->ScanRuns(); };
    Add({"ScanFolder1", "Scan folder", "search", "", [form = m_form] { form->ScanChosenFolder(); }, free});
    Add({"RefreshTree1", "Refresh", "refresh", "", [form = m_form] { form->RefreshTree(); }, free});
}

// The popup is a child of the form, which deletes it. It shares its actions with the menu bar and
// the tool bar, so hiding or disabling a command works everywhere at once.
QMenu* StudyActions::MakePopup(const char* name, const QStringList& commands) {
    auto* menu = new QMenu(m_form);
    menu->setObjectName(name);
    CommandTable* table = m_form->Commands();
    for (const QString& command : commands) {
        if (command.isEmpty())
            menu->addSeparator();
        else
            menu->addAction(table->Find(command));
    }
    // Some conditions depend on the focused row or on a running scan, not on ticks, so they are
    // evaluated afresh each time the menu opens.
    connect(menu, &QMenu::aboutToShow, table, &CommandTable::Refresh);
    return menu;
}
