#pragma once

#include <QObject>
#include <QTimer>

#include "viewer/ViewerParts.h"

class ThumbnailPanel;
class ViewerFrame;

/// Commands that divide the window: the grid of views, one monitor or two, the bars, the size of the
/// thumbnails, and automatic layouts.
class LayoutCommands : public QObject {
    Q_OBJECT
public:
    LayoutCommands(const ViewerParts& parts, ViewerFrame& frame, ThumbnailPanel& thumbs);

    /// Gives the new window the bars and grids of the settings.
    void RestoreWindowState();
    void SaveWindowState();
    /// Shows the hidden window: over two monitors when the settings say so and both are connected.
    void ShowWindow();

private:
    void addGrids();
    void addThumbnails();
    void addBars();
    void addMonitors();
    void addAutomatic();
    void watchMonitors();
    void followMonitors();
    void followDesktop(Qt::WindowState state);

    void fixBars();
    void setPreviewBarSize(int height);
    void setDualMonitor(bool on);
    void followMouse();

    const ViewerParts m_parts;
    ViewerFrame& m_frame;
    ThumbnailPanel& m_thumbs;
    QTimer m_monitorsChanged;
};
