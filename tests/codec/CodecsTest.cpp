/*
 * Sends made-up pictures through Codecs::convert and back and compares pixels and header with what
 * went in. A Picture describes a case, fill turns it into a dataset, and noise yields the same
 * pixels again for the comparison, so no test has to keep a copy. Further tests alter the
 * compressed object between both conversions, to see that fragments are put together and
 * contradictions refused, or check the end of JPEG 2000 streams and the loading of files. The
 * fixture registers the codecs once for all tests, as conversions depend on DCMTK's global list of
 * them.
 */
#include <dcmtk/dcmdata/dcpxitem.h>
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <random>

#include "codec/Codecs.h"
#include "codec/DJ2KDecoder.h"

namespace {

struct Picture {
    const char* name;
    const char* colours;
    int samples, allocated, stored;
    bool isSigned;
    int planar = 0, frames = 1, columns = 21, rows = 13;
    int noiseBits = 0;  // 0: as many bits as are stored; more reach into the unused upper bits
};

const Picture pictures[] = {
    {"grey 8", "MONOCHROME2", 1, 8, 8, false},
    {"grey 12", "MONOCHROME1", 1, 16, 12, false},
    {"CT of 12 signed bits", "MONOCHROME2", 1, 16, 12, true},
    {"CT of 16 signed bits", "MONOCHROME2", 1, 16, 16, true},
    {"overlay in the upper bits", "MONOCHROME2", 1, 16, 12, false, 0, 1, 21, 13, 16},
    {"RGB", "RGB", 3, 8, 8, false},
    {"RGB, several frames", "RGB", 3, 8, 8, false, 0, 3, 20, 10},
    {"grey, several frames of odd size", "MONOCHROME2", 1, 8, 8, false, 0, 4, 7, 5},
    {"one pixel", "MONOCHROME2", 1, 16, 16, false, 0, 1, 1, 1},
};

// The fixed seed makes each call with the same picture return the same values. The expected side
// of a comparison therefore has to use the very Picture that was given to fill, including changed
// sizes.
std::vector<Uint16> noise(const Picture& picture) {
    const std::size_t samples =
        std::size_t(picture.columns) * picture.rows * picture.samples * picture.frames;
    std::mt19937 random(42);
    std::vector<Uint16> values(samples);
    const int bits = picture.noiseBits ? picture.noiseBits : picture.stored;
    // With 12 signed bits, 0x800 is shifted to 0x8000 and back to 0xF800, which is -2048 in 16
    // bits. Without this the decoder's sign extension would look like a difference.
    for (Uint16& value : values) {
        value = Uint16(random() & ((1u << bits) - 1));
        // Signed values fill the whole word.
        if (picture.isSigned) value = Uint16(Sint16(value << (16 - bits)) >> (16 - bits));
    }
    if (picture.allocated == 16) return values;
    // Samples of 8 bits lie two to a word. An odd number, such as the 273 of 21 x 13, is rounded
    // up to 137 words, and the spare last byte stays zero, as DICOM wants an even length.
    std::vector<Uint16> packed((samples + 1) / 2);
    for (std::size_t i = 0; i < samples; ++i) reinterpret_cast<Uint8*>(packed.data())[i] = Uint8(values[i]);
    return packed;
}

// Existing elements are replaced, so a dataset can be filled again with another picture. Elements
// that are not set here, such as a rescale, stay in it.
void fill(DcmDataset& d, const Picture& picture) {
    d.putAndInsertString(DCM_SOPClassUID, UID_SecondaryCaptureImageStorage);
    d.putAndInsertString(DCM_SOPInstanceUID, "1.2.3.4");
    d.putAndInsertUint16(DCM_SamplesPerPixel, Uint16(picture.samples));
    d.putAndInsertString(DCM_PhotometricInterpretation, picture.colours);
    if (picture.samples > 1) d.putAndInsertUint16(DCM_PlanarConfiguration, Uint16(picture.planar));
    if (picture.frames > 1) d.putAndInsertString(DCM_NumberOfFrames, std::to_string(picture.frames).c_str());
    d.putAndInsertUint16(DCM_Rows, Uint16(picture.rows));
    d.putAndInsertUint16(DCM_Columns, Uint16(picture.columns));
    d.putAndInsertUint16(DCM_BitsAllocated, Uint16(picture.allocated));
    d.putAndInsertUint16(DCM_BitsStored, Uint16(picture.stored));
    d.putAndInsertUint16(DCM_HighBit, Uint16(picture.stored - 1));
    d.putAndInsertUint16(DCM_PixelRepresentation, picture.isSigned);
    const std::vector<Uint16> words = noise(picture);
    d.putAndInsertUint16Array(DCM_PixelData, words.data(), static_cast<unsigned long>(words.size()));
}

std::vector<Uint16> wordsOf(DcmFileFormat& file) {
    const Uint16* words = nullptr;
    unsigned long count = 0;
    file.getDataset()->findAndGetUint16Array(DCM_PixelData, words, &count);
    // An empty result means that there were no uncompressed words, so a comparison fails instead
    // of reading through a null pointer.
    return words ? std::vector<Uint16>(words, words + count) : std::vector<Uint16>();
}

std::string text(DcmFileFormat& file, const DcmTagKey& tag) {
    OFString value;
    file.getDataset()->findAndGetOFStringArray(tag, value);
    return value.c_str();
}

class CodecsTest : public testing::Test {
protected:
    static void SetUpTestSuite() { Codecs::registerAll(); }
    static void TearDownTestSuite() { Codecs::cleanup(); }
};

}  // namespace

