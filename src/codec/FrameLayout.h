#pragma once

#include <cstdint>
#include <optional>
#include <string>

/// What a header claims about its pixels, as read: nothing here can be trusted. Elements that are absent keep
/// the values given here.
struct FrameHeader {
    std::int64_t rows = 0, columns = 0;
    std::int64_t samplesPerPixel = 1;
    std::int64_t bitsAllocated = 0;
    std::int64_t bitsStored = 0;  ///< 0: as allocated
    std::int64_t highBit = -1;    ///< -1: bitsStored - 1
    std::int64_t pixelRepresentation = 0;
    std::int64_t planarConfiguration = 0;
    std::int64_t frames = 1;  ///< absent, 0 and below count as 1
    std::string photometricInterpretation;
};

/// The checked description of an image's frames. Every buffer for pixels takes its size from here, not from
/// the header.
struct FrameLayout {
    std::uint32_t rows = 0, columns = 0;
    std::uint32_t samplesPerPixel = 1;
    std::uint32_t bitsAllocated = 0, bitsStored = 0, highBit = 0;
    std::uint32_t frames = 1;
    bool isSigned = false;
    bool byPlane = false;  ///< colour plane after colour plane instead of pixel by pixel

    /// No frame may be larger. A mammogram has 60 MB, the largest stitched radiographs some 200 MB.
    static constexpr std::uint64_t maxFrameBytes = std::uint64_t(1) << 29;

    /// Nothing when the header contradicts itself or asks for too much; reason then says so in a few words.
    static std::optional<FrameLayout> check(const FrameHeader& header, std::string* reason = nullptr);

    std::uint64_t pixels() const { return std::uint64_t(rows) * columns; }
    std::uint32_t bytesPerSample() const { return (bitsAllocated + 7) / 8; }
    /// Size of one decoded frame. With one bit for each pixel a frame is rounded up to whole bytes.
    std::uint64_t frameBytes() const;
    /// Size of one frame as it lies in an uncompressed "YBR_FULL_422" image: two pixels share their colour.
    std::uint64_t subsampledFrameBytes() const { return pixels() * 2 * bytesPerSample(); }
    /// Size of all decoded frames together.
    std::uint64_t totalBytes() const;
};
