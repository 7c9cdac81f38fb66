#pragma once

#include <functional>

class CommandTable;
class HangingProtocols;
class ImageSelection;
class LayoutCommands;
class QWidget;
class SeriesListPopup;
class StudyTabs;
struct ViewerParts;

/// Who puts commands into the menus of the window.
struct ViewerCommandSources {
    const ViewerParts& parts;
    LayoutCommands& layout;
    ImageSelection& selection;
    SeriesListPopup& seriesList;
    HangingProtocols& hanging;
    std::function<void()> close;  ///< the window
};

/// The menus of the menu bar, in order and empty, so that features can already name them.
void AddTopMenus(CommandTable& commands);
/// Fills the menus, each feature in its place.
void AddViewerCommands(const ViewerCommandSources& sources);
/// The window's first row: menu bar and study tabs.
QWidget* MakeViewerHeader(const CommandTable& commands, StudyTabs* tabs);
