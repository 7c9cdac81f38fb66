/*
 * Registers codecs with DCMTK's global list, reads DICOM files and converts datasets from one
 * transfer syntax to another. registerAll has to run before compressed images are converted, and
 * cleanup undoes it; both work on one shared set of codecs under a lock. Files and byte buffers
 * are read through a stream that stops at deep nesting, and a file stays open as long as a value
 * that was left in it may be asked for. A conversion copies the dataset, checks its headers,
 * decodes it first when source and target are both compressed, fits the pixels to the encoder, and
 * puts the copy back if a step fails.
 */
#include "codec/Codecs.h"

#include <dcmtk/dcmdata/dcistrmb.h>
#include <dcmtk/dcmdata/dcistrmf.h>
#include <dcmtk/dcmdata/dcrlecp.h>
#include <dcmtk/dcmdata/dcrleerg.h>
#include <dcmtk/dcmimage/diregist.h>  // without it lossy codecs refuse colour images
#include <dcmtk/dcmjpeg/djdecode.h>
#include <dcmtk/dcmjpeg/djencode.h>
#include <dcmtk/dcmjpeg/djrploss.h>
#include <dcmtk/dcmjpls/djcodecd.h>
#include <dcmtk/dcmjpls/djcparam.h>
#include <dcmtk/dcmjpls/djdecode.h>
#include <dcmtk/dcmjpls/djencode.h>
#include <dcmtk/dcmjpls/djrparam.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstdio>
#include <memory>
#include <mutex>
#include <vector>

#include "codec/DJ2KDecoder.h"
#include "codec/DJ2KEncoder.h"
#include "codec/DJ2KParameters.h"
#include "codec/FileStructure.h"
#include "codec/GuardedRleDecoder.h"
#include "codec/LossyDecoder.h"

using namespace dcmtk::log4cplus;

namespace {

// The code with which our converted copies refer to their source, unlike compressed copies of others.
const char *const codingScheme = "99TESSARO", *const copyCode = "CONVERTED";

// Longer values stay in the file until they are asked for.
constexpr Uint32 longestText = 0x10000;

// The suite's own codecs and their parameters, to which DCMTK keeps pointers.
struct OwnCodecs {
    DJ2KCodecParameter decoding{EUC_never, 0, false};
    DJ2KCodecParameter encoding{false, 0, true, EUC_never, false};
    DcmRLECodecParameter rleDecoding;
    DJ2KRepresentationParameter lossless{0}, lossy;
    GuardedRleDecoder rleDecoder;
    // Registered before the decoders that read lossy and lossless files, as DCMTK takes the first one that
    // fits.
    LossyDecoder<DJ2KDecoder, EXS_JPEG2000> lossyDecoder;
    LossyDecoder<DJLSNearLosslessDecoder, EXS_JPEGLSLossy> lossyJpegLsDecoder;
    DJLSCodecParameter jpegLsDecoding{EJLSUC_never, EJLSPC_restore, OFFalse};
    DJ2KDecoder decoder;
    DJ2KEncoderLossLessOnly losslessEncoder;
    DJ2KEncoder encoder;

    // The order of these calls is the order in which DCMTK searches. The list gets the addresses
    // of members, so the object must not move while it is registered; that is why it lives on the
    // heap behind ownCodecs.
    OwnCodecs() {
        DcmCodecList::registerCodec(&rleDecoder, nullptr, &rleDecoding);
        DcmCodecList::registerCodec(&lossyDecoder, nullptr, &decoding);
        DcmCodecList::registerCodec(&lossyJpegLsDecoder, nullptr, &jpegLsDecoding);
        DcmCodecList::registerCodec(&decoder, nullptr, &decoding);
        DcmCodecList::registerCodec(&losslessEncoder, &lossless, &encoding);
        DcmCodecList::registerCodec(&encoder, &lossy, &encoding);
    }
    // Runs before the members are destroyed, so the list never points to a codec or parameter that
    // is gone.
    ~OwnCodecs() {
        DcmCodecList::deregisterCodec(&rleDecoder);
        DcmCodecList::deregisterCodec(&lossyDecoder);
        DcmCodecList::deregisterCodec(&lossyJpegLsDecoder);
        DcmCodecList::deregisterCodec(&decoder);
        DcmCodecList::deregisterCodec(&losslessEncoder);
        DcmCodecList::deregisterCodec(&encoder);
    }
};

// Held while ownCodecs is tested and changed, so two threads cannot register twice. ownCodecs is
// set as long as the codecs are registered.
std::mutex registrationLock;
std::unique_ptr<OwnCodecs> ownCodecs;

// DCMTK's parser follows nested items by recursion, and asks the stream for its status on each level. This
// stream stops it long before the stack ends.
template <typename Stream>
class Guarded : public Stream {
public:
    // The distance from address 0 is the address itself, so m_start becomes the place of a local
    // variable at this moment. The stream must therefore be made on the thread that reads from it,
    // and close above the read in the call chain.
    template <typename... Arguments>
    explicit Guarded(const Arguments&... arguments) : Stream(arguments...), m_start(distanceFrom(0)) {}

