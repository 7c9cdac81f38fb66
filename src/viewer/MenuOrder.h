#pragma once

#include <QString>

class CommandTable;

/// Puts the commands and menus of a main menu in the order that the reader knows. The list also names what
/// other features bring: an entry that the window does not have yet takes no place.
/// Menus: "ools1", "Ansicht1", "Filter1", "ToolPopup1".
void ArrangeMenu(const CommandTable& commands, const QString& menu);
