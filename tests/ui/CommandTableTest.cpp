/*
 * Checks the rules by which a CommandTable turns descriptions of commands into QActions, menus and
 * shortcuts. A test adds commands with a caption, a menu, a key and functions, triggers the
 * actions as a click would, and compares their state and the list of what ran. The conditions for
 * enabled and checked are functions that the table asks again, so a test changes a variable and
 * watches whether the action follows.
 */
#include <gtest/gtest.h>

#include <QMenu>
#include <QMenuBar>

#include "support/TriggerCommands.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"

namespace {

struct Commands : testing::Test {
    QWidget window;
    CommandTable table{&window};
    QStringList run;

    // The name is copied into the function, which runs long after this call has returned. Each run
    // adds an entry, so the list shows order and repetition as well.
    std::function<void()> Note(const QString& name) {
        return [this, name] { run << name; };
    }
};

}  // namespace

TEST_F(Commands, EveryViewOfACommandIsTheSameAction) {
    table.AddMenu("Tools1", "&Tools");
    QAction* stack = table.Add({.names = {"Stack1", "ScrollBtn"},
                                .caption = "&Stack",
                                .menu = "Tools1",
                                .key = QKeySequence("Ctrl+T"),
                                .run = Note("stack")});
    // Each of a command's names leads to the same action, whatever the case of the letters, and an
    // unknown name gives null. The mnemonic's ampersand is dropped from the menu path, the icon
    // text and the tool tip.
    EXPECT_EQ(table.Find("stack1"), stack);
    EXPECT_EQ(table.Find("SCROLLBTN"), stack);
    EXPECT_EQ(table.Find("Other"), nullptr);
    EXPECT_EQ(table.Menu("tools1")->actions(), QList<QAction*>{stack});
    EXPECT_EQ(table.MenuPath(stack), QStringList{"Tools"});
    EXPECT_EQ(stack->shortcut(), QKeySequence("Ctrl+T"));
    EXPECT_EQ(stack->iconText(), "Stack");
    EXPECT_EQ(stack->toolTip(), "Stack (Ctrl+T)");
    stack->trigger();
    EXPECT_EQ(run, QStringList{"stack"});
}

TEST_F(Commands, MenusKeepTheOrderOfAddition) {
    table.AddMenu("File", "&File");
    table.AddMenu("Popup", "Popup", {}, true);
    table.Add({.names = {"Open"}, .caption = "&Open", .menu = "File"});
    // A submenu takes its place among the entries at the moment it is added, here between Open and
    // Close.
    table.AddMenu("Recent", "&Recent", "File");
    table.Add({.names = {"First"}, .caption = "First", .menu = "Recent"});
    table.Add({.names = {"Close"}, .caption = "&Close", .menu = "File"});
    QStringList texts;
    for (const QAction* entry : table.Menu("File")->actions()) texts << entry->text();
    EXPECT_EQ(texts, (QStringList{"&Open", "&Recent", "&Close"}));
    EXPECT_EQ(table.MenuPath(table.Find("First")), (QStringList{"File", "Recent"}));

    QMenuBar bar;
    table.FillMenuBar(&bar);
    // Three menus exist but one reaches the bar: Recent hangs below File, and Popup was added with
    // true as its last argument.
    EXPECT_EQ(bar.actions().size(), 1);
}

TEST_F(Commands, FactsDecideWhatIsEnabledAndChecked) {
    bool shown = false, texts = true;
    QAction* report = table.Add({.names = {"Report"}, .caption = "Report", .enabled = [&] { return shown; }});
    QAction* overlay = table.Add(
        {.names = {"Overlay"}, .caption = "Texts", .run = Note("overlay"), .checked = [&] { return texts; }});
    // The conditions are asked as soon as a command is added, so no Refresh is needed for the
    // first state.
    EXPECT_FALSE(report->isEnabled());
    EXPECT_TRUE(overlay->isChecked());

    // A click on a ticked command takes its tick away. Here it must stay, since the view still shows its
    // texts.
    overlay->trigger();
    EXPECT_EQ(run, QStringList{"overlay"});
    EXPECT_TRUE(overlay->isChecked());

    shown = true;
    texts = false;
    table.Refresh();
    EXPECT_TRUE(report->isEnabled());
    EXPECT_FALSE(overlay->isChecked());
}

