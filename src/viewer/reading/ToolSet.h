#pragma once

#include <QObject>
#include <functional>

#include "picture/MouseTool.h"

class CommandTable;
class TdView;
class TNyForm;
class ViewPool;

/// A mouse tool as the reader chooses it: its number in the views, and the way in which it works.
struct ToolChoice {
    enum Way {
        Usual,
        AllAlike,   ///< one window for all images
        WithWheel,  ///< the wheel zooms, too
        FromPoint   ///< distance from a point, not between two lines
    };
    int tool = MouseTool::Stack;  ///< a MouseTool, or the number of a Measurement
    Way way = Usual;
    bool operator==(const ToolChoice&) const = default;
};

/// The mouse tools, of which exactly one is chosen, for all views at once. Menus, tool bar, context menu and
/// keys show and choose the same commands.
class ToolSet : public QObject {
    Q_OBJECT
public:
    /// `window` is the owner of messages.
    ToolSet(CommandTable& commands, ViewPool& views, TNyForm& window);

    int Current() const { return Chosen().tool; }
    ToolChoice Chosen() const;
    /// Without effect when there is no such tool.
    void Choose(const ToolChoice& choice);
    /// Chooses a tool by its number alone. A tool that is chosen already keeps its way. WindowFromRegion can
    /// be used once; then the former tool is chosen again.
    void Choose(int tool);
    void StartCalibration();
    /// Call when a view was pressed. Tells the reader when the chosen tool cannot work on its picture.
    void Pressed(TdView* view);
    void TellNoRegions() const;  ///< says that colour images take no regions

    /// Whether the window "Magnifier" is open, which replaces the magnifier tool.
    std::function<bool()> MagnifierWindowIsOpen;

private:
    void choose(int index);
    void addMagnifierCommands();
    void gestureEnded();
    void windowTaken();
    void endCalibration();

    CommandTable& m_commands;
    ViewPool& m_views;
    TNyForm& m_window;
    int m_chosen = 0;            ///< place in the table of tools
    bool m_takesWindow = false;  ///< WindowFromRegion is in use, instead of m_chosen
    bool m_calibrating = false;
};
