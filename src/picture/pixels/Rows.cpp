#include "picture/pixels/Rows.h"

#include <QSemaphore>
#include <QThreadPool>
#include <algorithm>
#include <atomic>

namespace {

// Keeps its threads, since starting them anew for each picture costs as much as the picture. Nobody but
// ForRows uses them, so none ever waits for another.
QThreadPool& rowThreads() {
    static QThreadPool pool;
    static const bool isSetUp = [] {
        pool.setMaxThreadCount(std::max(1, QThread::idealThreadCount() - 1));
        pool.setExpiryTimeout(-1);
        return true;
    }();
    Q_UNUSED(isSetUp);
    return pool;
}

}  // namespace

void ForRows(int first, int last, const std::function<void(int begin, int end)>& work) {
    constexpr int band = 64;
    std::atomic<int> next{first};
    const auto run = [&] {
        for (int top = next.fetch_add(band); top < last; top = next.fetch_add(band))
            work(top, std::min(top + band, last));
    };
    QSemaphore done;
    int helpers = 0;
    // Threads that are busy with another picture are not waited for: the caller does the rows itself.
    while (helpers < (last - first - 1) / band && rowThreads().tryStart([&] {
        run();
        done.release();
    }))
        ++helpers;
    run();
    done.acquire(helpers);
}
