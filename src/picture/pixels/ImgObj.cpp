/*
 * Scales the visible part of a frame to screen pixels and then looks up a colour for each scaled
 * value. Scaling starts from the frame itself or, at small zooms, from a kept copy of block means.
 * Upright and quarter-turned pictures are scaled by columns and rows in parallel bands, while free
 * angles are worked out pixel by pixel. The scaled values know nothing of the grey window, so a
 * new window needs only the second step. The kept copy is replaced without a lock, so scaling
 * calls on one object must not overlap.
 */
#include "picture/pixels/ImgObj.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <type_traits>
#include <vector>

#include "picture/pixels/Rows.h"

namespace {

// Nothing checks the type here. It must match the frame's samples, which is why callers get it
// from withSampleType.
template <class Value>
const Value* values(const PixelFrame& frame) {
    return reinterpret_cast<const Value*>(frame.bytes.constData());
}

// Calls work with a value of the type that the samples have in memory.
template <class Work>
void withSampleType(const PixelFrame& frame, Work&& work) {
    // The zero that is handed over carries only its type, which the callers take with decltype.
    // Anything but 8 bits is treated as 16.
    if (frame.bitsAllocated == 8)
        work(quint8());
    else if (frame.isSigned)
        work(qint16());
    else
        work(quint16());
}

// Rounds like std::nearbyint, but without a call for each sample: a sum this large has no binary places left.
float nearest(float value) {
    // From 2^23 to 2^24 neighbouring floats are 1 apart, so the addition itself rounds, with ties
    // to even: 2.5 gives 2 and 3.5 gives 4. This holds for values up to 2^22 on either side of
    // zero, far more than 16 bits need. Compiler options that let float sums be reordered would
    // cancel the two steps and leave the value unrounded.
    constexpr float shift = 0x1.8p23f;
    return value + shift - shift;
}
// The same with the 52 binary places of a double, for the means in `reduce`, whose sums may be too
// large for a float.
double nearest(double value) {
    constexpr double shift = 0x1.8p52;
    return value + shift - shift;
}

// Where a screen pixel falls between two columns or rows of the frame.
struct Tap {
    // `part` is the weight of `second`, from 0 for `first` alone to just below 1.
    int first, second;
    float part;
};

// Pixel centres lie at halves, so 0.5 is taken off to make them whole numbers. Position 3.75 among
// 10 columns becomes 3.25: columns 3 and 4 with part 0.25. Clamping repeats the edge pixel over
// the outer half pixel. The count must be at least 1.
Tap tapAt(double position, int count) {
    const double within = std::clamp(position - 0.5, 0.0, double(count - 1));
    // A position that rounding left just below a whole number, such as 2.9999999999, counts as 3.
    // The difference is then slightly negative, hence the max in the next line.
    const int first = int(std::floor(within + 1e-9));
    return {first, std::min(first + 1, count - 1), float(std::max(0.0, within - first))};
}

// Maps the centre of each screen pixel to the frame. At 200 % the step is 0.5: with offset 0,
// pixels 0, 1 and 2 fall on 0.25, 0.75 and 1.25, which gives parts 0, 0.25 and 0.75. A negative
// step mirrors the picture.
std::vector<Tap> taps(int begin, int length, double step, double offset, int count) {
    std::vector<Tap> result;
    result.reserve(size_t(length));
    for (int i = begin; i < begin + length; ++i) result.push_back(tapAt((i + 0.5) * step + offset, count));
    return result;
}

// Scales one row of the frame to the given columns.
template <class Value, int Samples>
void scaleRow(const Value* row, const std::vector<Tap>& columns, float* out) {
    for (const Tap& tap : columns)
        for (int s = 0; s < Samples; ++s) {
            // A float holds every 16-bit value exactly, so part 0 returns the stored value
            // unchanged.
            const float a = row[tap.first * Samples + s], b = row[tap.second * Samples + s];
            *out++ = a + tap.part * (b - a);
        }
}

// Whether the taps are neighbouring pixels of the frame, each as it is. At 100 % rows can be copied.
bool isUnscaled(const std::vector<Tap>& taps) {
    // A mirrored row fails this test because its columns fall, so it takes the ordinary way.
    for (size_t i = 0; i < taps.size(); ++i)
        if (taps[i].part > 0 || taps[i].first != taps[0].first + int(i)) return false;
    return true;
}

// Blends two rows that are already scaled in width and keeps both from one output row to the next.
// When enlarging, several output rows lie between the same two frame rows, so each of these is
// scaled once and not for every output row.
template <class Value, int Samples>
void scaleRows(const PixelFrame& frame, const std::vector<Tap>& columns, std::span<const Tap> rows,
               Value* out) {
    const size_t width = columns.size() * Samples;
    const Value* pixels = values<Value>(frame);
    std::vector<float> upper(width), lower(width);
    // No frame row has number -1, so the first use of either buffer loads it.
    int upperRow = -1, lowerRow = -1;
    const bool unscaled = isUnscaled(columns);
    const auto load = [&](std::vector<float>& line, int& held, int wanted) {
        if (held == wanted) return;
        scaleRow<Value, Samples>(pixels + qsizetype(wanted) * frame.columns * Samples, columns, line.data());
        held = wanted;
    };
    for (const Tap& tap : rows) {
        // Needs no float work at all. copy_n returns the end of what it wrote, so `out` has
        // already moved on when the loop continues.
        if (unscaled && tap.part == 0) {
            const Value* row = pixels + (qsizetype(tap.first) * frame.columns + columns[0].first) * Samples;
            out = std::copy_n(row, width, out);
            continue;
        }
        // Going down from rows 4 and 5 to rows 5 and 6, the old lower row becomes the upper one
        // and only row 6 is scaled. In a picture turned upside down the rows fall; the result is
        // right as well, but both rows are loaded again.
        if (lowerRow == tap.first) {
            upper.swap(lower);
            std::swap(upperRow, lowerRow);
        }
        load(upper, upperRow, tap.first);
        // With part 0 the second row has no weight, so it is not loaded. Blends lie between two
        // stored values and therefore fit the sample type after rounding.
        if (tap.part > 0) {
            load(lower, lowerRow, tap.second);
            for (size_t i = 0; i < width; ++i)
                out[i] = Value(nearest(upper[i] + tap.part * (lower[i] - upper[i])));
        } else {
            for (size_t i = 0; i < width; ++i) out[i] = Value(nearest(upper[i]));
        }
        out += width;
    }
}

// Each band has row buffers of its own and writes from its own first row on, so the threads share
// only data that they read. A frame row at the border of two bands may be scaled twice.
template <class Value, int Samples>
void scale(const PixelFrame& frame, const std::vector<Tap>& columns, const std::vector<Tap>& rows,
           Value* out) {
    const size_t width = columns.size() * Samples;
    ForRows(0, int(rows.size()), [&](int begin, int end) {
        scaleRows<Value, Samples>(frame, columns, std::span(rows).subspan(size_t(begin), size_t(end - begin)),
                                  out + size_t(begin) * width);
    });
}

// Turns columns into rows, square by square, which keeps both sides in the processor's cache.
template <class Value, int Samples>
void transpose(const Value* in, int width, int height, Value* out) {
    // Pixel (x, y) moves from y * width + x to x * height + y: with width 3 and height 2, pixel
    // (2, 0) goes from index 2 to index 4. The bands run over x because input columns are output
    // rows, so no two threads write to the same row.
    constexpr int Square = 32;
    ForRows(0, width, [&](int begin, int end) {
        for (int top = 0; top < height; top += Square)
            for (int left = begin; left < end; left += Square)
                for (int x = left; x < std::min(end, left + Square); ++x)
                    for (int y = top; y < std::min(height, top + Square); ++y)
                        for (int s = 0; s < Samples; ++s)
                            out[(qsizetype(x) * height + y) * Samples + s] =
                                in[(qsizetype(y) * width + x) * Samples + s];
    });
}

template <class Value, int Samples>
void scaleStraight(const PixelFrame& frame, const QTransform& toFrame, const QRect& place, Value* out) {
    // Both are zero when screen rows run along frame rows, also for flips and half turns. The test
    // is exact, so the geometry has to deliver true zeros.
    if (toFrame.m12() == 0 && toFrame.m21() == 0) {
        scale<Value, Samples>(
            frame, taps(place.left(), place.width(), toFrame.m11(), toFrame.dx(), frame.columns),
            taps(place.top(), place.height(), toFrame.m22(), toFrame.dy(), frame.rows), out);
        return;
    }
    // After a quarter turn the frame's column depends on the screen's y, through m21, and its row
    // on the screen's x, through m12. The picture is therefore scaled lying, as wide as `place` is
    // high, and then transposed.
    const auto columns = taps(place.top(), place.height(), toFrame.m21(), toFrame.dx(), frame.columns);
    const auto rows = taps(place.left(), place.width(), toFrame.m12(), toFrame.dy(), frame.rows);
    std::vector<Value> lying(columns.size() * rows.size() * Samples);
    scale<Value, Samples>(frame, columns, rows, lying.data());
    transpose<Value, Samples>(lying.data(), int(columns.size()), int(rows.size()), out);
}

// Columns and rows cannot be scaled apart at a free angle, so each screen pixel is mapped back to
// the frame and blended from four neighbours.
template <class Value, int Samples>
void scaleTurned(const PixelFrame& frame, const QTransform& toFrame, const QRect& place, Value background,
                 Value* out) {
    const Value* pixels = values<Value>(frame);
    for (int y = place.top(); y <= place.bottom(); ++y)
        for (int x = place.left(); x <= place.right(); ++x, out += Samples) {
            const QPointF point = toFrame.map(QPointF(x + 0.5, y + 0.5));
            // This must come before tapAt, which clamps: without it the edge pixels would be drawn
            // out into the space beside the picture.
            if (point.x() < 0 || point.y() < 0 || point.x() >= frame.columns || point.y() >= frame.rows) {
                std::fill_n(out, Samples, background);
                continue;
            }
            const Tap column = tapAt(point.x(), frame.columns), row = tapAt(point.y(), frame.rows);
            const Value* upper = pixels + qsizetype(row.first) * frame.columns * Samples;
            const Value* lower = pixels + qsizetype(row.second) * frame.columns * Samples;
            for (int s = 0; s < Samples; ++s) {
                const int a = column.first * Samples + s, b = column.second * Samples + s;
                // Samples of 8 and 16 bits widen to int before the subtraction, so 10 - 200 is
                // -190 even for types without a sign.
                const float top = upper[a] + column.part * float(upper[b] - upper[a]);
                const float bottom = lower[a] + column.part * float(lower[b] - lower[a]);
                out[s] = Value(nearest(top + row.part * (bottom - top)));
            }
        }
}

// Adds up the rows of a block column by column first, then the columns, so that memory is read in
// order. `out` must have its sides rounded up, as ReducedFrame makes them.
template <class Value, int Samples>
void reduce(const PixelFrame& frame, int size, PixelFrame& out) {
    auto* reduced = reinterpret_cast<Value*>(out.bytes.data());
    const int width = frame.columns * Samples;
    ForRows(0, out.rows, [&](int begin, int end) {
        // 32 bits are enough for one column: 65536 rows of 65535 add up to 4294901760, just below
        // 2^32. The sum over several columns may be larger and is kept in 64 bits.
        std::vector<std::conditional_t<std::is_signed_v<Value>, qint32, quint32>> sums(
            static_cast<size_t>(width));
        Value* target = reduced + qsizetype(begin) * out.columns * Samples;
        for (int top = begin * size; top < std::min(end * size, frame.rows); top += size) {
            // With 10 rows and size 4 the blocks start at 0, 4 and 8, and the last has 2 rows. The
            // mean is divided by the pixels really added, so edge blocks do not turn darker.
            const int height = std::min(size, frame.rows - top);
            std::fill(sums.begin(), sums.end(), 0);
            for (int y = top; y < top + height; ++y) {
                const Value* row = values<Value>(frame) + qsizetype(y) * width;
                for (int i = 0; i < width; ++i) sums[size_t(i)] += row[i];
            }
            for (int left = 0; left < frame.columns; left += size) {
                const int columns = std::min(size, frame.columns - left);
                for (int s = 0; s < Samples; ++s) {
                    qint64 sum = 0;
                    for (int x = left; x < left + columns; ++x) sum += sums[size_t(x) * Samples + s];
                    *target++ = Value(nearest(double(sum) / (columns * height)));
                }
            }
        }
    });
}

// The stored value is the index and no bound is checked, so the table needs an entry for each
// value that occurs.
template <class Color, class Value>
void mapRow(const Value* in, int width, const std::vector<Color>& colors, Color* out) {
    for (int x = 0; x < width; ++x) out[x] = colors[in[x]];
}

void mapColourRow(const quint8* in, int width, const std::vector<quint8>& levels, QRgb* out) {
    for (int x = 0; x < width; ++x, in += 3) out[x] = qRgb(levels[in[0]], levels[in[1]], levels[in[2]]);
}

template <class Color>
std::vector<Color> colorsOf(const GreyTable& table) {
    // The one-byte table is made once for each call, so the loops over pixels need no conversion:
    // 0xFF808080 becomes 0x80.
    if constexpr (std::is_same_v<Color, QRgb>)
        return table.colors();
    else
        return {table.colors().begin(),
                table.colors().end()};  // the lowest byte is blue; in greys all three are equal
}

// `step` is the length of a target line in bytes and may include padding or the rest of a wider
// page, while the scaled rows follow each other without gaps. Three samples are handled for QRgb
// targets only, so a one-byte target needs pixels with one sample.
template <class Color>
void mapPixels(const ScaledPixels& pixels, const GreyTable& table, uchar* target, qsizetype step) {
    const int width = pixels.place.width();
    const auto* bytes = reinterpret_cast<const quint8*>(pixels.bytes.constData());
    const std::vector<Color> colors = colorsOf<Color>(table);
    ForRows(0, pixels.place.height(), [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            auto* out = reinterpret_cast<Color*>(target + y * step);
            const qsizetype first = qsizetype(y) * width;
            if constexpr (std::is_same_v<Color, QRgb>)
                if (pixels.samples == 3) {
                    mapColourRow(bytes + first * 3, width, table.levels(), out);
                    continue;
                }
            if (pixels.bitsAllocated == 8)
                mapRow(bytes + first, width, colors, out);
            else
                mapRow(reinterpret_cast<const quint16*>(bytes) + first, width, colors, out);
        }
    });
}

}  // namespace

