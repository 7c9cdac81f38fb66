#pragma once

#include <QObject>

class CommandTable;
class ImageSteps;
class ScoutLines;
class SliceSync;
class TSidePanel;
class ViewCommands;
class ViewPool;

/// The five modes of the side bar: how the views work together. Exactly one is on; marks of synchronised
/// views stay until "Off".
class SideBarModes : public QObject {
    Q_OBJECT
public:
    enum Mode { Sync, Bind, Scope, Lines, Off };

    SideBarModes(CommandTable& commands, ViewPool& views, SliceSync& sync, ScoutLines& lines,
                 ImageSteps& steps, ViewCommands& viewCommands);

    /// Adds the modes' buttons; the panel tells by them what was chosen.
    void Fill(TSidePanel& LeftBar);

private:
    void choose(int next);

    CommandTable& m_commands;
    ViewPool& m_views;
    SliceSync& m_sync;
    ScoutLines& m_lines;
    ImageSteps& m_steps;
    ViewCommands& m_viewCommands;
    int m_mode = Off;
};
