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

/// Shows the place under the mouse in the other views of the same frame of reference: they go to the slice
/// with this place and mark the place. The cursor is on while Alt is held and the mouse has moved, or from
/// one click on the tool button to the next.
class Cursor3D : public QObject {
    Q_OBJECT
public:
    Cursor3D(CommandTable& commands, ViewPool& views, StudyModel& studies, SeriesPlacement& placement);

    bool IsOn() const { return m_on; }
    /// Call when Alt was pressed. The cursor waits until the mouse moves, since Alt may be meant for another
    /// window or a menu.
    void Hold();
    void Switch(bool latch);
    /// The mouse has moved in this view or tile. Only the newest place counts.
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
    QPoint m_pointer;                ///< mouse position on the screen
    std::optional<QPoint> m_heldAt;  ///< where the mouse was when Alt went down
    QMetaObject::Connection m_following;
    QPointer<TdView> m_source;  ///< the view or tile under the mouse; null when the tile was deleted
    QTimer Cursor3DTimer;  ///< checks whether Alt is still held, since another window may get its release
    QTimer m_updating;
};