PixelFramePtr ReducedFrame(const PixelFrame& frame, int size) {
    auto result = std::make_shared<PixelFrame>();
    // Rounds up, so that a partly filled last block gets a pixel: 10 columns with size 4 give 13 /
    // 4 = 3. `size` must be at least 1.
    result->columns = (frame.columns + size - 1) / size;
    result->rows = (frame.rows + size - 1) / size;
    result->samples = frame.samples;
    result->bitsAllocated = frame.bitsAllocated;
    result->bitsStored = frame.bitsStored;
    result->isSigned = frame.isSigned;
    result->shift = frame.shift;
    // A mean never leaves the range of its values, so the limits of the full frame still hold.
    result->lowest = frame.lowest;
    result->highest = frame.highest;
    result->bytes.resize(qsizetype(result->columns) * result->rows * frame.samples * frame.bitsAllocated / 8);
    withSampleType(frame, [&](auto type) {
        using Value = decltype(type);
        if (frame.samples == 3)
            reduce<Value, 3>(frame, size, *result);
        else
            reduce<Value, 1>(frame, size, *result);
    });
    return result;
}

// With 12 bits stored, `half` is 2048. MONOCHROME1 shows high values dark, so black is 4095, or
// 2047 with a sign; otherwise it is 0, or -2048 with a sign. Colour frames use 0 for all three
// samples.
int BackgroundValue(const PixelFrame& frame, int monochrome) {
    if (frame.samples != 1) return 0;
    const int half = 1 << (frame.bitsStored - 1);
    if (monochrome == 1) return frame.isSigned ? half - 1 : 2 * half - 1;
    return frame.isSigned ? -half : 0;
}