TEST_F(CodecsTest, LosslessSyntaxesReturnEveryBit) {
    for (const Picture& picture : pictures) {
        // Big endian compresses nothing and shows that the words are swapped both ways. The
        // picture with an overlay has noise in all 16 bits although 12 are stored, so the codecs
        // have to carry the upper four as well.
        for (const E_TransferSyntax syntax : {EXS_JPEGProcess14SV1, EXS_JPEG2000LosslessOnly,
                                              EXS_JPEGLSLossless, EXS_RLELossless, EXS_BigEndianExplicit}) {
            const std::string name = std::string(picture.name) + " in " + DcmXfer(syntax).getXferName();
            DcmFileFormat file;
            fill(*file.getDataset(), picture);
            ASSERT_TRUE(Codecs::convert(file, syntax).good()) << name;
            EXPECT_TRUE(file.getDataset()->canWriteXfer(syntax)) << name;
            ASSERT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).good()) << name;
            EXPECT_EQ(wordsOf(file), noise(picture)) << name;
            EXPECT_EQ(text(file, DCM_PhotometricInterpretation), picture.colours) << name;
            // Nothing was lost, so the object keeps its identity.
            EXPECT_EQ(text(file, DCM_SOPInstanceUID), "1.2.3.4") << name;
        }
    }
}

TEST_F(CodecsTest, PlanesComeBackAsPixels) {
    // Three frames of 4 x 2 pixels with three samples make 24 bytes per frame. The noise is the
    // same as for any order of samples; just the header says that it lies in planes.
    const Picture planes{"planes", "RGB", 3, 8, 8, false, 1, 3, 4, 2};
    for (const E_TransferSyntax syntax :
         {EXS_JPEG2000LosslessOnly, EXS_JPEGLSLossless, EXS_JPEGProcess14SV1}) {
        DcmFileFormat file;
        fill(*file.getDataset(), planes);
        ASSERT_TRUE(Codecs::convert(file, syntax).good());
        ASSERT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).good());
        ASSERT_EQ(text(file, DCM_PlanarConfiguration), "0");
        const std::vector<Uint16> before = noise(planes), after = wordsOf(file);
        const auto byte = [](const std::vector<Uint16>& words, std::size_t i) {
            return reinterpret_cast<const Uint8*>(words.data())[i];
        };
        // Green of pixel 5 lies at 8 + 5 = 13 in the planes and has to come back at 5 * 3 + 1 =
        // 16. The same holds in the next frames, 24 bytes further on.
        for (std::size_t frame = 0; frame < 3 * 24; frame += 24)
            for (std::size_t pixel = 0; pixel < 8; ++pixel)
                for (std::size_t sample = 0; sample < 3; ++sample)
                    EXPECT_EQ(byte(after, frame + pixel * 3 + sample),
                              byte(before, frame + sample * 8 + pixel))
                        << DcmXfer(syntax).getXferName();
    }
}

