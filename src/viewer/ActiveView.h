#pragma once

#include <QList>
#include <QMetaObject>
#include <QObject>

class TdView;
class ViewPool;
struct FrameKey;

/// Sends the signals of the active view only, whichever that is, so one connection is enough. For
/// synchronisers, check marks and the side panels.
class ActiveView : public QObject {
    Q_OBJECT
public:
    explicit ActiveView(ViewPool& pool);

    TdView* View() const { return m_view; }  ///< never null

signals:
    void Changed(TdView* view);          ///< another view has become active
    void FilenameChanged(TdView* view);  ///< another image was asked for; its picture follows
    void Painted(TdView* view, const FrameKey& key);
    void StateChanged(TdView* view);  ///< window, zoom, turn, filter
    /// Sent after the signals above except Painted, once for each turn of the event loop. For check marks and
    /// for enabling commands.
    void Updated();

private:
    void follow(TdView* next);
    void updateSoon();

    TdView* m_view = nullptr;
    QList<QMetaObject::Connection> m_connections;
    bool m_updating = false;
};