    OFBool good() const override { return !isTooDeep() && Stream::good(); }
    // The parser takes this for a broken stream and gives the error back through all its levels,
    // so the read fails in the ordinary way instead of overrunning the stack.
    OFCondition status() const override {
        return isTooDeep() ? OFCondition(EC_InvalidStream) : Stream::status();
    }

private:
    // Takes the larger address first, so it works whichever way the stack grows and the unsigned
    // difference cannot wrap. The volatile variable has to have a real place on the stack.
    static std::uintptr_t distanceFrom(std::uintptr_t address) {
        volatile char local = 0;
        const auto here = reinterpret_cast<std::uintptr_t>(&local);
        return here > address ? here - address : address - here;
    }
    // The limit is 524288 bytes, counted from where the stream was made and not from the start of
    // the stack. The calling thread needs more than that left. If a level took 1 KiB, reading
    // would stop after some 512 levels.
    bool isTooDeep() const {
        constexpr std::uintptr_t limit = 512 * 1024;
        return distanceFrom(m_start) > limit;
    }

    std::uintptr_t m_start;  // where on the stack the reading began
};

// An open file. Its name() leads to the same content even when another file gets its path.
class OpenFile {
public:
    // A failed open throws nothing and leaves -1. The name is then "/proc/self/fd/-1", which
    // cannot be opened, so the failure shows when the name is used. O_CLOEXEC keeps the descriptor
    // out of programs that the process starts.
    explicit OpenFile(const std::string& path) : m_descriptor(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}
    ~OpenFile() {
        if (m_descriptor >= 0) close(m_descriptor);
    }
    // A copy would close the same descriptor a second time, perhaps when the number already
    // belongs to another file. Users share the object through OpenFilePtr instead.
    OpenFile(const OpenFile&) = delete;
    OpenFile& operator=(const OpenFile&) = delete;

