#pragma once

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "Server/DcmStoreSCU.h"

/// What this server has learnt of the nodes that it forwards to. Any thread may call; all is forgotten at the
/// server's end. Two servers that forward to each other would otherwise never end.
class KnownNodes {
public:
    /// `sender`: who brought the object here.
    void SetTaken(const std::string& node, const RoutedFile& file, const std::string& sender) {
        const std::lock_guard lock(m_mutex);
        const Entry object{node, file.sopInstance};
        const bool isRepeat = file.wasStored && m_taken.Has(object);
        m_taken.Add(object, isRepeat ? std::string() : sender);
        m_sent.Add({node, file.sentInstance});
    }
    /// Whether the node has taken this object within the last hour, and needs it no more. Whoever brought it
    /// first may repeat it once: a device does so when the node has lost it. More often could be a ring of
    /// servers.
    bool HasTaken(const std::string& node, const RoutedFile& file, const std::string& sender) const {
        const std::lock_guard lock(m_mutex);
        const Entry object{node, file.sopInstance};
        return file.wasStored && m_taken.Has(object) && m_taken.SenderOf(object) != sender;
    }
    /// Whether the node has got this copy from here within the last hour, under the UID that it was given for
    /// that, or what it is a copy of: it has come back from there, and never was here before.
    bool HasTakenCopy(const std::string& node, const RoutedFile& file) const {
        const std::lock_guard lock(m_mutex);
        const Entry copy{node, file.sopInstance};
        return (m_sent.Has(copy) && !m_taken.Has(copy)) ||
               std::ranges::any_of(file.predecessors, [&](const std::string& uid) {
                   return m_sent.Has({node, uid});
               });
    }

    /// True when it was not known yet that the node does not take this kind of object.
    bool LearnRefused(const std::string& node, const std::string& sopClass) {
        const std::lock_guard lock(m_mutex);
        return m_refused.insert({node, sopClass}).second;
    }

private:
    using Entry = std::pair<std::string, std::string>;

    class LastHour {
    public:
        void Add(const Entry& entry, const std::string& sender = {}) {
            const Clock::time_point now = Clock::now();
            if (now > m_nextCleaning) {
                std::erase_if(m_known, [&](const auto& known) { return now - known.second.time > memory; });
                m_nextCleaning = now + memory / 10;
            }
            m_known[entry] = {now, sender};
        }
        bool Has(const Entry& entry) const {
            const auto known = m_known.find(entry);
            return known != m_known.end() && Clock::now() - known->second.time <= memory;
        }
        const std::string& SenderOf(const Entry& entry) const { return m_known.at(entry).sender; }

    private:
        using Clock = std::chrono::steady_clock;
        static constexpr std::chrono::minutes memory{60};

        struct Known {
            Clock::time_point time;
            std::string sender;
        };
        std::map<Entry, Known> m_known;
        Clock::time_point m_nextCleaning;
    };

    mutable std::mutex m_mutex;
    LastHour m_taken, m_sent;  ///< by the UIDs that they have here, and that they were sent with
    std::set<Entry> m_refused;
};
