/*
 * Keeps the socket and busy flag of each served association under one mutex, so that another
 * thread can shut down a socket on which its own thread waits. Removing an entry wakes whoever
 * waits for the list to become empty.
 */
#include "ServerLib/OpenAssociations.h"

#include "platform/Sockets.h"

void OpenAssociations::Add(uint32_t id, int socket) {
    std::lock_guard lock(m_mutex);
    m_entries[id] = {socket};
    Sockets::acknowledgeAtOnce(socket);
}

void OpenAssociations::Remove(uint32_t id) {
    std::lock_guard lock(m_mutex);
    m_entries.erase(id);
    m_removed.notify_all();
}

void OpenAssociations::ForgetSocket(uint32_t id) {
    std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(id);
    if (entry == m_entries.end()) return;
    // With -1, EndAll cannot hit a newer socket that got the old number; busy makes EndIdle pass
    // the entry over.
    entry->second.socket = -1;
    entry->second.busy = true;
}

void OpenAssociations::SetBusy(uint32_t id, bool busy) {
    std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(id);
    if (entry == m_entries.end()) return;
    entry->second.busy = busy;
    if (!busy) Sockets::acknowledgeAtOnce(entry->second.socket);
}

void OpenAssociations::EndIdle() {
    std::lock_guard lock(m_mutex);
    for (const auto& [id, entry] : m_entries)
        if (!entry.busy) Sockets::endReading(entry.socket);
}

unsigned OpenAssociations::Count() const {
    std::lock_guard lock(m_mutex);
    return unsigned(m_entries.size());
}

void OpenAssociations::EndAll() {
    std::lock_guard lock(m_mutex);
    for (const auto& [id, entry] : m_entries) Sockets::endAll(entry.socket);
}

bool OpenAssociations::WaitUntilEmpty(std::chrono::milliseconds time) {
    std::unique_lock lock(m_mutex);
    // The condition is tested before waiting, so an empty list gives true at once.
    return m_removed.wait_for(lock, time, [this] { return m_entries.empty(); });
}
