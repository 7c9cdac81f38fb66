/*
 * Checks the segment table of a frame's RLE fragment and only then lets DCMTK's decoder run. The
 * fragment's index is settled first, so that the check and the decoder look at the same one.
 */
#include "codec/GuardedRleDecoder.h"

#include <dcmtk/dcmdata/dcpixseq.h>
#include <dcmtk/dcmdata/dcpxitem.h>
#include <dcmtk/dcmdata/dctk.h>

#include "codec/ByteOrder.h"

namespace {

constexpr Uint32 headerBytes = 64, maxSegments = 15;

// The header holds 16 little endian numbers of 4 bytes: the segment count, then up to 15 offsets.
// Limiting the count keeps the loop's reads inside these 64 bytes.
bool hasSoundSegments(DcmPixelSequence& pixels, Uint32 fragment) {
    DcmPixelItem* item = nullptr;
    Uint8* bytes = nullptr;
    if (pixels.getItem(item, fragment).bad() || item->getLength() < headerBytes) return false;
    if (item->getUint8Array(bytes).bad() || !bytes) return false;
    const Uint32 segments = littleEndian(bytes);
    if (segments < 1 || segments > maxSegments) return false;
    Uint32 before = headerBytes;
    for (Uint32 i = 1; i <= segments; ++i) {
        const Uint32 offset = littleEndian(bytes + 4 * i);
        // Offsets count from the fragment's start and may not go back: 64, 500, 400 is refused.
        // Equal neighbours pass.
        if (offset < before || offset > item->getLength()) return false;
        before = offset;
    }
    return true;
}

}  // namespace

OFCondition GuardedRleDecoder::decodeFrame(const DcmRepresentationParameter* fromParam,
                                           DcmPixelSequence* fromPixSeq, const DcmCodecParameter* cp,
                                           DcmItem* dataset, Uint32 frameNo, Uint32& startFragment,
                                           void* buffer, Uint32 bufSize,
                                           OFString& decompressedColorModel) const {
    // Item 0 of a pixel sequence is the offset table, so 0 means that the caller does not know the
    // frame's fragment.
    if (startFragment == 0) {
        Sint32 frames = 1;
        dataset->findAndGetSint32(DCM_NumberOfFrames, frames);
        const OFCondition found =
            determineStartFragment(frameNo, frames < 1 ? 1 : frames, fromPixSeq, startFragment);
        if (found.bad()) return found;
    }
    if (!hasSoundSegments(*fromPixSeq, startFragment)) return EC_CannotChangeRepresentation;
    return DcmRLECodecDecoder::decodeFrame(fromParam, fromPixSeq, cp, dataset, frameNo, startFragment, buffer,
                                           bufSize, decompressedColorModel);
}
