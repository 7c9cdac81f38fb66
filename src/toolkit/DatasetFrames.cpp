/*
 * Hands out single frames of the pixel data as uncompressed bytes. readFrame checks the header,
 * the frame number and the length of plain data, then copies subsampled and one-bit frames itself
 * and leaves the others to DCMTK. Between calls it remembers at which fragment the next frame
 * starts, which spares a search when frames are read in order; a jump uses a list of starting
 * fragments instead. GetUncompressedFrame passes the buffer on to the caller, who returns it
 * through FreeUncompressedFrame.
 */
#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcpixseq.h>
#include <dcmtk/dcmdata/dcpxitem.h>

#include <array>
#include <vector>

#include "codec/Codecs.h"
#include "toolkit/Dataset.h"

namespace {

OFCondition failure(const std::string& text) {
    return OFCondition(OFM_dcmdata, 1004, OF_error, text.c_str());
}

// Frames of one bit for each pixel follow each other within a byte. DCMTK begins each of them at a whole
// byte.
OFCondition readBits(DcmPixelData& pixels, const FrameLayout& layout, std::uint32_t frame, std::uint8_t* to,
                     DcmFileCache* cache) {
    // With 9 bits in a frame, frame 1 begins at bit 9, which is byte 1 with a shift of 1. Its bits
    // reach into two bytes, so three are allocated and two are read.
    const std::uint64_t bits = layout.pixels() * layout.samplesPerPixel, first = frame * bits;
    const auto shift = unsigned(first % 8);
    std::vector<std::uint8_t> bytes(std::size_t(shift + bits + 7) / 8 + 1);
    const OFCondition result =
        pixels.getPartialValue(bytes.data(), Uint32(first / 8), Uint32(bytes.size() - 1), cache);
    // Joins the upper bits of one byte with the lower bits of the next. The spare zero byte keeps
    // bytes[i + 1] in range at the end, and with a shift of 0 the cast drops the second part.
    for (std::size_t i = 0; i < layout.frameBytes(); ++i)
        to[i] = std::uint8_t(bytes[i] >> shift | bytes[i + 1] << (8 - shift));
    // Clears bits that belong to the next frame: 9 bits leave a mask of 1 for the second byte.
    if (bits % 8) to[layout.frameBytes() - 1] &= std::uint8_t((1u << bits % 8) - 1);
    return result;
}

bool beginsStream(const std::array<Uint8, 4>& bytes) {
    const bool isJpeg = bytes[0] == 0xFF && bytes[1] == 0xD8;
    return isJpeg || bytes == std::array<Uint8, 4>{0xFF, 0x4F, 0xFF, 0x51};
}

// The fragments in which frames begin. Empty when there is an offset table or one fragment for each frame:
// DCMTK then finds the frames itself.
std::vector<std::uint32_t> findFrames(DcmPixelData& pixels, std::uint32_t frames, DcmFileCache* cache) {
    E_TransferSyntax syntax = EXS_Unknown;
    const DcmRepresentationParameter* parameter = nullptr;
    DcmPixelSequence* fragments = nullptr;
    DcmPixelItem* item = nullptr;
    pixels.getOriginalRepresentationKey(syntax, parameter);
    // Item 0 is the offset table, hence the + 1: for 3 frames, 4 items mean one fragment each, and
    // only 5 or more call for a search.
    if (pixels.getEncapsulatedRepresentation(syntax, parameter, fragments).bad() ||
        fragments->card() <= frames + 1 || fragments->getItem(item, 0).bad() || item->getLength() > 0)
        return {};
    std::vector<std::uint32_t> starts;
    for (Uint32 i = 1; i < fragments->card(); ++i) {
        std::array<Uint8, 4> start{};
        if (fragments->getItem(item, i).good() && item->getLength() >= start.size() &&
            item->getPartialValue(start.data(), 0, Uint32(start.size()), cache).good() && beginsStream(start))
            starts.push_back(i);
    }
    return starts;
}

}  // namespace

