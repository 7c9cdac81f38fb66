/*
 * Turns the fragments of a JPEG 2000 pixel sequence into plain samples with the help of OpenJPEG.
 * Decoding a whole image and decoding a single frame share one path: read and check the image
 * parameters, cap the frame count, count and join the frame's fragments, put the end of the code
 * stream right, then decompress into the buffer. The fragment index ties the frames together, as
 * each decoded frame moves it to where the next one begins. Decoding a whole image also updates
 * the dataset elements that describe the pixels.
 */
#include "codec/DJ2KDecoder.h"

#include <algorithm>
#include <array>
#include <string>

#include "codec/ByteOrder.h"
#include "codec/DJ2KParameters.h"
#include "codec/J2kInternals.h"

using J2kInternals::ImageParameters;
using J2kInternals::logger;

namespace {

// The start marker of a code stream, followed directly by the marker of the size segment, as JPEG
// 2000 requires. Serves both to recognise a raw code stream and to find the fragment where a frame
// begins.
constexpr std::array<Uint8, 4> startOfCodeStream = {0xFF, 0x4F, 0xFF, 0x51};

bool isOnlyInsideJpeg2000(const OFString& colorModel) {
    return colorModel == "YBR_RCT" || colorModel == "YBR_ICT";
}

// A header can claim more frames than the file holds.
void limitFrames(ImageParameters& image, DcmPixelSequence& pixels) {
    // Item 0 is the offset table, so it does not count: with 4 items, a header that claims 10
    // frames is cut to 3. The result is at least 1, even for an empty sequence.
    const auto available = Sint32(std::min<unsigned long>(pixels.card(), 0x7FFFFFFF)) - 1;
    image.frames = std::max(std::min(image.frames, available), 1);
}

// The fragment in which the next frame begins by the offset table; 0 when the table does not tell.
Uint32 nextFrameByTable(DcmPixelSequence& pixels, Sint32 frames, Uint32 frameNo, Uint32 startFragment) {
    // The table is used only if it has exactly one 4-byte entry for each frame. frameNo + 1 stays
    // inside it because countFragments handles the last frame before it gets here.
    DcmPixelItem* table = nullptr;
    Uint8* offsets = nullptr;
    if (pixels.getItem(table, 0).bad() || table->getLength() != 4 * Uint32(frames)) return 0;
    if (table->getUint8Array(offsets).bad() || !offsets) return 0;
    const Uint32 offset = littleEndian(offsets + 4 * std::size_t(frameNo + 1));
    Uint64 sum = 0;
    for (Uint32 i = 1; offset != 0 && sum < offset && i < pixels.card(); ++i) {
        DcmPixelItem* item = nullptr;
        if (pixels.getItem(item, i).bad()) return 0;
        // Offsets count from the first fragment's item header, and each header takes 8 bytes. With
        // fragments of 100 and 50 bytes the sums are 108 and 166, so an offset of 166 means that
        // the next frame begins in fragment 3. An offset that hits no fragment boundary gives 0.
        sum += Uint64(item->getLength()) + 8;
        if (sum == offset && i >= startFragment) return i + 1;
    }
    return 0;
}

// Looks for the next fragment that opens with a code stream's first four bytes. Gives 0 if none
// does, or if a fragment on the way is too short to tell.
Uint32 nextFrameByContent(DcmPixelSequence& pixels, Uint32 startFragment) {
    for (Uint32 i = startFragment + 1; i < pixels.card(); ++i) {
        DcmPixelItem* item = nullptr;
        std::array<Uint8, 4> start;
        if (pixels.getItem(item, i).bad() || item->getLength() <= 3) return 0;
        if (item->getPartialValue(start.data(), 0, Uint32(start.size())).bad()) return 0;
        if (start == startOfCodeStream) return i;
    }
    return 0;
}

// How many fragments make up the frame that begins at startFragment; 0 when that cannot be told.
Uint32 countFragments(DcmPixelSequence& pixels, Sint32 frames, Uint32 frameNo, Uint32 startFragment,
                      bool ignoreOffsetTable) {
    const auto items = Uint32(pixels.card());
    if (startFragment >= items) return 0;
    // The last frame takes all remaining fragments, so no search for a following frame is needed.
    if (frames <= 1 || frameNo + 1 == Uint32(frames)) return items - startFragment;
    // One fragment for each frame, plus the offset table. This holds without a look at the table
    // or the content.
    if (items == Uint32(frames) + 1) return 1;
    Uint32 next = ignoreOffsetTable ? 0 : nextFrameByTable(pixels, frames, frameNo, startFragment);
    if (next == 0) next = nextFrameByContent(pixels, startFragment);
    return next > startFragment ? next - startFragment : 0;
}

// Appends the fragments to the stream in order, since a code stream may be cut at any byte and can
// only be decoded as a whole.
OFCondition joinFragments(DcmPixelSequence& pixels, Uint32 first, Uint32 count, std::vector<Uint8>& stream) {
    for (Uint32 i = first; i < first + count; ++i) {
        DcmPixelItem* item = nullptr;
        Uint8* bytes = nullptr;
        OFCondition result = pixels.getItem(item, i);
        if (result.good()) result = item->getUint8Array(bytes);
        if (result.bad()) return result;
        if (bytes) stream.insert(stream.end(), bytes, bytes + item->getLength());
        // Drops a long value, which can be read from the file again. Otherwise all frames would stay in
        // memory.
        item->compact();
    }
    return EC_Normal;
}

// Chooses the OpenJPEG format by the first bytes: a JP2 file, recognised by its full signature box
// or by just the last four bytes of it, or a raw code stream. Anything else gives a null pointer,
// which decompress reports as invalid data.
J2kInternals::CodecPtr createDecompressor(const std::vector<Uint8>& stream) {
    constexpr std::array<Uint8, 12> jp2Signature = {0,   0,   0,    0x0C, 'j',  'P',
                                                    ' ', ' ', 0x0D, 0x0A, 0x87, 0x0A};
    const auto begins = [&](const auto& start, std::size_t from) {
        return stream.size() > start.size() - from &&
               std::equal(start.begin() + long(from), start.end(), stream.begin());
    };
    OPJ_CODEC_FORMAT format = OPJ_CODEC_UNKNOWN;
    if (begins(jp2Signature, 0) || begins(jp2Signature, 8)) format = OPJ_CODEC_JP2;
    if (begins(startOfCodeStream, 0)) format = OPJ_CODEC_J2K;
    return J2kInternals::CodecPtr(format == OPJ_CODEC_UNKNOWN ? nullptr : opj_create_decompress(format));
}

// Compares the size in the code stream with that in the dataset. The output buffer is sized by the
// dataset, so a difference must end the decoding before samples are copied.
bool matches(const opj_image_t& image, const ImageParameters& expected) {
    if (image.x1 - image.x0 != expected.columns || image.y1 - image.y0 != expected.rows) return false;
    return image.numcomps == expected.samplesPerPixel;
}

// A subsampled component has a smaller plane than the image. copySamples takes the size of the
// first plane for all of them, so each must be present and full.
bool hasFullPlanes(const opj_image_t& image, const ImageParameters& expected) {
    return std::all_of(image.comps, image.comps + image.numcomps, [&](const opj_image_comp_t& plane) {
        return plane.data && plane.w == expected.columns && plane.h == expected.rows;
    });
}

// Writes the components one after another or interleaved. For two RGB pixels, the green samples go
// to positions 2 and 3 by plane, and to 1 and 4 interleaved. The cast keeps the low bits, so a
// negative sample keeps its two's complement pattern: -1 becomes 0xFFFF in 16 bits.
template <typename Sample>
void copySamples(const opj_image_t& image, bool byPlane, Sample* to) {
    const std::size_t pixels = std::size_t(image.comps[0].w) * image.comps[0].h;
    const std::size_t step = byPlane ? 1 : image.numcomps;
    for (std::size_t component = 0; component < image.numcomps; ++component) {
        const OPJ_INT32* from = image.comps[component].data;
        Sample* target = to + (byPlane ? component * pixels : component);
        for (std::size_t i = 0; i < pixels; ++i) target[i * step] = Sample(from[i]);
    }
}

OFCondition decompress(const std::vector<Uint8>& bytes, const ImageParameters& expected, bool byPlane,
                       Uint8* buffer) {
    const J2kInternals::CodecPtr codec = createDecompressor(bytes);
    if (!codec) return EC_J2KInvalidCompressedData;
    const J2kInternals::StreamPtr stream = J2kInternals::openInput(bytes);
    if (!stream) return EC_MemoryExhausted;
    J2kInternals::prepareCodec(codec.get(), expected.samples());

    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    opj_image_t* header = nullptr;
    const bool isReadable =
        opj_setup_decoder(codec.get(), &parameters) && opj_read_header(stream.get(), codec.get(), &header);
    // Takes ownership before the result is looked at, so that a header image left by a failed read
    // has an owner too.
    const J2kInternals::ImagePtr image(header);
    if (!isReadable || !image) return EC_CorruptedData;
    // Checked once before the costly decoding and once more after it, when the planes exist as
    // well.
    if (!matches(*image, expected)) return EC_J2KImageDataMismatch;
    if (!opj_decode(codec.get(), stream.get(), image.get()) || !opj_end_decompress(codec.get(), stream.get()))
        return EC_CorruptedData;
    if (!matches(*image, expected) || !hasFullPlanes(*image, expected)) return EC_J2KImageDataMismatch;

    if (expected.bytesPerSample() == 2)
        copySamples(*image, byPlane, reinterpret_cast<Uint16*>(buffer));
    else
        copySamples(*image, byPlane, buffer);
    return EC_Normal;
}

// Runs before a frame is decoded or a buffer is created for it. Samples have 1 to 16 stored bits,
// which fit the one or two bytes that decompress writes.
OFCondition checkSize(const ImageParameters& image) {
    if (image.bitsStored == 0 || image.bitsStored > 16) return EC_J2KUnsupportedBitDepth;
    if (image.frameBytes() > FrameLayout::maxFrameBytes) return EC_J2KCodecUnsupportedImageType;
    return EC_Normal;
}

// Position of the last tile-part's start marker, when its segment is complete; else 0.
std::size_t findLastTilePart(const std::vector<Uint8>& data) {
    // Keeps the unsigned subtractions below from wrapping around. The search runs backwards and
    // ends at 2, behind the start marker, so 0 is free to mean "not found".
    if (data.size() < 16) return 0;
    for (std::size_t i = data.size() - 2; i >= 2; --i) {
        if (data[i] != 0xFF || data[i + 1] != 0x90) continue;
        // The segment's own length field is always 10 for this marker. Only the last marker
        // counts: if its segment is cut off or odd, no earlier one is tried.
        const bool isUsable = i < data.size() - 16 && data[i + 2] == 0 && data[i + 3] == 10;
        return isUsable ? i : 0;
    }
    return 0;
}

}  // namespace