TEST_F(CodecsTest, LossyJpegKeepsColours) {
    for (const int planar : {0, 1}) {
        DcmFileFormat file;
        DcmDataset& dataset = *file.getDataset();
        fill(dataset, {"", "RGB", 3, 8, 8, false, planar, 2, 16, 16});
        // The first frame is red, the second one blue.
        std::vector<Uint8> samples(2 * 3 * 256);
        // A frame has 768 bytes. By pixel, red is each third byte from 0 and blue each third from
        // 768 + 2; by plane, red fills the first 256 bytes and blue the last 256 of the second
        // frame.
        for (std::size_t i = 0; i < 256; ++i)
            samples[planar ? i : 3 * i] = samples[768 + (planar ? 512 + i : 3 * i + 2)] = 255;
        dataset.putAndInsertUint8Array(DCM_PixelData, samples.data(), samples.size());
        ASSERT_TRUE(Codecs::convert(file, EXS_JPEGProcess1).good());
        ASSERT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).good());
        const std::vector<Uint16> words = wordsOf(file);
        const auto* after = reinterpret_cast<const Uint8*>(words.data());
        const int expected[] = {255, 0, 0, 0, 0, 255};
        // Compares the first pixel of each frame, at bytes 0 to 2 and 768 to 770. Both inputs are
        // expected back by pixel: in planes, bytes 1 and 2 would be red too. The tolerance of 3 is
        // for the lossy way through another colour space.
        for (int i = 0; i < 6; ++i) EXPECT_NEAR(after[i < 3 ? i : 765 + i], expected[i], 3) << planar << i;
    }
}

TEST_F(CodecsTest, LossyJpegKeepsTheMeaningOfGreyValues) {
    // Either the stored numbers survive nearly unchanged, or they change and a new rescale leads
    // back to the same meaning, or the conversion fails and the object stays uncompressed.
    enum Result { StoredValuesStay, RescaledValuesStay, Refused };
    const char* const ct = UID_CTImageStorage;
    // The stream holds at most 12 bits. The unsigned cases of 14 bits are refused, while signed CT
    // may be scaled: -2000 to 3071 are 5072 values and have to share 4096 steps. For MR the sign
    // alone does no harm as long as no value is negative.
    struct Case {
        const char* name;
        const char* sopClass;
        int stored;
        bool isSigned, hasRescale;
        int lowest, highest;
        Result result;
    } const cases[] = {
        {"radiograph of 10 bits", UID_ComputedRadiographyImageStorage, 10, false, false, 100, 1000,
         StoredValuesStay},
        {"radiograph of 14 bits", UID_ComputedRadiographyImageStorage, 14, false, false, 0, 16000, Refused},
        {"fluoroscopy", UID_XRayRadiofluoroscopicImageStorage, 12, false, false, 50, 3000, StoredValuesStay},
        {"fluoroscopy of 14 bits", UID_XRayRadiofluoroscopicImageStorage, 14, false, true, 0, 16000, Refused},
        {"MR, signed without need", UID_MRImageStorage, 16, true, false, 127, 2000, StoredValuesStay},
        {"MR with negative values", UID_MRImageStorage, 16, true, false, -500, 2000, Refused},
        {"CT without a sign", ct, 12, false, true, 10, 4000, StoredValuesStay},
        {"signed CT", ct, 16, true, true, -1024, 2000, RescaledValuesStay},
        {"signed CT with a wide range", ct, 16, true, true, -2000, 3071, RescaledValuesStay},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        DcmFileFormat file;
        DcmDataset& d = *file.getDataset();
        fill(d, {"", "MONOCHROME2", 1, 16, c.stored, c.isSigned, 0, 1, 64, 64});
        d.putAndInsertString(DCM_SOPClassUID, c.sopClass);
        if (c.hasRescale) {
            d.putAndInsertString(DCM_RescaleIntercept, "-24");
            d.putAndInsertString(DCM_RescaleSlope, "2");
        }
        DcmItem* mapping = nullptr;
        // This sequence gives a meaning to stored values. It has to go when those are rescaled,
        // and has to stay otherwise.
        d.findOrCreateSequenceItem(DCM_RealWorldValueMappingSequence, mapping);
        // Each row climbs from the lowest to the highest value. For -1024 to 2000, column 1 gets
        // -1024 + 3024 / 63 = -976 and column 63 gets 2000. Negative values wrap into the unsigned
        // word and are cast back below.
        std::vector<Uint16> ramp(64 * 64);
        for (int i = 0; i < 64 * 64; ++i)
            ramp[std::size_t(i)] = Uint16(c.lowest + (c.highest - c.lowest) * (i % 64) / 63);
        d.putAndInsertUint16Array(DCM_PixelData, ramp.data(), ramp.size());

        ASSERT_EQ(Codecs::convert(file, EXS_JPEGProcess2_4).good(), c.result != Refused);
        EXPECT_TRUE(c.result == Refused || text(file, DCM_LossyImageCompression) == "01");
        ASSERT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).good());
        EXPECT_EQ(d.tagExists(DCM_RealWorldValueMappingSequence), c.result != RescaledValuesStay);
        const std::vector<Uint16> after = wordsOf(file);
        // Read anew, since the conversion may have written another rescale. Without one, the
        // stored value counts as it is.
        Float64 slope = 1, intercept = 0;
        if (d.tagExists(DCM_RescaleSlope)) {
            d.findAndGetFloat64(DCM_RescaleSlope, slope);
            d.findAndGetFloat64(DCM_RescaleIntercept, intercept);
        }
        // All rows are alike, so the first one is enough. A stored -1024 with slope 2 and
        // intercept -24 means -2072, and that is compared, whatever number is stored now. The
        // stored values themselves are compared where they were not to be rescaled.
        for (std::size_t i = 0; i < 64; ++i) {
            const int before = Sint16(ramp[i]);
            EXPECT_NEAR(slope * Sint16(after[i]) + intercept, c.hasRescale ? 2 * before - 24 : before, 20);
            EXPECT_TRUE(c.result == RescaledValuesStay || std::abs(Sint16(after[i]) - before) < 10);
        }
    }
}