    // Holds only while the descriptor is open, so whoever keeps the name must keep the OpenFile
    // too. Opening it gives a new file position, so several streams do not disturb each other.
    std::string name() const { return "/proc/self/fd/" + std::to_string(m_descriptor); }

private:
    const int m_descriptor;
};
using OpenFilePtr = std::shared_ptr<const OpenFile>;

// Opens the stream for a value that was left in the file, and keeps the file open for it. A copy of the value
// gets a copy of the factory.
class OpenFileFactory : public DcmInputFileStreamFactory {
public:
    OpenFileFactory(const OpenFilePtr& file, offile_off_t offset)
        : DcmInputFileStreamFactory(file->name().c_str(), offset), m_file(file) {}
    // The copy constructor shares m_file, so the descriptor is closed only when the last stream or
    // factory has gone. The caller owns the clone.
    DcmInputStreamFactory* clone() const override { return new OpenFileFactory(*this); }

private:
    OpenFilePtr m_file;
};

class OpenFileStream : public DcmInputFileStream {
public:
    explicit OpenFileStream(const OpenFilePtr& file)
        : DcmInputFileStream(file->name().c_str()), m_file(file) {}
    // The base class is asked only whether a factory is possible here; its answer is thrown away,
    // since it would not keep the file open. The new one starts at the stream's present position,
    // and the caller owns it.
    DcmInputStreamFactory* newFactory() const override {
        // Deflated files have no factory.
        const std::unique_ptr<DcmInputStreamFactory> named(DcmInputFileStream::newFactory());
        return named ? new OpenFileFactory(m_file, tell()) : nullptr;
    }

private:
    OpenFilePtr m_file;
};

OFCondition refusal(const std::string& problem) {
    return OFCondition(OFM_dcmdata, 1000, OF_error, problem.c_str());
}

// Relies on the order of DCMTK's enumeration. The gap between the two ranges holds the lossless
// processes 14 and 15; the lossless 28, 29 and 14SV1 come after the second range.
bool isLossyJpeg(E_TransferSyntax syntax) {
    return (syntax >= EXS_JPEGProcess1 && syntax <= EXS_JPEGProcess11_13) ||
           (syntax >= EXS_JPEGProcess16_18 && syntax <= EXS_JPEGProcess25_27);
}

// Gives null for every target that takes no settings here, which includes uncompressed ones and
// lossless JPEG. The caller hands that null on to DCMTK.
std::unique_ptr<DcmRepresentationParameter> parameterFor(E_TransferSyntax target,
                                                         const Codecs::ConversionOptions& options) {
    const auto log = [&](const std::string& text) {
        if (options.log) options.log(DEBUG_LOG_LEVEL, text);
    };
    if (isLossyJpeg(target)) {
        log("JPEG Lossy uses quality of " + std::to_string(options.jpegQuality));
        return std::make_unique<DJ_RPLossy>(options.jpegQuality);
    }
    if (target == EXS_JPEGLSLossless) return std::make_unique<DJLSRepresentationParameter>(Uint16(2), OFTrue);
    if (target == EXS_JPEGLSLossy) return std::make_unique<DJLSRepresentationParameter>(Uint16(2), OFFalse);
    if (target != EXS_JPEG2000) return nullptr;
    log("JPEG2000 uses ratio of " + std::to_string(options.jpeg2000Ratio));
    return std::make_unique<DJ2KRepresentationParameter>(Uint32(options.jpeg2000Ratio));
}

// Whether the headers of the image and of its icons are free of contradictions. DCMTK's codecs multiply their
// numbers in 32 bits, and would write behind their buffers.
bool hasSoundHeaders(DcmDataset& dataset) {
    // The greatest even number below 0xFFFFFFFF, which DICOM reserves for "undefined length".
    constexpr std::uint64_t longestValue = 0xFFFFFFFE;
    DcmStack stack;
    stack.push(&dataset);
    // Each search goes on from the element found last, at any depth, so icons in nested items are
    // found too. Element 1 of the stack is the item around the pixel data, and each image is
    // judged by the header in that item. Without pixel data the answer is true.
    while (dataset.search(DCM_PixelData, stack, ESM_afterStackTop, OFTrue).good()) {
        auto* holder = dynamic_cast<DcmItem*>(stack.elem(1));
        const auto layout = holder ? FrameLayout::check(Codecs::readFrameHeader(*holder)) : std::nullopt;
        if (!layout || layout->totalBytes() > longestValue) return false;
    }
    return true;
}

template <typename Sample>
void orderByPixel(Sample* samples, const FrameLayout& layout) {
    // The samples must hold all frames in full. One frame at a time is copied aside, because its
    // samples are overwritten in an order that would destroy planes not yet read.
    const std::size_t pixels = std::size_t(layout.pixels());
    std::vector<Sample> planes(3 * pixels);
    for (std::uint32_t frame = 0; frame < layout.frames; ++frame, samples += planes.size()) {
        std::copy_n(samples, planes.size(), planes.begin());
        // With 4 pixels, target 5 is the third sample of pixel 1: 5 % 3 * 4 + 5 / 3 = 9, the
        // second entry of the third plane.
        for (std::size_t i = 0; i < planes.size(); ++i) samples[i] = planes[i % 3 * pixels + i / 3];
    }
}

// Orders the samples of a clip by pixel. DCMTK's JPEG encoder turns several frames of colour planes into
// noise.
OFCondition orderByPixel(DcmDataset& dataset) {
    // Images that are by pixel already, have other than three samples or just one frame are left
    // untouched, and that counts as success.
    const auto layout = FrameLayout::check(Codecs::readFrameHeader(dataset));
    if (!layout || !layout->byPlane || layout->samplesPerPixel != 3 || layout->frames < 2) return EC_Normal;
    DcmElement* pixels = nullptr;
    OFCondition result = dataset.findAndGetElement(DCM_PixelData, pixels);
    if (result.bad()) return result;
    // Reordering goes by the size that the header promises, so a shorter value would be read and
    // written beyond its end.
    if (pixels->getLength() < layout->totalBytes()) return EC_CannotChangeRepresentation;
    if (layout->bitsAllocated == 8) {
        Uint8* samples = nullptr;
        result = pixels->getUint8Array(samples);
        if (result.good()) orderByPixel(samples, *layout);
    } else if (layout->bitsAllocated == 16) {
        Uint16* samples = nullptr;
        result = pixels->getUint16Array(samples);
        if (result.good()) orderByPixel(samples, *layout);
    } else {
        return EC_CannotChangeRepresentation;
    }
    // The header changes only after the samples have, so the two agree whenever this succeeds.
    return result.good() ? dataset.putAndInsertUint16(DCM_PlanarConfiguration, 0) : result;
}

// The values start at bit 0, so the high bit is one less than the number of bits: 12 bits give 11.
// Bits Allocated and the pixels stay as they are.
void describeGreys(DcmDataset& dataset, int bits, bool isSigned) {
    dataset.putAndInsertUint16(DCM_BitsStored, Uint16(bits));
    dataset.putAndInsertUint16(DCM_HighBit, Uint16(bits - 1));
    dataset.putAndInsertUint16(DCM_PixelRepresentation, isSigned);
}

// Prepares the header for DCMTK's lossy encoder, which maps the range that the header names to 12 bits
// without a sign. Values that fit into 12 bits stay as they are, since presentation states refer to them.
// Others are restored by the image's rescale. False when the greys would change.
bool keepsGreys(DcmDataset& dataset, E_TransferSyntax target) {
    constexpr int room = 12;
    const FrameHeader header = Codecs::readFrameHeader(dataset);
    // Colour images and those of 8 bits need no mapping to 12 bits.
    if (header.samplesPerPixel != 1 || header.bitsAllocated <= 8) return true;
    const Uint16* words = nullptr;
    unsigned long count = 0;
    // Process 1 holds only 8 bits. Images with functional groups may keep their rescale in there,
    // while the test below looks only at the top level. The high bit must be the top stored bit,
    // or the shifts below would cut out the wrong part of a word.
    if (target == EXS_JPEGProcess1 || dataset.tagExists(DCM_SharedFunctionalGroupsSequence) ||
        header.bitsAllocated != 16 || header.bitsStored == 0 || header.highBit != header.bitsStored - 1 ||
        dataset.findAndGetUint16Array(DCM_PixelData, words, &count).bad())
        return false;
    const int stored = int(header.bitsStored), unused = 16 - stored;
    const bool isSigned = header.pixelRepresentation != 0;
    // The bits that are set in any word, and in any value without its sign. Of each word at least the lower
    // 12 bits count, since an overlay may be above the stored ones.
    unsigned used = 0, magnitudes = 0;
    // Shifting up and down again spreads the sign bit: with 12 stored bits, 0x0FFF becomes 0xFFF0
    // and then -1. For unsigned images the magnitudes mean nothing, and they are not used.
    for (const Uint16* word = words; word != words + count; ++word) {
        const int value = Sint16(*word << unused) >> unused;
        used |= *word & ((1u << std::max(stored, room)) - 1);
        magnitudes |= unsigned(value < 0 ? ~value : value);
    }
    // True when no bit lies above the usable ones. A signed 16-bit image with values from 0 to
    // 4000 passes and is then described as unsigned with 12 bits, its words unchanged. A single -5
    // is 0xFFFB and fails. With 10 stored bits an overlay in bit 10 fails as well.
    if (used >> std::min(stored - isSigned, room) == 0) {
        describeGreys(dataset, room, false);
        return true;
    }
    OFString sopClass;
    dataset.findAndGetOFString(DCM_SOPClassUID, sopClass);
    // Images of these two classes have no rescale.
    const bool isFluoroscopy =
        sopClass == UID_XRayAngiographicImageStorage || sopClass == UID_XRayRadiofluoroscopicImageStorage;
    // From here on the encoder will change the stored values. Without a rescale that can be
    // adjusted, the greys would lose their meaning, so the image is refused.
    if (isFluoroscopy || !dataset.tagExistsWithValue(DCM_RescaleSlope)) return false;
    // Names the narrowest signed range that holds all values, so that fewer steps are lost. For
    // -3000 the inverted value is 2999, which takes 12 bits, and with the sign 13. Mapping 13 bits
    // to 12 halves the precision, where 16 bits would lose a factor of 16.
    if (isSigned && stored > room)
        describeGreys(dataset, std::max(int(std::bit_width(magnitudes)) + 1, room), true);
    // These mappings refer to stored values that will no longer be the same. Removing hands over
    // ownership, and deleting null does no harm when there are none.
    delete dataset.remove(DCM_RealWorldValueMappingSequence);
    return true;
}

OFCondition changeRepresentation(DcmDataset& dataset, E_TransferSyntax target,
                                 const Codecs::ConversionOptions& options) {
    const auto log = [&](LogLevel level, const char* text) {
        if (options.log) options.log(level, text);
    };
    const bool isCompressed = DcmXfer(dataset.getCurrentXfer()).isEncapsulated();
    const bool isCompressing = DcmXfer(target).isEncapsulated();
    // Comes before any codec touches the pixels, for decoding as well as encoding. Changes between
    // uncompressed syntaxes need no such check.
    if ((isCompressed || isCompressing) && !hasSoundHeaders(dataset)) return EC_CannotChangeRepresentation;
    if (isCompressed && isCompressing) {
        log(TRACE_LOG_LEVEL, "Transcoding via Little Endian Explicit");
        OFCondition result = EC_CannotChangeRepresentation;
        try {
            result = dataset.chooseRepresentation(EXS_LittleEndianExplicit, nullptr);
            if (result.bad()) log(WARN_LOG_LEVEL, "Decoding to Little Endian Explicit failed");
        } catch (...) {
            log(WARN_LOG_LEVEL, "Decoding to Little Endian Explicit failed (unknown exception)");
        }
        if (result.bad()) return result;
        // Drops the compressed original, so the encoder starts from the decoded pixels alone.
        dataset.removeAllButCurrentRepresentations();
    }
    const auto parameter = parameterFor(target, options);
    // This range covers lossless JPEG as well, since the order of samples matters to both kinds.
    // The greys are fitted for the lossy kind only.
    const bool isJpeg = target >= EXS_JPEGProcess1 && target <= EXS_JPEGProcess14SV1;
    try {
        // Both preparations change the dataset itself, and on failure they leave it changed. Only
        // the copy kept by convert brings it back.
        OFCondition result = isJpeg ? orderByPixel(dataset) : EC_Normal;
        if (result.good() && isLossyJpeg(target) && !keepsGreys(dataset, target))
            result = EC_CannotChangeRepresentation;
        if (result.bad()) return result;
        // The parameter may be null. A good result is not enough; the dataset must also be able to
        // write the target syntax.
        result = dataset.chooseRepresentation(target, parameter.get());
        // Where DCMTK leaves an image as it is, it reports success all the same.
        if (result.good() && !dataset.canWriteXfer(target)) result = EC_CannotChangeRepresentation;
        return result;
    } catch (...) {
        log(WARN_LOG_LEVEL, "Conversion of dataset failed (unknown exception)");
        return EC_CannotChangeRepresentation;
    }
}

OFCondition readFile(DcmFileFormat& file, const OpenFilePtr& opened, const FileStructure::Result& structure,
                     bool acceptDamaged) {
    // acceptDamaged helps only with the finding Damaged. Any other unsound file is refused in
    // either case.
    const bool isAcceptable = structure.finding == FileStructure::Finding::Damaged && acceptDamaged;
    if (!structure.isSound() && !isAcceptable) return refusal(structure.problem);
    // Follows the refusal, so a refused file leaves the caller's object as it was.
    OFCondition result = file.clear();
    // Ends with this function, though long values may still be unread. Their factories hold the
    // open file themselves, so they can be loaded later.
    Guarded<OpenFileStream> stream(opened);
    if (result.good()) result = stream.status();
    if (result.bad()) return result;
    try {
        file.transferInit();
        // Longer values are read from the file when they are asked for.
        result = file.read(stream, EXS_Unknown, EGL_noChange, longestText);
        file.transferEnd();
    } catch (const std::exception& error) {
        result = refusal(error.what());
    }
    return result;
}

// The result is wider than the element's 16 bits, so a caller can choose a value such as -1 that
// no element can have.
std::int64_t number(DcmItem& dataset, const DcmTagKey& tag, std::int64_t absent) {
    Uint16 value = 0;
    return dataset.findAndGetUint16(tag, value).good() ? value : absent;
}

}  // namespace

