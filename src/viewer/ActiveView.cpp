#include "viewer/ActiveView.h"

#include "imageview/View.h"
#include "viewer/ViewPool.h"

ActiveView::ActiveView(ViewPool& pool) {
    connect(&pool, &ViewPool::ActiveViewChanged, this, &ActiveView::follow);
    follow(pool.ActiveView());
}

void ActiveView::follow(TdView* next) {
    for (const QMetaObject::Connection& connection : std::as_const(connections)) disconnect(connection);
    view = next;
    connections = {connect(view, &TdView::OnFilenameChange, this, &ActiveView::FilenameChanged),
                   connect(view, &TdView::Painted, this, &ActiveView::Painted),
                   connect(view, &TdView::StateChanged, this, &ActiveView::StateChanged),
                   connect(view, &TdView::OnFilenameChange, this, &ActiveView::updateSoon),
                   connect(view, &TdView::StateChanged, this, &ActiveView::updateSoon)};
    emit Changed(view);
    updateSoon();
}

void ActiveView::updateSoon() {
    if (updating) return;
    updating = true;
    QMetaObject::invokeMethod(
        this,
        [this] {
            updating = false;
            emit Updated();
        },
        Qt::QueuedConnection);
}