TdcmImgObj::TdcmImgObj(PixelFramePtr frame, int background)
    : m_frame(std::move(frame)), m_background(background) {}

const PixelFrame& TdcmImgObj::source(int reduction) {
    if (reduction < 2) return *m_frame;
    // Only one reduction is kept, and a new one replaces it, so the returned reference is good
    // until then. Zooming in to the full frame leaves the copy in place for the way back.
    if (!m_reduced || m_reduction != reduction) {
        m_reduced = ReducedFrame(*m_frame, reduction);
        m_reduction = reduction;
    }
    return *m_reduced;
}

ScaledPixelsPtr TdcmImgObj::GetInterpolatedBuffer(const ViewGeometry& geometry, const QRect& client) {
    const QRect place = geometry.pictureRect() & client;
    if (!m_frame || m_frame->columns < 1 || m_frame->rows < 1 || place.isEmpty()) return nullptr;
    // Below half size bilinear scaling would pass over pixels: small findings would come and go with the
    // zoom.
    const QTransform toScreen = geometry.imageToScreen();
    // The length of one frame pixel on the screen, along each side. The larger one counts, so that
    // pixels that are not square lose no detail along their longer side.
    const double size =
        std::max(std::hypot(toScreen.m11(), toScreen.m12()), std::hypot(toScreen.m21(), toScreen.m22()));
    // At size 0.3 this gives 3, and the copy is then scaled by 0.9, so bilinear scaling never has
    // to shrink to half or less. The small addition keeps 1 / size from falling to 2 when it
    // should be exactly 3. Sizes above one half give 1, the frame itself.
    const int reduction =
        std::clamp(int(std::floor(1 / size + 1e-9)), 1, std::max(m_frame->columns, m_frame->rows));
    const PixelFrame& frame = source(reduction);
    // Leads from the screen to the full frame and then to the copy, in this order: with a
    // reduction of 3, column 30 becomes column 10.
    const QTransform toFrame = toScreen.inverted() * QTransform::fromScale(1.0 / reduction, 1.0 / reduction);

    auto result = std::make_shared<ScaledPixels>();
    result->place = place;
    result->samples = frame.samples;
    result->bitsAllocated = frame.bitsAllocated;
    // The whole frame at 100 % needs no work: the byte array is shared, not copied.
    if (toFrame.isIdentity() && place == QRect(0, 0, frame.columns, frame.rows)) {
        result->bytes = frame.bytes;
        return result;
    }
    result->bytes.resize(qsizetype(place.width()) * place.height() * frame.samples * frame.bitsAllocated / 8);
    withSampleType(frame, [&](auto type) {
        using Value = decltype(type);
        auto* out = reinterpret_cast<Value*>(result->bytes.data());
        // At quarter turns the sides stay parallel to the screen, so no pixel of `place` lies
        // beside the picture and the background is not needed.
        if (geometry.isQuarterTurn())
            frame.samples == 3 ? scaleStraight<Value, 3>(frame, toFrame, place, out)
                               : scaleStraight<Value, 1>(frame, toFrame, place, out);
        else
            frame.samples == 3 ? scaleTurned<Value, 3>(frame, toFrame, place, Value(m_background), out)
                               : scaleTurned<Value, 1>(frame, toFrame, place, Value(m_background), out);
    });
    return result;
}

// The new image starts with undefined content. It has just the size of `place`, and mapPixels
// writes each of its pixels.
QImage TdcmImgObj::CachedBufferToBitmap(const ScaledPixels& pixels, const GreyTable& table) {
    QImage image(pixels.place.size(), QImage::Format_RGB32);
    mapPixels<QRgb>(pixels, table, image.bits(), image.bytesPerLine());
    return image;
}

// Nothing is clipped here, so `place` has to lie within the page.
void TdcmImgObj::PaintPixels(const ScaledPixels& pixels, const GreyTable& table, QImage& page) {
    const QPoint corner = pixels.place.topLeft();
    // bits() gives the page data of its own if it was shared. This happens once, before the
    // threads write through the plain pointer.
    uchar* const row = page.bits() + corner.y() * page.bytesPerLine();
    if (page.format() == QImage::Format_Grayscale8)
        mapPixels<quint8>(pixels, table, row + corner.x(), page.bytesPerLine());
    else
        mapPixels<QRgb>(pixels, table, row + corner.x() * qsizetype(sizeof(QRgb)), page.bytesPerLine());
}
