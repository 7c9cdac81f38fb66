#pragma once

#include <QList>
#include <QMetaObject>
#include <QObject>

class TdView;
class ViewPool;
struct FrameKey;

/// Passes on the signals of whichever view is active, so that synchronisers, check marks and side panels need
/// only one connection.
class ActiveView : public QObject {
    Q_OBJECT
public:
    explicit ActiveView(ViewPool& pool);

    TdView* View() const { return m_view; }  ///< never null

signals:
    void Changed(TdView* view);          ///< another view has become active
    void FilenameChanged(TdView* view);  ///< another image was chosen for the view, but is not painted yet
    void Painted(TdView* view, const FrameKey& key);
    void StateChanged(TdView* view);  ///< the view's window, zoom, turn or filter has changed
    /// Sent by the event loop, once after one or several of the signals above, so that check marks and
    /// commands are updated only once. Painted does not count.
    void Updated();

private:
    void follow(TdView* next);
    void updateSoon();

    TdView* m_view = nullptr;
    QList<QMetaObject::Connection> m_connections;
    bool m_updating = false;
};
