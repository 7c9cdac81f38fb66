/*
 * Edits the tool panel through the widgets of its dialog and compares the button names on the
 * panel with an expected list. `edit` registers a test's steps as the prepared answer and then
 * triggers the command, so the steps run while the dialog is shown, before `edit` returns. Changes
 * reach the panel at once, which lets `bar()` be checked between two clicks, but they outlast the
 * next opening of a study only after being saved.
 */
#include <QListWidget>
#include <QPushButton>
#include <QToolButton>

#include "ViewerInstallation.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"
#include "ui/PreparedAnswers.h"

namespace {

// The reader arranges his tool panel.
class ToolBar : public ViewerInstallation {
protected:
    void edit(const std::function<void()>& work) {
        PreparedAnswers answers;
        answers.Use([&](QDialog& shown) {
            // The helpers below reach the dialog through this pointer, so they may be called only
            // from within `work`.
            dialog = &shown;
            work();
            return shown.result();
        });
        form->Commands()->Refresh();
        form->Commands()->Find("oolsSelection1")->trigger();
        // `value(0)` gives an empty string when no dialog was asked for, so that case fails here
        // instead of reading past the end.
        EXPECT_EQ(answers.Asked().value(0), "ToolButtonsForm");
    }
    void chooseTool(const QString& name) {
        auto* tools = dialog->findChild<QListWidget*>("lvTools");
        // Compares the name stored with the item, not its visible text. A missing name is
        // reported, but the steps go on with the old choice.
        for (int row = 0; row < tools->count(); ++row)
            if (tools->item(row)->data(Qt::UserRole) == name) return tools->setCurrentRow(row);
        ADD_FAILURE() << "no such tool: " << name.toStdString();
    }
    void chooseSlot(int slot) { dialog->findChild<QListWidget*>("lvToolBar")->setCurrentRow(slot); }
    // False when the button is greyed.
    bool click(const char* name) {
        auto* button = dialog->findChild<QAbstractButton*>(name);
        // Read before the click, which may itself grey the button, as removing the last but one
        // tool does.
        const bool possible = button->isEnabled();
        button->click();
        return possible;
    }
    QStringList bar() {
        QStringList names;
        for (int i = 0; i < Parts().toolPanel.NumberOfVisibleButtons(); ++i)
            names << Parts().toolPanel.GetBtnName(i);
        return names;
    }

    QDialog* dialog = nullptr;
};

}  // namespace

TEST_F(ToolBar, ADoubleClickBesideItsButtonsOpensTheEditor) {
    Open({Study("Patient", {"A"})});
    TNyToolPanel& panel = Parts().toolPanel;
    panel.SetNumberOfVisibleButtons(2);
    QToolButton* disabled = panel.GetBtnObj(1);
    disabled->setEnabled(false);
    PreparedAnswers answers;
    // Neither a working button nor a greyed one counts as a place beside the buttons.
    for (QWidget* tool : {panel.GetBtnObj(0), disabled}) DoubleClick(tool, tool->rect().center());
    EXPECT_EQ(answers.Asked(), QStringList());
    DoubleClick(&panel, {5, 5});
    EXPECT_EQ(answers.Asked(), QStringList("ToolButtonsForm"));
}

TEST_F(ToolBar, AFullBarReplacesAndOneWithRoomGrows) {
    QStringList wanted = bar();
    // Twelve is a full bar here, which is why the first insertion replaces slot 3 and the length
    // stays the same.
    ASSERT_EQ(wanted.size(), 12);
    ASSERT_FALSE(wanted.contains("AngleBtn"));
    edit([&] {
        chooseTool("AngleBtn");
        chooseSlot(3);
        EXPECT_TRUE(click("btnInsert"));
        wanted[3] = "AngleBtn";
        EXPECT_EQ(bar(), wanted);
        chooseSlot(5);
        EXPECT_FALSE(click("btnInsert")) << "it stands there already";

        // Eleven tools leave room, so the next insertion at slot 0 pushes the others right and
        // makes twelve again.
        EXPECT_TRUE(click("btnRemove"));
        wanted.removeAt(5);
        EXPECT_EQ(bar(), wanted);
        chooseTool("ModifyBtn");
        chooseSlot(0);
        EXPECT_TRUE(click("btnInsert"));
        wanted.prepend("ModifyBtn");
        EXPECT_EQ(bar(), wanted);
    });
}

TEST_F(ToolBar, ToolsMoveAndTheLastOneStays) {
    QStringList wanted = bar();
    edit([&] {
        chooseSlot(0);
        EXPECT_FALSE(click("btnLeft"));
        EXPECT_TRUE(click("btnRight"));
        // No slot is chosen in between: the choice travels with the tool, so two clicks take A, B,
        // C to B, C, A.
        EXPECT_TRUE(click("btnRight"));
        wanted.move(0, 2);
        EXPECT_EQ(bar(), wanted);
        chooseSlot(11);
        EXPECT_FALSE(click("btnRight"));

        while (click("btnRemove")) wanted.removeLast();
        // The loop takes away the last tool until the remove button is grey. From twelve tools
        // that is eleven rounds, with the choice moving to the new last one each time.
        EXPECT_EQ(bar().size(), 1);
    });
}

TEST_F(ToolBar, WhatCannotBeUsedCannotBeInserted) {
    const QStringList before = bar();
    edit([&] {
        chooseTool("DictateBtn");  // no dictation program is installed
        EXPECT_FALSE(click("btnInsert"));
    });
    EXPECT_EQ(bar(), before);
    edit([&] {
        chooseTool("CalibrateBtn");  // grey only because no image is open
        EXPECT_TRUE(click("btnInsert"));
    });
}

TEST_F(ToolBar, TheSavedOneComesBack) {
    const QStringList before = bar();
    edit([&] {
        chooseSlot(2);
        click("btnRemove");
    });
    EXPECT_NE(bar(), before);
    // Opening a study puts the stored arrangement back, which drops the unsaved removal.
    Open({Study("Patient", {"A"})});
    EXPECT_EQ(bar(), before) << "not saved";

    QStringList wanted = before;
    wanted.removeAt(2);
    edit([&] {
        chooseSlot(2);
        click("btnRemove");
        click("SaveasDefault1");
        EXPECT_EQ(dialog->result(), QDialog::Accepted);
    });
    // The old window and its panel are gone, so the shorter bar can only come from what was saved.
    MakeWindow();
    EXPECT_EQ(bar(), wanted);
}
