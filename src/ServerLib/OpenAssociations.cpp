#include "ServerLib/OpenAssociations.h"

#include <algorithm>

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

bool OpenAssociations::ForgetSocket(uint32_t id) {
    std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(id);
    if (entry == m_entries.end()) return false;
    entry->second.socket = -1;
    entry->second.busy = true;
    return entry->second.isEnding;
}

void OpenAssociations::SetBusy(uint32_t id, bool busy) {
    std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(id);
    if (entry == m_entries.end()) return;
    entry->second.busy = busy;
    entry->second.since = std::chrono::steady_clock::now();
    if (!busy) Sockets::acknowledgeAtOnce(entry->second.socket);
}

void OpenAssociations::EndIdle() {
    std::lock_guard lock(m_mutex);
    for (const auto& [id, entry] : m_entries)
        if (!entry.busy) Sockets::endReading(entry.socket);
}

bool OpenAssociations::EndLongestIdle() {
    std::lock_guard lock(m_mutex);
    auto longest = m_entries.end();
    for (auto entry = m_entries.begin(); entry != m_entries.end(); ++entry)
        if (!entry->second.busy &&
            (longest == m_entries.end() || entry->second.since < longest->second.since))
            longest = entry;
    constexpr std::chrono::seconds pauseOfSenders(5);
    if (longest == m_entries.end() ||
        std::chrono::steady_clock::now() - longest->second.since < pauseOfSenders)
        return false;
    Sockets::endReading(longest->second.socket);
    // Busy with its end: the next one asks somebody else to go.
    longest->second.busy = longest->second.isEnding = true;
    return true;
}

unsigned OpenAssociations::Count() const {
    std::lock_guard lock(m_mutex);
    return unsigned(std::count_if(m_entries.begin(), m_entries.end(),
                                  [](const auto& entry) { return !entry.second.isEnding; }));
}

void OpenAssociations::EndAll() {
    std::lock_guard lock(m_mutex);
    for (const auto& [id, entry] : m_entries) Sockets::endAll(entry.socket);
}

bool OpenAssociations::WaitUntilEmpty(std::chrono::milliseconds time) {
    std::unique_lock lock(m_mutex);
    return m_removed.wait_for(lock, time, [this] { return m_entries.empty(); });
}
