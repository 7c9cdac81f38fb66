/*
 * Exercises the keyboard shortcut store against an INI file in a fresh installation, first through
 * its own calls and then through the form that edits it. The fixture supplies a command table with
 * an enabled and a disabled command, and a binding found in the store comes back as the QAction
 * from that table. Where a test is about what reached the disk, it builds another store on the
 * same path. The last test clicks through the form's lists and buttons and compares the grid with
 * the store after the steps.
 */
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>
#include <QTableWidget>

#include "UiInstallation.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "ui/Shortcuts.h"
#include "ui/dialogs/KeyboardForm.h"

namespace {

// The order of the members matters: the table takes the address of the window, and the two actions
// come out of the table. The window gets its object name only in the constructor body, after all
// of them exist.
struct Keys : UiInstallation {
    Keys() { viewer.setObjectName("ViewerForm"); }
    QWidget viewer;
    CommandTable table{&viewer, CommandTable::Keys::Shown};
    QAction* stack = table.Add({.names = {"Stack1", "ScrollBtn"}, .caption = "&Stack"});
    // This command is permanently disabled, yet it can be bound, found again and offered in the
    // form.
    QAction* off = table.Add({.names = {"OffBtn"}, .caption = "Off", .enabled = [] { return false; }});
    QString file = Path("ShortCuts.ini");
};

}  // namespace

TEST_F(Keys, NamesAndCodes) {
    EXPECT_EQ(TShortCuts::GetKeyValue("Page Up Key "), 33);
    // Without the trailing space the text is no known name, and the result falls back to its first
    // character: P is 80. Known names go first, so F12 gives 123 and not the 70 of a plain F.
    EXPECT_EQ(TShortCuts::GetKeyValue("Page Up Key"), 80);
    EXPECT_EQ(TShortCuts::GetKeyValue("F12"), 123);
    EXPECT_EQ(TShortCuts::GetKeyValue("F"), 70);
    EXPECT_EQ(TShortCuts::GetKeyValue("?"), 0);
    EXPECT_EQ(TShortCuts::GetKeyString(13), "Return Key");
    const QStringList offered = TShortCuts::FillKeyList();
    EXPECT_EQ(offered.first(), "Pause Key");
    EXPECT_EQ(offered.last(), "F12");
    EXPECT_EQ(offered.size(), 12 + 10 + 26 + 12);
    // A name has to survive the way to its code and back, so no two offered names may share a
    // code.
    for (const QString& name : offered)
        EXPECT_EQ(TShortCuts::GetKeyString(TShortCuts::GetKeyValue(name)), name);
}

TEST_F(Keys, ABindingRunsTheCommandAfterARestart) {
    {
        // The inner block destroys this store before the next one is built, so the binding can
        // only come from the file.
        TShortCuts keys(file);
        EXPECT_TRUE(keys.AddShortCut(112, 1, stack));
        EXPECT_FALSE(keys.AddShortCut(112, 1, off)) << "taken";
    }
    const TShortCuts keys(file);
    const auto pressed = [&](int key, Qt::KeyboardModifiers modifiers) {
        // The event carries Qt's own code for F1, which is not 112. The lookup has to translate
        // it, and Ctrl into the additional key 1.
        return keys.FindShortCut(QKeyEvent(QEvent::KeyPress, key, modifiers));
    };
    EXPECT_EQ(pressed(Qt::Key_F1, Qt::ControlModifier), stack);
    EXPECT_EQ(pressed(Qt::Key_F1, Qt::NoModifier), nullptr);
    EXPECT_EQ(pressed(Qt::Key_F1, Qt::AltModifier), nullptr);
    EXPECT_EQ(pressed(Qt::Key_Shift, Qt::ShiftModifier), nullptr);
}

TEST_F(Keys, OfTwoProgramsComeTogether) {
    // Both stores are built before a binding exists. When mine saves 113 it has not been told of
    // 112, so saving has to merge with the file instead of replacing it, and mine must then find
    // 112 without a Reload.
    TShortCuts mine(file), theirs(file);
    EXPECT_TRUE(theirs.AddShortCut(112, 0, off));
    EXPECT_TRUE(mine.AddShortCut(113, 0, stack));
    theirs.Reload();
    for (const TShortCuts* keys : {&mine, &theirs}) {
        EXPECT_EQ(keys->FindShortCut(112, 0), off);
        EXPECT_EQ(keys->FindShortCut(113, 0), stack);
    }
}

