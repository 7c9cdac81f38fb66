#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dccodec.h>

class DJ2KCodecParameter;

/// Encodes images of 8 or 16 allocated bits, one or three samples, into JPEG 2000 for DCMTK. Lossless coding
/// returns every bit of the pixel words. Holds no state, so all threads share the registered ones.
class DJ2KEncoderBase : public DcmCodec {
public:
    OFCondition encode(const Uint16* pixelData, Uint32 length, const DcmRepresentationParameter* toRepParam,
                       DcmPixelSequence*& pixSeq, const DcmCodecParameter* cp, DcmStack& objStack,
                       OFBool& removeOldRep) const override;
    OFCondition encode(E_TransferSyntax fromRepType, const DcmRepresentationParameter* fromRepParam,
                       DcmPixelSequence* fromPixSeq, const DcmRepresentationParameter* toRepParam,
                       DcmPixelSequence*& toPixSeq, const DcmCodecParameter* cp, DcmStack& objStack,
                       OFBool& removeOldRep) const override;
    OFBool canChangeCoding(E_TransferSyntax oldRepType, E_TransferSyntax newRepType) const override;

    OFCondition decode(const DcmRepresentationParameter* fromParam, DcmPixelSequence* pixSeq,
                       DcmPolymorphOBOW& uncompressedPixelData, const DcmCodecParameter* cp,
                       const DcmStack& objStack, OFBool& removeOldRep) const override;
    OFCondition decodeFrame(const DcmRepresentationParameter* fromParam, DcmPixelSequence* fromPixSeq,
                            const DcmCodecParameter* cp, DcmItem* dataset, Uint32 frameNo,
                            Uint32& startFragment, void* buffer, Uint32 bufSize,
                            OFString& decompressedColorModel) const override;
    OFCondition determineDecompressedColorModel(const DcmRepresentationParameter* fromParam,
                                                DcmPixelSequence* fromPixSeq, const DcmCodecParameter* cp,
                                                DcmItem* dataset,
                                                OFString& decompressedColorModel) const override;

protected:
    virtual E_TransferSyntax supportedTransferSyntax() const = 0;
    virtual bool isLossless() const = 0;

private:
    struct Source;
    struct Outcome;

    /// Encodes the pixel words as they lie in the object, bits outside Bits Stored included.
    OFCondition rawEncode(const Source& source, const DJ2KCodecParameter& parameter, Outcome& outcome) const;
    /// Encodes the stored values alone. Overlays that lie in the same words first get elements of their own.
    OFCondition cookedEncode(const Source& source, const DJ2KCodecParameter& parameter,
                             Outcome& outcome) const;
    OFCondition encodeFrames(const Source& source, const DJ2KCodecParameter& parameter,
                             Outcome& outcome) const;
};

class DJ2KEncoderLossLessOnly : public DJ2KEncoderBase {
protected:
    E_TransferSyntax supportedTransferSyntax() const override { return EXS_JPEG2000LosslessOnly; }
    bool isLossless() const override { return true; }
};

class DJ2KEncoder : public DJ2KEncoderBase {
protected:
    E_TransferSyntax supportedTransferSyntax() const override { return EXS_JPEG2000; }
    bool isLossless() const override { return false; }
};