OFCondition Dataset::readFrame(std::uint32_t frameNo, std::unique_ptr<std::uint8_t[]>& buffer,
                               std::uint32_t& size, OFString& colours) {
    DcmElement* element = nullptr;
    OFCondition result = m_root->findAndGetElement(DCM_PixelData, element);
    if (result.bad()) return result;
    auto* pixels = dynamic_cast<DcmPixelData*>(element);
    std::string reason;
    const FrameHeader header = Codecs::readFrameHeader(*m_root);
    const auto layout = FrameLayout::check(header, &reason);
    if (!pixels || !layout) return failure(reason);
    if (frameNo >= layout->frames) return failure("The image has no such frame");

    const bool isPlain = pixels->hasRepresentation(EXS_LittleEndianExplicit);
    // Two pixels share their colour. DCMTK expects three bytes for each pixel and would refuse the frame.
    const bool isSubsampled =
        isPlain && header.photometricInterpretation == "YBR_FULL_422" && layout->samplesPerPixel == 3;
    const bool isOneBit = isPlain && layout->bitsAllocated == 1;
    const std::uint64_t frameBytes = isSubsampled ? layout->subsampledFrameBytes() : layout->frameBytes();
    // One-bit data are rounded up to a whole byte once, not for each frame: two frames of 9 bits
    // end at byte 3, not 4. The 1ull makes the sum 64 bits wide.
    const std::uint64_t end = isOneBit
                                  ? (layout->pixels() * layout->samplesPerPixel * (frameNo + 1ull) + 7) / 8
                                  : frameBytes * (frameNo + 1ull);
    if (isPlain && end > pixels->getLength()) return failure("The pixel data end before this frame");
    size = std::uint32_t(frameBytes);
    const std::uint32_t room = size + (size & 1);  // decoders work in whole words
    buffer = std::make_unique<std::uint8_t[]>(room);
    if (isSubsampled) {
        colours = header.photometricInterpretation.c_str();
        // The check against the 32-bit length above also keeps this 32-bit product from
        // overflowing.
        return pixels->getPartialValue(buffer.get(), frameNo * size, size, &m_fileCache);
    }
    if (isOneBit) {
        colours = header.photometricInterpretation.c_str();
        return readBits(*pixels, *layout, frameNo, buffer.get(), &m_fileCache);
    }
    // A fragment of 0 tells DCMTK that the position is unknown.
    Uint32 fragment = frameNo == m_nextFrame ? m_nextFragment : 0;
    if (fragment == 0 && frameNo > 0) {
        // An empty list is kept as well, so the fragments are scanned once and not at each jump.
        if (!m_frameStarts) m_frameStarts = findFrames(*pixels, layout->frames, &m_fileCache);
        if (frameNo < m_frameStarts->size()) fragment = (*m_frameStarts)[frameNo];
    }
    result = pixels->getUncompressedFrame(static_cast<DcmItem*>(m_root), frameNo, fragment, buffer.get(),
                                          room, colours, &m_fileCache);
    // DCMTK has moved fragment on to the start of the next frame. After a failure that position
    // means nothing, so both fall back to 0.
    m_nextFrame = result.good() ? frameNo + 1 : 0;
    m_nextFragment = result.good() ? fragment : 0;
    return result;
}

bool Dataset::GetUncompressedFrame(std::uint32_t frameNo, void*& frame, std::uint32_t& frameSize,
                                   const char16_t*& colorModel, bool) {
    frame = nullptr;
    frameSize = 0;
    return run([&]() -> OFCondition {
        std::unique_ptr<std::uint8_t[]> buffer;
        OFString colours;
        const OFCondition result = readFrame(frameNo, buffer, frameSize, colours);
        if (result.bad()) return result;
        // The caller gets a pointer into m_text, which FindAndGetString fills too, so it must be
        // used before the next such call.
        m_text.assign(colours.begin(), colours.end());
        colorModel = m_text.c_str();
        frame = buffer.release();
        return result;
    });
}

void Dataset::FreeUncompressedFrame(void* frame) {
    delete[] static_cast<std::uint8_t*>(frame);
}
