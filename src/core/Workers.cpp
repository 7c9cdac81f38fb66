#include "core/Workers.h"

#include <QCoreApplication>
#include <atomic>

namespace {
std::atomic<bool> isEnding = false;
}

QThreadPool& Workers() {
    static QThreadPool pool;
    static const bool isAwaited = [] {
        // The library for mails reads addresses by recursion, and a sender can nest them as he likes.
        pool.setStackSize(128 << 20);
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
