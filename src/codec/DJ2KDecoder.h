#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dccodec.h>

#include <vector>

class DJ2KCodecParameter;

namespace J2kInternals {
struct ImageParameters;
}

/// Decodes JPEG 2000 (lossless only, and lossless or lossy) for DCMTK: whole images and single frames. Holds
/// no state, so all threads share the one that is registered.
class DJ2KDecoder : public DcmCodec {
public:
    OFCondition decode(const DcmRepresentationParameter* fromParam, DcmPixelSequence* pixSeq,
                       DcmPolymorphOBOW& uncompressedPixelData, const DcmCodecParameter* cp,
                       const DcmStack& objStack, OFBool& removeOldRep) const override;
    OFCondition decodeFrame(const DcmRepresentationParameter* fromParam, DcmPixelSequence* fromPixSeq,
                            const DcmCodecParameter* cp, DcmItem* dataset, Uint32 frameNo,
                            Uint32& startFragment, void* buffer, Uint32 bufSize,
                            OFString& decompressedColorModel) const override;
    OFBool canChangeCoding(E_TransferSyntax oldRepType, E_TransferSyntax newRepType) const override;
    /// "RGB" for the two colour models that exist only inside JPEG 2000, since decoding undoes them.
    OFCondition determineDecompressedColorModel(const DcmRepresentationParameter* fromParam,
                                                DcmPixelSequence* fromPixSeq, const DcmCodecParameter* cp,
                                                DcmItem* dataset,
                                                OFString& decompressedColorModel) const override;

    OFCondition encode(const Uint16* pixelData, Uint32 length, const DcmRepresentationParameter* toRepParam,
                       DcmPixelSequence*& pixSeq, const DcmCodecParameter* cp, DcmStack& objStack,
                       OFBool& removeOldRep) const override;
    OFCondition encode(E_TransferSyntax fromRepType, const DcmRepresentationParameter* fromRepParam,
                       DcmPixelSequence* fromPixSeq, const DcmRepresentationParameter* toRepParam,
                       DcmPixelSequence*& toPixSeq, const DcmCodecParameter* cp, DcmStack& objStack,
                       OFBool& removeOldRep) const override;

    /// Puts the end of one frame's code stream right: takes off padding, adds a missing end marker.
    static OFCondition checkEncodedData(std::vector<Uint8>& data);
    static OFCondition appendJpeg2000EndOfCodeStream(std::vector<Uint8>& data);

private:
    /// Decodes one frame and moves startFragment behind it.
    static OFCondition decodeFrame(DcmPixelSequence& pixels, const J2kInternals::ImageParameters& image,
                                   const DJ2KCodecParameter& parameter, Uint32 frameNo, Uint32& startFragment,
                                   Uint8* buffer);
};