TEST_F(CodecsTest, ValuesWhoseScaleStandsElsewhereAreNotCompressedWithLoss) {
    DcmFileFormat file;
    DcmDataset& d = *file.getDataset();
    fill(d, {"", "MONOCHROME2", 1, 16, 16, false});
    d.putAndInsertString(DCM_DoseGridScaling, "0.001");
    EXPECT_TRUE(Codecs::convert(file, EXS_JPEGProcess2_4).bad());
    // The refusal must not have touched the pixels.
    EXPECT_EQ(wordsOf(file), noise({"", "MONOCHROME2", 1, 16, 16, false}));
    DcmItem* group = nullptr;
    fill(d, pictures[1]);
    d.findOrCreateSequenceItem(DCM_SharedFunctionalGroupsSequence, group);
    EXPECT_TRUE(Codecs::convert(file, EXS_JPEGProcess2_4).bad());
    // The same picture with 8 bits fits into JPEG Baseline; with 12 it would lose most of its greys.
    fill(d, pictures[0]);
    // The dataset still has the dose scaling and the functional groups from above, so with 8 bits
    // neither of them stands in the way.
    EXPECT_TRUE(Codecs::convert(file, EXS_JPEGProcess1).good());
    DcmFileFormat deeper;
    fill(*deeper.getDataset(), pictures[1]);
    EXPECT_TRUE(Codecs::convert(deeper, EXS_JPEGProcess1).bad());
    // Some devices do not say how many bits are stored.
    DcmFileFormat silent;
    fill(*silent.getDataset(), pictures[3]);
    // remove hands the element over to the caller, who has to delete it.
    for (const DcmTagKey& tag : {DCM_BitsStored, DCM_HighBit}) delete silent.getDataset()->remove(tag);
    EXPECT_TRUE(Codecs::convert(silent, EXS_JPEGProcess2_4).bad());
    EXPECT_EQ(wordsOf(silent), noise(pictures[3]));
}

TEST_F(CodecsTest, AFailedConversionLeavesTheCompressedObjectAsItWas) {
    DcmFileFormat file;
    // RLE packs bytes whatever their colours mean, while the way to JPEG 2000 is refused for a
    // palette. That makes the second of two steps fail, after the picture was already unpacked.
    fill(*file.getDataset(), {"palette", "PALETTE COLOR", 1, 8, 8, false});
    ASSERT_TRUE(Codecs::convert(file, EXS_RLELossless).good());
    std::vector<std::string> steps;
    Codecs::ConversionOptions options;
    options.log = [&](auto, const std::string& step) { steps.push_back(step); };
    EXPECT_TRUE(Codecs::convert(file, EXS_JPEG2000LosslessOnly, options).bad());
    EXPECT_EQ(steps, (std::vector<std::string>{"Convert file: RLE Lossless -> JPEG 2000 (Lossless only)",
                                               "Transcoding via Little Endian Explicit"}));
    // Still writable as RLE means that the unpacked state in between did not replace the
    // compressed one.
    EXPECT_TRUE(file.getDataset()->canWriteXfer(EXS_RLELossless));
    ASSERT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).good());
    EXPECT_EQ(wordsOf(file), noise({"palette", "PALETTE COLOR", 1, 8, 8, false}));
}

