// Turns stored pixels into the one layout that all callers know.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "core/Logger.h"
#include "dicom/FrameOverlay.h"
#include "dicom/HeaderState.h"
#include "dicom/PixelAccess.h"
#include "dicom/StoredPixels.h"
#include "dicom/ValueTables.h"

namespace {

static_assert(Q_BYTE_ORDER == Q_LITTLE_ENDIAN, "stored frames are little endian");

template <class Word>
const Word* wordsOf(const QByteArray& bytes) {
    // Points into the array without copying, so it is valid only while the array lives and is not
    // changed.
    return reinterpret_cast<const Word*>(bytes.constData());
}

// Takes the stored bits out of each allocated word, so that other bits in it never change a value. Both
// pointers may name the same place.
template <class Word, class Sample>
void takeSamples(const Word* words, Sample* samples, qsizetype count, const FrameLayout& layout) {
    // Shifting down drops the bits below the stored ones, shifting up those above, and the shift
    // back extends the sign when there is one. With 12 stored bits and high bit 11, the word F800
    // (hex) becomes -2048 if signed and 2048 if not. The stored bits must lie within the word, or
    // the shift counts would be invalid.
    const int down = int(layout.highBit + 1 - layout.bitsStored),
              up = int(sizeof(Word) * 8 - layout.bitsStored);
    const auto top = [=](Word word) { return Word(Word(word >> down) << up); };
    if (layout.isSigned)
        for (qsizetype i = 0; i < count; ++i)
            samples[i] = Sample(std::make_signed_t<Word>(top(words[i])) >> up);
    else
        for (qsizetype i = 0; i < count; ++i) samples[i] = Sample(top(words[i]) >> up);
}

// --- one sample ---

// The range of values that are no part of the picture; reversed when there is none.
struct Padding {
    int lowest = 1, highest = 0;

