/*
 * Turns the raw header numbers into a layout that buffers can be sized from, or refuses them with
 * a reason. The checks run on signed 64-bit values before anything is narrowed to 32 bits, and the
 * size functions rely on the ranges set here.
 */
#include "codec/FrameLayout.h"

#include <algorithm>

std::optional<FrameLayout> FrameLayout::check(const FrameHeader& header, std::string* reason) {
    const auto refuse = [reason](const char* why) {
        if (reason) *reason = why;
        return std::nullopt;
    };
    if (header.rows < 1 || header.columns < 1) return refuse("The image has no rows or columns");
    if (header.rows > 65535 || header.columns > 65535) return refuse("Impossible number of rows or columns");
    if (header.samplesPerPixel < 1 || header.samplesPerPixel > 4)
        return refuse("Impossible number of samples");
    const std::int64_t bits = header.bitsAllocated;
    if (bits != 1 && (bits < 8 || bits > 64 || bits % 8 != 0))
        return refuse("Impossible number of bits allocated");
    // The defaults build on each other: 16 bits allocated with nothing else given yields 16 stored
    // and high bit 15. Twelve stored bits need a high bit of at least 11, or they would reach
    // below bit 0.
    const std::int64_t stored = header.bitsStored > 0 ? header.bitsStored : bits;
    const std::int64_t high = header.highBit >= 0 ? header.highBit : stored - 1;
    if (stored > bits || high >= bits || high + 1 < stored)
        return refuse("Bits stored and allocated contradict each other");
    // Together with maxFrameBytes this keeps totalBytes() below 2^60, so its product cannot
    // overflow.
    if (header.frames > INT32_MAX) return refuse("Impossible number of frames");

    FrameLayout layout;
    layout.rows = std::uint32_t(header.rows);
    layout.columns = std::uint32_t(header.columns);
    layout.samplesPerPixel = std::uint32_t(header.samplesPerPixel);
    layout.bitsAllocated = std::uint32_t(bits);
    layout.bitsStored = std::uint32_t(stored);
    layout.highBit = std::uint32_t(high);
    layout.frames = std::uint32_t(std::max<std::int64_t>(header.frames, 1));
    layout.isSigned = header.pixelRepresentation != 0;
    layout.byPlane = header.samplesPerPixel > 1 && header.planarConfiguration == 1;
    if (layout.frameBytes() > maxFrameBytes) return refuse("The frames are too large");
    return layout;
}

std::uint64_t FrameLayout::frameBytes() const {
    const std::uint64_t samples = pixels() * samplesPerPixel;
    return bitsAllocated == 1 ? (samples + 7) / 8 : samples * bytesPerSample();
}

// Frames of one bit for each pixel follow each other without filling up bytes.
std::uint64_t FrameLayout::totalBytes() const {
    // Three frames of 10 one-bit pixels take 30 bits, so 4 bytes here, while three times
    // frameBytes() would give 6.
    if (bitsAllocated != 1) return frameBytes() * frames;
    return (pixels() * samplesPerPixel * frames + 7) / 8;
}