TEST_F(CodecsTest, LossyJpeg2000IsMarkedAndKeepsOverlaysOutOfThePicture) {
    // A copy with a larger size, so that the compression ratio means something. noise depends on
    // the size, hence the copy is used below as well.
    Picture picture = pictures[4];
    picture.columns = picture.rows = 64;
    DcmFileFormat file;
    DcmDataset& d = *file.getDataset();
    fill(d, picture);
    // The overlay is said to lie in bit 15 of the pixel words, above the 12 bits of the picture.
    d.putAndInsertUint16(DcmTagKey(0x6000, 0x0102), 15);
    Codecs::ConversionOptions options;
    options.jpeg2000Ratio = 4;
    ASSERT_TRUE(Codecs::convert(file, EXS_JPEG2000, options).good());
    EXPECT_EQ(text(file, DCM_LossyImageCompression), "01");
    EXPECT_EQ(text(file, DCM_LossyImageCompressionMethod), "ISO_15444_1");
    EXPECT_EQ(text(file, DCM_DerivationDescription), "JPEG 2000 irreversible (lossy), factor 4");
    // The factor that was reached is measured and comes out near the requested 4, not exactly on
    // it.
    EXPECT_GT(std::stod(text(file, DCM_LossyImageCompressionRatio)), 3.5);

    const Uint8* overlay = nullptr;
    ASSERT_TRUE(d.findAndGetUint8Array(DcmTagKey(0x6000, 0x3000), overlay).good());
    const std::vector<Uint16> words = noise(picture);
    // The overlay moved into an element of its own with one bit per pixel, lowest bit first: pixel
    // 10 is bit 2 of byte 1.
    for (std::size_t i = 0; i < words.size(); ++i)
        ASSERT_EQ(overlay[i / 8] >> (i % 8) & 1, words[i] >> 15) << i;
    ASSERT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).good());
    // The former upper bits have to be gone from the words, so nothing reaches 2^12.
    for (const Uint16 word : wordsOf(file)) ASSERT_LT(word, 4096);
}

TEST_F(CodecsTest, LossyStreamsWithMoreBitsThanTheHeaderKeepWhatIsBright) {
    // The noise has 13 bits, up to 8191, in a picture that says 16 while it is compressed. Just
    // afterwards the header is lowered to 12, so the stream knows more bits than the dataset
    // admits.
    const Picture picture{"", "MONOCHROME2", 1, 16, 16, false, 0, 1, 64, 64, 13};
    for (const E_TransferSyntax syntax : {EXS_JPEG2000, EXS_JPEGLSLossy})
        for (const bool hasOverlay : {false, true}) {
            DcmFileFormat file;
            DcmDataset& d = *file.getDataset();
            fill(d, picture);
            Codecs::ConversionOptions options;
            options.jpeg2000Ratio = 2;
            ASSERT_TRUE(Codecs::convert(file, syntax, options).good());
            d.putAndInsertUint16(DCM_BitsStored, 12);
            d.putAndInsertUint16(DCM_HighBit, 11);
            if (hasOverlay) d.putAndInsertUint16(DcmTagKey(0x6000, 0x0102), 12);
            ASSERT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).good());
            const std::vector<Uint16> before = noise(picture), after = wordsOf(file);
            ASSERT_EQ(after.size(), before.size());
            // Cutting 5000 down to 12 bits would leave 904 and turn a bright pixel dark, so it has
            // to become 4095. With an overlay in bit 12 the upper bits mean something and are
            // kept. Starting above 4500 leaves a margin of 404 for the loss.
            for (std::size_t i = 0; i < before.size(); ++i)
                if (before[i] > 4500) {
                    if (hasOverlay)
                        ASSERT_GT(after[i], 4095) << DcmXfer(syntax).getXferName();
                    else
                        ASSERT_EQ(after[i], 4095) << DcmXfer(syntax).getXferName();
                }
        }
}

