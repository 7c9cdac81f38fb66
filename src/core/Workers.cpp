#include "core/Workers.h"

#include <QCoreApplication>

QThreadPool& Workers() {
    static QThreadPool pool;
    static const bool isAwaited = [] {
        qAddPostRoutine([] { pool.waitForDone(); });
        return true;
    }();
    Q_UNUSED(isAwaited);
    return pool;
}

QThreadPool& PartWorkers() {
    static QThreadPool pool;
    return pool;
}
