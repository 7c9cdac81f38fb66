#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dccodec.h>
#include <dcmtk/dcmdata/dctk.h>

/// Limits values to the range that the header's stored bits can hold. Lossy coding can leave larger ones:
/// 4100 where 12 bits are stored. Merely cut to their bits, the brightest places would be black. Changes
/// nothing where the code stream has no more bits than the header says, and where an overlay lies in the
/// upper bits.
void LimitToStoredBits(DcmItem& image, DcmPixelSequence& stream, void* samples, std::size_t bytes);

/// A decoder for one lossy syntax that applies LimitToStoredBits to what it decodes.
template <class Decoder, E_TransferSyntax syntax>
class LossyDecoder : public Decoder {
public:
    OFCondition decode(const DcmRepresentationParameter* fromParam, DcmPixelSequence* stream,
                       DcmPolymorphOBOW& pixels, const DcmCodecParameter* parameter, const DcmStack& place,
                       OFBool& removeOldRep) const override {
        OFCondition result = Decoder::decode(fromParam, stream, pixels, parameter, place, removeOldRep);
        Uint16* samples = nullptr;
        auto* const image = dynamic_cast<DcmItem*>(place.elem(1));
        if (result.good() && image) result = pixels.getUint16Array(samples);
        if (result.good() && samples) LimitToStoredBits(*image, *stream, samples, pixels.getLength());
        return result;
    }
    OFCondition decodeFrame(const DcmRepresentationParameter* fromParam, DcmPixelSequence* stream,
                            const DcmCodecParameter* parameter, DcmItem* image, Uint32 frame,
                            Uint32& startFragment, void* buffer, Uint32 bytes,
                            OFString& colorModel) const override {
        const OFCondition result = Decoder::decodeFrame(fromParam, stream, parameter, image, frame,
                                                        startFragment, buffer, bytes, colorModel);
        if (result.good()) LimitToStoredBits(*image, *stream, buffer, bytes);
        return result;
    }
    OFBool canChangeCoding(E_TransferSyntax from, E_TransferSyntax to) const override {
        return from == syntax && Decoder::canChangeCoding(from, to);
    }
};
