/*
 * Finds recorders by index, drive letter or id, and passes on changes of devices and media. Each
 * search takes a new list from disc::Recorder::all(). Device changes come through subscriptions,
 * which the destructor ends; media changes come only when the program hands its messages to
 * checkForMediaChange.
 */
#include "burning/Master.h"

#include <strings.h>

#include <algorithm>
#include <bit>
#include <stdexcept>
#include <thread>

#include "burning/Errors.h"

namespace Burning {

Master::~Master() {
    for (int subscription : {m_deviceAdded, m_deviceRemoved}) disc::DeviceChanges::unadvise(subscription);
}

bool Master::isSupportedEnvironment() const {
    const auto recorders = disc::Recorder::all();
    return std::any_of(recorders.begin(), recorders.end(),
                       [](const auto& recorder) { return recorder->isAccessible(); });
}

int Master::recorderCount() const {
    return int(disc::Recorder::all().size());
}

std::unique_ptr<Recorder> Master::recorderAt(std::uint32_t index) const {
    const auto recorders = disc::Recorder::all();
    if (index >= recorders.size())
        check(disc::recorderGone, "Unable to get recorder at index " + std::to_string(index) + ": ");
    return std::make_unique<Recorder>(recorders[index]);
}

std::unique_ptr<Recorder> Master::recorderForDriveLetter(const std::string& text) const {
    const auto recorders = disc::Recorder::all();
    // Only letters are found by their beginning, since "/dev/sr1" is also the beginning of "/dev/sr10".
    for (const auto& recorder : recorders)
        for (const std::string& path : recorder->volumePaths())
            if (path == text) return std::make_unique<Recorder>(recorder);
    // Reached only when no path fits exactly. An empty text begins every path, so it finds the
    // first recorder that has a letter.
    for (const auto& recorder : recorders)
        if (recorder->letter() && recorder->volumePaths().back().starts_with(text))
            return std::make_unique<Recorder>(recorder);
    throw std::runtime_error("No Recorder with drive letter '" + text + "'");
}

std::unique_ptr<Recorder> Master::recorderForUniqueId(const std::string& id) const {
    // Compares only as many characters as the recorder's id has, ignoring case, so a longer text
    // that begins with the id fits too.
    for (const auto& recorder : disc::Recorder::all())
        if (strncasecmp(id.c_str(), recorder->id().c_str(), recorder->id().size()) == 0)
            return std::make_unique<Recorder>(recorder);
    return nullptr;
}

void Master::listen(int& subscription, TextListener listener) {
    disc::DeviceChanges::unadvise(subscription);
    // Each subscription hears of both arrivals and removals. Which member was passed in decides
    // the kind that its listener gets.
    const bool toAdded = &subscription == &m_deviceAdded;
    subscription = disc::DeviceChanges::adviseRecorders(
        [toAdded, listener = std::move(listener)](bool isAdded, const std::string& id) {
            if (isAdded == toAdded) listener(id);
        });
}

void Master::checkForMediaChange(std::uint32_t message, std::uint64_t event, const void* record) const {
    using disc::DeviceChanges;
    // The record may be read as a Volume only after message and event have been checked.
    if (message != DeviceChanges::deviceMessage || !record) return;
    if (event != DeviceChanges::discArrived && event != DeviceChanges::discRemoved) return;
    const TextListener& listener = event == DeviceChanges::discArrived ? m_mediumAdded : m_mediumRemoved;
    const auto& volume = *static_cast<const DeviceChanges::Volume*>(record);
    const DeviceChanges::Volume expected;
    // Records of other types lack the fields behind the type.
    if (!listener || volume.type != expected.type || !(volume.flags & expected.flags)) return;
    // The lowest set bit names the drive: mask 0x10 gives unit 4, which is 'E'.
    const int unit = std::countr_zero(volume.unitMask);
    if (unit >= 26) return;
    // The thread has its own copy of the listener, so the caller needn't wait for it.
    std::thread(listener, std::string(1, char('A' + unit))).detach();
}

}  // namespace Burning
