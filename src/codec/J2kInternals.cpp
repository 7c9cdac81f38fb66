/*
 * Reads the image parameters of a DICOM header and connects OpenJPEG with memory and the log.
 * OpenJPEG works on streams with callbacks: openInput and openOutput attach a small buffer object
 * with a position to such a stream, and the callbacks read, write, skip and seek in it until the
 * stream is destroyed and takes that object with it. prepareCodec sends the codec's messages to
 * the logger and gives large frames several threads. ImageParameters::read takes the header's
 * values and refuses headers without usable dimensions.
 */
#include "codec/J2kInternals.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>
#include <thread>

// DCMTK compares conditions by module and code, so a number may stand only once within module
// 1024.
makeOFConditionConst(EC_J2KUncompressedBufferTooSmall, 1024, 1, OF_error,
                     "Uncompressed pixel data too short for uncompressed image");
makeOFConditionConst(EC_J2KCompressedBufferTooSmall, 1024, 2, OF_error,
                     "Allocated too small buffer for compressed image data");
makeOFConditionConst(EC_J2KCodecUnsupportedImageType, 1024, 3, OF_error,
                     "Codec does not support this JPEG 2000 image");
makeOFConditionConst(EC_J2KCodecInvalidParameters, 1024, 4, OF_error,
                     "Codec received invalid compression parameters");
makeOFConditionConst(EC_J2KCodecUnsupportedValue, 1024, 5, OF_error,
                     "Codec received unsupported compression parameters");
makeOFConditionConst(EC_J2KInvalidCompressedData, 1024, 6, OF_error, "Invalid compressed image data");
makeOFConditionConst(EC_J2KUnsupportedBitDepthForTransform, 1024, 7, OF_error,
                     "Codec does not support the image's color transformation with this bit depth");
makeOFConditionConst(EC_J2KUnsupportedColorTransform, 1024, 8, OF_error,
                     "Codec does not support the image's color transformation");
makeOFConditionConst(EC_J2KUnsupportedBitDepth, 1024, 9, OF_error,
                     "Unsupported bit depth in JPEG 2000 transfer syntax");
makeOFConditionConst(EC_J2KCannotComputeNumberOfFragments, 1024, 10, OF_error,
                     "Cannot compute number of fragments for JPEG 2000 frame");
makeOFConditionConst(EC_J2KImageDataMismatch, 1024, 11, OF_error,
                     "Image data mismatch between DICOM header and JPEG 2000 bitstream");
makeOFConditionConst(EC_J2KUnsupportedPhotometricInterpretation, 1024, 12, OF_error,
                     "Unsupported photometric interpretation for JPEG 2000 compression");
makeOFConditionConst(EC_J2KUnsupportedPixelRepresentation, 1024, 13, OF_error,
                     "Unsupported pixel representation for JPEG 2000 compression");
makeOFConditionConst(EC_J2KUnsupportedImageType, 1024, 14, OF_error,
                     "Unsupported type of image for JPEG 2000 compression");

namespace J2kInternals {

namespace {

// The planar configuration when the header has none: older ultrasound and film objects store colour planes.
Uint16 defaultPlanarConfiguration(DcmItem& dataset, const OFString& photometricInterpretation) {
    OFString sopClass;
    dataset.findAndGetOFString(DCM_SOPClassUID, sopClass);
    if (sopClass == UID_RETIRED_HardcopyColorImageStorage) return 1;
    const bool isUltrasound =
        sopClass == UID_UltrasoundMultiframeImageStorage || sopClass == UID_UltrasoundImageStorage;
    // Both must hold for ultrasound: with YBR_FULL the result is 1 (planes), with RGB it is 0
    // (samples pixel by pixel).
    return isUltrasound && photometricInterpretation == "YBR_FULL" ? 1 : 0;
}

// OpenJPEG ends its messages with a line feed, which would leave empty lines in the log. A null
// message becomes an empty text, since a std::string must not be built from null.
std::string withoutLineFeeds(const char* message) {
    std::string text = message ? message : "";
    std::erase(text, '\n');
    return text;
}

// What an input stream reads from. The position never exceeds the number of bytes, as every
// callback clamps it; otherwise left() would wrap round to a huge number.
struct InputBuffer {
    std::span<const Uint8> bytes;
    std::size_t position = 0;