    bool holds(int value) const { return value >= lowest && value <= highest; }
};

Padding paddingOf(const TdcmHdrObj& header, const PixelFrame& frame) {
    const auto value = [&](const QString& text) {
        const int number = text.toInt();
        // The text is cut to 16 bits and read with the frame's sign, so 63536 in a signed frame
        // means -2000. The shift matches the one applied to the pixels, which is why the frame
        // must be filled before its padding is read.
        return (frame.isSigned ? int(qint16(number)) : int(quint16(number))) >> frame.shift;
    };
    const QString padding = header.ReadTagValue({0x0028, 0x0120}, 1),
                  limit = header.ReadTagValue({0x0028, 0x0121}, 1);
    if (padding.isEmpty()) return {};
    // Without a limit the range is a single value. The two ends can come in either order.
    const int a = value(padding), b = limit.isEmpty() ? a : value(limit);
    return {std::min(a, b), std::max(a, b)};
}

template <class Sample>
void findRange(PixelFrame& frame, const Padding& padding) {
    const auto* samples = wordsOf<Sample>(frame.bytes);
    const auto* end = samples + size_t(frame.bytes.size()) / sizeof(Sample);
    // Starts with the ends reversed, so that the first counted value sets both. If they are still
    // reversed afterwards, nothing was counted.
    Sample lowest = std::numeric_limits<Sample>::max(), highest = std::numeric_limits<Sample>::min();
    const auto count = [&](Sample value) {
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
    };
    if (padding.lowest > padding.highest)
        std::for_each(samples, end, count);
    else
        std::for_each(samples, end, [&](Sample value) {
            if (!padding.holds(value)) count(value);
        });
    const bool isEmpty = lowest > highest;  // nothing but padding
    // Both ends take the same value then, so that callers never see a reversed range.
    frame.lowest = isEmpty ? padding.lowest : lowest;
    frame.highest = isEmpty ? padding.lowest : highest;
}

void findRange(const TdcmHdrObj& header, PixelFrame& frame) {
    const Padding padding = paddingOf(header, frame);
    // The sample type follows the frame's description, so the frame has to be described and filled
    // before. Samples of 8 bits are taken as unsigned.
    if (frame.bitsAllocated == 8)
        findRange<quint8>(frame, padding);
    else if (frame.isSigned)
        findRange<qint16>(frame, padding);
    else
        findRange<quint16>(frame, padding);
}

void describeWords(PixelFrame& frame, const FrameLayout& layout) {
    frame.bitsAllocated = 16;
    // Frames of 32 bits are reduced to 16, so no more than 16 stored bits are reported.
    frame.bitsStored = int(std::min<quint32>(16, layout.bitsStored));
    frame.isSigned = layout.isSigned;
}

// Limits values to what the stored bits can hold. Lossy coding leaves larger ones, which some programs keep
// when they decompress a file. Merely cut to their bits, the brightest places would be black.
void limitLossy(const TdcmHdrObj& header, const FrameLayout& layout, QByteArray& stored) {
    // Applies only where the stored bits are the lowest ones of a 16-bit word with room above
    // them, since only then does the whole word show the excess.
    if (layout.bitsAllocated != 16 || layout.bitsStored == 16 || layout.highBit + 1 != layout.bitsStored)
        return;
    // An overlay in the upper bits would make ordinary values look too large, so such frames are
    // left alone.
    if (layout.isSigned || header.ReadTagValue({0x0028, 0x2110}) != "01" || HasOverlayInPixels(header))
        return;
    // With 12 stored bits the limit is 4095. A value of 4100 would become 4 when cut to its bits;
    // here it becomes 4095. This has to happen before the samples are taken out of their words.
    const auto highest = quint16((1 << layout.bitsStored) - 1);
    auto* samples = reinterpret_cast<quint16*>(stored.data());
    std::transform(samples, samples + layout.pixels(), samples,
                   [=](quint16 value) { return std::min(value, highest); });
}

// Fills the frame with values of 16 bits. Works in place, since frames can be large.
void sixteenBits(PixelFrame& frame, const FrameLayout& layout, QByteArray stored) {
    describeWords(frame, layout);
    // Drops any bytes behind the last pixel, since findRange derives the number of samples from
    // the size.
    stored.truncate(qsizetype(layout.pixels()) * 2);
    // With all 16 bits stored, the words already are the values.
    if (layout.bitsStored < 16) {
        auto* samples = reinterpret_cast<quint16*>(stored.data());
        takeSamples(samples, samples, qsizetype(layout.pixels()), layout);
    }
    frame.bytes = std::move(stored);
}

void eightBits(PixelFrame& frame, const FrameLayout& layout, QByteArray stored) {
    const qsizetype count = qsizetype(layout.pixels());
    // Signed bytes are widened to 16 bits, because findRange takes frames of 8 bits as unsigned.
    // The byte FF (hex) becomes the word FFFF, which is -1 in both widths.
    if (layout.isSigned) {
        describeWords(frame, layout);
        frame.bytes = QByteArray(count * 2, Qt::Uninitialized);
        takeSamples(wordsOf<quint8>(stored), reinterpret_cast<quint16*>(frame.bytes.data()), count, layout);
        return;
    }
    frame.bitsStored = int(layout.bitsStored);
    stored.truncate(count);
    auto* samples = reinterpret_cast<quint8*>(stored.data());
    if (layout.bitsStored < 8) takeSamples(samples, samples, count, layout);
    frame.bytes = std::move(stored);
}

// Divides the values by the smallest power of two with which the whole frame fits into 16 bits.
void thirtyTwoBits(PixelFrame& frame, const FrameLayout& layout, const QByteArray& stored) {
    describeWords(frame, layout);
    // 64 bits hold the full range of both signed and unsigned 32-bit values. There must be at
    // least one pixel, since the smallest and largest values are read below.
    std::vector<qint64> values(size_t(layout.pixels()));
    takeSamples(wordsOf<quint32>(stored), values.data(), qsizetype(values.size()), layout);
    const auto [lowest, highest] = std::minmax_element(values.begin(), values.end());
    // One shift serves the whole frame, so the values stay comparable. An unsigned maximum of
    // 1000000 needs a shift of 4: 3 would leave 125000, 4 gives 62500. The shift stays in the
    // frame, and the low bits it removes are lost.
    const qint64 top = layout.isSigned ? 32767 : 65535;
    while ((*highest >> frame.shift) > top || (*lowest >> frame.shift) < -32768) ++frame.shift;
    frame.bytes = QByteArray(qsizetype(values.size()) * 2, Qt::Uninitialized);
    std::transform(values.begin(), values.end(), reinterpret_cast<quint16*>(frame.bytes.data()),
                   [&](qint64 value) { return quint16(value >> frame.shift); });
}

void bitsToBytes(PixelFrame& frame, const FrameLayout& layout, const StoredFrame& stored) {
    frame.bytes = QByteArray(qsizetype(layout.pixels()), Qt::Uninitialized);
    for (qsizetype i = 0; i < frame.bytes.size(); ++i) {
        // A frame can begin within a byte: with a first bit of 9, pixel 0 is bit 1 of byte 1.
        const qsizetype bit = i + stored.firstBit;
        frame.bytes[i] = quint8(stored.bytes[bit / 8]) >> (bit % 8) & 1 ? char(255) : char(0);
    }
}

void paint(PixelFrame& frame, const ColorPalette& palette) {
    const qsizetype count = qsizetype(frame.columns) * frame.rows;
    QByteArray colours(count * 3, Qt::Uninitialized);
    for (qsizetype i = 0; i < count; ++i) {
        // Reads the frame as 16-bit words, so it may only be called for frames of that width.
        const quint16 word = wordsOf<quint16>(frame.bytes)[i];
        const size_t place = palette.Place(frame.isSigned ? int(qint16(word)) : int(word));
        colours[3 * i] = char(palette.red[place]);
        colours[3 * i + 1] = char(palette.green[place]);
        colours[3 * i + 2] = char(palette.blue[place]);
    }
    // The old indices are replaced only now, after the loop has read them all. The description has
    // to change along with the bytes.
    frame.bytes = colours;
    frame.samples = 3;
    frame.bitsAllocated = frame.bitsStored = 8;
    frame.isSigned = false;
}

void fillGrey(PixelFrame& frame, const TdcmHdrObj& header, const FrameLayout& layout, StoredFrame stored) {
    // Has to precede sixteenBits, which removes the bits that show an excess.
    limitLossy(header, layout, stored.bytes);
    if (layout.bitsAllocated == 1)
        bitsToBytes(frame, layout, stored);
    else if (layout.bitsAllocated == 8)
        eightBits(frame, layout, std::move(stored.bytes));
    else if (layout.bitsAllocated == 16)
        sixteenBits(frame, layout, std::move(stored.bytes));
    else
        thirtyTwoBits(frame, layout, stored.bytes);
    // Needs the converted samples with their final sign and shift, and comes before painting,
    // which turns them into colours. For painted frames the range is therefore that of the palette
    // indices.
    findRange(header, frame);
    // If no palette can be had, the frame stays grey.
    if (frame.bitsAllocated == 16 && header.ReadTagValue(0x0028, 0x0004) == "PALETTE COLOR")
        if (const auto palette = ColorPalette::Read(header)) paint(frame, *palette);
}

// --- three samples ---

// Brings every sample to 8 bits, the upper ones of its stored bits.
template <class Word>
QByteArray toEightBits(const QByteArray& stored, const FrameLayout& layout) {
    FrameLayout upper = layout;
    upper.isSigned = false;
    // The high bit stays the same, so the window of 8 bits lies at the top of the stored ones:
    // with 12 stored bits, 0ABC (hex) becomes AB. Samples of fewer than 8 bits keep their value
    // and are not stretched.
    upper.bitsStored = std::min<quint32>(8, layout.bitsStored);
    QByteArray bytes(qsizetype(layout.pixels()) * 3, Qt::Uninitialized);
    takeSamples(wordsOf<Word>(stored), reinterpret_cast<quint8*>(bytes.data()), bytes.size(), upper);
    return bytes;
}

// Whatever the stored width, the result is exactly three bytes for each pixel. Full 8-bit samples
// need no conversion, only the removal of bytes behind the last pixel.
QByteArray colourSamples(const FrameLayout& layout, QByteArray stored) {
    if (layout.bitsAllocated == 32) return toEightBits<quint32>(stored, layout);
    if (layout.bitsAllocated == 16) return toEightBits<quint16>(stored, layout);
    if (layout.bitsStored < 8) return toEightBits<quint8>(stored, layout);
    stored.truncate(qsizetype(layout.pixels()) * 3);
    return stored;
}

QByteArray withoutPlanes(const QByteArray& planes) {
    // Relies on an exact size, since extra bytes at the end would shift where the second and third
    // planes begin. Two pixels stored as RRGGBB come out as RGBRGB.
    const qsizetype count = planes.size() / 3;
    QByteArray pixels(planes.size(), Qt::Uninitialized);
    char* out = pixels.data();
    for (const char *red = planes.constData(), *end = red + count; red < end; ++red) {
        *out++ = red[0];
        *out++ = red[count];
        *out++ = red[2 * count];
    }
    return pixels;
}

QByteArray expandedPairs(const QByteArray& stored, qsizetype count) {
    QByteArray pixels(count * 3, '\0');
    for (qsizetype i = 0; i < count; ++i) {
        // Two pixels share four bytes: two brightness values, then the two colour differences.
        // Pixel 5 belongs to the four bytes from 8 on, with its brightness in byte 9 and its
        // colour in bytes 10 and 11.
        const qsizetype pair = i / 2 * 4;
        // Data that ends early leaves the remaining pixels at zero.
        if (pair + 3 >= stored.size()) break;
        pixels[3 * i] = stored[pair + i % 2];
        pixels[3 * i + 1] = stored[pair + 2];
        pixels[3 * i + 2] = stored[pair + 3];
    }
    return pixels;
}

// What each colour difference adds to a sample, for all its 256 values.
struct ColourTables {
    std::array<int, 256> red, blue;
    std::array<double, 256> greenOfBlue, greenOfRed;