// Cuts each frame into several fragments, as some scanners do. With an offset table the last fragment is so
// small that only the table tells where the next frame begins.
std::unique_ptr<DcmPixelSequence> inFragments(DcmPixelSequence& whole, bool hasTable) {
    auto cut = std::make_unique<DcmPixelSequence>(DCM_PixelSequenceTag);
    auto* table = new DcmPixelItem(DCM_PixelItemTag);
    // The table has to be the first item, even when it stays empty. It is filled at the end, when
    // the offsets are known.
    cut->insert(table);
    std::vector<Uint8> offsets;
    Uint32 position = 0;
    // Item 0 is the offset table; the frames start at 1.
    for (unsigned long i = 1; i < whole.card(); ++i) {
        DcmPixelItem* item = nullptr;
        Uint8* bytes = nullptr;
        whole.getItem(item, i);
        item->getUint8Array(bytes);
        // Offsets are little endian and count from the first item behind the table.
        for (int byte = 0; byte < 4; ++byte) offsets.push_back(Uint8(position >> (8 * byte)));
        const Uint32 length = item->getLength(), last = hasTable ? length - 2 : length;
        // A frame of 15000 bytes becomes 1000, 13998 and 2 with a table. Each item adds a header
        // of 8 bytes, so the next frame starts 15024 further on. Without a table the third range
        // is empty and skipped.
        for (const auto& [from, to] : {std::pair<Uint32, Uint32>{0, 1000}, {1000, last}, {last, length}}) {
            if (from == to) continue;
            auto* part = new DcmPixelItem(DCM_PixelItemTag);
            part->putUint8Array(bytes + from, to - from);
            cut->insert(part);
            position += to - from + 8;
        }
    }
    if (hasTable) table->putUint8Array(offsets.data(), Uint32(offsets.size()));
    return cut;
}

TEST_F(CodecsTest, FramesInSeveralFragmentsAreFound) {
    const Picture picture{"frames", "MONOCHROME2", 1, 16, 12, false, 0, 3, 100, 100};
    const std::vector<Uint16> all = noise(picture);
    for (const bool hasTable : {false, true}) {
        DcmFileFormat file;
        fill(*file.getDataset(), picture);
        ASSERT_TRUE(Codecs::convert(file, EXS_JPEG2000LosslessOnly).good());
        DcmPixelSequence* whole = nullptr;
        DcmElement* element = nullptr;
        file.getDataset()->findAndGetElement(DCM_PixelData, element);
        auto* pixels = static_cast<DcmPixelData*>(element);
        ASSERT_TRUE(pixels->getEncapsulatedRepresentation(EXS_JPEG2000LosslessOnly, nullptr, whole).good());
        // The pixel data takes the new sequence over, hence the release. whole belongs to the old
        // representation and is not used after this.
        pixels->putOriginalRepresentation(EXS_JPEG2000LosslessOnly, nullptr,
                                          inFragments(*whole, hasTable).release());

        std::vector<Uint16> last(100 * 100);
        // Zero says that the fragment where the frame starts is not known, so the decoder has to
        // find frame 2 itself.
        Uint32 fragment = 0;
        OFString colours;
        ASSERT_TRUE(
            pixels->getUncompressedFrame(file.getDataset(), 2, fragment, last.data(), 20000, colours).good())
            << hasTable;
        // Here 20000 counts words, two frames of 10000; in the call above it is the size of one
        // frame in bytes.
        EXPECT_EQ(last, std::vector<Uint16>(all.begin() + 20000, all.end()));
        ASSERT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).good());
        EXPECT_EQ(wordsOf(file), all) << hasTable;
    }
}

TEST_F(CodecsTest, AHeaderThatContradictsTheJpeg2000StreamIsRefused) {
    const std::pair<DcmTagKey, Uint16> lies[] = {{DCM_Columns, 60000},
                                                 {DCM_Rows, 1},
                                                 {DCM_SamplesPerPixel, 3},
                                                 {DCM_BitsStored, 0},
                                                 {DCM_SamplesPerPixel, 4}};
    // The stream keeps its 21 x 13 pixels with one sample of 12 bits; just the header changes.
    // With one row it promises 42 bytes where the stream yields 546, so neither side may be
    // followed blindly.
    for (const auto& [tag, value] : lies) {
        DcmFileFormat file;
        fill(*file.getDataset(), pictures[1]);
        ASSERT_TRUE(Codecs::convert(file, EXS_JPEG2000LosslessOnly).good());
        file.getDataset()->putAndInsertUint16(tag, value);
        EXPECT_TRUE(Codecs::convert(file, EXS_LittleEndianExplicit).bad()) << tag;
    }
}