TEST_F(Keys, UnknownCommandsStayInTheFile) {
    // An entry reads key:additional=Window.Command. 68 is D with a command the table lacks, 69 is
    // E with a text that has no point, and 70 is F with the second name of the stack command in
    // lower case. All three count, but only the last one resolves.
    Write("ShortCuts.ini", "[SHORTCUTS]\n68:0=ViewerForm.Gone\n69:0=NoPoint\n70:2=viewerform.scrollbtn\n");
    TShortCuts keys(file);
    EXPECT_EQ(keys.Count(), 3);
    EXPECT_EQ(keys.FindShortCut('D', 0), nullptr);
    EXPECT_EQ(keys.FindShortCut('E', 0), nullptr);
    EXPECT_EQ(keys.FindShortCut('F', 2), stack) << "by the name of its tool button";
    const TShortCuts::Binding binding = keys.GetSCAtIndex(2);
    EXPECT_EQ(binding.Key, 70);
    EXPECT_EQ(binding.AddKey, 2);
    EXPECT_EQ(binding.Description, "Stack");
    // Three entries have the indexes 0 to 2. Index 3 gives a binding without an action, and
    // deleting it reports false.
    EXPECT_EQ(keys.GetSCAtIndex(3).Item, nullptr);

    EXPECT_FALSE(keys.DeleteIndex(3));
    EXPECT_TRUE(keys.DeleteIndex(2));
    // A new store reads the file again: the deletion was saved, and the two entries without a
    // command were written back.
    EXPECT_EQ(TShortCuts(file).Count(), 2);
}

TEST_F(Keys, TheOverviewAddsAndDeletes) {
    TShortCuts keys(file);
    TKeyboardForm form(nullptr, &table, &keys);
    // The lists are told apart by their order among the form's children: index 0 holds the keys,
    // index 1 the functions.
    auto* functions = form.findChildren<QListWidget*>()[1];
    auto* grid = form.findChild<QTableWidget*>();
    ASSERT_EQ(functions->count(), 2) << "also what cannot be done just now";
    EXPECT_EQ(functions->item(0)->text(), "LeftToolbar: Stack");

    // Row 0 is the Pause Key, the first name of FillKeyList, with the code 19. With Alt as
    // additional key 2 this becomes the binding looked up below.
    form.findChildren<QListWidget*>()[0]->setCurrentRow(0);
    functions->setCurrentRow(0);
    form.findChild<QRadioButton*>("rbAlt")->click();
    form.findChild<QPushButton*>("btnAdd")->click();
    ASSERT_EQ(grid->rowCount(), 1);
    EXPECT_EQ(grid->item(0, 0)->text() + grid->item(0, 1)->text() + grid->item(0, 2)->text(),
              "AltPause KeyStack");
    EXPECT_EQ(keys.FindShortCut(19, 2), stack);

    PreparedAnswers answers;
    // The selection has not changed, so this click tries Alt and Pause again and meets the binding
    // just made.
    form.findChild<QPushButton*>("btnAdd")->click();
    EXPECT_EQ(answers.Asked(),
              QStringList{"This shortcut is already in use. Please choose another key combination"});
    // The form asks before it takes a key that already has a function in the window.
    table.Add({.names = {"PrintBtn"}, .caption = "Print", .key = QKeySequence("Ctrl+F5")});
    table.OtherKeys = [](const QKeySequence& key) { return key == QKeySequence("F6") ? "Presets" : ""; };
    const auto choose = [&](int key, const char* additional) {
        auto* list = form.findChildren<QListWidget*>()[0];
        // The key is looked up by the code in the item's data, so the test does not depend on row
        // numbers. If no item had the code, the earlier row would stay selected.
        for (int row = 0; row < list->count(); ++row)
            if (list->item(row)->data(Qt::UserRole).toInt() == key) list->setCurrentRow(row);
        form.findChild<QRadioButton*>(additional)->click();
        form.findChild<QPushButton*>("btnAdd")->click();
    };
    // F1 is 112, so 116 is F5 and 117 is F6. Ctrl+F5 belongs to a command of the table, F6 to
    // OtherKeys.
    choose(116, "rbCtrl");
    EXPECT_TRUE(answers.Asked().last().contains("Print")) << answers.Asked().last().toStdString();
    choose(117, "rbNone");
    EXPECT_TRUE(answers.Asked().last().contains("Presets"));
    // No Yes was prepared for the two questions, so neither key was taken and the first binding is
    // still alone.
    EXPECT_EQ(keys.Count(), 1);
    answers.Press(QMessageBox::Yes);
    choose(117, "rbNone");
    EXPECT_EQ(keys.FindShortCut(117, 0), stack);
    // One of the two bindings goes through the store and the other through the form, which leaves
    // none.
    EXPECT_TRUE(keys.DeleteIndex(1));
    grid->selectRow(0);
    form.findChild<QPushButton*>("btnDelete")->click();
    EXPECT_EQ(keys.Count(), 0);
    ASSERT_EQ(grid->rowCount(), 2) << "the window's own keys";
    // F6 is listed under Presets again because the binding that had taken it is gone. These rows
    // are no bindings, which is why Count is 0 while the grid has two.
    EXPECT_EQ(grid->item(0, 1)->text() + grid->item(0, 2)->text(), "F6Presets");
    EXPECT_EQ(grid->item(1, 0)->text() + grid->item(1, 2)->text(), "CtrlPrint");
    EXPECT_EQ(grid->item(0, 0)->flags(), Qt::NoItemFlags);
}
