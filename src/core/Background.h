#pragma once

#include <QFutureWatcher>
#include <QObject>
#include <QtConcurrent>
#include <type_traits>
#include <utility>

#include "core/Workers.h"

/// Does `work` in another thread and hands its result to `use` in the thread of `owner`, which calls this.
/// When the owner has gone by then, nobody is told. QFuture::then() with a context is no substitute: it looks
/// for the context in the other thread, while that may be deleting itself. Rooms that include this link
/// Qt6::Concurrent.
template <class Work, class Use>
void RunInBackground(QObject* owner, Work work, Use use, QThreadPool* pool = &Workers()) {
    using Result = std::invoke_result_t<Work>;
    auto* watcher = new QFutureWatcher<Result>(owner);
    QObject::connect(watcher, &QFutureWatcherBase::finished, owner,
                     [watcher, use = std::move(use)]() mutable {
                         watcher->deleteLater();
                         use(watcher->result());
                     });
    watcher->setFuture(QtConcurrent::run(pool, std::move(work)));
}
