#include "ServerLib/OpenAssociations.h"

#include <sys/socket.h>

void OpenAssociations::Add(uint32_t id, int socket) {
    std::lock_guard lock(m_mutex);
    m_entries[id] = {socket};
}

void OpenAssociations::Remove(uint32_t id) {
    std::lock_guard lock(m_mutex);
    m_entries.erase(id);
    m_removed.notify_all();
}

void OpenAssociations::SetBusy(uint32_t id, bool busy) {
    std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(id);
    if (entry != m_entries.end()) entry->second.busy = busy;
}

void OpenAssociations::EndIdle() {
    std::lock_guard lock(m_mutex);
    for (const auto& [id, entry] : m_entries)
        if (!entry.busy) shutdown(entry.socket, SHUT_RD);
}

void OpenAssociations::EndAll() {
    std::lock_guard lock(m_mutex);
    for (const auto& [id, entry] : m_entries) shutdown(entry.socket, SHUT_RDWR);
}

bool OpenAssociations::WaitUntilEmpty(std::chrono::milliseconds time) {
    std::unique_lock lock(m_mutex);
    return m_removed.wait_for(lock, time, [this] { return m_entries.empty(); });
}
