#pragma once

class CommandTable;
class TNyToolPanel;

/// Puts the entries of the menus into order. Call after all features have added their commands. Entries
/// without a place in the order are above the others.
void ArrangeMenus(const CommandTable& commands);

/// Fills the tool panel with the buttons of the commands that are there.
void AddToolButtons(CommandTable& commands, TNyToolPanel& panel);
