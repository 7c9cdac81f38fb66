#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <string>

/// What this server has learnt of the nodes that it forwards to. Any thread may call; all is forgotten at the
/// server's end.
class KnownNodes {
public:
    void SetTaken(const std::string& node, const std::string& sopInstance) {
        const std::lock_guard lock(m_mutex);
        const Clock::time_point now = Clock::now();
        if (now > m_nextCleaning) {
            std::erase_if(m_taken, [&](const auto& entry) { return now - entry.second > memory; });
            m_nextCleaning = now + memory / 10;
        }
        m_taken[{node, sopInstance}] = now;
    }
    /// Whether the node has taken this object within the last hour. Two servers that forward to each other
    /// would otherwise never end.
    bool HasTaken(const std::string& node, const std::string& sopInstance) const {
        const std::lock_guard lock(m_mutex);
        const auto entry = m_taken.find({node, sopInstance});
        return entry != m_taken.end() && Clock::now() - entry->second <= memory;
    }

    /// True when it was not known yet that the node does not take this kind of object.
    bool LearnRefused(const std::string& node, const std::string& sopClass) {
        const std::lock_guard lock(m_mutex);
        return m_refused.insert({node, sopClass}).second;
    }

private:
    using Clock = std::chrono::steady_clock;
    using Entry = std::pair<std::string, std::string>;
    static constexpr std::chrono::minutes memory{60};

    mutable std::mutex m_mutex;
    std::map<Entry, Clock::time_point> m_taken;
    std::set<Entry> m_refused;
    Clock::time_point m_nextCleaning;
};
