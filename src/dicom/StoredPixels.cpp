/*
 * Gets the bytes of one frame, either straight from the file or tree, or through the toolkit's
 * decoder. CheckedLayout comes first: it turns the header into a FrameLayout, from which
 * ReadStoredFrame takes the sizes and offsets. ReadStoredFrame then chooses the way by
 * NeedsToolkitForPixels. Failures travel as empty bytes with a text in `reason`, not as
 * exceptions.
 */
#include "dicom/StoredPixels.h"

#include <QFile>

#include "dicom/ElementNumbers.h"
#include "dicom/HeaderReader.h"
#include "toolkit/tolvane_api.h"

namespace {

constexpr TTagArray pixelData{0x7FE0, 0x0010};

FrameHeader frameHeader(const TdcmHdrObj& header) {
    // An absent element gets the given default, while a text that is no number becomes 0.
    const auto number = [&](int element, qint64 absent) {
        const QString text = header.ReadTagValue({0x0028, element}, 1);
        return text.isEmpty() ? absent : text.toLongLong();
    };
    FrameHeader result;
    result.rows = number(0x0010, 0);
    result.columns = number(0x0011, 0);
    result.samplesPerPixel = number(0x0002, 1);
    result.bitsAllocated = number(0x0100, 0);
    result.bitsStored = number(0x0101, 0);
    result.highBit = number(0x0102, -1);
    result.pixelRepresentation = number(0x0103, 0);
    result.planarConfiguration = number(0x0006, 0);
    result.frames = header.FrameCount();
    result.photometricInterpretation = header.ReadTagValue(0x0028, 0x0004).toStdString();
    return result;
}

// A piece of uncompressed pixel data, from the tree when they were kept there, else from the file.
QByteArray plainBytes(const TdcmHdrObj& header, qint64 offset, qint64 length) {
    const TdcmTag* pixels = header.GetObject(pixelData).tag;
    // There is no plain element, for instance when the pixels are a sequence of fragments.
    if (!pixels) return {};
    if (pixels->Value() != TdcmHdrObj::PixelPlaceholder) return pixels->Value().mid(offset, length);

    const int unit = pixels->LittleEndian() ? 1 : HeaderReader::PixelSwapSize(header, pixels->VrCode());
    // Bytes can only be swapped in whole units, so the range is widened to unit borders: offset 5
    // and length 2 with units of 4 read bytes 4 to 7.
    const qint64 start = offset / unit * unit;
    const qint64 end = std::min((offset + length + unit - 1) / unit * unit, header.ImageSize());
    QFile file(header.FileName());
    // The end was capped at the size of the pixel data, so a smaller end means that the piece
    // reaches beyond them.
    if (end < offset + length || !file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) ||
        !file.seek(header.ImageOffset() + start))
        return {};
    QByteArray bytes = file.read(end - start);
    if (bytes.size() != end - start) return {};
    SwapBytes(bytes, unit);
    // Cuts the widened range back to what was asked for, after swapping.
    return start == offset && end == offset + length ? bytes : bytes.mid(offset - start, length);
}

StoredFrame decodedFrame(IDcmDataset* dataset, const FrameLayout& layout, quint32 frame, QString& reason) {
    StoredFrame result;
    if (!dataset) {
        reason = QStringLiteral("the DICOM toolkit is missing");
        return result;
    }
    void* bytes = nullptr;
    quint32 size = 0;
    const char16_t* colorModel = nullptr;
    if (!dataset->GetUncompressedFrame(frame, bytes, size, colorModel, false)) {
        reason = QString::fromUtf16(dataset->GetLastError());
        return result;
    }
    if (colorModel) result.colorModel = QString::fromUtf16(colorModel);
    // A subsampled frame is shorter than frameBytes(), so it is accepted only when its size fits
    // exactly.
    result.isSubsampled = result.colorModel == "YBR_FULL_422" && size == layout.subsampledFrameBytes();
    if (size >= layout.frameBytes() || result.isSubsampled)
        result.bytes = QByteArray(static_cast<const char*>(bytes), qsizetype(size));
    else
        reason = QStringLiteral("the decoded frame is too short");
    // The buffer belongs to the toolkit. It is freed after the bytes are copied, also when the
    // frame was too short.
    dataset->FreeUncompressedFrame(bytes);
    return result;
}

}  // namespace

std::optional<FrameLayout> CheckedLayout(const TdcmHdrObj& header, QString& reason) {
    if (!header.GetObject(pixelData)) {
        reason = QStringLiteral("there are no pixel data");
        return {};
    }
    std::string problem;
    std::optional<FrameLayout> layout = FrameLayout::check(frameHeader(header), &problem);
    reason = QString::fromStdString(problem);
    if (!layout) return {};
    const quint32 bits = layout->bitsAllocated, samples = layout->samplesPerPixel;
    // Narrower than FrameLayout::check: single bits need one sample, and whole bytes need one or
    // three.
    if ((samples == 1 && bits == 1) ||
        ((samples == 1 || samples == 3) && (bits == 8 || bits == 16 || bits == 32)))
        return layout;
    reason = QStringLiteral("%1 samples of %2 bits are no picture").arg(samples).arg(bits);
    return {};
}

StoredFrame ReadStoredFrame(const TdcmHdrObj& header, IDcmDataset* dataset, const FrameLayout& layout,
                            quint32 frame, QString& reason) {
    if (header.NeedsToolkitForPixels()) return decodedFrame(dataset, layout, frame, reason);

    StoredFrame result;
    result.colorModel = header.ReadTagValue(0x0028, 0x0004);
    // Computed in 64 bits, since the offset in a long film can exceed 32 bits.
    qint64 offset = qint64(frame) * qint64(layout.frameBytes()), length = qint64(layout.frameBytes());
    if (layout.bitsAllocated == 1) {
        // The frames follow each other without a gap, also within a byte.
        const qint64 first = qint64(frame) * qint64(layout.pixels()), end = first + qint64(layout.pixels());
        // With 100 pixels, frame 1 covers bits 100 to 199: offset 12, length 13, and it begins at
        // bit 4 of its first byte.
        offset = first / 8;
        length = (end + 7) / 8 - offset;
        result.firstBit = int(first % 8);
    } else if (result.colorModel == "YBR_FULL_422" && header.ImageSize() < qint64(layout.totalBytes())) {
        // The colour model alone does not tell whether the pixels were stored subsampled. Data too
        // short for all full frames show it, and then the offset must count in the smaller frames
        // as well.
        result.isSubsampled = true;
        length = qint64(layout.subsampledFrameBytes());
        offset = frame * length;
    }
    result.bytes = plainBytes(header, offset, length);
    // A piece from the tree can come back shortened, so a partial frame is dropped here.
    if (result.bytes.size() < length) {
        result.bytes.clear();
        reason = QStringLiteral("the file ends before the frame does");
    }
    return result;
}
