/*
 * Turns a list of command names into buttons. The actions stay those of the CommandTable, so a
 * button follows its action's state.
 */
#include "ui/controls/ToolBar.h"

#include <QToolButton>

#include "ui/CommandTable.h"

TToolBar::TToolBar(const CommandTable& commands, const QStringList& names, QWidget* parent)
    : QToolBar(parent) {
    setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    setIconSize({24, 24});
    setMovable(false);
    // Otherwise a right click would reach the main window, whose menu can hide tool bars.
    setContextMenuPolicy(Qt::PreventContextMenu);
    for (const QString& name : names) {
        if (name.isEmpty()) {
            addSeparator();
            continue;
        }
        QAction* action = commands.Find(name);
        Q_ASSERT_X(action, "TToolBar", qPrintable(name));
        addAction(action);
        auto* button = qobject_cast<QToolButton*>(widgetForAction(action));
        button->setObjectName(name);
        button->setFocusPolicy(Qt::TabFocus);
    }
    // Comes after the loop, as SetButtonSize() reaches only buttons that exist already.
    SetButtonSize(57);
}

void TToolBar::SetButtonSize(int ToolButtonSize) {
    for (auto* button : findChildren<QToolButton*>(QString(), Qt::FindDirectChildrenOnly))
        button->setMinimumWidth(ToolButtonSize);
}