    ColourTables() {
        for (int i = 0; i < 256; ++i) {
            // The standard puts zero at 128, DCMTK at 127.5. With a value between them no sample differs by
            // more than one level from either.
            const double difference = i - 127.75;
            red[i] = int(std::nearbyint(1.4022 * difference));
            blue[i] = int(std::nearbyint(1.771 * difference));
            // The two parts of green stay unrounded, so that their sum is rounded only once.
            greenOfBlue[i] = -0.3456 * difference;
            greenOfRed[i] = -0.7145 * difference;
        }
    }
};

void toRgb(QByteArray& bytes) {
    // Built at the first call and shared by later ones.
    static const ColourTables tables;
    const auto limited = [](int value) { return quint8(std::clamp(value, 0, 255)); };
    auto* pixel = reinterpret_cast<quint8*>(bytes.data());
    for (const quint8* end = pixel + bytes.size(); pixel + 2 < end; pixel += 3) {
        const int y = pixel[0];
        // All three inputs are copied before the first output is written, as the conversion works
        // in place. Brightness 100 with differences 128 and 200 gives red 201, green 48 and blue
        // 100.
        const quint8 cb = pixel[1], cr = pixel[2];
        pixel[0] = limited(y + tables.red[cr]);
        pixel[1] = limited(y + int(std::nearbyint(tables.greenOfBlue[cb] + tables.greenOfRed[cr])));
        pixel[2] = limited(y + tables.blue[cb]);
    }
}

void fillColour(PixelFrame& frame, const FrameLayout& layout, StoredFrame stored) {
    frame.samples = 3;
    if (stored.isSubsampled) {
        // Subsampled data is already arranged by pixel and so bypasses the steps for sample width
        // and planes.
        frame.bytes = expandedPairs(stored.bytes, qsizetype(layout.pixels()));
    } else {
        frame.bytes = colourSamples(layout, std::move(stored.bytes));
        // Comes after the reduction to 8 bits, because it moves single bytes.
        if (layout.byPlane) frame.bytes = withoutPlanes(frame.bytes);
    }
    // JPEG 2000 undoes its own colour transforms while decoding.
    const QString& model = stored.colorModel;
    if (model.startsWith("YBR") && model != "YBR_RCT" && model != "YBR_ICT") toRgb(frame.bytes);
    // Colours always get the full range; neither padding nor the actual values are looked at.
    frame.highest = 255;
}

// `isAlone`: the dataset holds only this frame.
PixelFramePtr readFrame(const TdcmHdrObj& header, IDcmDataset* dataset, int number, bool isAlone,
                        QString& colorModel) {
    QString reason;
    StoredFrame stored;
    const std::optional<FrameLayout> layout = CheckedLayout(header, reason);
    // Numbers outside the range are moved to the nearest frame: 99 of 10 frames becomes index 9.
    // The number counts from 1, the index from 0.
    const quint32 index = layout ? quint32(std::clamp<qint64>(number, 1, layout->frames)) - 1 : 0;
    // A dataset with a single frame has it at index 0, while the overlay below still needs the
    // index within the whole object.
    if (layout) stored = ReadStoredFrame(header, dataset, *layout, isAlone ? 0 : index, reason);
    // An invalid layout and a failed read both end here with empty bytes, and `reason` holds the
    // message of whichever failed. Below this point the layout exists.
    if (stored.bytes.isEmpty()) {
        const QString place =
            QStringLiteral("No picture from %1, frame %2: ").arg(header.FileName()).arg(number);
        TLogger::getInstance()->LogError(place + reason, "ReadFrame");
        return nullptr;
    }
    colorModel = stored.colorModel;
    auto frame = std::make_shared<PixelFrame>();
    frame->rows = int(layout->rows);
    frame->columns = int(layout->columns);
    // Has to come before the fill functions, which take over the stored bytes and strip the unused
    // bits that can hold an overlay.
    frame->overlay = ReadOverlay(header, *layout, stored.bytes, int(index));
    if (layout->samplesPerPixel == 3)
        fillColour(*frame, *layout, std::move(stored));
    else
        fillGrey(*frame, header, *layout, std::move(stored));
    return frame;
}

}  // namespace

