#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace disc {

/// Tells which recorders come and go, and when a disc is put in or taken out. While anyone listens, a thread
/// of this class looks once a second; it calls the listeners. Whoever writes a disc gives up listening for
/// discs meanwhile, as each look is a question to the drive.
class DeviceChanges {
public:
    /// The notice about a disc, laid out as programs know it from their windows' messages.
    struct Volume {
        std::uint32_t size = sizeof(Volume);
        std::uint32_t type = 2;  ///< a volume
        std::uint32_t reserved = 0;
        std::uint32_t unitMask = 0;  ///< the bit of the drive's letter; "A" is the lowest
        std::uint16_t flags = 1;     ///< the drive's disc, not the drive itself, has changed
    };
    static constexpr std::uint32_t deviceMessage = 0x219;
    static constexpr std::uint64_t discArrived = 0x8000, discRemoved = 0x8004;

    using RecorderListener = std::function<void(bool isAdded, const std::string& id)>;
    using DiscListener =
        std::function<void(std::uint32_t message, std::uint64_t event, const Volume* record)>;

    /// Calls the listener for each change from now on. The result is for unadvise(). adviseDiscs asks every
    /// drive once.
    static int adviseRecorders(RecorderListener listener);
    static int adviseDiscs(DiscListener listener);
    /// Ends the calls of a listener. Waits for a call under way, unless the listener itself calls this.
    static void unadvise(int listener);
};

}  // namespace disc