OFCondition DJ2KDecoder::decode(const DcmRepresentationParameter*, DcmPixelSequence* pixSeq,
                                DcmPolymorphOBOW& uncompressedPixelData, const DcmCodecParameter* cp,
                                const DcmStack& objStack, OFBool& removeOldRep) const {
    // The top of the stack is the pixel data element, and below it lies the dataset or item that
    // holds it. The copy is needed because the given stack must not change.
    DcmStack stack(objStack);
    stack.pop();
    DcmObject* holder = stack.pop();
    if (!holder || !pixSeq) return EC_IllegalParameter;
    if (holder->ident() != EVR_dataset && holder->ident() != EVR_item) return EC_InvalidTag;
    auto* dataset = static_cast<DcmItem*>(holder);
    const auto& parameter = *static_cast<const DJ2KCodecParameter*>(cp);

    ImageParameters image;
    OFCondition result = ImageParameters::read(dataset, image);
    if (result.good()) result = checkSize(image);
    if (result.bad()) return result;
    limitFrames(image, *pixSeq);

    const std::uint64_t frameBytes = image.frameBytes();
    // Rounds up to whole 16-bit words: a single frame of 9 bytes needs 5. The limit keeps the
    // length in bytes at 0xFFFFFFFE or less, which still fits the 32-bit length field.
    const std::uint64_t words = (frameBytes * std::uint64_t(image.frames) + 1) / 2;
    if (words > 0x7FFFFFFF) return EC_ElemLengthExceeds32BitField;
    Uint16* buffer = nullptr;
    result = uncompressedPixelData.createUint16Array(Uint32(words), buffer);
    // Item 0 is the offset table. decodeFrame moves this index on, so the frames have to be
    // decoded in order.
    Uint32 fragment = 1;
    for (Uint32 frame = 0; result.good() && frame < Uint32(image.frames); ++frame) {
        OFLOG_DEBUG(logger(), "JPEG2000 decoder processes frame " << frame + 1);
        result = decodeFrame(*pixSeq, image, parameter, frame, fragment,
                             reinterpret_cast<Uint8*>(buffer) + frame * frameBytes);
    }
    if (result.bad()) return result;

    // limitFrames may have lowered the count, so the element must follow the buffer. A
    // single-frame object without the element does not get one.
    if (dataset->tagExists(DCM_NumberOfFrames) || image.frames >= 2)
        result = dataset->putAndInsertString(DCM_NumberOfFrames, std::to_string(image.frames).c_str());
    if (result.good() && isOnlyInsideJpeg2000(image.photometricInterpretation)) {
        result = dataset->putAndInsertString(DCM_PhotometricInterpretation, "RGB");
        // The dataset now says RGB, which no longer describes the compressed pixels, so these must
        // not stay beside the new ones.
        removeOldRep = OFTrue;
    }
    if (result.good() && image.samplesPerPixel > 1) {
        // Must choose the same layout as decodeFrame, which has already written the samples that
        // way.
        const Uint16 mode = parameter.planarConfiguration == 2   ? 0
                            : parameter.planarConfiguration == 3 ? 1
                                                                 : image.planarConfiguration;
        result = dataset->putAndInsertUint16(DCM_PlanarConfiguration, mode);
    }
    if (result.good() && dataset->ident() == EVR_dataset && parameter.uidCreation == EUC_always)
        result = DcmCodec::newInstance(dataset);
    return result;
}

