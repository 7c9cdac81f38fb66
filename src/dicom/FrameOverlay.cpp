/*
 * Unpacks the overlays of an image into a mask with one byte for each pixel. ReadOverlay walks the
 * even groups from 6000 to 601E, lets an OverlayPlane decode each one that exists, and joins the
 * masks with a bitwise or. A plane takes its bits from its own data element if there is one, else
 * from the pixel words passed in, so these must still have their unused bits.
 */
#include "dicom/FrameOverlay.h"

#include <algorithm>
#include <functional>

namespace {

constexpr int firstGroup = 0x6000, lastGroup = 0x601E, dataElement = 0x3000;

// One overlay. An image can have several, each in a group of its own.
class OverlayPlane {
public:
    OverlayPlane(const TdcmHdrObj& header, int group) : m_header(header), m_group(group) {}

    bool Exists() const { return Has(0x0010) || Has(0x0102); }
    bool IsInPixels() const { return Has(0x0102) && !Has(dataElement); }

    QByteArray Read(const FrameLayout& layout, const QByteArray& stored, int frame) const {
        return Has(dataElement) ? Separate(layout, frame) : Embedded(layout, stored);
    }

private:
    bool Has(int element) const { return m_header.TagExists({m_group, element}); }

    qint64 Number(int element, qint64 absent, int segment = 1) const {
        const QString text = m_header.ReadTagValue({m_group, element}, segment);
        return text.isEmpty() ? absent : text.toLongLong();
    }

    QByteArray Separate(const FrameLayout& layout, int frame) const {
        const qint64 rows = std::clamp<qint64>(Number(0x0010, 0), 0, 0xFFFF);
        const qint64 columns = std::clamp<qint64>(Number(0x0011, 0), 0, 0xFFFF);
        // An overlay can cover several frames, beginning at one of them.
        const qint64 frames = std::max<qint64>(1, Number(0x0015, 1));
        const qint64 firstFrame = Number(0x0051, 1) - 1;
        // An overlay of one frame lies over all frames of the image. One of 3 frames that begins
        // at frame 5 covers the indices 4 to 6.
        if (frames > 1 && (frame < firstFrame || frame >= firstFrame + frames)) return {};
        const qint64 firstBit = frames > 1 ? (frame - firstFrame) * rows * columns : 0;

        const QByteArray bits = m_header.ReadTagValueAsANSIString({m_group, dataElement});
        if (rows == 0 || columns == 0 || bits.size() * 8 < firstBit + rows * columns) return {};
        // The origin counts from 1 and can lie outside the image. An origin row of -1 gives a top
        // of -2, so the loop starts at overlay row 2 and the part above the image is cut off.
        const qint64 top = Number(0x0050, 1, 1) - 1, left = Number(0x0050, 1, 2) - 1;
        QByteArray plane(qsizetype(layout.pixels()), '\0');
        for (qint64 y = std::max<qint64>(0, -top); y < rows && y + top < layout.rows; ++y)
            for (qint64 x = std::max<qint64>(0, -left); x < columns && x + left < layout.columns; ++x) {
                // Rows follow each other without filling bits, lowest bit first: with 10 columns,
                // row 1 and column 3 is bit 13, which is bit 5 of byte 1.
                const qint64 bit = firstBit + y * columns + x;
                if (quint8(bits[bit / 8]) >> (bit % 8) & 1)
                    plane[(y + top) * layout.columns + x + left] = char(255);
            }
        return plane;
    }

    // Reads an overlay that is stored in an unused bit of the pixel words.
    QByteArray Embedded(const FrameLayout& layout, const QByteArray& stored) const {
        const qint64 bit = Number(0x0102, 0);
        // The bit must lie above or below the stored ones. With 12 bits stored and high bit 11,
        // bits 12 to 15 qualify; with high bit 15, bits 1 to 3 do.
        const bool isUnused = bit > layout.highBit || bit + layout.bitsStored <= layout.highBit;
        const qsizetype step = layout.bytesPerSample();
        if (layout.samplesPerPixel != 1 || bit < 1 || bit >= layout.bitsAllocated || !isUnused) return {};
        QByteArray plane(qsizetype(layout.pixels()), '\0');
        // Words are little endian, so bit 12 is bit 4 of a word's second byte.
        for (qsizetype i = 0; i < plane.size(); ++i)
            if (quint8(stored[i * step + bit / 8]) >> (bit % 8) & 1) plane[i] = char(255);
        return plane;
    }

    const TdcmHdrObj& m_header;
    const int m_group;
};

}  // namespace

QByteArray ReadOverlay(const TdcmHdrObj& header, const FrameLayout& layout, const QByteArray& stored,
                       int frame) {
    QByteArray all;
    for (int group = firstGroup; group <= lastGroup; group += 2) {
        const OverlayPlane plane(header, group);
        if (!plane.Exists()) continue;
        const QByteArray pixels = plane.Read(layout, stored, frame);
        // An empty mask changes nothing here; the others all have one byte per image pixel, so
        // their lengths agree.
        if (all.isEmpty())
            all = pixels;
        else
            std::transform(pixels.cbegin(), pixels.cend(), all.cbegin(), all.begin(), std::bit_or<char>());
    }
    return all;
}

bool HasOverlayInPixels(const TdcmHdrObj& header) {
    for (int group = firstGroup; group <= lastGroup; group += 2)
        if (OverlayPlane(header, group).IsInPixels()) return true;
    return false;
}
