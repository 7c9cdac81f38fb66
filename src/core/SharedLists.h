#pragma once

#include <algorithm>

#include "platform/InstanceLock.h"
#include "platform/Messages.h"

/// Several programs and users can change a settings file at once. So hold a SettingsTurn from reading the
/// file to writing it, and enter only your own changes: see MergeChanges.

/// Lets one program at a time change settings files. Waits ten seconds at most, then the work goes on all the
/// same. Never hold two.
class SettingsTurn {
public:
    SettingsTurn() { m_lock.lock(10'000); }

private:
    InstanceLock m_lock{Messages::settingsLock};
};

/// `stored` with what was added, changed and removed in `mine` since `before`. Entries are the same when
/// keyOf gives the same for both.
template <class List, class KeyOf>
List MergeChanges(const List& before, const List& mine, const List& stored, KeyOf keyOf) {
    if (stored == before) return mine;
    const auto find = [&](auto& list, const auto& entry) {
        return std::find_if(list.begin(), list.end(),
                            [&](const auto& other) { return keyOf(other) == keyOf(entry); });
    };
    List merged = stored;
    for (const auto& entry : before)
        if (find(mine, entry) == mine.end())
            if (const auto gone = find(merged, entry); gone != merged.end()) merged.erase(gone);
    for (const auto& entry : mine) {
        if (std::find(before.begin(), before.end(), entry) != before.end()) continue;
        const auto place = find(merged, entry);
        if (place != merged.end())
            *place = entry;
        else
            merged.push_back(entry);
    }
    return merged;
}
