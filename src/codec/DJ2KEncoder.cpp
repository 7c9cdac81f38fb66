/*
 * Compresses the pixel words of a dataset into JPEG 2000 with OpenJPEG and adapts the elements
 * that describe them. The first encode() checks the request, fills a Source and passes it to
 * rawEncode or cookedEncode, which differ in the precision and shift they choose. Both go on to
 * encodeFrames, where each frame passes through makeImage and compress, and the pixels and the
 * reached ratio come back in an Outcome. Descriptive elements change after the coding has
 * succeeded; overlays are moved out before it. The other codec entry points refuse with
 * EC_IllegalCall.
 */
#include "codec/DJ2KEncoder.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "codec/DJ2KParameters.h"
#include "codec/J2kInternals.h"

using J2kInternals::ImageParameters;
using J2kInternals::logger;

// An image to encode: its words, and how the values lie in them.
struct DJ2KEncoderBase::Source {
    // A reference, so the copies of a Source made in rawEncode and cookedEncode still write to the
    // same dataset.
    DcmItem& dataset;
    ImageParameters image = {};
    // Borrowed from the caller of encode(), which keeps ownership.
    const Uint8* words = nullptr;
    std::size_t frameBytes = 0;
    Uint32 ratio = 0;  // 0: lossless

    // The value of a word is word >> shift, in `precision` bits.
    int shift = 0;
    // Must lie between 1 and 32 before value() is called, since value() shifts by 32 - precision
    // and a shift by 32 is undefined.
    int precision = 0;

    // The index counts samples, not bytes. The copy by memcpy asks nothing of the alignment of the
    // address.
    Uint32 word(std::size_t index) const {
        if (image.bitsAllocated == 8) return words[index];
        Uint16 value;
        std::memcpy(&value, words + 2 * index, 2);
        return value;
    }
    // Pushes the value to the top of 32 bits, which drops the bits above it, and shifts it down
    // again, with its sign if it has one. With precision 12 and shift 0 the word 0xF800 becomes
    // 0x80000000, then -2048 if signed and 2048 if not.
    OPJ_INT32 value(std::size_t index) const {
        const int unused = 32 - precision;
        const Uint32 atTop = word(index) >> shift << unused;
        return image.isSigned ? OPJ_INT32(atTop) >> unused : OPJ_INT32(atTop >> unused);
    }
};

struct DJ2KEncoderBase::Outcome {
    std::unique_ptr<DcmPixelSequence> pixels;
    // Size of the stored bits divided by the size of the compressed bytes; stays 0 when nothing
    // was compressed.
    double ratio = 0;
};

