/*
 * Filters frames by replacing each inner pixel with a weighted sum of its 3 by 3 neighbourhood.
 * ApplyFilters() runs the recorded filters one after the other, each on the result of the last;
 * FilterPasses() turns a strength into passes, and filteredOnce() makes a new frame per pass and
 * picks the value type for convolve(). The given frame is left unchanged, and is itself the result
 * when no pass is made.
 */
#include "picture/pixels/Filters.h"

#include <algorithm>
#include <array>

#include "picture/pixels/Rows.h"

namespace {

constexpr int maxRecordedPasses = 50;  // a damaged state must not freeze the view

struct Kernel {
    std::array<int, 9> weights;  // row by row
    // Equals the sum of the weights in each kernel here, so that an even area keeps its
    // brightness.
    int divisor;
};

Kernel kernelOf(Filter filter) {
    switch (filter) {
        case Filter::Sharpen:
            // A pixel of 110 among neighbours of 100 becomes (16 * 110 - 8 * 100) / 8 = 120.
            return {{-1, -1, -1, -1, 16, -1, -1, -1, -1}, 8};
        case Filter::Soften:
            return {{2, 2, 2, 2, 0, 2, 2, 2, 2}, 16};
        case Filter::EdgeEnhance:
            return {{0, -1, 0, -1, 5, -1, 0, -1, 0}, 1};
        case Filter::Blur:
            return {{3, 3, 3, 3, 8, 3, 3, 3, 3}, 32};
        case Filter::LowPass:
            return {{1, 1, 1, 1, 1, 1, 1, 1, 1}, 9};
        case Filter::HighPass:
            return {{-1, -1, -1, -1, 9, -1, -1, -1, -1}, 1};
        case Filter::SlightlySoften:
            return {{0, 1, 0, 1, 2, 1, 0, 1, 0}, 6};
    }
    return {{0, 0, 0, 0, 1, 0, 0, 0, 0}, 1};
}

template <class Value>
void convolve(const PixelFrame& in, PixelFrame& out, const Kernel& kernel, int lowest, int highest) {
    // Width counts values, not pixels. With three samples the neighbour of the same colour is
    // three values away. Rows must follow each other without padding.
    const int width = in.columns * in.samples, step = in.samples;
    const auto* source = reinterpret_cast<const Value*>(in.bytes.constData());
    auto* target = reinterpret_cast<Value*>(out.bytes.data());
    const auto& k = kernel.weights;
    // The outer rows are left out because they lack a neighbour. Ranges of rows are independent:
    // they read the input and write to their own part of the output.
    ForRows(1, in.rows - 1, [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            const Value* row = source + qsizetype(y) * width;
            const Value *above = row - width, *below = row + width;
            Value* result = target + qsizetype(y) * width;
            for (int i = step; i < width - step; ++i) {
                // An int is wide enough: the largest weights, those of Blur, add up to 32, and 32
                // * 65535 is about 2.1 million.
                const int sum = k[0] * above[i - step] + k[1] * above[i] + k[2] * above[i + step] +
                                k[3] * row[i - step] + k[4] * row[i] + k[5] * row[i + step] +
                                k[6] * below[i - step] + k[7] * below[i] + k[8] * below[i + step];
                // Clamping comes before the cast, which would wrap. HighPass on a 10 among 100s
                // gives 90 - 800 = -710, stored as 0 in an unsigned frame.
                result[i] = Value(std::clamp(sum / kernel.divisor, lowest, highest));
            }
        }
    });
}

std::shared_ptr<PixelFrame> filteredOnce(const PixelFrame& frame, const Kernel& kernel) {
    auto result = std::make_shared<PixelFrame>(frame);
    // Until here the copy shares its bytes with the frame. Copying them all also gives the border
    // its values, which convolve() does not write.
    result->bytes.detach();
    // With 12 bits stored, half is 2048, and the range is 0 to 4095, or -2048 to 2047 when signed.
    const int half = 1 << (frame.bitsStored - 1);
    const int lowest = frame.isSigned ? -half : 0, highest = frame.isSigned ? half - 1 : 2 * half - 1;
    if (frame.bitsAllocated == 8)
        convolve<quint8>(frame, *result, kernel, 0, 255);
    else if (frame.isSigned)
        convolve<qint16>(frame, *result, kernel, lowest, highest);
    else
        convolve<quint16>(frame, *result, kernel, lowest, highest);
    return result;
}

}  // namespace

// Soften makes one pass at any positive strength, while a strength of 80 means 10 passes for
// LowPass and 50 for Sharpen.
int FilterPasses(Filter filter, int strength) {
    if (strength <= 0) return 0;
    switch (filter) {
        case Filter::Soften:
        case Filter::SlightlySoften:
            return 1;
        case Filter::LowPass:
            return std::min(strength, 10);
        default:
            return std::min(strength, maxRecordedPasses);
    }
}

PixelFramePtr ApplyFilter(const PixelFramePtr& frame, Filter filter, int passes) {
    PixelFramePtr result = frame;
    if (!frame || frame->columns < 3 || frame->rows < 3) return result;
    const Kernel kernel = kernelOf(filter);
    for (int i = 0; i < passes; ++i) result = filteredOnce(*result, kernel);
    return result;
}

PixelFramePtr ApplyFilters(const PixelFramePtr& frame, const FilterStrengths& strengths) {
    PixelFramePtr result = frame;
    // A copy, because StrengthOf() needs strengths that it may hand out for writing.
    FilterStrengths wanted = strengths;
    // The order matters: each pass rounds and clamps, so swapping two filters can change the
    // result.
    for (Filter filter : {Filter::Sharpen, Filter::Blur, Filter::EdgeEnhance, Filter::Soften, Filter::LowPass,
                          Filter::HighPass})
        result = ApplyFilter(result, filter, FilterPasses(filter, StrengthOf(wanted, filter)));
    return result;
}

// SlightlySoften has no strength of its own and falls to the default, which is that of HighPass.
int& StrengthOf(FilterStrengths& strengths, Filter filter) {
    switch (filter) {
        case Filter::Sharpen:
            return strengths.sharpen;
        case Filter::Soften:
            return strengths.soften;
        case Filter::EdgeEnhance:
            return strengths.edge;
        case Filter::Blur:
            return strengths.blur;
        case Filter::LowPass:
            return strengths.lowPass;
        default:
            return strengths.highPass;
    }
}
