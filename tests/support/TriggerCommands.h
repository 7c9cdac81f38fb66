#pragma once

#include <gtest/gtest.h>

#include <QPointer>

#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"

/// Triggers every enabled command of a window, in order of addition, except those named, such as the one that
/// closes the window. Messages, file dialogs and modal forms are answered with their defaults. Fails for each
/// command that throws. Returns the names of the commands that ran.
inline QStringList TriggerEveryCommand(CommandTable& table, const QStringList& except = {}) {
    QStringList ran;
    const QPointer<CommandTable> alive(&table);
    for (QAction* action : table.All()) {
        if (!alive) {
            ADD_FAILURE() << "the window is gone after " << ran.last().toStdString();
            return ran;
        }
        table.Refresh();
        const QString name = action->objectName();
        if (!action->isEnabled() || except.contains(name)) continue;
        const PreparedAnswers defaults;
        ran << name;
        EXPECT_NO_THROW(action->trigger()) << name.toStdString();
    }
    return ran;
}