namespace {

// Whether each word holds nothing but its stored value and, above it, the value's sign.
template <typename Source>
bool holdsOnlyValues(Source source, std::size_t samples) {
    // The Source came by value, so this setting does not reach the caller.
    source.precision = source.image.bitsStored;
    // Cuts the sign extension of a negative value back to the word's width. With 12 stored bits,
    // the signed word 0xF800 gives -2048, which masks to 0xF800 again and passes; 0x1800 comes
    // back as 0xF800 and fails.
    const Uint32 mask = source.image.bitsAllocated == 8 ? 0xFF : 0xFFFF;
    for (std::size_t i = 0; i < samples; ++i)
        if ((Uint32(source.value(i)) & mask) != source.word(i)) return false;
    return true;
}

// Overlays that lie in unused bits of the pixel words get an element of their own.
template <typename Source>
OFCondition moveOverlays(const Source& source, std::size_t samples) {
    // Overlays use the even groups from 0x6000 to 0x601E.
    for (Uint16 group = 0x6000; group <= 0x601E; group += 2) {
        Uint16 position = 0;
        // An overlay is embedded when it names a bit position but has no data element 0x3000 of
        // its own.
        const bool isEmbedded = source.dataset.findAndGetUint16(DcmTagKey(group, 0x0102), position).good() &&
                                !source.dataset.tagExists(DcmTagKey(group, 0x3000));
        if (!isEmbedded || position >= source.image.bitsAllocated) continue;
        // One bit for each sample, rounded up to an even number of bytes as DICOM asks: 17 samples
        // take 4 bytes, 16 take 2. Frames follow each other without a gap.
        std::vector<Uint8> bits((samples + 15) / 16 * 2);
        for (std::size_t i = 0; i < samples; ++i)
            bits[i / 8] |= Uint8((source.word(i) >> position & 1) << (i % 8));
        // Data, bits allocated and bit position must change together, or readers would still look
        // for the overlay in the pixel words.
        OFCondition result = source.dataset.putAndInsertUint8Array(DcmTag(group, 0x3000, EVR_OB), bits.data(),
                                                                   static_cast<unsigned long>(bits.size()));
        if (result.good()) result = source.dataset.putAndInsertUint16(DcmTag(group, 0x0100, EVR_US), 1);
        if (result.good()) result = source.dataset.putAndInsertUint16(DcmTag(group, 0x0102, EVR_US), 0);
        if (result.bad()) return result;
    }
    return EC_Normal;
}

// A template because the Source struct is private to DJ2KEncoderBase and cannot be named here,
// while deduction can still reach it. Returns null when OpenJPEG cannot create the image.
template <typename Source>
J2kInternals::ImagePtr makeImage(const Source& source, std::size_t firstSample) {
    const ImageParameters& image = source.image;
    opj_image_cmptparm_t plane = {};
    // A step of 1 both ways means that no component is subsampled.
    plane.dx = plane.dy = 1;
    plane.w = image.columns;
    plane.h = image.rows;
    plane.prec = OPJ_UINT32(source.precision);
    plane.sgnd = image.isSigned;
    std::vector<opj_image_cmptparm_t> planes(image.samplesPerPixel, plane);
    // The colour space also steers compress(), which applies the colour transform to sRGB alone.
    // YBR_FULL is already separated and must not be transformed again.
    const OPJ_COLOR_SPACE colours = image.samplesPerPixel == 1                      ? OPJ_CLRSPC_GRAY
                                    : image.photometricInterpretation == "YBR_FULL" ? OPJ_CLRSPC_SYCC
                                                                                    : OPJ_CLRSPC_SRGB;
    J2kInternals::ImagePtr made(opj_image_create(image.samplesPerPixel, planes.data(), colours));
    if (!made) return nullptr;
    // opj_image_create does not set the extent of the image. compress() reads width and height
    // from these two fields.
    made->x1 = image.columns;
    made->y1 = image.rows;
    const std::size_t pixels = std::size_t(image.columns) * image.rows;
    const bool byPlane = image.planarConfiguration == 1;
    for (std::size_t component = 0; component < image.samplesPerPixel; ++component) {
        // For three samples and 4 pixels, component 1 is read from samples 4, 5, 6, 7 when stored
        // by plane, and from 1, 4, 7, 10 when stored by pixel.
        const std::size_t first = firstSample + (byPlane ? component * pixels : component);
        const std::size_t step = byPlane ? 1 : image.samplesPerPixel;
        for (std::size_t i = 0; i < pixels; ++i)
            made->comps[component].data[i] = source.value(first + i * step);
    }
    return made;
}

// Compresses an image; without losses when `ratio` is 0.
OFCondition compress(opj_image_t& image, Uint32 ratio, std::vector<Uint8>& bytes) {
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    // One quality layer, whose size follows from the rate below because cp_disto_alloc is set. A
    // rate of 0 tells OpenJPEG to drop nothing.
    parameters.tcp_numlayers = 1;
    parameters.cp_disto_alloc = 1;
    parameters.tcp_rates[0] = float(ratio);
    // Lossless coding needs the reversible wavelet; the irreversible one rounds.
    parameters.irreversible = ratio > 0;
    // With this transform the components become YBR_RCT or YBR_ICT, which encode() later writes as
    // Photometric Interpretation. Both places must agree.
    parameters.tcp_mct = image.color_space == OPJ_CLRSPC_SRGB;
    // Each resolution halves the sides; OpenJPEG refuses more than the image has.
    while (parameters.numresolution > 1 &&
           std::min(image.x1, image.y1) >> (parameters.numresolution - 1) == 0)
        --parameters.numresolution;

    // J2K is the bare codestream without the JP2 file wrapper, which is the form DICOM keeps in
    // its fragments.
    const J2kInternals::CodecPtr codec(opj_create_compress(OPJ_CODEC_J2K));
    const J2kInternals::StreamPtr stream = J2kInternals::openOutput(bytes);
    if (!codec || !stream) return EC_MemoryExhausted;
    // Multiplied in 64 bits, because 65535 x 65535 x 3 samples exceed 32 bits.
    J2kInternals::prepareCodec(codec.get(), std::uint64_t(image.x1) * image.y1 * image.numcomps);
    if (!opj_setup_encoder(codec.get(), &parameters, &image)) return EC_J2KCodecInvalidParameters;
    // The order is fixed by OpenJPEG, and each call runs only if the one before succeeded.
    const bool isDone = opj_start_compress(codec.get(), &image, stream.get()) &&
                        opj_encode(codec.get(), stream.get()) && opj_end_compress(codec.get(), stream.get());
    return isDone ? OFCondition(EC_Normal) : OFCondition(EC_J2KCodecUnsupportedImageType);
}

// Adds a value behind those already there, with the backslash that DICOM puts between values:
// "5.1" and "10" become "5.1\10". A missing element reads as empty and gets no separator.
OFCondition appendValue(DcmItem& dataset, const DcmTagKey& tag, const std::string& value) {
    OFString values;
    dataset.findAndGetOFStringArray(tag, values);
    if (!values.empty()) values += "\\";
    return dataset.putAndInsertOFStringArray(tag, values + value.c_str());
}

// Records the loss in the dataset. The first step that fails ends the chain, and its error is
// returned.
OFCondition markAsLossy(DcmItem& dataset, Uint32 factor, double ratio) {
    std::string description = "JPEG 2000 irreversible (lossy), factor " + std::to_string(factor);
    OFString earlier;
    dataset.findAndGetOFString(DCM_DerivationDescription, earlier);
    if (!earlier.empty()) description += std::string(" [") + earlier.c_str() + "]";
    constexpr std::size_t longest = 1024;
    // Cuts to 1020 characters and adds "...]", which makes exactly 1024. The text before the
    // earlier description is short, so the cut falls inside the bracket and the added one closes
    // it.
    if (description.size() > longest) description = description.substr(0, longest - 4) + "...]";
    char number[32];
    // ftoa writes a decimal point whatever the locale is, as a DICOM decimal string requires.
    OFStandard::ftoa(number, sizeof(number), ratio, OFStandard::ftoa_uppercase, 0, 5);

    OFCondition result = DcmCodec::updateImageType(&dataset);
    if (result.good()) result = dataset.putAndInsertString(DCM_LossyImageCompression, "01");
    // Ratio and method both grow by one value, so that an image compressed several times keeps
    // them in matching order.
    if (result.good()) result = appendValue(dataset, DCM_LossyImageCompressionRatio, number);
    if (result.good()) result = appendValue(dataset, DCM_LossyImageCompressionMethod, "ISO_15444_1");
    if (result.good()) result = dataset.putAndInsertString(DCM_DerivationDescription, description.c_str());
    if (result.good())
        result = DcmCodec::insertCodeSequence(&dataset, DCM_DerivationCodeSequence, "DCM", "113040",
                                              "Lossy Compression");
    return result;
}

// Refuses images that the steps behind it cannot represent, before a pixel word is read.
OFCondition checkImage(const ImageParameters& image) {
    const OFString& colours = image.photometricInterpretation;
    const bool isGrey = colours == "MONOCHROME1" || colours == "MONOCHROME2";
    const bool isColour = colours == "YBR_FULL" || colours == "RGB";
    if (!isGrey && !isColour) return EC_J2KUnsupportedPhotometricInterpretation;
    // Grey must have exactly one sample, and colour must not.
    if (isGrey != (image.samplesPerPixel == 1)) return EC_J2KUnsupportedImageType;
    if (isColour && image.isSigned) return EC_J2KUnsupportedPixelRepresentation;
    if (image.bitsAllocated != 8 && image.bitsAllocated != 16) return EC_J2KUnsupportedBitDepth;
    if (image.bitsStored == 0 || image.bitsStored > image.bitsAllocated) return EC_J2KUnsupportedBitDepth;
    // Keeps the shift in cookedEncode from going negative. With 12 stored bits, high bit 11 gives
    // shift 0 and 15 gives 4, while 10 is refused.
    if (image.highBit >= image.bitsAllocated || image.highBit + 1 < image.bitsStored)
        return EC_J2KUnsupportedBitDepth;
    return EC_Normal;
}

}  // namespace

