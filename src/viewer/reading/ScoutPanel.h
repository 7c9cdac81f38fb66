#pragma once

#include <QFrame>
#include <QHash>

struct DICOMdata;
struct ThumbDrag;
class ActiveView;
class CommandTable;
class QLabel;
class StudyModel;
class TdView;
class ViewPool;

/// A small window above the views that keeps one image in sight, usually a localizer, and shows on it where
/// the active view's image lies. Each study has its own image: at first that of the active view, then the one
/// chosen for it. The panel is dragged by its caption and stays inside the views' area; a thumbnail dropped
/// on it brings another image.
///
///   +--------------------------+
///   | Scoutpilot        [u][x] |   imgUpdate: the active view's image; imgCancel: hides the panel
///   +--------------------------+
///   | ScoutPilotdView          |
///   +--------------------------+
class ScoutPanel : public QFrame {
    Q_OBJECT
public:
    ScoutPanel(CommandTable& commands, ViewPool& views, const ActiveView& active, const StudyModel& studies);
    ~ScoutPanel() override;

    TdView& View() const { return *ScoutPilotdView; }
    /// Draws on the panel's image where `image` lies.
    void ShowPlaceOf(const DICOMdata& image);
    /// Chooses the image for the active study, by its frame key.
    void ChooseImage(const QString& name);
    /// Call when the studies are closed: forgets all images and hides the panel.
    void Clear();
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
    void showChosen();
    void load(const QString& name);
    void savePlace();

    ViewPool& m_views;
    const StudyModel& m_studies;
    QHash<QString, QString> m_chosen;  ///< the image of each study, by its frame key
    TdView* ScoutPilotdView;
    QLabel* Scoutpilot;
    QPoint m_grabbed;
};