// A startFragment of 0 means that the position is unknown and has to be found; any other value is
// taken as the frame's first fragment. Afterwards it points behind the frame, so a caller that
// reads in order can pass it on and spare the search.
OFCondition DJ2KDecoder::decodeFrame(const DcmRepresentationParameter* fromParam,
                                     DcmPixelSequence* fromPixSeq, const DcmCodecParameter* cp,
                                     DcmItem* dataset, Uint32 frameNo, Uint32& startFragment, void* buffer,
                                     Uint32 bufSize, OFString& decompressedColorModel) const {
    ImageParameters image;
    OFCondition result = ImageParameters::read(dataset, image);
    if (result.good()) result = checkSize(image);
    if (result.bad()) return result;
    limitFrames(image, *fromPixSeq);
    if (image.frameBytes() > bufSize) return EC_IllegalCall;

    const auto& parameter = *static_cast<const DJ2KCodecParameter*>(cp);
    if (startFragment == 0 &&
        determineStartFragment(frameNo, image.frames, fromPixSeq, startFragment).bad()) {
        // Several fragments for each frame and no table of their places: count from the first frame on.
        startFragment = 1;
        for (Uint32 frame = 0; frame < frameNo; ++frame) {
            const Uint32 count =
                countFragments(*fromPixSeq, image.frames, frame, startFragment, parameter.ignoreOffsetTable);
            if (count == 0) return EC_J2KCannotComputeNumberOfFragments;
            startFragment += count;
        }
    }
    OFLOG_DEBUG(logger(), "Starting to decode frame " << frameNo << " with fragment " << startFragment);
    result = decodeFrame(*fromPixSeq, image, parameter, frameNo, startFragment, static_cast<Uint8*>(buffer));
    if (result.good())
        result = determineDecompressedColorModel(fromParam, fromPixSeq, cp, dataset, decompressedColorModel);
    return result;
}