OFCondition DJ2KEncoderBase::encode(const Uint16* pixelData, Uint32 length,
                                    const DcmRepresentationParameter* toRepParam, DcmPixelSequence*& pixSeq,
                                    const DcmCodecParameter* cp, DcmStack& objStack,
                                    OFBool& removeOldRep) const {
    DcmStack stack(objStack);
    // The top of the stack is the pixel data element, and below it lies the dataset or item that
    // holds it. Popping a copy leaves the caller's stack as it was.
    stack.pop();
    DcmObject* holder = stack.pop();
    if (!holder || !pixelData) return EC_IllegalParameter;
    // The cast to DcmItem below is valid for these two kinds.
    if (holder->ident() != EVR_dataset && holder->ident() != EVR_item) return EC_InvalidTag;
    const auto& parameter = *static_cast<const DJ2KCodecParameter*>(cp);
    // Stands in when the caller names no ratio; its default is 10.
    const DJ2KRepresentationParameter usual;
    const auto* wanted = toRepParam ? static_cast<const DJ2KRepresentationParameter*>(toRepParam) : &usual;

    Source source{*static_cast<DcmItem*>(holder)};
    OFCondition result = ImageParameters::read(&source.dataset, source.image);
    if (result.good()) result = checkImage(source.image);
    if (result.bad()) return result;
    source.words = reinterpret_cast<const Uint8*>(pixelData);
    source.frameBytes = std::size_t(source.image.samples() * source.image.bitsAllocated / 8);
    // For 512 x 512 words of 16 bits a frame takes 524288 bytes, so 10 frames need a length of at
    // least 5242880.
    if (std::uint64_t(source.frameBytes) * std::uint64_t(source.image.frames) > length)
        return EC_J2KUncompressedBufferTooSmall;
    // The lower bound of 1 matters: compress() takes 0 as the order to code without loss.
    if (!isLossless()) source.ratio = std::clamp<Uint32>(wanted->compressionRatio(), 1, 1000);

    // Cooked encoding takes the stored bits alone. Lossy coding would mix the other bits of a word into its
    // value.
    const bool isCooked = !isLossless() || parameter.preferCookedEncoding;
    // The steps below may change elements such as High Bit or Photometric Interpretation, after
    // which the uncompressed words would no longer match the dataset.
    removeOldRep = OFTrue;
    Outcome outcome;
    result = isCooked ? cookedEncode(source, parameter, outcome) : rawEncode(source, parameter, outcome);
    // YBR_FULL keeps its name, since compress() did not transform it.
    if (result.good() && source.image.samplesPerPixel == 3) {
        result = source.dataset.putAndInsertUint16(DCM_PlanarConfiguration, 0);
        if (result.good() && source.image.photometricInterpretation == "RGB")
            result = source.dataset.putAndInsertString(DCM_PhotometricInterpretation,
                                                       isLossless() ? "YBR_RCT" : "YBR_ICT");
    }
    // An image inside an item, such as an icon, is no instance of its own and gets neither a new
    // UID nor the marks of lossy compression.
    if (result.good() && holder->ident() == EVR_dataset) {
        // Under EUC_default a lossy result is a new instance and a lossless one is not. Conversion
        // to secondary capture makes a new one whatever uidCreation says.
        const bool isNew = parameter.convertToSC || parameter.uidCreation == EUC_always ||
                           (!isLossless() && parameter.uidCreation == EUC_default);
        if (isNew) result = newInstance(&source.dataset, "DCM", "121320", "Uncompressed predecessor");
        if (result.good() && !isLossless()) result = markAsLossy(source.dataset, source.ratio, outcome.ratio);
        if (result.good() && parameter.convertToSC) result = convertToSecondaryCapture(&source.dataset);
    }
    // Ownership goes to the caller on success. On failure the Outcome frees the sequence.
    pixSeq = result.good() ? outcome.pixels.release() : nullptr;
    return result;
}

