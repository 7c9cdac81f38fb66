#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>

/// The associations that are being served, with their sockets: a thread that waits for its peer cannot look
/// at a stop request, but it wakes when its socket is shut down. Every operation may be called from any
/// thread.
class OpenAssociations {
public:
    void Add(uint32_t id, int socket);
    void Remove(uint32_t id);
    /// Call before the socket is closed, since its number may then belong to another socket. The association
    /// stays in the list until Remove.
    void ForgetSocket(uint32_t id);
    /// `busy`: a command has been received and is not answered yet.
    void SetBusy(uint32_t id, bool busy);

    /// Ends the associations that wait for a command.
    void EndIdle();
    unsigned Count() const;
    /// Ends all associations, whatever they are doing.
    void EndAll();
    /// False when some associations were still open after this time.
    bool WaitUntilEmpty(std::chrono::milliseconds time);

private:
    struct Entry {
        int socket;
        bool busy = false;
    };
    mutable std::mutex m_mutex;
    std::condition_variable m_removed;
    std::map<uint32_t, Entry> m_entries;
};
