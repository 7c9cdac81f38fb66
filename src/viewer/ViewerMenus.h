#pragma once

class CommandTable;
class QWidget;
class StudyTabs;
struct ViewerParts;

/// The menus of the menu bar, in order and empty, so that features can already name them.
void AddTopMenus(CommandTable& commands);
/// The commands of the window itself: close, shortcuts, and what the browser does.
void AddWindowCommands(const ViewerParts& parts);
/// The window's first row: menu bar and study tabs.
QWidget* MakeViewerHeader(const CommandTable& commands, StudyTabs* tabs);
