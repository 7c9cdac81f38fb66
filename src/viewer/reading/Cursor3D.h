#pragma once

#include <QObject>
#include <QPoint>
#include <QPointer>
#include <QTimer>
#include <optional>

class CommandTable;
class StudyModel;
class SeriesPlacement;
class TdView;
class ViewPool;

/// While it is on, the other views that share the patient's position with the image under the mouse go to the
/// slice at the pointed place and mark it there, and follow when another image comes under the mouse. On
/// while Alt is held and the mouse has been dragged with it, or until the tool button is pressed again.
class Cursor3D : public QObject {
    Q_OBJECT
public:
    Cursor3D(CommandTable& commands, ViewPool& views, StudyModel& studies, SeriesPlacement& placement);

    bool IsOn() const { return m_on; }
    /// Alt went down: for another window or a menu, unless the mouse moves.
    void Hold();
    void Switch(bool latch);
    /// The mouse is over this view, or one of its tiles. Only the newest place counts.
    void PointerMoved(TdView* part, QPoint onScreen);

signals:
    void Switched(bool on);

private:
    void start();
    void stop();
    void follow(TdView* part);
    void updateSoon();
    void Update3DCursor();
    void showIn(TdView* view, const TdView& source);

    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    bool m_on = false, m_latched = false;
    QPoint m_pointer;                ///< on the screen
    std::optional<QPoint> m_heldAt;  ///< where the mouse was when Alt went down
    QMetaObject::Connection m_following;
    QPointer<TdView> m_source;  ///< under the mouse; a tile goes when its view is tiled anew
    QTimer Cursor3DTimer;       ///< asks whether Alt is still down: its release may go to another window
    QTimer m_updating;
};
