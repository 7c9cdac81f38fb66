/*
 * Facts about a disc are gathered from a drive or from a folder and kept for each recorder path
 * with the recorder's change number. While that number stays the same, read() answers from memory
 * and leaves the drive alone. The profile is filled in first, because the questions about the kind
 * of disc, and through them the test for blankness, depend on it.
 */
#include "platform/disc/Medium.h"

#include <libburn.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/disc/FileRecorder.h"

namespace disc {

namespace {

// These are the kinds that isWritable() accepts; type() knows further ones by their bare numbers.
enum Profile {
    cdR = 0x09,
    cdRw = 0x0A,
    dvdR = 0x11,
    dvdRam = 0x12,
    dvdRwOverwritable = 0x13,
    dvdRwSequential = 0x14,
    dvdRDualLayer = 0x15,
    dvdPlusRw = 0x1A,
    dvdPlusR = 0x1B,
    dvdPlusRDualLayer = 0x2B,
    bdR = 0x41,
    bdRe = 0x43
};

constexpr std::uint32_t sectorSize = 2048;
// 512 sectors of 2048 bytes are 1 MiB. EraseFormat zeroes as many blocks at the start; if it
// zeroed fewer, an erased disc could still count as written.
constexpr std::uint32_t testedSectors = 512;

/// What was read of each recorder's disc, as long as that disc stays in it.
struct Known {
    std::uint64_t change;
    Medium medium;
};
struct Memory {
    std::mutex lock;
    std::map<std::string, Known> recorders;
};

// Never destroyed, so a thread that still runs while the program ends can use it.
Memory& memory() {
    static Memory& only = *new Memory;
    return only;
}

// A failed read gives false, so a disc that cannot be read counts as written.
bool beginsWithZeros(burn::burn_drive* drive) {
    std::vector<char> data(testedSectors * sectorSize);
    off_t count = 0;
    const bool isRead = burn::burn_read_data(drive, 0, data.data(), off_t(data.size()), &count, 1 << 1) > 0;
    return isRead && std::all_of(data.begin(), data.end(), [](char byte) { return byte == 0; });
}

void readFolder(const FileRecorder& folder, const HeldDrive& held, Medium& medium) {
    const FileRecorder::Disc disc = folder.disc();
    medium.profile = disc.profile;
    medium.totalSectors = disc.sectors;
    std::error_code error;
    const std::uintmax_t written = std::filesystem::file_size(folder.imageFile(), error);
    // The profile must be set by now, as isOverwritable() looks at it. A missing or empty image
    // settles the matter without a read through the drive.
    medium.isBlank = error || written == 0 || (medium.isOverwritable() && beginsWithZeros(held.drive()));
    medium.canStayOpen = disc.profile != dvdRDualLayer;
    if (medium.isBlank) medium.freeSectors = disc.sectors;
}

Code readDrive(burn::burn_drive* drive, Medium& medium) {
    char name[80];
    if (burn::burn_disc_get_profile(drive, &medium.profile, name) <= 0 || medium.profile == 0)
        return noMedium;
    const burn::burn_disc_status status = burn::burn_disc_get_status(drive);
    if (status == burn::BURN_DISC_EMPTY) return noMedium;

    int format = 0, formats = 0;
    off_t size = 0;
    unsigned spare = 0;
    medium.isUnformatted = burn::burn_disc_get_formats(drive, &format, &size, &spare, &formats) > 0 &&
                           format == BURN_FORMAT_IS_UNFORMATTED;
    // A DVD-RAM is judged by its formatting alone, its content is not looked at. The drive's own
    // status decides only for discs that are not overwritable.
    if (medium.profile == dvdRam)
        medium.isBlank = medium.isUnformatted;
    else if (medium.isOverwritable())
        medium.isBlank = medium.isUnformatted || beginsWithZeros(drive);
    else
        medium.isBlank = status == burn::BURN_DISC_BLANK;

    burn::burn_multi_caps* abilities = nullptr;
    if (burn::burn_disc_get_multi_caps(drive, burn::BURN_WRITE_NONE, &abilities, 0) > 0)
        medium.canStayOpen = abilities->multi_session;
    burn::burn_disc_free_multi_caps(&abilities);

    // An unformatted disc may report less space than formatting will give it, so the larger number
    // counts. `size` stays out otherwise.
    const off_t space =
        std::max(burn::burn_disc_available_space(drive, nullptr), medium.isUnformatted ? size : 0);
    medium.freeSectors = std::uint32_t(space / sectorSize);
    int readable = 0;
    // Only a written disc that is not overwritable has a used part to add: 1000000 free and
    // 1295104 readable sectors make 2295104. On an overwritable disc the same sectors would count
    // twice.
    if (!medium.isBlank && !medium.isOverwritable()) burn::burn_get_read_capacity(drive, &readable, 0);
    medium.totalSectors = medium.freeSectors + std::uint32_t(std::max(readable, 0));
    return succeeded;
}

}  // namespace

MediaType Medium::type() const {
    static constexpr std::pair<int, MediaType> types[] = {
        {0x01, MediaType::Disk},
        {0x02, MediaType::Disk},
        {0x03, MediaType::Disk},
        {0x08, MediaType::CdRom},
        {cdR, MediaType::CdR},
        {cdRw, MediaType::CdRw},
        {0x10, MediaType::DvdRom},
        {dvdR, MediaType::DvdR},
        {dvdRam, MediaType::DvdRam},
        {dvdRwOverwritable, MediaType::DvdRw},
        {dvdRwSequential, MediaType::DvdRw},
        {dvdRDualLayer, MediaType::DvdRDualLayer},
        {0x16, MediaType::DvdRDualLayer},
        {dvdPlusRw, MediaType::DvdPlusRw},
        {dvdPlusR, MediaType::DvdPlusR},
        {0x2A, MediaType::DvdPlusRwDualLayer},
        {dvdPlusRDualLayer, MediaType::DvdPlusRDualLayer},
        {0x40, MediaType::BdRom},
        {bdR, MediaType::BdR},
        {0x42, MediaType::BdR},
        {bdRe, MediaType::BdRe},
        {0x50, MediaType::HdDvdRom},
        {0x51, MediaType::HdDvdR},
        {0x52, MediaType::HdDvdRam},
    };
    // Several numbers can share one type, as both kinds of DVD-RW do. A number outside the table
    // gives Unknown.
    for (const auto& [known, type] : types)
        if (known == profile) return type;
    return MediaType::Unknown;
}

bool Medium::isWritable() const {
    switch (profile) {
        case cdR:
        case cdRw:
        case dvdR:
        case dvdRam:
        case dvdRwOverwritable:
        case dvdRwSequential:
        case dvdRDualLayer:
        case dvdPlusRw:
        case dvdPlusR:
        case dvdPlusRDualLayer:
        case bdR:
        case bdRe:
            return true;
        default:
            return false;
    }
}

bool Medium::isOverwritable() const {
    // DVD-RAM is not among them, nor in isErasable(), so eraseMedia() answers mediumNotSupported
    // for it.
    return profile == dvdRwOverwritable || profile == dvdPlusRw || profile == bdRe;
}

bool Medium::isFormattedByWriting() const {
    // True for every other number, even for discs that cannot be written, so it says something
    // only together with isWritable().
    return profile != dvdRam && profile != bdRe;
}

bool Medium::isErasable() const {
    return profile == cdRw || profile == dvdRwSequential;
}

Code Medium::read(const Recorder& recorder, Medium& medium) {
    if (!recorder.hasDisc()) return noMedium;
    // Taken before the drive is read: if the disc is changed meanwhile, the entry carries the old
    // number and the next call reads again. Without a number, as with folders, nothing is
    // remembered.
    const std::optional<std::uint64_t> change = recorder.lastChange();
    {
        const std::lock_guard lock(memory().lock);
        const auto known = memory().recorders.find(recorder.path());
        if (change && known != memory().recorders.end() && known->second.change == *change) {
            medium = known->second.medium;
            return succeeded;
        }
    }
    // The memory's lock is free by now, so a slow drive does not hold up questions about other
    // recorders.
    const HeldDrive held(recorder, HeldDrive::Use::Question);
    if (held.code() != succeeded) return held.code();
    const Code code = read(recorder, held, medium);
    if (code == succeeded && change) {
        const std::lock_guard lock(memory().lock);
        memory().recorders[recorder.path()] = {*change, medium};
    }
    return code;
}

Code Medium::read(const Recorder& recorder, const HeldDrive& held, Medium& medium) {
    // Clears what the caller's object held before, as the readers below set some fields only in
    // certain cases. The caller must have checked held.code(), since drive() is null after a
    // refusal.
    medium = {};
    const auto* folder = dynamic_cast<const FileRecorder*>(&recorder);
    if (!folder) return readDrive(held.drive(), medium);
    readFolder(*folder, held, medium);
    return medium.profile ? succeeded : noMedium;
}

void Medium::forget(const Recorder& recorder) {
    const std::lock_guard lock(memory().lock);
    memory().recorders.erase(recorder.path());
}

}  // namespace disc
