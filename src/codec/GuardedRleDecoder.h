#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcrleccd.h>

/// DCMTK's RLE decoder, which takes the places of a frame's segments from the file and reads there, wherever
/// it leads. Frames whose segments do not lie inside their fragment are refused here.
class GuardedRleDecoder : public DcmRLECodecDecoder {
public:
    OFCondition decodeFrame(const DcmRepresentationParameter* fromParam, DcmPixelSequence* fromPixSeq,
                            const DcmCodecParameter* cp, DcmItem* dataset, Uint32 frameNo,
                            Uint32& startFragment, void* buffer, Uint32 bufSize,
                            OFString& decompressedColorModel) const override;
};
