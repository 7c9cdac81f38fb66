#pragma once

#include "platform/disc/HeldDrive.h"

namespace disc {

/// The kinds of discs, numbered as the callers of the burning library know them.
enum class MediaType {
    CdRom,
    CdR,
    CdRw,
    DvdRom,
    DvdRam,
    DvdPlusR,
    DvdPlusRw,
    DvdPlusRDualLayer,
    DvdPlusRwDualLayer,
    DvdR,
    DvdRw,
    DvdRDualLayer,
    Disk,
    HdDvdRom,
    HdDvdRam,
    HdDvdR,
    BdRom,
    BdR,
    BdRe,
    Unknown
};

/// The disc in a recorder.
struct Medium {
    int profile = 0;  ///< the kind, as drives number it
    /// Nothing is written on the disc. Drives call every overwritable disc blank, so such a one counts as
    /// blank only when it was never formatted or its first MiB is zero.
    bool isBlank = false;
    bool isUnformatted = false;
    bool canStayOpen = false;  ///< something can be added after a first writing
    std::uint32_t freeSectors = 0;
    std::uint32_t totalSectors = 0;

    MediaType type() const;
    /// Whether libburn can write this kind.
    bool isWritable() const;
    /// Whether the disc can be written at any place. It is then erased by overwriting.
    bool isOverwritable() const;
    /// Whether libburn formats the disc by itself when it is written for the first time.
    bool isFormattedByWriting() const;
    /// Whether the disc has to be erased as a whole before it is written again.
    bool isErasable() const;

    /// Reads the facts about the disc in a recorder. Takes the drive for a moment, at worst for ten seconds,
    /// unless the same disc was read before.
    static Code read(const Recorder& recorder, Medium& medium);
    /// Reads the facts about the disc through a drive that is held already.
    static Code read(const Recorder& recorder, const HeldDrive& held, Medium& medium);
    /// Call after the disc was written, erased or moved, so that read() asks the drive again.
    static void forget(const Recorder& recorder);
};

}  // namespace disc