    std::size_t left() const { return bytes.size() - position; }
};

// What an output stream writes to: the caller's own vector, held by reference. Its size is the
// furthest point reached, while the position can lie before it after a seek.
struct OutputBuffer {
    std::vector<Uint8>& bytes;
    std::size_t position = 0;
};

// OpenJPEG takes this value from a read callback as the end of the data and from a write callback
// as a failure.
constexpr auto endOfStream = OPJ_SIZE_T(-1);

// Gives fewer bytes than asked when fewer are left: with 10 left, a request for 25 yields 10, and
// the next one yields endOfStream. Returning 0 would not tell OpenJPEG that the data has ended.
OPJ_SIZE_T readInput(void* to, OPJ_SIZE_T size, void* user) {
    auto& buffer = *static_cast<InputBuffer*>(user);
    const std::size_t count = std::min(size, buffer.left());
    if (count == 0) return endOfStream;
    std::memcpy(to, buffer.bytes.data() + buffer.position, count);
    buffer.position += count;
    return count;
}

// Skips as far as there are bytes and returns the distance really covered; -1 means that nothing
// was left or that the way led backwards.
OPJ_OFF_T skipInput(OPJ_OFF_T size, void* user) {
    auto& buffer = *static_cast<InputBuffer*>(user);
    if (buffer.left() == 0 || size < 0) return -1;
    const std::size_t count = std::min(std::size_t(size), buffer.left());
    buffer.position += count;
    return OPJ_OFF_T(count);
}

// A target outside the data is moved to the nearest end, which keeps the position valid for
// left().
OPJ_BOOL seekInput(OPJ_OFF_T position, void* user) {
    auto& buffer = *static_cast<InputBuffer*>(user);
    buffer.position = std::min(std::size_t(std::max<OPJ_OFF_T>(position, 0)), buffer.bytes.size());
    return OPJ_TRUE;
}

// Only ever enlarges. The exception is caught here because it must not pass through OpenJPEG's C
// code; the callbacks report the failure by their return values instead.
bool growTo(OutputBuffer& buffer, std::size_t size) {
    if (size <= buffer.bytes.size()) return true;
    try {
        buffer.bytes.resize(size);
    } catch (const std::bad_alloc&) {
        return false;
    }
    return true;
}

// Overwrites what lies at the position and grows the vector only past its end. After 100 bytes and
// a seek to 10, writing 4 leaves the size at 100 and the position at 14, so a length can be filled
// in later.
OPJ_SIZE_T writeOutput(void* from, OPJ_SIZE_T size, void* user) {
    auto& buffer = *static_cast<OutputBuffer*>(user);
    if (!growTo(buffer, buffer.position + size)) return endOfStream;
    std::memcpy(buffer.bytes.data() + buffer.position, from, size);
    buffer.position += size;
    return size;
}

// Skipping past the end grows the vector too, and the bytes passed over are zero until something
// is written there.
OPJ_OFF_T skipOutput(OPJ_OFF_T size, void* user) {
    auto& buffer = *static_cast<OutputBuffer*>(user);
    if (size < 0 || !growTo(buffer, buffer.position + std::size_t(size))) return -1;
    buffer.position += std::size_t(size);
    return size;
}

// Unlike a skip, a seek does not grow the vector: it ends at the last byte produced so far.
OPJ_BOOL seekOutput(OPJ_OFF_T position, void* user) {
    auto& buffer = *static_cast<OutputBuffer*>(user);
    buffer.position = std::min(std::size_t(std::max<OPJ_OFF_T>(position, 0)), buffer.bytes.size());
    return OPJ_TRUE;
}

}  // namespace

// Created at the first call, so that it does not depend on the order in which static objects of
// other files are set up.
OFLogger& logger() {
    static OFLogger instance = OFLog::getLogger("dcmtk.dcm2k");
    return instance;
}

// Reads all elements first and judges them afterwards. The parameters can therefore be partly
// filled when the result is bad.
OFCondition ImageParameters::read(DcmItem* dataset, ImageParameters& parameters) {
    if (!dataset) return EC_IllegalParameter;
    Uint16 representation = 0;
    OFCondition result = dataset->findAndGetUint16(DCM_BitsAllocated, parameters.bitsAllocated);
    // Keeps the first failure but goes on reading, so a later success cannot hide a missing
    // element.
    const auto readNext = [&](const DcmTagKey& tag, Uint16& value) {
        const OFCondition next = dataset->findAndGetUint16(tag, value);
        if (result.good()) result = next;
    };
    readNext(DCM_BitsStored, parameters.bitsStored);
    readNext(DCM_HighBit, parameters.highBit);
    readNext(DCM_SamplesPerPixel, parameters.samplesPerPixel);
    readNext(DCM_Columns, parameters.columns);
    readNext(DCM_Rows, parameters.rows);
    readNext(DCM_PixelRepresentation, representation);
    const OFCondition last =
        dataset->findAndGetOFString(DCM_PhotometricInterpretation, parameters.photometricInterpretation);
    if (result.good()) result = last;
    // Some devices fill the value up with a zero byte instead of a blank.
    parameters.photometricInterpretation = OFString(parameters.photometricInterpretation.c_str());
    parameters.isSigned = representation > 0;

    // Comes before the check of the result: a header without rows gives EC_IllegalParameter, not
    // the condition of the missing element.
    if (parameters.samplesPerPixel != 1 && parameters.samplesPerPixel != 3) return EC_IllegalParameter;
    if (parameters.rows == 0 || parameters.columns == 0) return EC_IllegalParameter;
    if (result.bad()) return result;

    // The number of frames is optional; absent, unreadable or below 1 it counts as a single frame
    // and is no error.
    if (dataset->findAndGetSint32(DCM_NumberOfFrames, parameters.frames).bad() || parameters.frames < 1)
        parameters.frames = 1;
    // With one sample per pixel there is nothing to arrange, so the planar configuration is left
    // as it was.
    if (parameters.samplesPerPixel == 1) return result;
    parameters.planarConfiguration = 2;
    dataset->findAndGetUint16(DCM_PlanarConfiguration, parameters.planarConfiguration);
    // Only 0 and 1 are valid; a larger number gives way to the default for this kind of object.
    if (parameters.planarConfiguration > 1)
        parameters.planarConfiguration =
            defaultPlanarConfiguration(*dataset, parameters.photometricInterpretation);
    return result;
}

void J2kErrorCallback(const char* message, void*) {
    OFLOG_ERROR(logger(), "JPEG2000: " << withoutLineFeeds(message));
}

void J2kWarningCallback(const char* message, void*) {
    OFLOG_WARN(logger(), "JPEG2000: " << withoutLineFeeds(message));
}

void J2kInfoCallback(const char* message, void*) {
    OFLOG_DEBUG(logger(), "JPEG2000: " << withoutLineFeeds(message));
}

// OpenJPEG wants the threads set after the codec has been set up and before it reads a header or
// starts to compress.
void prepareCodec(opj_codec_t* codec, std::uint64_t samples) {
    opj_set_info_handler(codec, J2kInfoCallback, nullptr);
    opj_set_warning_handler(codec, J2kWarningCallback, nullptr);
    opj_set_error_handler(codec, J2kErrorCallback, nullptr);
    constexpr std::uint64_t large = 4'000'000;
    // A frame of 2000 x 2000 grey pixels just reaches the limit; 1024 x 1024 in colour, with
    // 3,145,728 samples, does not. Half the processors are used, from 1 to 4: 6 give 3 threads, 16
    // give 4. The lower bound also covers hardware_concurrency returning 0 for unknown.
    if (samples >= large && opj_has_thread_support())
        opj_codec_set_threads(codec, int(std::clamp(std::thread::hardware_concurrency() / 2, 1u, 4u)));
}

StreamPtr openInput(std::span<const Uint8> bytes) {
    StreamPtr stream(opj_stream_default_create(OPJ_TRUE));
    if (!stream) return nullptr;
    // The stream owns the InputBuffer and deletes it through this function when it is destroyed.
    // The buffer only refers to the bytes.
    opj_stream_set_user_data(stream.get(), new InputBuffer{bytes},
                             [](void* user) { delete static_cast<InputBuffer*>(user); });
    // OpenJPEG works out from this length how many bytes remain; the callbacks cannot tell it.
    opj_stream_set_user_data_length(stream.get(), bytes.size());
    opj_stream_set_read_function(stream.get(), readInput);
    opj_stream_set_skip_function(stream.get(), skipInput);
    opj_stream_set_seek_function(stream.get(), seekInput);
    return stream;
}

// The vector is not cleared: writing starts at its first byte, and contents beyond the last
// written byte would remain.
StreamPtr openOutput(std::vector<Uint8>& bytes) {
    StreamPtr stream(opj_stream_default_create(OPJ_FALSE));
    if (!stream) return nullptr;
    opj_stream_set_user_data(stream.get(), new OutputBuffer{bytes},
                             [](void* user) { delete static_cast<OutputBuffer*>(user); });
    opj_stream_set_write_function(stream.get(), writeOutput);
    opj_stream_set_skip_function(stream.get(), skipOutput);
    opj_stream_set_seek_function(stream.get(), seekOutput);
    return stream;
}

}  // namespace J2kInternals
