#pragma once

#include <QObject>

#include "viewer/display/WindowPresets.h"

class CommandTable;
class QAction;
class QMenu;
class TNyForm;
class TWinSettingsDialog;
class ToolSet;
class ViewDisplay;
class ViewPool;
struct ViewerParts;

/// Sets the window by a click or a digit: the user's presets, auto contrast, the window of a region, and the
/// file's own. The menu is at the window tool, in the main menu and in the context menu.
class WindowLevels : public QObject {
    Q_OBJECT
public:
    explicit WindowLevels(const ViewerParts& parts);

    /// Applies the preset at this place of the list, from 0. False when there is none, when its numbers
    /// cannot be read, and when the picture is not grey.
    bool ApplyWindowPreset(int index);
    void BuildWindowLevelPopup();

private:
    void addCommands(CommandTable& commands);
    bool hasGreyPicture() const;
    /// The display of the active view or, with the scope "Image", of its active tile.
    ViewDisplay& meant() const;
    void enablePresets();
    void autoContrast();
    void editPresets();

    ViewPool& m_views;
    ToolSet& m_tools;
    TNyForm& m_window;
    QMenu* WindowLevelPopup;
    QAction* m_before;  ///< the presets are above this entry
    TWinSettingsDialog* m_dialog;
};
