#pragma once

#include <QObject>

#include "dicom/Frames.h"
#include "picture/ViewMarks.h"

class ActiveView;
class CommandTable;
class ScoutPanel;
class SeriesPlacement;
class ViewPool;

/// Draws the place of the active view's image as lines in the other views, and owns the menu for their mode
/// and thickness, which hold for all views.
class ScoutLines : public QObject {
    Q_OBJECT
public:
    ScoutLines(CommandTable& commands, ViewPool& views, ActiveView& active, SeriesPlacement& placement,
               ScoutPanel& panel);

    void SetActive(bool on);
    /// Draws the lines anew, or takes them away.
    void Draw();

private:
    void addCommands(CommandTable& commands);
    void setMode(int mode);
    void setThickness(int pixels);
    void applySettings();
    void imageChanged();

    ViewPool& m_views;
    ActiveView& m_active;
    ScoutPanel& m_panel;
    FrameKey m_drawn;
    bool m_on = false;
};