void Codecs::registerAll() {
    const std::lock_guard lock(registrationLock);
    // Further calls do nothing, so several parts of a program may each call this.
    if (ownCodecs) return;
    // Has to precede DCMTK's own registrations, or a decoder of DCMTK could be found before the
    // suite's.
    ownCodecs = std::make_unique<OwnCodecs>();
    // A global switch of DCMTK: elements of unknown representation are read with the one in the
    // dictionary. cleanup leaves it on.
    dcmEnableUnknownVRConversion.set(OFTrue);
    // None of these registrations lets a DCMTK codec give the image a new instance UID. That is
    // left to markConverted.
    DJDecoderRegistration::registerCodecs(EDC_photometricInterpretation, EUC_never, EPC_default);
    DJLSDecoderRegistration::registerCodecs(EJLSUC_never, EJLSPC_restore, OFFalse);
    DcmRLEEncoderRegistration::registerCodecs(OFFalse, 0, OFTrue, OFFalse);
    // Colour is stored as YCbCr, with ESS_444 keeping the colour channels at full resolution.
    DJEncoderRegistration::registerCodecs(ECC_lossyYCbCr, EUC_never, OFFalse, 0, 0, 0, OFTrue, ESS_444,
                                          OFFalse, OFFalse, 0, 0, 0, 0, 0, 0, 0, 0, OFFalse, OFTrue);
    // Encodes raw and by line, so that every bit comes back. Cooked encoding crashes at signed images of 12
    // bits.
    DJLSEncoderRegistration::registerCodecs(3, 7, 21, 64, OFFalse, 0, OFTrue, EJLSUC_never, OFFalse,
                                            DJLSCodecParameter::interleaveLine, OFTrue);
}