TEST_F(Commands, AKeyRunsNothingThatTheFactsForbid) {
    bool loaded = true;
    QAction* remove = table.Add(
        {.names = {"Delete"}, .caption = "Delete", .run = Note("delete"), .enabled = [&] { return loaded; }});
    loaded = false;  // the fact has changed, but the table was not refreshed
    // Qt still regards the action as enabled and lets the trigger through, so the table itself
    // must ask the condition before it runs the command. It also corrects the action's state.
    remove->trigger();
    EXPECT_TRUE(run.isEmpty());
    EXPECT_FALSE(remove->isEnabled());
}

TEST_F(Commands, OneOfAGroupIsCheckedAtMost) {
    QAction* sync = table.Add({.names = {"Sync"}, .caption = "Sync", .group = "mode"});
    QAction* bind = table.Add({.names = {"Bind"}, .caption = "Bind", .group = "mode"});
    sync->trigger();
    bind->trigger();
    EXPECT_FALSE(sync->isChecked());
    EXPECT_TRUE(bind->isChecked());
    // Triggering the checked command again leaves the group with none checked. A plain exclusive
    // QActionGroup would keep it checked.
    bind->trigger();
    EXPECT_FALSE(bind->isChecked());
}

TEST_F(Commands, AWindowThatHandlesKeysItselfOnlyShowsThem) {
    CommandTable shown(&window, CommandTable::Keys::Shown);
    QAction* next = shown.Add({.names = {"Next"}, .caption = "&Next", .key = QKeySequence("N")});
    // The action gets no real shortcut, so Qt cannot take the key away from the window. The key is
    // part of the text instead, after a tab, where a menu shows it at the right. Changing the
    // caption must keep that part.
    EXPECT_TRUE(next->shortcut().isEmpty());
    EXPECT_EQ(next->text(), "&Next\tN");
    EXPECT_EQ(CommandTable::Caption(next), "&Next");
    EXPECT_EQ(next->iconText(), "Next");
    shown.SetCaption(next, "&Weiter");
    EXPECT_EQ(next->text(), "&Weiter\tN");
}

TEST_F(Commands, AllCanBeTriggeredByATest) {
    table.Add({.names = {"Ask"}, .caption = "Ask", .run = [this] {
                   run << (ShowMessage(&window, {.text = "Sure?"}) == QMessageBox::Ok ? "answered" : "open");
               }});
    table.Add({.names = {"Off"}, .caption = "Off", .run = Note("off"), .enabled = [] { return false; }});
    table.Add({.names = {"Quit"}, .caption = "Quit", .run = Note("quit")});
    // Off is left out because it is disabled, and Quit because it is named here. Ask opens a
    // message, and "answered" shows that it returned Ok with no person there.
    EXPECT_EQ(TriggerEveryCommand(table, {"Quit"}), QStringList{"Ask"});
    EXPECT_EQ(run, QStringList{"answered"});
}

TEST_F(Commands, ACommandMayCloseItsWindow) {
    auto* closing = new QWidget;
    auto* own = new CommandTable(closing);
    QAction* close = own->Add({.names = {"Close"}, .caption = "Close", .run = [closing] { delete closing; }});
    // The command deletes the window that its own table was given. There is nothing to compare:
    // the test passes if the trigger returns without touching what is gone.
    close->trigger();
}

// While a menu is open, Qt hands keys of the application also to windows that a dialog has locked.
TEST_F(Commands, AWindowBehindADialogRunsNothing) {
    QAction* log = table.Add({.names = {"Log"}, .caption = "Log", .run = Note("log")});
    window.show();
    QDialog dialog(&window);
    // Unlike exec(), open() returns at once, so the test goes on while the dialog keeps its parent
    // window locked.
    dialog.open();
    CommandTable own(&dialog);
    QAction* send = own.Add({.names = {"Send"}, .caption = "Send", .run = Note("send")});
    // Both actions are triggered directly, past Qt's own blocking of input, so it is the table
    // that must refuse the first and run the second.
    log->trigger();
    send->trigger();
    EXPECT_EQ(run, QStringList{"send"});
    dialog.close();
    log->trigger();
    EXPECT_EQ(run.last(), "log");
}
