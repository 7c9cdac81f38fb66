#pragma once

class CommandTable;
class TNyToolPanel;

/// Puts the entries of the menus into order. Call after all features have added their commands. Entries
/// without a place in the order are above the others.
void ArrangeMenus(const CommandTable& commands);

/// Gives the tool panel a button for each tool that has a command.
void AddToolButtons(CommandTable& commands, TNyToolPanel& panel);