// Does nothing when nothing is registered. Afterwards registerAll may be called again.
void Codecs::cleanup() {
    const std::lock_guard lock(registrationLock);
    if (!ownCodecs) return;
    DJLSEncoderRegistration::cleanup();
    DJEncoderRegistration::cleanup();
    DcmRLEEncoderRegistration::cleanup();
    DJLSDecoderRegistration::cleanup();
    DJDecoderRegistration::cleanup();
    ownCodecs.reset();
}

OFCondition Codecs::loadFile(DcmFileFormat& file, const std::string& path, bool acceptDamaged) {
    // Check and reading share one descriptor. If another file takes the path in between, the one
    // that was checked is still the one that is read.
    const auto opened = std::make_shared<const OpenFile>(path);
    return readFile(file, opened, FileStructure::check(opened->name()), acceptDamaged);
}

// For callers that have the result of a check already. It must describe the file now at this path,
// since the path is opened anew and the structure is not examined again.
OFCondition Codecs::loadFile(DcmFileFormat& file, const std::string& path,
                             const FileStructure::Result& structure, bool acceptDamaged) {
    return readFile(file, std::make_shared<const OpenFile>(path), structure, acceptDamaged);
}

OFCondition Codecs::readDataset(DcmDataset& dataset, const void* bytes, std::size_t size,
                                E_TransferSyntax syntax) {
    Guarded<DcmInputBufferStream> stream;
    stream.setBuffer(bytes, offile_off_t(size));
    // Says that no more bytes will come. Otherwise the parser would treat a cut-off end as a pause
    // and wait for the next buffer.
    stream.setEos();
    dataset.transferInit();
    const OFCondition result = dataset.read(stream, syntax);
    dataset.transferEnd();
    return result;
}

