#pragma once

class CommandTable;
class TNyToolPanel;

/// Puts the menus into their order, once all features have added their commands. Commands of features to come
/// have their places already; what has none stands above the others.
void ArrangeMenus(const CommandTable& commands);

/// Fills the tool panel with the buttons of the commands that are there.
void AddToolButtons(CommandTable& commands, TNyToolPanel& panel);
