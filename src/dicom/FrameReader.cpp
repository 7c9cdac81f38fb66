// From stored pixels to the one layout that all callers know.
#include <QtEndian>
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>

#include "core/Logger.h"
#include "dicom/FrameOverlay.h"
#include "dicom/HeaderState.h"
#include "dicom/PixelAccess.h"
#include "dicom/StoredPixels.h"
#include "dicom/ValueTables.h"

namespace {

// Takes the stored bits out of an allocated word: whatever else lies in it never reaches a value.
template <class Word>
class SampleBits {
public:
    explicit SampleBits(const FrameLayout& layout)
        : m_down(int(layout.highBit + 1 - layout.bitsStored)),
          m_up(int(sizeof(Word) * 8 - layout.bitsStored)),
          m_isSigned(layout.isSigned) {}

    qint64 operator()(Word word) const {
        const Word top = Word(Word(word >> m_down) << m_up);
        return m_isSigned ? qint64(std::make_signed_t<Word>(top) >> m_up) : qint64(Word(top >> m_up));
    }

private:
    int m_down, m_up;
    bool m_isSigned;
};

template <class Word>
Word wordAt(const QByteArray& bytes, qsizetype i) {
    return qFromLittleEndian<Word>(bytes.constData() + i * qsizetype(sizeof(Word)));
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
        return (frame.isSigned ? int(qint16(number)) : int(quint16(number))) >> frame.shift;
    };
    const QString padding = header.ReadTagValue({0x0028, 0x0120}, 1),
                  limit = header.ReadTagValue({0x0028, 0x0121}, 1);
    if (padding.isEmpty()) return {};
    const int a = value(padding), b = limit.isEmpty() ? a : value(limit);
    return {std::min(a, b), std::max(a, b)};
}

template <class Sample>
void findRange(PixelFrame& frame, const Padding& padding) {
    const auto* samples = reinterpret_cast<const Sample*>(frame.bytes.constData());
    const size_t count = size_t(frame.bytes.size()) / sizeof(Sample);
    int lowest = std::numeric_limits<int>::max(), highest = std::numeric_limits<int>::min();
    for (size_t i = 0; i < count; ++i) {
        const int value = samples[i];
        if (padding.holds(value)) continue;
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
    }
    if (lowest > highest) lowest = highest = padding.lowest;  // nothing but padding
    frame.lowest = lowest;
    frame.highest = highest;
}

void findRange(const TdcmHdrObj& header, PixelFrame& frame) {
    const Padding padding = paddingOf(header, frame);
    if (frame.bitsAllocated == 8)
        findRange<quint8>(frame, padding);
    else if (frame.isSigned)
        findRange<qint16>(frame, padding);
    else
        findRange<quint16>(frame, padding);
}

void setWords(PixelFrame& frame, const FrameLayout& layout) {
    frame.bitsAllocated = 16;
    frame.bitsStored = int(std::min<quint32>(16, layout.bitsStored));
    frame.isSigned = layout.isSigned;
    frame.bytes = QByteArray(qsizetype(layout.pixels()) * 2, Qt::Uninitialized);
}

template <class Word>
void toWords(PixelFrame& frame, const FrameLayout& layout, const QByteArray& stored) {
    setWords(frame, layout);
    auto* out = reinterpret_cast<quint16*>(frame.bytes.data());
    const SampleBits<Word> bits(layout);
    for (qsizetype i = 0, count = qsizetype(layout.pixels()); i < count; ++i)
        out[i] = quint16(bits(wordAt<Word>(stored, i)));
}

// Divided by the smallest power of two with which the whole frame fits into 16 bits.
void longToWords(PixelFrame& frame, const FrameLayout& layout, const QByteArray& stored) {
    setWords(frame, layout);
    const SampleBits<quint32> bits(layout);
    const qsizetype count = qsizetype(layout.pixels());
    qint64 lowest = 0, highest = 0;
    for (qsizetype i = 0; i < count; ++i) {
        const qint64 value = bits(wordAt<quint32>(stored, i));
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
    }
    const qint64 top = layout.isSigned ? 32767 : 65535;
    while ((highest >> frame.shift) > top || (lowest >> frame.shift) < -32768) ++frame.shift;
    auto* out = reinterpret_cast<quint16*>(frame.bytes.data());
    for (qsizetype i = 0; i < count; ++i) out[i] = quint16(bits(wordAt<quint32>(stored, i)) >> frame.shift);
}

