/*
 * Relays the signals of one view at a time. The constructor and each ActiveViewChanged call
 * follow, which moves the connections to the new view.
 */
#include "viewer/ActiveView.h"

#include "imageview/View.h"
#include "viewer/ViewPool.h"

ActiveView::ActiveView(ViewPool& pool) {
    connect(&pool, &ViewPool::ActiveViewChanged, this, &ActiveView::follow);
    follow(pool.ActiveView());
}

void ActiveView::follow(TdView* next) {
    // Without this, a view that is no longer active would still be relayed, and one activated
    // again would signal twice.
    for (const QMetaObject::Connection& connection : std::as_const(m_connections)) disconnect(connection);
    m_view = next;
    m_connections = {connect(m_view, &TdView::OnFilenameChange, this, &ActiveView::FilenameChanged),
                     connect(m_view, &TdView::Painted, this, &ActiveView::Painted),
                     connect(m_view, &TdView::StateChanged, this, &ActiveView::StateChanged),
                     connect(m_view, &TdView::OnFilenameChange, this, &ActiveView::updateSoon),
                     connect(m_view, &TdView::StateChanged, this, &ActiveView::updateSoon)};
    emit Changed(m_view);
    updateSoon();
}

void ActiveView::updateSoon() {
    if (m_updating) return;
    m_updating = true;
    QMetaObject::invokeMethod(
        this,
        [this] {
            // Cleared before the signal, so that a change made by a receiver queues another
            // Updated.
            m_updating = false;
            emit Updated();
        },
        Qt::QueuedConnection);
}
