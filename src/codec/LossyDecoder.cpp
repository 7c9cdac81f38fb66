/*
 * Clamps decoded 16-bit samples to the range of the header's stored bits. It first checks the
 * header's layout, then compares the bit depth in the code stream with the stored bits and looks
 * for overlays, and only then changes the samples in place.
 */
#include "codec/LossyDecoder.h"

#include <dcmtk/dcmdata/dcpixseq.h>
#include <dcmtk/dcmdata/dcpxitem.h>

#include <algorithm>
#include <array>

#include "codec/Codecs.h"

namespace {

// The bits of a sample by the first frame's code stream; 0 when it does not tell.
std::uint32_t codedBits(DcmPixelSequence& stream) {
    // Item 0 of a pixel sequence is the offset table, so the first frame starts in item 1.
    DcmPixelItem* item = nullptr;
    Uint8* bytes = nullptr;
    if (stream.getItem(item, 1).bad() || item->getUint8Array(bytes).bad() || !bytes) return 0;
    const Uint8 *const begin = bytes, *const end = bytes + item->getLength();
    const auto after = [&](Uint8 marker, std::ptrdiff_t distance) {
        const std::array<Uint8, 2> wanted{0xFF, marker};
        const Uint8* const place = std::search(begin, end, wanted.begin(), wanted.end());
        return end - place > distance ? place[distance] : 0;
    };
    // JPEG-LS streams start with FF D8, JPEG 2000 streams with FF 4F. In JPEG 2000 the depth lies
    // 40 bytes after the start of marker FF 51, less one and with the sign in the top bit: 0x8B
    // means 12 signed bits. In JPEG-LS it lies 4 bytes after the start of FF F7, as it is.
    const bool isJpeg2000 = item->getLength() > 3 && bytes[1] != 0xD8;
    return isJpeg2000 ? (after(0x51, 40) & 0x7F) + 1 : after(0xF7, 4);
}

bool holdsOverlay(DcmItem& image) {
    // Overlay groups have even numbers. A bit position without overlay data of its own means that
    // the overlay lies in the pixels' unused bits, which clamping would destroy.
    for (Uint16 group = 0x6000; group <= 0x601E; group += 2)
        if (image.tagExists({group, 0x0102}) && !image.tagExists({group, 0x3000})) return true;
    return false;
}

template <typename Sample>
void limit(Sample* samples, std::size_t count, int lowest, int highest) {
    std::transform(samples, samples + count, samples,
                   [=](Sample value) { return Sample(std::clamp<int>(value, lowest, highest)); });
}

}  // namespace

void LimitToStoredBits(DcmItem& image, DcmPixelSequence& stream, void* samples, std::size_t bytes) {
    const auto layout = FrameLayout::check(Codecs::readFrameHeader(image));
    // The limits only fit values that start at bit 0, hence the high bit must be one less than the
    // stored bits.
    if (!layout || layout->bitsAllocated != 16 || layout->highBit + 1 != layout->bitsStored) return;
    if (codedBits(stream) <= layout->bitsStored || holdsOverlay(image)) return;
    // 12 stored bits give 4096 values: -2048 to 2047 signed, 0 to 4095 unsigned, so 4100 becomes
    // 4095.
    const int values = 1 << layout->bitsStored;
    if (layout->isSigned)
        limit(static_cast<Sint16*>(samples), bytes / 2, -values / 2, values / 2 - 1);
    else
        limit(static_cast<Uint16*>(samples), bytes / 2, 0, values - 1);
}
