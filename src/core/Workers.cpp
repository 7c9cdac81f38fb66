#include "core/Workers.h"

#include <QCoreApplication>
#include <atomic>

namespace {
std::atomic<bool> isEnding = false;
}

QThreadPool& Workers() {
    static QThreadPool pool;
    static const bool isAwaited = [] {
        qAddPostRoutine(EndWorkers);
        return true;
    }();
    Q_UNUSED(isAwaited);
    return pool;
}

QThreadPool& PartWorkers() {
    static QThreadPool pool;
    return pool;
}

void EndWorkers() {
    isEnding = true;
    Workers().waitForDone();
    isEnding = false;
}

bool WorkersAreEnding() {
    return isEnding;
}

void PostToUiThread(std::function<void()> function) {
    QMetaObject::invokeMethod(qApp, std::move(function), Qt::QueuedConnection);
}