void toBytes(PixelFrame& frame, const FrameLayout& layout, const QByteArray& stored) {
    frame.bitsStored = int(layout.bitsStored);
    frame.bytes = stored.left(qsizetype(layout.pixels()));
    if (layout.bitsStored == 8) return;
    const SampleBits<quint8> bits(layout);
    for (char& c : frame.bytes) c = char(bits(quint8(c)));
}

void bitsToBytes(PixelFrame& frame, const FrameLayout& layout, const StoredFrame& stored) {
    frame.bytes = QByteArray(qsizetype(layout.pixels()), Qt::Uninitialized);
    for (qsizetype i = 0; i < frame.bytes.size(); ++i) {
        const qsizetype bit = i + stored.firstBit;
        frame.bytes[i] = quint8(stored.bytes[bit / 8]) >> (bit % 8) & 1 ? char(255) : char(0);
    }
}

void paint(PixelFrame& frame, const ColorPalette& palette) {
    const qsizetype count = qsizetype(frame.columns) * frame.rows;
    QByteArray colours(count * 3, Qt::Uninitialized);
    for (qsizetype i = 0; i < count; ++i) {
        const quint16 word = wordAt<quint16>(frame.bytes, i);
        const size_t place = palette.Place(frame.isSigned ? int(qint16(word)) : int(word));
        colours[3 * i] = char(palette.red[place]);
        colours[3 * i + 1] = char(palette.green[place]);
        colours[3 * i + 2] = char(palette.blue[place]);
    }
    frame.bytes = colours;
    frame.samples = 3;
    frame.bitsAllocated = frame.bitsStored = 8;
    frame.isSigned = false;
}

void fillGrey(PixelFrame& frame, const TdcmHdrObj& header, const FrameLayout& layout,
              const StoredFrame& stored) {
    switch (layout.bitsAllocated) {
        case 1:
            bitsToBytes(frame, layout, stored);
            break;
        case 8:
            if (layout.isSigned)
                toWords<quint8>(frame, layout, stored.bytes);
            else
                toBytes(frame, layout, stored.bytes);
            break;
        case 16:
            toWords<quint16>(frame, layout, stored.bytes);
            break;
        default:
            longToWords(frame, layout, stored.bytes);
    }
    findRange(header, frame);
    if (frame.bitsAllocated == 16 && header.ReadTagValue(0x0028, 0x0004) == "PALETTE COLOR")
        if (const auto palette = ColorPalette::Read(header)) paint(frame, *palette);
}

// --- three samples ---

template <class Word>
void toColours(PixelFrame& frame, const FrameLayout& layout, const QByteArray& stored) {
    const qsizetype count = qsizetype(layout.pixels());
    const int down = std::max(0, int(layout.bitsStored) - 8);
    FrameLayout plain = layout;
    plain.isSigned = false;
    const SampleBits<Word> bits(plain);
    const qsizetype pixelStep = layout.byPlane ? 1 : 3, sampleStep = layout.byPlane ? count : 1;
    for (qsizetype i = 0; i < count; ++i)
        for (int sample = 0; sample < 3; ++sample)
            frame.bytes[3 * i + sample] =
                char(bits(wordAt<Word>(stored, i * pixelStep + sample * sampleStep)) >> down);
}

void expandPairs(PixelFrame& frame, const QByteArray& stored) {
    for (qsizetype i = 0, count = frame.bytes.size() / 3; i < count; ++i) {
        const qsizetype pair = i / 2 * 4;
        if (pair + 3 >= stored.size()) break;
        frame.bytes[3 * i] = stored[pair + i % 2];
        frame.bytes[3 * i + 1] = stored[pair + 2];
        frame.bytes[3 * i + 2] = stored[pair + 3];
    }
}