TEST_F(CodecsTest, RleSegmentsOutsideTheirFragmentAreRefused) {
    // The first offset lies far behind the fragment. The second is so high that adding 256 wraps
    // to 0 in 32 bits, and the third points into the RLE header itself.
    for (const Uint32 offset : {0x7FFFFFFFu, 0xFFFFFF00u, 0u}) {
        DcmFileFormat file;
        fill(*file.getDataset(), pictures[1]);
        ASSERT_TRUE(Codecs::convert(file, EXS_RLELossless).good());
        DcmElement* element = nullptr;
        DcmPixelSequence* sequence = nullptr;
        DcmPixelItem* item = nullptr;
        Uint8* bytes = nullptr;
        file.getDataset()->findAndGetElement(DCM_PixelData, element);
        auto* pixels = static_cast<DcmPixelData*>(element);
        ASSERT_TRUE(pixels->getEncapsulatedRepresentation(EXS_RLELossless, nullptr, sequence).good());
        // Item 1 is the first frame, behind the offset table. bytes points at the item's own
        // memory, so the change below reaches the decoder.
        ASSERT_TRUE(sequence->getItem(item, 1).good() && item->getUint8Array(bytes).good());
        // The header begins with the number of segments and their offsets, four bytes each, little
        // endian. Byte 8 starts the second offset, which exists because 16-bit pixels are split
        // into two segments.
        for (int i = 0; i < 4; ++i) bytes[8 + i] = Uint8(offset >> (8 * i));
        std::vector<Uint16> frame(21 * 13 + 1);
        Uint32 fragment = 0;
        OFString colours;
        EXPECT_TRUE(
            pixels->getUncompressedFrame(file.getDataset(), 0, fragment, frame.data(), 2 * 21 * 13, colours)
                .bad());
    }
}

TEST_F(CodecsTest, MissingEndMarkersOfJpeg2000AreMended) {
    using Bytes = std::vector<Uint8>;
    // Two bytes, then a tile part of 17 bytes and `end`. Its header gives `length` as its length.
    const auto tilePart = [](Uint8 length, Bytes end) {
        // The length counts from 0xFF 0x90 on. With the two bytes of `end` the part has 19 bytes:
        // a length of 19 makes the last zero data, so it stays, and 18 makes it padding, so it
        // goes before the end marker is added. A length of 9 is shorter than the 12 bytes of the
        // marker and its fields and cannot be right.
        Bytes bytes{1, 2, 0xFF, 0x90, 0, 10, 0, 0, 0, 0, 0, length, 0, 1, 5, 5, 5, 5, 5};
        bytes.insert(bytes.end(), end.begin(), end.end());
        return bytes;
    };
    const auto with = [](Bytes bytes, Bytes end) {
        bytes.insert(bytes.end(), end.begin(), end.end());
        return bytes;
    };
    struct Case {
        const char* name;
        Bytes before, after;  // `after` is empty when the bytes are refused
    } const cases[] = {
        {"complete", {1, 2, 0xFF, 0xD9}, {1, 2, 0xFF, 0xD9}},
        {"padded", {1, 2, 0xFF, 0xD9, 0}, {1, 2, 0xFF, 0xD9}},
        {"missing", {1, 2, 3}, {1, 2, 3, 0xFF, 0xD9}},
        {"codec padding", tilePart(19, {5, 0}), with(tilePart(19, {5, 0}), {0xFF, 0xD9})},
        {"value padding", tilePart(18, {5, 0}), with(tilePart(18, {5}), {0xFF, 0xD9})},
        {"lying tile part", tilePart(9, {5, 0}), {}},
        {"zeros without tile part", Bytes(40, 0), {}},
        {"short and zero", {0}, {}},
        {"nothing", {}, {}},
    };
    for (const Case& each : cases) {
        Bytes bytes = each.before;
        // The bytes are mended in place. After a refusal their content is not compared.
        EXPECT_EQ(DJ2KDecoder::checkEncodedData(bytes).good(), !each.after.empty()) << each.name;
        EXPECT_TRUE(each.after.empty() || bytes == each.after) << each.name;
    }
}