// Both public paths end here. startFragment moves on as soon as the fragments are counted, even if
// the frame then fails to decode.
OFCondition DJ2KDecoder::decodeFrame(DcmPixelSequence& pixels, const ImageParameters& image,
                                     const DJ2KCodecParameter& parameter, Uint32 frameNo,
                                     Uint32& startFragment, Uint8* buffer) {
    const Uint32 count =
        countFragments(pixels, image.frames, frameNo, startFragment, parameter.ignoreOffsetTable);
    if (count == 0) return EC_J2KCannotComputeNumberOfFragments;
    // The dataset's layout applies unless the codec parameter forces one: 2 for interleaved, 3 for
    // by plane. With one sample per pixel the two are the same.
    bool byPlane = image.samplesPerPixel > 1 && image.planarConfiguration == 1;
    if (image.samplesPerPixel > 1 && parameter.planarConfiguration == 2) byPlane = false;
    if (image.samplesPerPixel > 1 && parameter.planarConfiguration == 3) byPlane = true;

    std::vector<Uint8> stream;
    OFCondition result = joinFragments(pixels, startFragment, count, stream);
    startFragment += count;
    if (result.good()) result = checkEncodedData(stream);
    if (result.good()) result = decompress(stream, image, byPlane, buffer);
    return result;
}

