#include "picture/pixels/WindowChoice.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "picture/pixels/GreyTable.h"
#include "picture/pixels/ValueCounts.h"

namespace {

constexpr double leftOutAtEachEnd = 0.005;
constexpr GreyWindow neutral{255, 127};

using Counted = std::vector<std::pair<int, qint64>>;

// How often each value occurs in an area, padding left out.
Counted valuesIn(const PixelFrame& frame, QRect area) {
    const QRect whole(0, 0, frame.columns, frame.rows);
    area = area.isNull() ? whole : area & whole;
    ValueCounts counts(frame);
    for (int y = area.top(); y <= area.bottom(); ++y) counts.Add(y, area.left(), area.right() + 1);
    Counted values;
    counts.ForEach([&](int value, qint64 count) {
        if (value >= frame.lowest && value <= frame.highest) values.emplace_back(value, count);
    });
    return values;
}

// The first value that remains when `spare` pixels are left out, from `value` on.
template <class Iterator>
int valueBehind(Iterator value, qint64 spare) {
    for (qint64 seen = value->second; seen <= spare; seen += value->second) ++value;
    return value->first;
}

}  // namespace

GreyWindow ComputedWindow(const PixelFrame& frame, const GreyScale& grey, bool automatic, QRect area) {
    if (frame.samples != 1) return neutral;
    int lowest = frame.lowest, highest = frame.highest;
    if (automatic || !area.isNull()) {
        const Counted values = valuesIn(frame, area);
        if (values.empty()) return {};
        qint64 total = 0;
        for (const auto& [value, count] : values) total += count;
        const qint64 spare = automatic ? qint64(double(total) * leftOutAtEachEnd) : 0;
        lowest = valueBehind(values.cbegin(), spare);
        highest = valueBehind(values.crbegin(), spare);
    }
    // The value that the window works on: the output of the VOI table when one is in use.
    const auto valueOf = [&](int stored) {
        const double value = GreyScaleValue(frame, grey, stored);
        return grey.voiTable ? double(grey.voiTable->at(value)) : value;
    };
    double low = valueOf(lowest), high = valueOf(highest);
    if (grey.modalityTable || grey.voiTable)  // a table need not rise: look at every value
        for (int v = lowest; v <= highest; ++v) {
            const double value = valueOf(v);
            low = std::min(low, value);
            high = std::max(high, value);
        }
    if (low > high) std::swap(low, high);
    // Values between 0 and 1, as diffusion maps have them, are no whole steps: their span is the width.
    const double span = high - low, width = span > 0 && span < 1 ? span : span + 1;
    return {width, low + width / 2};
}

double WindowUnit(const PixelFrame& frame, const GreyScale& grey) {
    return std::min(1.0, ComputedWindow(frame, grey, false).width / 256);
}

GreyWindow FileWindow(const DICOMdata& data, const GreyScale& grey) {
    if (grey.voiTable) {
        const double width = std::ldexp(1.0, grey.voiTable->bits);
        return {width, width / 2};
    }
    return data.WindowWidth > 0 ? GreyWindow{data.WindowWidth, data.WindowCenter} : GreyWindow{};
}

GreyWindow ChangedWindow(const GreyWindow& own, const GreyWindow& change) {
    const double narrowest = std::min(1.0, own.width / 256);
    return {std::max(narrowest, own.width + change.width), own.center + change.center};
}

GreyWindow ChooseWindow(const LoadedImage& image, const GreyScale& grey, const WindowMemory& memory,
                        const WindowWishes& wishes) {
    const PixelFrame& frame = *image.frame;
    const GreyWindow file = FileWindow(image.data, grey);
    const bool isGrey = image.data.HasGreyValues();
    if (wishes.automatic) return isGrey ? ComputedWindow(frame, grey, true) : neutral;
    if (wishes.recordedForImage) return *wishes.recordedForImage;
    if (wishes.useLast && memory.last.width > 0 && memory.lastWasGrey == isGrey &&
        memory.lastBits == frame.bitsAllocated)
        return memory.last;
    const bool changed = memory.difference != GreyWindow{0, 0} && memory.series == image.data.SerInstUID;
    // The view's own change counts first: other views of the series may have another window.
    const bool isPet = image.data.modality == QLatin1String("PT");  // there the change is the whole window
    if (wishes.dynamic && changed && file.width > 0)
        return ChangedWindow(isPet ? GreyWindow{0, 0} : file, memory.difference);
    // Older states hold changes for PET, too: there the window that was stored with them counts.
    if (wishes.changeOfSeries && file.width > 0 && !isPet) return ChangedWindow(file, *wishes.changeOfSeries);
    if (wishes.recordedForSeries) return *wishes.recordedForSeries;
    if (file.width > 0) return file;
    if (!isGrey || HoldsGreys(frame, grey)) return neutral;
    return ComputedWindow(frame, grey, false);
}