// A dataset without pixel data has nothing to compress, so a compressed syntax suits it only if it
// came in that one. Uncompressed syntaxes suit every dataset.
bool Codecs::suits(DcmDataset& dataset, E_TransferSyntax syntax) {
    return !DcmXfer(syntax).isEncapsulated() || dataset.tagExists(DCM_PixelData) ||
           dataset.getOriginalXfer() == syntax;
}

OFCondition Codecs::convert(DcmFileFormat& file, E_TransferSyntax target, const ConversionOptions& options) {
    using Clock = std::chrono::steady_clock;
    DcmDataset& dataset = *file.getDataset();
    const auto log = [&](const std::string& text) {
        if (options.log) options.log(DEBUG_LOG_LEVEL, text);
    };
    log(std::string("Convert file: ") + DcmXfer(dataset.getCurrentXfer()).getXferName() + " -> " +
        DcmXfer(target).getXferName());
    const Clock::time_point start = Clock::now();

    // Restored after a failure: a codec changes the header first, and decoding drops the compressed pixels.
    const DcmDataset before(dataset);
    const OFCondition result = changeRepresentation(dataset, target, options);
    if (result.bad()) {
        // Puts back header and pixels together, so the caller sees the dataset as it was before
        // the call.
        dataset = before;
        return result;
    }
    // Leaves just the new form of the pixels, which saves memory.
    dataset.removeAllButCurrentRepresentations();
    char seconds[32];
    std::snprintf(seconds, sizeof(seconds), "%.2f",
                  std::chrono::duration<double>(Clock::now() - start).count());
    log(std::string("Conversion took ") + seconds + " seconds");
    return result;
}

