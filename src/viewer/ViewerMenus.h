#pragma once

class CommandTable;
class QWidget;
class StudyTabs;
struct ViewerParts;

/// Adds the empty menus of the menu bar in their order, so that features can name them.
void AddTopMenus(CommandTable& commands);
/// Adds the commands of the window itself: close, shortcuts, and those that the browser carries out.
void AddWindowCommands(const ViewerParts& parts);
/// Makes the window's first row: menu bar and study tabs.
QWidget* MakeViewerHeader(const CommandTable& commands, StudyTabs* tabs);
