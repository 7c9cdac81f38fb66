/*
 * Keeps each worker in a list node that stays in place, so its thread can set the flag there while
 * the owner adds or removes others.
 */
#include "ServerLib/DcmThreadList.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/oflog/oflog.h>

#include <algorithm>

DcmThreadList::~DcmThreadList() {
    CleanUp();
}

void DcmThreadList::Add(std::function<void()> work, const std::string& name) {
    Entry& entry = m_threads.emplace_front();
    entry.name = name;
    try {
        entry.thread = std::thread([&entry, work = std::move(work)] {
            work();
            dcmtk::log4cplus::threadCleanup();
            // Set as the last step, so that joining a finished thread hardly waits.
            entry.finished = true;
        });
    } catch (...) {
        // An entry without a thread must not stay, since joining it later would throw.
        m_threads.pop_front();
        throw;
    }
}

void DcmThreadList::RemoveFinished() {
    m_threads.remove_if([](Entry& entry) {
        if (!entry.finished) return false;
        entry.thread.join();
        return true;
    });
}

void DcmThreadList::CleanUp() {
    for (Entry& entry : m_threads) entry.thread.join();
    m_threads.clear();
}

unsigned DcmThreadList::CountByName(const std::string& name) const {
    return unsigned(std::count_if(m_threads.begin(), m_threads.end(),
                                  [&](const Entry& entry) { return entry.name == name; }));
}