OFCondition Codecs::markConverted(DcmDataset& dataset, const std::string& newInstanceUid,
                                  bool toSecondaryCapture) {
    OFCondition result = EC_Normal;
    // An empty UID means that the dataset keeps its identity and gets no reference to a source.
    if (!newInstanceUid.empty()) {
        // Taken out first, so that newInstance writes its reference into a sequence of its own.
        // The earlier references are put behind it below.
        const std::unique_ptr<DcmElement> former(dataset.remove(DCM_SourceImageSequence));
        result = DcmCodec::newInstance(&dataset, codingScheme, copyCode, "Converted to this copy");
        // Must follow newInstance, which notes the old UID as the source and then sets one of its
        // own making; the caller's replaces that.
        if (result.good()) result = dataset.putAndInsertString(DCM_SOPInstanceUID, newInstanceUid.c_str());
        DcmSequenceOfItems* sources = nullptr;
        // Moves the items without copying: remove gives up ownership and append takes it. After
        // two conversions the sequence names the direct source first and the older one second.
        if (auto* const items = dynamic_cast<DcmSequenceOfItems*>(former.get());
            items && dataset.findAndGetSequence(DCM_SourceImageSequence, sources).good())
            while (items->card() > 0) sources->append(items->remove(0UL));
    }
    // Comes last, as it changes the SOP class, and the reference to the source must name the
    // former class.
    if (result.good() && toSecondaryCapture) result = DcmCodec::convertToSecondaryCapture(&dataset);
    return result;
}

// Lists the UIDs in the order of the sequence. If A was converted to B and B to C, then C gives B
// and A.
std::vector<std::string> Codecs::predecessorsOf(DcmDataset& dataset) {
    std::vector<std::string> uids;
    DcmSequenceOfItems* sources = nullptr;
    if (dataset.findAndGetSequence(DCM_SourceImageSequence, sources).bad()) return uids;
    for (unsigned long i = 0; i < sources->card(); ++i) {
        DcmItem *const source = sources->getItem(i), *purpose = nullptr;
        OFString code, uid;
        // A source counts only if its first purpose item has our code and it names an instance.
        // References with other purposes are passed over, and an incomplete one does not stop the
        // search.
        if (source->findAndGetSequenceItem(DCM_PurposeOfReferenceCodeSequence, purpose).good() &&
            purpose->findAndGetOFString(DCM_CodeValue, code).good() && code == copyCode &&
            source->findAndGetOFString(DCM_ReferencedSOPInstanceUID, uid).good())
            uids.push_back(uid.c_str());
    }
    return uids;
}

// Takes any item, so it serves the dataset and the icons inside it alike. It judges nothing;
// contradictions are left to FrameLayout::check.
FrameHeader Codecs::readFrameHeader(DcmItem& dataset) {
    FrameHeader header;
    header.rows = number(dataset, DCM_Rows, 0);
    header.columns = number(dataset, DCM_Columns, 0);
    header.samplesPerPixel = number(dataset, DCM_SamplesPerPixel, 1);
    header.bitsAllocated = number(dataset, DCM_BitsAllocated, 0);
    header.bitsStored = number(dataset, DCM_BitsStored, 0);
    // When absent, -1 can match the top stored bit only if Bits Stored is 0, and keepsGreys
    // refuses that by itself.
    header.highBit = number(dataset, DCM_HighBit, -1);
    header.pixelRepresentation = number(dataset, DCM_PixelRepresentation, 0);
    header.planarConfiguration = number(dataset, DCM_PlanarConfiguration, 0);
    Sint32 frames = 1;
    // A number that is zero or negative is passed on as it stands. Without the element the header
    // keeps its own default.
    if (dataset.findAndGetSint32(DCM_NumberOfFrames, frames).good()) header.frames = frames;
    OFString colours;
    dataset.findAndGetOFString(DCM_PhotometricInterpretation, colours);
    header.photometricInterpretation = colours.c_str();
    return header;
}
