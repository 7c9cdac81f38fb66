#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <string>
#include <thread>

/// The worker threads that one owner has started. The list is changed and read by one thread only.
class DcmThreadList {
public:
    DcmThreadList() = default;
    /// Waits for every thread that is left.
    ~DcmThreadList();
    DcmThreadList(const DcmThreadList&) = delete;
    DcmThreadList& operator=(const DcmThreadList&) = delete;

    /// Runs `work` in a new thread, which frees the logging library's data of this thread at its end.
    /// Throws std::system_error when no thread can be started.
    void Add(std::function<void()> work, const std::string& name = {});
    void RemoveFinished();
    /// Waits for every thread and removes it.
    void CleanUp();
    unsigned Count() const { return unsigned(m_threads.size()); }
    unsigned CountByName(const std::string& name) const;

private:
    struct Entry {
        std::string name;
        std::atomic<bool> finished = false;
        std::thread thread;
    };
    std::list<Entry> m_threads;
};
