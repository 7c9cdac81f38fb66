#pragma once

#include <QList>
#include <QMetaObject>
#include <QObject>

class TdView;
class ViewPool;
struct FrameKey;

/// Follows the active view: whoever depends on it connects here once and hears nothing of the other views.
/// When another view becomes active, the old one is let go. For synchronisers, check marks, the side panels.
class ActiveView : public QObject {
    Q_OBJECT
public:
    explicit ActiveView(ViewPool& pool);

    TdView* View() const { return m_view; }  ///< never null

signals:
    void Changed(TdView* view);          ///< another view is the active one
    void FilenameChanged(TdView* view);  ///< another image was asked for; its picture follows
    void Painted(TdView* view, const FrameKey& key);
    void StateChanged(TdView* view);  ///< window, zoom, turn, filter
    /// Any of these, gathered within one turn of the event loop: for check marks and what is enabled.
    void Updated();

private:
    void follow(TdView* next);
    void updateSoon();

    TdView* m_view = nullptr;
    QList<QMetaObject::Connection> m_connections;
    bool m_updating = false;
};