OFCondition DJ2KEncoderBase::rawEncode(const Source& source, const DJ2KCodecParameter& parameter,
                                       Outcome& outcome) const {
    Source raw = source;
    const std::size_t samples = source.image.samples() * std::size_t(source.image.frames);
    // If the bits above the values repeat only the sign or are zero, coding the stored bits is
    // enough to restore the words. One stray bit, such as an overlay, makes the full width
    // necessary.
    raw.precision = holdsOnlyValues(raw, samples) ? source.image.bitsStored : source.image.bitsAllocated;
    return encodeFrames(raw, parameter, outcome);
}

OFCondition DJ2KEncoderBase::cookedEncode(const Source& source, const DJ2KCodecParameter& parameter,
                                          Outcome& outcome) const {
    Source cooked = source;
    cooked.precision = source.image.bitsStored;
    // With high bit 15 and 12 stored bits the values start at bit 4.
    cooked.shift = source.image.highBit + 1 - source.image.bitsStored;
    // Reads the untouched source, because the cooked view drops the overlay bits.
    OFCondition result = moveOverlays(source, source.image.samples() * std::size_t(source.image.frames));
    if (result.good()) result = encodeFrames(cooked, parameter, outcome);
    // The coded values start at bit 0, so 12 stored bits now end at bit 11.
    if (result.good())
        result = source.dataset.putAndInsertUint16(DCM_HighBit, Uint16(source.image.bitsStored - 1));
    return result;
}

