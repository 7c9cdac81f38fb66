#pragma once

#include <QObject>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "picture/ViewState.h"

/// Reads pictures in a few worker threads, one loader for the whole program. Views ask for what they want to
/// show and for what they may want next. Each picture is announced once, in the UI thread, to all.
class FrameLoader : public QObject {
    Q_OBJECT
public:
    /// The program's loader; it ends with its last holder. UI thread.
    static std::shared_ptr<FrameLoader> Shared();
    ~FrameLoader() override;  ///< waits for the frames that are being decoded

    enum class Urgency { Shown, Ahead };
    /// Asking again for the same picture costs nothing; the higher urgency counts.
    void Request(const void* asker, const FrameKey& key, Urgency urgency);
    /// Drops the requests that only this asker has made and no worker has begun.
    void Forget(const void* asker, Urgency urgency);

signals:
    /// `key` names the picture asked for; the image names the frame that the file really has.
    void Loaded(const FrameKey& key, const LoadedImagePtr& image);

private:
    struct Job {
        FrameKey key;
        Urgency urgency;
        std::set<const void*> askers;
    };
    FrameLoader();
    void work(const std::stop_token& stop, Urgency least);

    std::mutex m_mutex;  ///< guards jobs and running
    std::condition_variable_any m_wake;
    std::vector<Job> m_jobs;  ///< in the order of asking
    std::vector<FrameKey> m_running;
    std::vector<std::jthread> m_threads;
};
