/*
 * Picks the width and centre of the grey window for an image. ChooseWindow goes through the
 * possible sources in a fixed order and takes the first that applies. ComputedWindow, which works
 * from the pixels, serves the automatic wish at the top and is the last resort at the bottom. A
 * last window or a file window narrower than 1 counts as absent.
 */
#include "imageview/WindowChoice.h"

#include "imageview/GreyTable.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr double LeftOutAtEachEnd = 0.005;
constexpr GreyWindow Neutral{255, 127};

// How often each stored value occurs, from frame.lowest on: what lies outside that range is padding.
std::vector<qint64> histogram(const PixelFrame& frame, const std::function<bool(int, int)>& inside,
                              QRect area) {
    // One counter for each value from lowest to highest, and at least one even if the range is
    // inverted: with lowest at -1024, the value -1000 is counted at index 24.
    std::vector<qint64> counts(size_t(std::max(0, frame.highest - frame.lowest)) + 1);
    const QRect whole(0, 0, frame.columns, frame.rows);
    area = area.isNull() ? whole : area & whole;
    for (int y = area.top(); y <= area.bottom(); ++y)
        for (int x = area.left(); x <= area.right(); ++x) {
            const int value = frame.value(x, y);
            if (value < frame.lowest || value > frame.highest || (inside && !inside(x, y))) continue;
            ++counts[size_t(value - frame.lowest)];
        }
    return counts;
}

}  // namespace

GreyWindow ComputedWindow(const PixelFrame& frame, const GreyScale& grey, bool automatic,
                          const std::function<bool(int, int)>& inside, QRect area) {
    if (frame.samples != 1) return Neutral;
    int lowest = frame.lowest, highest = frame.highest;
    if (automatic || inside || !area.isNull()) {
        const std::vector<qint64> counts = histogram(frame, inside, area);
        qint64 total = 0;
        for (qint64 count : counts) total += count;
        if (total == 0) return {};
        // Of 1000 counted pixels the automatic window may leave out 5 at each end; otherwise only
        // values that do not occur are passed over. The share is smaller than the total, so both
        // loops below stop within the counts.
        const qint64 spare = automatic ? qint64(total * LeftOutAtEachEnd) : 0;
        qint64 seen = 0;
        size_t i = 0;
        while (seen + counts[i] <= spare) seen += counts[i++];
        lowest = frame.lowest + int(i);
        seen = 0;
        i = counts.size() - 1;
        while (seen + counts[i] <= spare) seen += counts[i--];
        highest = frame.lowest + int(i);
    }
    double low = GreyScaleValue(frame, grey, lowest), high = GreyScaleValue(frame, grey, highest);
    if (grey.modalityTable)  // need not rise: look at every value between
        for (int v = lowest; v <= highest; ++v) {
            const double value = GreyScaleValue(frame, grey, v);
            low = std::min(low, value);
            high = std::max(high, value);
        }
    // A negative slope turns the two ends round. Values from 0 to 99 then give width 100 and
    // centre 50.
    if (low > high) std::swap(low, high);
    const double width = high - low + 1;
    return {width, low + width / 2};
}

GreyWindow FileWindow(const DICOMdata& data) {
    return data.WindowWidth >= 1 ? GreyWindow{data.WindowWidth, data.WindowCenter} : GreyWindow{};
}

GreyWindow ChooseWindow(const LoadedImage& image, const GreyScale& grey, const WindowMemory& memory,
                        const WindowWishes& wishes) {
    const PixelFrame& frame = *image.frame;
    const GreyWindow file = FileWindow(image.data);
    if (wishes.automatic) return ComputedWindow(frame, grey, true);
    if (wishes.recordedForImage) return *wishes.recordedForImage;
    // The last window is carried over only between images with the same samples and allocated
    // bits.
    if (wishes.useLast && memory.last.width >= 1 && memory.lastSamples == frame.samples &&
        memory.lastBits == frame.bitsAllocated)
        return memory.last;
    const bool changed = memory.difference != GreyWindow{0, 0} && memory.series == image.data.SerInstUID;
    // The difference is added to this image's own file window: 400/40 with a difference of 50/-10
    // gives 450/30. The width cannot fall below 1.
    if (wishes.dynamic && changed && file.width >= 1)
        return {std::max(1.0, file.width + memory.difference.width), file.center + memory.difference.center};
    if (wishes.recordedForSeries) return *wishes.recordedForSeries;
    if (grey.voiTable) {
        // A table of 12 bits gives width 4096 and centre 2048.
        const double width = std::ldexp(1.0, grey.voiTable->bits);
        return {width, width / 2};
    }
    if (file.width >= 1) return file;
    if (frame.samples == 3 || image.data.Allocbits_per_pixel == 8) return Neutral;
    return ComputedWindow(frame, grey, false);
}
