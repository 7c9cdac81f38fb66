/*
 * Checks how FrameLayout turns an image header into byte counts for a frame and for all frames,
 * and that it refuses impossible headers with a reason.
 */
#include <gtest/gtest.h>

#include "codec/FrameLayout.h"

namespace {

FrameHeader header(std::int64_t rows, std::int64_t columns, std::int64_t samples, std::int64_t bits) {
    FrameHeader made;
    made.rows = rows;
    made.columns = columns;
    made.samplesPerPixel = samples;
    made.bitsAllocated = bits;
    return made;
}

}  // namespace

TEST(FrameLayout, SizesOfFrames) {
    struct Case {
        FrameHeader header;
        // Bits are rounded up to whole bytes per frame: 5 x 5 pixels of one bit are 25 bits and
        // need 4 bytes.
        std::uint64_t frameBytes;
    } const cases[] = {
        {header(512, 512, 1, 16), 524288},     {header(3, 3, 3, 8), 27},     {header(5, 5, 1, 1), 4},
        {header(5120, 4096, 1, 16), 41943040}, {header(10, 10, 1, 32), 400}, {header(2, 2, 3, 16), 24},
    };
    for (const Case& each : cases) {
        const auto layout = FrameLayout::check(each.header);
        ASSERT_TRUE(layout) << each.header.rows;
        EXPECT_EQ(layout->frameBytes(), each.frameBytes);
    }
}

TEST(FrameLayout, BitmapsOfSeveralFramesAreNotPadded) {
    FrameHeader bitmap = header(5, 5, 1, 1);
    bitmap.frames = 3;
    // Rounding each frame up to 4 bytes would give 12.
    EXPECT_EQ(FrameLayout::check(bitmap)->totalBytes(), 10u);  // 75 bits need ten bytes
}

TEST(FrameLayout, HeadersThatContradictThemselvesAreRefusedWithAReason) {
    // lowHigh is copied before highOutside gets its wrong high bit, so each header has just its
    // own error.
    FrameHeader moreStored = header(10, 10, 1, 8), highOutside = header(10, 10, 1, 16), lowHigh = highOutside;
    moreStored.bitsStored = 12;
    highOutside.highBit = 16;
    lowHigh.bitsStored = 12;
    // Twelve stored bits need a high bit of at least 11.
    lowHigh.highBit = 7;
    FrameHeader endless = header(10, 10, 1, 8);
    endless.frames = std::int64_t(1) << 40;
    for (const FrameHeader& bad :
         {header(0, 10, 1, 8), header(10, 70000, 1, 8), header(10, -1, 1, 8), header(10, 10, 0, 8),
          header(10, 10, 200, 8), header(10, 10, 1, 0), header(10, 10, 1, 12), header(65535, 65535, 3, 16),
          moreStored, highOutside, lowHigh, endless}) {
        // A fresh string for each header, so that an earlier reason can't hide a missing one.
        std::string reason;
        EXPECT_FALSE(FrameLayout::check(bad, &reason)) << bad.rows << " x " << bad.columns;
        EXPECT_FALSE(reason.empty());
    }
}
