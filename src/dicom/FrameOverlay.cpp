#include "dicom/FrameOverlay.h"

#include <algorithm>

namespace {

constexpr TTagArray overlayData{0x6000, 0x3000};

qint64 number(const TdcmHdrObj& header, int element, qint64 absent, int segment = 1) {
    const QString text = header.ReadTagValue({0x6000, element}, segment);
    return text.isEmpty() ? absent : text.toLongLong();
}

QByteArray separateOverlay(const TdcmHdrObj& header, const FrameLayout& layout, int frame) {
    const qint64 rows = std::clamp<qint64>(number(header, 0x0010, 0), 0, 0xFFFF);
    const qint64 columns = std::clamp<qint64>(number(header, 0x0011, 0), 0, 0xFFFF);
    // It can cover several frames, beginning at one of them.
    const qint64 frames = std::max<qint64>(1, number(header, 0x0015, 1));
    const qint64 firstFrame = number(header, 0x0051, 1) - 1;
    if (frames > 1 && (frame < firstFrame || frame >= firstFrame + frames)) return {};
    const qint64 firstBit = frames > 1 ? (frame - firstFrame) * rows * columns : 0;

    const QByteArray bits = header.ReadTagValueAsANSIString(overlayData);
    if (rows == 0 || columns == 0 || bits.size() * 8 < firstBit + rows * columns) return {};
    const qint64 top = number(header, 0x0050, 1, 1) - 1, left = number(header, 0x0050, 1, 2) - 1;
    QByteArray overlay(qsizetype(layout.pixels()), '\0');
    for (qint64 y = std::max<qint64>(0, -top); y < rows && y + top < layout.rows; ++y)
        for (qint64 x = std::max<qint64>(0, -left); x < columns && x + left < layout.columns; ++x) {
            const qint64 bit = firstBit + y * columns + x;
            if (quint8(bits[bit / 8]) >> (bit % 8) & 1)
                overlay[(y + top) * layout.columns + x + left] = char(255);
        }
    return overlay;
}

// In a bit of the pixel words that no value uses.
QByteArray embeddedOverlay(const TdcmHdrObj& header, const FrameLayout& layout, const QByteArray& stored) {
    const qint64 bit = number(header, 0x0102, 0);
    const bool isUnused = bit > layout.highBit || bit + layout.bitsStored <= layout.highBit;
    const qsizetype step = layout.bytesPerSample();
    if (layout.samplesPerPixel != 1 || bit < 1 || bit >= layout.bitsAllocated || !isUnused) return {};
    QByteArray overlay(qsizetype(layout.pixels()), '\0');
    for (qsizetype i = 0; i < overlay.size(); ++i)
        if (quint8(stored[i * step + bit / 8]) >> (bit % 8) & 1) overlay[i] = char(255);
    return overlay;
}

}  // namespace

QByteArray ReadOverlay(const TdcmHdrObj& header, const FrameLayout& layout, const QByteArray& stored,
                       int frame) {
    if (!header.TagExists({0x6000, 0x0010}) && !header.TagExists({0x6000, 0x0102})) return {};
    return header.TagExists(overlayData) ? separateOverlay(header, layout, frame)
                                         : embeddedOverlay(header, layout, stored);
}
