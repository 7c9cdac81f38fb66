/*
 * Finds out by polling which recorders and discs come and go, and tells the listeners. One Watch
 * serves the whole process; its thread runs while there are listeners, compares a fresh look at
 * the recorders with the last one each second, and reports the differences. Two locks divide the
 * work: m_lock guards the data and is free during calls, m_calls is held during each call. Whoever
 * needs both takes m_calls first.
 */
#include "platform/disc/DeviceChanges.h"

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "platform/disc/Recorder.h"

namespace disc {

namespace {

constexpr std::chrono::seconds timeBetweenLooks(1);

struct Sight {
    char letter = 0;
    std::uint64_t disc = 0;  ///< 0 without a disc, otherwise a number that changes with the disc
};
using Sights = std::map<std::string, Sight>;  ///< what was seen of each recorder, by its id

struct Listener {
    DeviceChanges::RecorderListener recorders;
    DeviceChanges::DiscListener discs;
};

class Watch {
public:
    int add(Listener listener) {
        const bool hasDiscs = bool(listener.discs);
        // Looks before taking the lock, so that asking the drives does not hold up the other
        // threads.
        const Sights now = look(hasDiscs);
        const std::lock_guard lock(m_lock);
        // Earlier listeners do not know the present state yet. m_seen stays, so that they are told of the
        // changes.
        if (m_listeners.empty()) m_seen = now;
        // Without disc listeners the looks leave `disc` at 0. The first such listener therefore
        // needs the present discs put into m_seen, or they would all be reported as just arrived.
        // A recorder not yet in m_seen is left out, so that its arrival is still told.
        if (hasDiscs && m_discListeners++ == 0)
            for (const auto& [id, sight] : now)
                if (const auto seen = m_seen.find(id); seen != m_seen.end()) seen->second = sight;
        m_listeners.emplace(++m_last, std::move(listener));
        // The new thread first waits for m_lock, which is held here, so it cannot clear
        // m_isRunning before it is set. A thread that has not yet noticed an empty list simply
        // goes on with the new listener.
        if (!m_isRunning) std::thread(&Watch::run, this).detach();
        m_isRunning = true;
        return m_last;
    }

    void remove(int number) {
        {
            const std::lock_guard lock(m_lock);
            const auto listener = m_listeners.find(number);
            if (listener == m_listeners.end()) return;
            if (listener->second.discs) --m_discListeners;
            m_listeners.erase(listener);
            // Lets the thread end at once if this was the last listener.
            m_wake.notify_all();
        }
        // Waits for a call in progress in another thread, so the listener is not running any more
        // when this returns. m_lock must be free by now: call() takes the two in the opposite
        // order, and each side could wait for the other.
        const std::lock_guard calls(m_calls);
    }

private:
    static Sights look(bool withDiscs) {
        Sights sights;
        for (const auto& recorder : Recorder::all()) {
            Sight& sight = sights[recorder->id()];
            sight.letter = recorder->letter();
            // Adding 1 keeps a disc whose change number is 0 or unknown apart from no disc at all.
            if (withDiscs && recorder->hasDisc()) sight.disc = recorder->lastChange().value_or(0) + 1;
        }
        return sights;
    }

    void run() {
        std::unique_lock lock(m_lock);
        // A timeout with listeners present leads to the next look; an empty list ends the loop.
        while (!m_wake.wait_for(lock, timeBetweenLooks, [this] { return m_listeners.empty(); })) {
            const bool withDiscs = m_discListeners > 0;
            const int last = m_last;
            lock.unlock();
            const Sights now = look(withDiscs);
            lock.lock();
            // When a listener was added meanwhile, m_seen can be newer than `now`.
            if (m_last != last) continue;
            // Exchanged under the lock but told without it, so that listeners may add and remove
            // others.
            const Sights before = std::exchange(m_seen, now);
            lock.unlock();
            tell(before, now, withDiscs);
            lock.lock();
        }
        m_isRunning = false;
    }

    void tell(const Sights& before, const Sights& now, bool withDiscs) {
        // A recorder that is gone is reported as such, without a separate notice for the disc in
        // it.
        for (const auto& [id, sight] : before)
            if (!now.contains(id))
                call([&](const Listener& to) {
                    if (to.recorders) to.recorders(false, id);
                });
        for (const auto& [id, sight] : now) {
            const auto seen = before.find(id);
            if (seen == before.end())
                call([&](const Listener& to) {
                    if (to.recorders) to.recorders(true, id);
                });
            // A new recorder counts as empty before, so its disc is announced right after it.
            const std::uint64_t discBefore = seen == before.end() ? 0 : seen->second.disc;
            // Without disc listeners `now` has no discs, which must not pass for their removal. A
            // recorder without a letter has no bit in the mask below.
            if (!withDiscs || discBefore == sight.disc || !sight.letter) continue;
            // A disc exchanged between two looks, say 4 before and 7 now, gives both notices, the
            // removal first.
            if (discBefore) tellDisc(DeviceChanges::discRemoved, sight.letter);
            if (sight.disc) tellDisc(DeviceChanges::discArrived, sight.letter);
        }
    }

    void tellDisc(std::uint64_t event, char letter) {
        DeviceChanges::Volume record;
        // One bit per letter, from A at bit 0: D gives 1 << 3 = 8.
        record.unitMask = 1u << (letter - 'A');
        call([&](const Listener& to) {
            if (to.discs) to.discs(DeviceChanges::deviceMessage, event, &record);
        });
    }

    /// Calls each listener, unless it was removed before its turn.
    template <class Call>
    void call(const Call& notice) {
        // Only the numbers are collected, so listeners may change the map during the round; one
        // added meanwhile is not called in it.
        std::vector<int> numbers;
        {
            const std::lock_guard lock(m_lock);
            for (const auto& [number, listener] : m_listeners) numbers.push_back(number);
        }
        for (int number : numbers) {
            // Taken anew for each listener, so that remove() in another thread can get in between
            // two calls.
            const std::lock_guard calls(m_calls);
            Listener listener;
            {
                const std::lock_guard lock(m_lock);
                const auto found = m_listeners.find(number);
                if (found == m_listeners.end()) continue;
                // A copy, since a listener may remove itself during its call and would otherwise
                // destroy the function that is running.
                listener = found->second;
            }
            notice(listener);
        }
    }

    // Recursive, so that a listener can call remove() from within its own call.
    std::recursive_mutex m_calls;  ///< held while a listener is called
    std::mutex m_lock;             ///< guards the members below
    std::condition_variable m_wake;
    std::map<int, Listener> m_listeners;
    int m_discListeners = 0;
    // Numbers are not used again, so an old one cannot remove a later listener; run() also sees by
    // it that one was added.
    int m_last = 0;
    bool m_isRunning = false;
    Sights m_seen;
};

/// Lives as long as the process: its thread may still be looking when the process ends.
Watch& watch() {
    static Watch& only = *new Watch;
    return only;
}

}  // namespace

int DeviceChanges::adviseRecorders(RecorderListener listener) {
    return watch().add({.recorders = std::move(listener), .discs = {}});
}

int DeviceChanges::adviseDiscs(DiscListener listener) {
    return watch().add({.recorders = {}, .discs = std::move(listener)});
}

// Both kinds of listeners share one sequence of numbers, so this serves either. An unknown number
// has no effect.
void DeviceChanges::unadvise(int listener) {
    watch().remove(listener);
}

}  // namespace disc
