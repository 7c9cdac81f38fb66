#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcpixseq.h>
#include <dcmtk/dcmdata/dcpxitem.h>
#include <dcmtk/dcmdata/dctk.h>
#include <openjpeg.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "codec/FrameLayout.h"

/// Conditions of the JPEG 2000 codec (module 1024).
extern const OFConditionConst EC_J2KUncompressedBufferTooSmall;
extern const OFConditionConst EC_J2KCompressedBufferTooSmall;
extern const OFConditionConst EC_J2KCodecUnsupportedImageType;
extern const OFConditionConst EC_J2KCodecInvalidParameters;
extern const OFConditionConst EC_J2KCodecUnsupportedValue;
extern const OFConditionConst EC_J2KInvalidCompressedData;
extern const OFConditionConst EC_J2KUnsupportedBitDepthForTransform;
extern const OFConditionConst EC_J2KUnsupportedColorTransform;
extern const OFConditionConst EC_J2KUnsupportedBitDepth;
extern const OFConditionConst EC_J2KCannotComputeNumberOfFragments;
extern const OFConditionConst EC_J2KImageDataMismatch;
extern const OFConditionConst EC_J2KUnsupportedPhotometricInterpretation;
extern const OFConditionConst EC_J2KUnsupportedPixelRepresentation;
extern const OFConditionConst EC_J2KUnsupportedImageType;

/// What decoder and encoder share: the header's image parameters, OpenJPEG's messages and its streams in
/// memory.
namespace J2kInternals {

/// The logger "dcmtk.dcm2k".
OFLogger& logger();

struct ImageParameters {
    Uint16 columns = 0, rows = 0;
    Uint16 samplesPerPixel = 0;
    Uint16 bitsAllocated = 0, bitsStored = 0, highBit = 0;
    Uint16 planarConfiguration = 0;
    bool isSigned = false;
    Sint32 frames = 1;
    OFString photometricInterpretation;

    /// Some headers contradict themselves: the larger number counts.
    std::uint32_t bytesPerSample() const { return bitsStored > 8 || bitsAllocated > 8 ? 2 : 1; }
    std::uint64_t samples() const { return std::uint64_t(columns) * rows * samplesPerPixel; }
    std::uint64_t frameBytes() const { return samples() * bytesPerSample(); }

    static OFCondition read(DcmItem* dataset, ImageParameters& parameters);
};

void J2kErrorCallback(const char* message, void* clientData);
void J2kWarningCallback(const char* message, void* clientData);
void J2kInfoCallback(const char* message, void* clientData);

struct CodecCloser {
    void operator()(opj_codec_t* codec) const { opj_destroy_codec(codec); }
};
struct StreamCloser {
    void operator()(opj_stream_t* stream) const { opj_stream_destroy(stream); }
};
struct ImageCloser {
    void operator()(opj_image_t* image) const { opj_image_destroy(image); }
};
using CodecPtr = std::unique_ptr<opj_codec_t, CodecCloser>;
using StreamPtr = std::unique_ptr<opj_stream_t, StreamCloser>;
using ImagePtr = std::unique_ptr<opj_image_t, ImageCloser>;

/// Has the codec report to the logger, and lets it use several threads for a large frame.
void prepareCodec(opj_codec_t* codec, std::uint64_t samples);

/// The bytes must outlive the stream.
StreamPtr openInput(std::span<const Uint8> bytes);
/// Grows the bytes as needed; they must outlive the stream.
StreamPtr openOutput(std::vector<Uint8>& bytes);

}  // namespace J2kInternals
