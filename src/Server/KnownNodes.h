#pragma once

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "Server/DcmStoreSCU.h"

/// What this server has learnt about the nodes that it forwards to. So an object does not circle for ever
/// between two servers that forward to each other. All is forgotten when the server ends. May be used from
/// any thread.
class KnownNodes {
public:
    void SetTaken(const std::string& node, const RoutedFile& file) {
        const std::lock_guard lock(m_mutex);
        m_taken.Add({node, file.sopInstance});
        m_sent.Add({node, file.sentInstance});
    }
    /// Whether the node has taken this object ten times without an hour's pause: no device sends it so often.
    bool HasEnough(const std::string& node, const RoutedFile& file) const {
        const std::lock_guard lock(m_mutex);
        return m_taken.Count({node, file.sopInstance}) >= 10;
    }
    /// Whether the object is a copy of one that the node has got from here within the last hour. This server
    /// can have made the copy for the node, or another server has made it since.
    bool HasTakenCopy(const std::string& node, const RoutedFile& file) const {
        const std::lock_guard lock(m_mutex);
        const Entry copy{node, file.sopInstance};
        return (m_sent.Count(copy) > 0 && m_taken.Count(copy) == 0) ||
               std::ranges::any_of(file.predecessors, [&](const std::string& uid) {
                   return m_sent.Count({node, uid}) > 0;
               });
    }

    /// Notes that the node does not take this kind of object. False when that was known already.
    bool LearnRefused(const std::string& node, const std::string& sopClass) {
        const std::lock_guard lock(m_mutex);
        return m_refused.insert({node, sopClass}).second;
    }

private:
    using Entry = std::pair<std::string, std::string>;

    /// Counts how often each entry was added. Forgets an entry that was not added for an hour.
    class LastHour {
    public:
        void Add(const Entry& entry) {
            const Clock::time_point now = Clock::now();
            if (now > m_nextCleaning) {
                std::erase_if(m_known, [&](const auto& known) { return now - known.second.time > memory; });
                m_nextCleaning = now + memory / 10;
            }
            m_known[entry] = {now, Count(entry) + 1};
        }
        int Count(const Entry& entry) const {
            const auto known = m_known.find(entry);
            return known != m_known.end() && Clock::now() - known->second.time <= memory ? known->second.count
                                                                                         : 0;
        }

    private:
        using Clock = std::chrono::steady_clock;
        static constexpr std::chrono::minutes memory{60};

        struct Known {
            Clock::time_point time;  ///< when the entry was last added
            int count;
        };
        std::map<Entry, Known> m_known;
        Clock::time_point m_nextCleaning;
    };

    mutable std::mutex m_mutex;
    /// What the nodes have taken: by the UIDs that the objects have here, and by those of the copies sent.
    LastHour m_taken, m_sent;
    std::set<Entry> m_refused;
};