OFCondition DJ2KEncoderBase::encodeFrames(const Source& source, const DJ2KCodecParameter& parameter,
                                          Outcome& outcome) const {
    outcome.pixels = std::make_unique<DcmPixelSequence>(DCM_PixelSequenceTag);
    // The first item of a pixel sequence is the offset table, even when it stays empty. The
    // sequence owns it after insert(); the pointer serves to fill it at the end.
    auto* offsetTable = new DcmPixelItem(DCM_PixelItemTag);
    outcome.pixels->insert(offsetTable);
    DcmOffsetList offsets;
    std::uint64_t compressed = 0;
    OFCondition result = EC_Normal;
    for (Sint32 frame = 0; result.good() && frame < source.image.frames; ++frame) {
        OFLOG_DEBUG(logger(),
                    "JPEG-2000 encoder processes frame " << frame + 1 << " of " << source.image.frames);
        const J2kInternals::ImagePtr image = makeImage(source, std::size_t(frame) * source.image.samples());
        if (!image) return EC_MemoryExhausted;
        std::vector<Uint8> bytes;
        result = compress(*image, source.ratio, bytes);
        if (result.good())
            result = outcome.pixels->storeCompressedFrame(offsets, bytes.data(), Uint32(bytes.size()),
                                                          parameter.fragmentSize);
        compressed += bytes.size();
    }
    // The offsets are known only once all frames are stored.
    if (result.good() && parameter.createOffsetTable) result = offsetTable->createOffsetTable(offsets);
    // Counts stored bits, not allocated ones: 512 x 512 values of 12 bits are 393216 bytes, and
    // 65536 compressed bytes make a ratio of 6.
    const double bits = double(source.image.samples()) * source.image.frames * source.image.bitsStored;
    if (compressed > 0) outcome.ratio = bits / 8 / double(compressed);
    return result;
}

// Accepts uncompressed sources only, which matches the refusal of the overload that takes a
// compressed sequence.
OFBool DJ2KEncoderBase::canChangeCoding(E_TransferSyntax oldRepType, E_TransferSyntax newRepType) const {
    return newRepType == supportedTransferSyntax() && DcmXfer(oldRepType).isNotEncapsulated();
}

OFCondition DJ2KEncoderBase::encode(E_TransferSyntax, const DcmRepresentationParameter*, DcmPixelSequence*,
                                    const DcmRepresentationParameter*, DcmPixelSequence*&,
                                    const DcmCodecParameter*, DcmStack&, OFBool&) const {
    return EC_IllegalCall;
}

OFCondition DJ2KEncoderBase::decode(const DcmRepresentationParameter*, DcmPixelSequence*, DcmPolymorphOBOW&,
                                    const DcmCodecParameter*, const DcmStack&, OFBool&) const {
    return EC_IllegalCall;
}

OFCondition DJ2KEncoderBase::decodeFrame(const DcmRepresentationParameter*, DcmPixelSequence*,
                                         const DcmCodecParameter*, DcmItem*, Uint32, Uint32&, void*, Uint32,
                                         OFString&) const {
    return EC_IllegalCall;
}

OFCondition DJ2KEncoderBase::determineDecompressedColorModel(const DcmRepresentationParameter*,
                                                             DcmPixelSequence*, const DcmCodecParameter*,
                                                             DcmItem*, OFString&) const {
    return EC_IllegalCall;
}