// What each colour difference adds to a sample, for all its 256 values.
struct ColourTables {
    std::array<int, 256> red, blue;
    std::array<double, 256> greenOfBlue, greenOfRed;

    ColourTables() {
        for (int i = 0; i < 256; ++i) {
            // The standard puts the zero at 128, DCMTK at 127.5: between them no sample differs by more than
            // a level from either.
            const double difference = i - 127.75;
            red[i] = int(std::nearbyint(1.4022 * difference));
            blue[i] = int(std::nearbyint(1.771 * difference));
            greenOfBlue[i] = -0.3456 * difference;
            greenOfRed[i] = -0.7145 * difference;
        }
    }
};

void toRgb(QByteArray& bytes) {
    static const ColourTables tables;
    const auto limited = [](int value) { return quint8(std::clamp(value, 0, 255)); };
    auto* pixel = reinterpret_cast<quint8*>(bytes.data());
    for (const quint8* end = pixel + bytes.size(); pixel + 2 < end; pixel += 3) {
        const int y = pixel[0];
        const quint8 cb = pixel[1], cr = pixel[2];
        pixel[0] = limited(y + tables.red[cr]);
        pixel[1] = limited(y + int(std::nearbyint(tables.greenOfBlue[cb] + tables.greenOfRed[cr])));
        pixel[2] = limited(y + tables.blue[cb]);
    }
}

void fillColour(PixelFrame& frame, const FrameLayout& layout, const StoredFrame& stored) {
    frame.samples = 3;
    frame.bytes = QByteArray(qsizetype(layout.pixels()) * 3, '\0');
    if (stored.isSubsampled)
        expandPairs(frame, stored.bytes);
    else if (layout.bitsAllocated == 8)
        toColours<quint8>(frame, layout, stored.bytes);
    else if (layout.bitsAllocated == 16)
        toColours<quint16>(frame, layout, stored.bytes);
    else
        toColours<quint32>(frame, layout, stored.bytes);
    // JPEG 2000 undoes its own colour transforms while decoding.
    const QString& model = stored.colorModel;
    if (model.startsWith("YBR") && model != "YBR_RCT" && model != "YBR_ICT") toRgb(frame.bytes);
    frame.highest = 255;
}

PixelFramePtr readFrame(const TdcmHdrObj& header, IDcmDataset* dataset, int number, QString& colorModel) {
    QString reason;
    StoredFrame stored;
    const std::optional<FrameLayout> layout = CheckedLayout(header, reason);
    const quint32 index = layout ? quint32(std::clamp<qint64>(number, 1, layout->frames)) - 1 : 0;
    if (layout) stored = ReadStoredFrame(header, dataset, *layout, index, reason);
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
    if (layout->samplesPerPixel == 3)
        fillColour(*frame, *layout, stored);
    else
        fillGrey(*frame, header, *layout, stored);
    frame->overlay = ReadOverlay(header, *layout, stored.bytes, int(index));
    return frame;
}

}  // namespace

PixelFramePtr PixelAccess::ReadFrame(const TdcmHdrObj& header, int frame) {
    return readFrame(header, header.NeedsToolkitForPixels() ? Dataset(header) : nullptr, frame, m_colorModel);
}

bool TdcmHdrObj::NeedsToolkitForPixels() const {
    const ElementRef pixels = GetObject({0x7FE0, 0x0010});
    return pixels.sequence || (pixels.tag && pixels.tag->Value() == PixelPlaceholder && ImageOffset() == 0);
}

PixelFramePtr TdcmHdrObj::ReadFrame(int frame) {
    return State().access.ReadFrame(*this, frame);
}

bool TdcmHdrObj::GetPixelOfFrame(int frame, QByteArray& bytes) {
    const PixelFramePtr picture = ReadFrame(frame);
    bytes = picture ? picture->bytes : QByteArray();
    return picture != nullptr;
}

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
    return m_file ? m_file->access.ColorModel() : QString();
}
