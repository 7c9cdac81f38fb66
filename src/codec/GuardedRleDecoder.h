#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcrleccd.h>

/// DCMTK's RLE decoder, which by itself reads a frame's segments wherever the file says that they are. This
/// one refuses frames whose segments are not inside their fragment.
class GuardedRleDecoder : public DcmRLECodecDecoder {
public:
    OFCondition decodeFrame(const DcmRepresentationParameter* fromParam, DcmPixelSequence* fromPixSeq,
                            const DcmCodecParameter* cp, DcmItem* dataset, Uint32 frameNo,
                            Uint32& startFragment, void* buffer, Uint32 bufSize,
                            OFString& decompressedColorModel) const override;
};
