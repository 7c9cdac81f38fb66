#pragma once

#include <QFrame>

struct DICOMdata;
struct ThumbDrag;
class CommandTable;
class QLabel;
class TdView;
class ViewPool;

/// A small window above the views that keeps one image in sight, usually a localizer, and shows on it where
/// the active view's image lies. It is dragged by its caption and stays inside the views' area; a thumbnail
/// dropped on it brings another image.
///
///   +--------------------------+
///   | Scoutpilot        [u][x] |   imgUpdate: the active view's image; imgCancel: hides the panel
///   +--------------------------+
///   | ScoutPilotdView          |
///   +--------------------------+
class ScoutPanel : public QFrame {
    Q_OBJECT
public:
    ScoutPanel(CommandTable& commands, ViewPool& views);
    ~ScoutPanel() override;

    TdView& View() const { return *ScoutPilotdView; }
    /// The image whose place is drawn.
    void ShowPlaceOf(const DICOMdata& image);
    /// By frame key.
    void ShowImage(const QString& name);
    void KeepScoutPanelInside();

signals:
    void SeriesDropped(const ThumbDrag& series);

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void open();
    void takeActiveImage();
    void savePlace();

    ViewPool& m_views;
    TdView* ScoutPilotdView;
    QLabel* Scoutpilot;
    QPoint m_grabbed;
};