PixelFramePtr PixelAccess::ReadFrame(const TdcmHdrObj& header, int frame) {
    // Plain pixels are read without a dataset; the number is then limited in readFrame.
    if (!header.NeedsToolkitForPixels()) return readFrame(header, nullptr, frame, false, m_colorModel);
    // Limited before loading, so that LoadAlone and readFrame mean the same frame.
    frame = std::clamp(frame, 1, header.FrameCount());
    const bool isAlone = LoadAlone(header, frame);
    // The dataset of the whole object is requested only when the frame could not be loaded alone.
    return readFrame(header, isAlone ? m_dataset.get() : Dataset(header), frame, isAlone, m_colorModel);
}

bool TdcmHdrObj::NeedsToolkitForPixels() const {
    const ElementRef pixels = GetObject({0x7FE0, 0x0010});
    // True for pixels in fragments, and also when the value is merely a placeholder and no offset
    // tells where the pixels begin.
    return pixels.sequence || (pixels.tag && pixels.tag->Value() == PixelPlaceholder && ImageOffset() == 0);
}

PixelFramePtr TdcmHdrObj::ReadFrame(int frame) {
    return State().access.ReadFrame(*this, frame);
}

// Delivers the converted samples, not the stored ones: grey values of 8 or 16 bits, or three bytes
// per pixel for colours. On failure the output is emptied.
bool TdcmHdrObj::GetPixelOfFrame(int frame, QByteArray& bytes) {
    const PixelFramePtr picture = ReadFrame(frame);
    bytes = picture ? picture->bytes : QByteArray();
    return picture != nullptr;
}

// Delivers the stored bytes of a subsampled frame, four for two pixels, without turning them into
// RGB. Other layouts, and pixels that need the toolkit, give false and an empty output.
bool TdcmHdrObj::GetPixelOfYBRFrame(int frame, QByteArray& bytes) const {
    bytes.clear();
    QString reason;
    const std::optional<FrameLayout> layout = CheckedLayout(*this, reason);
    if (!layout || NeedsToolkitForPixels()) return false;
    const quint32 index = quint32(std::clamp<qint64>(frame, 1, layout->frames)) - 1;
    const StoredFrame stored = ReadStoredFrame(*this, nullptr, *layout, index, reason);
    if (stored.isSubsampled) bytes = stored.bytes;
    return !bytes.isEmpty();
}

QString TdcmHdrObj::GetDecompressedColorModel() const {
    // Without a file state there is no reader to ask, so the name is empty.
    return m_file ? m_file->access.ColorModel() : QString();
}