TEST_F(CodecsTest, ALoadedObjectStaysWhatItWasWhenItsFileIsReplaced) {
    // Both files have the same size and layout but different noise. Pixels read from the wrong
    // file would thus show up as wrong values and not as an error.
    const Picture before{"", "MONOCHROME2", 1, 16, 12, false, 0, 1, 200, 200},
        after{"", "MONOCHROME2", 1, 16, 16, false, 0, 1, 200, 200};
    QTemporaryDir folder;
    const QString path = folder.filePath("image.dcm"), other = folder.filePath("other.dcm");
    const auto write = [](const Picture& picture, const QString& to) {
        DcmFileFormat file;
        fill(*file.getDataset(), picture);
        return file.saveFile(to.toStdString().c_str(), EXS_LittleEndianExplicit).good();
    };
    // Linux lists the open descriptors of the process there. Listing them opens one too, but it
    // does so both times, so the counts stay comparable.
    const auto openFiles = [] { return QDir("/proc/self/fd").count(); };
    const auto filesBefore = openFiles();
    for (const bool isRemoved : {false, true}) {
        // The rename below takes the second file away, so each round writes both again.
        ASSERT_TRUE(write(before, path) && write(after, other));
        auto loaded = std::make_unique<DcmFileFormat>();
        ASSERT_TRUE(Codecs::loadFile(*loaded, path.toStdString()).good());
        ASSERT_EQ(std::rename(other.toStdString().c_str(), path.toStdString().c_str()), 0);
        if (isRemoved) QFile::remove(path);
        // DCMTK can leave long values in the file until they are needed. The copy is made after
        // the file was replaced and is read after its source is gone, so it has to reach the old
        // content on its own.
        DcmFileFormat copy(*loaded);
        loaded.reset();
        EXPECT_EQ(wordsOf(copy), noise(before));
    }
    // All objects of the loop are destroyed by now, so a higher count would be a descriptor that
    // was left open.
    EXPECT_EQ(openFiles(), filesBefore);
}

TEST_F(CodecsTest, NestingStopsBeforeTheStackDoes) {
    // Each level has 12 bytes for the sequence and 8 for its item. A damaged element comes before them, since
    // the structure check ends there.
    QByteArray nest("\x40\x00\x75\x02SQ\x00\x00\xFF\xFF\xFF\xFF\xFE\xFF\x00\xE0\xFF\xFF\xFF\xFF", 20);
    // The smallest start of a file: the preamble, "DICM" and the transfer syntax Explicit VR
    // Little Endian, padded with a zero to 20 bytes.
    const QByteArray meta = QByteArray(128, '\0') + "DICM" +
                            QByteArray(
                                "\x02\x00\x10\x00UI\x14\x00"
                                "1.2.840.10008.1.2.1\0",
                                28);
    QTemporaryDir folder;
    QFile file(folder.filePath("deep.dcm"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(meta + nest.repeated(50000));
    file.close();
    DcmFileFormat object;
    EXPECT_STREQ(Codecs::loadFile(object, file.fileName().toStdString()).text(),
                 "Too many sequences inside each other");

    // The item's own end is missing.
    const QByteArray damaged(
        "\x08\x00\x40\x11SQ\x00\x00\xFF\xFF\xFF\xFF\xFE\xFF\x00\xE0\xFF\xFF\xFF\xFF"
        "\xFE\xFF\xDD\xE0\x00\x00\x00\x00\xFE\xFF\xDD\xE0\x00\x00\x00\x00",
        36);
    // Opening for writing empties the file, so nothing of the first content remains.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(meta + damaged + nest.repeated(50000));
    file.close();
    EXPECT_TRUE(Codecs::loadFile(object, file.fileName().toStdString()).bad());
    // This switch is global to DCMTK and has to be set back for the tests that follow. With it,
    // the parser goes on behind the damaged element and meets the nesting.
    dcmIgnoreParsingErrors.set(OFTrue);
    Codecs::loadFile(object, file.fileName().toStdString(), true);  // the call must come to an end
    dcmIgnoreParsingErrors.set(OFFalse);
}