OFBool DJ2KDecoder::canChangeCoding(E_TransferSyntax oldRepType, E_TransferSyntax newRepType) const {
    const bool isJpeg2000 = oldRepType == EXS_JPEG2000LosslessOnly || oldRepType == EXS_JPEG2000;
    return isJpeg2000 && DcmXfer(newRepType).isNotEncapsulated();
}

OFCondition DJ2KDecoder::determineDecompressedColorModel(const DcmRepresentationParameter*, DcmPixelSequence*,
                                                         const DcmCodecParameter*, DcmItem* dataset,
                                                         OFString& decompressedColorModel) const {
    if (!dataset) return EC_IllegalParameter;
    const OFCondition result =
        dataset->findAndGetOFString(DCM_PhotometricInterpretation, decompressedColorModel);
    if (isOnlyInsideJpeg2000(decompressedColorModel)) decompressedColorModel = "RGB";
    return result;
}

OFCondition DJ2KDecoder::encode(const Uint16*, Uint32, const DcmRepresentationParameter*, DcmPixelSequence*&,
                                const DcmCodecParameter*, DcmStack&, OFBool&) const {
    return EC_IllegalCall;
}

OFCondition DJ2KDecoder::encode(E_TransferSyntax, const DcmRepresentationParameter*, DcmPixelSequence*,
                                const DcmRepresentationParameter*, DcmPixelSequence*&,
                                const DcmCodecParameter*, DcmStack&, OFBool&) const {
    return EC_IllegalCall;
}

OFCondition DJ2KDecoder::checkEncodedData(std::vector<Uint8>& data) {
    const std::size_t size = data.size();
    const auto hasEndMarkerAt = [&](std::size_t i) { return data[i] == 0xFF && data[i + 1] == 0xD9; };
    if (size >= 2 && hasEndMarkerAt(size - 2)) return EC_Normal;
    // One byte after the end marker is padding to an even length, whatever its value.
    if (size >= 3 && hasEndMarkerAt(size - 3)) {
        data.pop_back();
        return EC_Normal;
    }
    OFLOG_WARN(logger(),
               "Data stream is missing mandatory EOC marker. Try to append marker to satisfy decoder.");
    // A last byte other than zero cannot be zero padding, so only the marker is missing. Empty
    // data also goes this way and is refused there.
    if (data.empty() || data.back() != 0) return appendJpeg2000EndOfCodeStream(data);

    // A final zero may be data or padding. The length in the last tile-part header, 6 bytes behind
    // its marker, decides: it counts from the marker to the end of the tile-part's data.
    const std::size_t tilePart = findLastTilePart(data);
    if (tilePart == 0) {
        OFLOG_ERROR(logger(), "EOC missing and SOT not found.");
        return EC_InvalidStream;
    }
    const std::size_t length = bigEndian(data.data() + tilePart + 6);
    if (length == size - tilePart) {
        OFLOG_INFO(logger(), "Detected codec padding - ignore.");
        return appendJpeg2000EndOfCodeStream(data);
    }
    // With the marker at 100 and 1101 bytes in all, a length of 1001 makes the zero part of the
    // tile-part, while 1000 leaves it over as padding to be dropped. Any other length is refused,
    // since the data is then cut off or has more behind it.
    if (length == size - tilePart - 1) {
        OFLOG_INFO(logger(), "Detected DICOM value padding - remove.");
        data.pop_back();
        return appendJpeg2000EndOfCodeStream(data);
    }
    OFLOG_ERROR(logger(), "Failed to correct missing EOC marker.");
    return EC_InvalidStream;
}

OFCondition DJ2KDecoder::appendJpeg2000EndOfCodeStream(std::vector<Uint8>& data) {
    if (data.empty()) return EC_InvalidStream;
    data.insert(data.end(), {0xFF, 0xD9});
    OFLOG_INFO(logger(), "Appended EOC marker to data stream.");
    return EC_Normal;
}
