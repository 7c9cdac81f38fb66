/*
 * Reads requested frames in two to four worker threads and announces each result through Loaded.
 * Request() queues a job or adds the asker to a waiting one; work() takes the most urgent job,
 * notes its key as running, reads without holding the lock and posts the signal to the loader's
 * thread.
 */
#include "picture/pixels/FrameLoader.h"

#include <algorithm>

#include "picture/pixels/ImageReader.h"

std::shared_ptr<FrameLoader> FrameLoader::Shared() {
    // Weak, so that this variable does not keep the loader alive. A call after its end starts a
    // new one.
    static std::weak_ptr<FrameLoader> present;
    std::shared_ptr<FrameLoader> loader = present.lock();
    if (!loader) {
        loader.reset(new FrameLoader);
        present = loader;
    }
    return loader;
}

FrameLoader::FrameLoader() {
    // The number of hardware threads may be reported as 0, which gives 2 workers; 6 gives 3 and 16
    // gives 4.
    const int count = std::clamp(int(std::thread::hardware_concurrency()) / 2, 2, 4);
    // One worker reads nothing ahead, so that a jump to another image need not wait for the others.
    for (int i = 0; i < count; ++i)
        m_threads.emplace_back([this, least = i == 0 ? Urgency::Shown : Urgency::Ahead](
                                   const std::stop_token& stop) { work(stop, least); });
}

FrameLoader::~FrameLoader() {
    // All are told to stop before the first is joined, so that they finish side by side.
    for (std::jthread& thread : m_threads) thread.request_stop();
    m_threads.clear();
}

void FrameLoader::Request(const void* asker, const FrameKey& key, Urgency urgency) {
    {
        const std::lock_guard lock(m_mutex);
        // The running read will be announced to all, this asker included.
        if (std::find(m_running.begin(), m_running.end(), key) != m_running.end()) return;
        const auto job =
            std::find_if(m_jobs.begin(), m_jobs.end(), [&](const Job& j) { return j.key == key; });
        if (job == m_jobs.end()) {
            m_jobs.push_back({key, urgency, {asker}});
        } else {
            job->askers.insert(asker);
            job->urgency = std::min(job->urgency, urgency);
        }
    }
    // Waking a single thread could hit the worker that leaves Ahead jobs alone, and the job would
    // wait.
    m_wake.notify_all();
}

void FrameLoader::Forget(const void* asker, Urgency urgency) {
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_jobs, [&](Job& job) {
        // The asker is removed only from jobs of this urgency, and a job goes when no other asker
        // is left.
        return job.urgency == urgency && job.askers.erase(asker) && job.askers.empty();
    });
}

void FrameLoader::work(const std::stop_token& stop, Urgency least) {
    ImageReader reader;
    std::unique_lock lock(m_mutex);
    const auto next = [this] {
        // Of equally urgent jobs the first is found, so they are served in the order of asking.
        return std::min_element(m_jobs.begin(), m_jobs.end(),
                                [](const Job& a, const Job& b) { return a.urgency < b.urgency; });
    };
    const auto hasWork = [&] { return !m_jobs.empty() && next()->urgency <= least; };
    while (m_wake.wait(lock, stop, hasWork) && !stop.stop_requested()) {
        const auto job = next();
        const FrameKey key = job->key;
        m_jobs.erase(job);
        m_running.push_back(key);
        lock.unlock();
        const LoadedImagePtr image = reader.Read(key);
        lock.lock();
        std::erase(m_running, key);
        QMetaObject::invokeMethod(
            this, [this, key, image] { emit Loaded(key, image); }, Qt::QueuedConnection);
    }
}
