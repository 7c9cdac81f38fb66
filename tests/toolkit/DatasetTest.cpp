/*
 * Tests IDcmDataset by writing values or files, saving, and reading the result back, often through
 * a second dataset loaded from the saved file. The fixture supplies a temporary folder, Phantom
 * writes images into it, and save and frameOf wrap the long calls for saving and for fetching a
 * frame. Many tests also check the refusals: a call that fails must return false and leave the
 * dataset, or the file on disk, as it was. Character sets take up a large part, since texts go in
 * and out as Unicode while the elements hold encoded bytes.
 */
#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcpxitem.h>
#include <dcmtk/dcmdata/dctk.h>
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "Toolkit.h"
#include "support/Phantom.h"

namespace {

// The numbers that SaveFile takes and GetOriginalXfer returns. EachCodeNamesItsTransferSyntax ties
// them to their UIDs, such as 22 to 1.2.840.10008.1.2.5.
constexpr int implicitLittle = 0, explicitLittle = 2, jpeg2000Lossless = 26, rle = 22, jpegLsLossless = 24,
              deflated = 23;

// Without a syntax -1 is passed, which is none of the codes above; GetOriginalXfer gives the same
// number for a cleared dataset.
bool save(IDcmDataset& dataset, const QString& file, int syntax = -1) {
    return dataset.SaveFile(utf16(file), syntax, 1, 3, 0, 0, 0);
}

// Returns an empty vector if the frame is refused, and then leaves `colours` untouched. Two
// refused frames therefore compare as equal, so a test that compares frames should also make sure
// that one of them has the expected size.
std::vector<std::uint8_t> frameOf(IDcmDataset& dataset, std::uint32_t number, QString* colours = nullptr) {
    void* frame = nullptr;
    std::uint32_t size = 0;
    const char16_t* model = u"";
    if (!dataset.GetUncompressedFrame(number, frame, size, model, false)) return {};
    const auto* bytes = static_cast<const std::uint8_t*>(frame);
    std::vector<std::uint8_t> copy(bytes, bytes + size);
    // The buffer can go back now because `copy` holds bytes of its own.
    dataset.FreeUncompressedFrame(frame);
    if (colours) *colours = QString::fromUtf16(model);
    return copy;
}

// GoogleTest creates a new fixture object for each test, so each starts with an empty folder and
// file names cannot clash between tests.
class DatasetTest : public testing::Test {
protected:
    QString path(const QString& name) const { return folder.filePath(name); }

    QTemporaryDir folder;
};

}  // namespace

// The save goes onto the file that the dataset was loaded from. Afterwards the pixels must be
// readable both from the dataset still in memory and from the new file.
TEST_F(DatasetTest, SavedOntoItsOwnNameAFileKeepsItsPixels) {
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    const QString file = ct.write(folder.path()).front();
    const std::vector<std::uint8_t> before = frameOf(*load(file), 0);
    // Two bytes for each pixel. Without this check a frame that cannot be read would be empty
    // before and after, and the comparisons below would pass.
    ASSERT_EQ(before.size(), std::size_t(ct.columns * ct.rows * 2));

    const Owned<IDcmDataset> dataset = load(file);
    put(*dataset, 0x0010, 0x0010, "Renamed^Anna");
    ASSERT_TRUE(save(*dataset, file));
    EXPECT_EQ(frameOf(*dataset, 0), before);
    EXPECT_EQ(frameOf(*load(file), 0), before);
    EXPECT_EQ(textOf(*load(file), 0x0010, 0x0010), "Renamed^Anna");
    // A single file in the folder shows that the save left no second one beside it, such as a
    // temporary copy.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 1);
}

// Only the SOP Instance UID in the dataset is changed, yet the saved file must carry it in the
// meta information too, as (0002,0003). Likewise (0002,0010) must name RLE, the syntax of the
// save, and not that of the source.
TEST_F(DatasetTest, MetaInformationFollowsTheDataset) {
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    const Owned<IDcmDataset> dataset = load(ct.write(folder.path()).front());
    put(*dataset, 0x0008, 0x0018, "1.2.3.4.5");
    ASSERT_TRUE(save(*dataset, path("new.dcm"), rle));
    const Owned<IDcmDataset> saved = load(path("new.dcm"));
    EXPECT_EQ(textOf(*saved, 0x0002, 0x0003), "1.2.3.4.5");
    EXPECT_EQ(textOf(*saved, 0x0002, 0x0010), "1.2.840.10008.1.2.5");
    EXPECT_EQ(saved->GetOriginalXfer(), rle);
}

// Goes both ways for each code: saving with it must write the UID, and loading that file must give
// the code back. Every round starts from the original file, so a lossy syntax never works on the
// result of another.
TEST_F(DatasetTest, EachCodeNamesItsTransferSyntax) {
    Phantom ultrasound(Phantom::Ultrasound);
    ultrasound.slices = 1;
    const QString file = ultrasound.write(folder.path()).front();
    const std::pair<int, const char*> codes[] = {
        {0, "1.2.840.10008.1.2"},       {2, "1.2.840.10008.1.2.1"},     {3, "1.2.840.10008.1.2.2"},
        {4, "1.2.840.10008.1.2.4.50"},  {5, "1.2.840.10008.1.2.4.51"},  {21, "1.2.840.10008.1.2.4.70"},
        {22, "1.2.840.10008.1.2.5"},    {23, "1.2.840.10008.1.2.1.99"}, {24, "1.2.840.10008.1.2.4.80"},
        {25, "1.2.840.10008.1.2.4.81"}, {26, "1.2.840.10008.1.2.4.90"}, {27, "1.2.840.10008.1.2.4.91"}};
    for (const auto& [code, uid] : codes) {
        EXPECT_TRUE(save(*load(file), path("coded"), code)) << uid;
        const Owned<IDcmDataset> coded = load(path("coded"));
        EXPECT_EQ(textOf(*coded, 0x0002, 0x0010), uid);
        EXPECT_EQ(coded->GetOriginalXfer(), code);
    }
}

// A video stream cannot be made by the phantom's writer, so the test swaps the clip's pixel data
// for an MPEG-4 sequence with DCMTK itself. Saving in the original syntax must then pass the
// stream on without decoding it.
TEST_F(DatasetTest, AFilmIsSavedAsItCame) {
    Phantom clip(Phantom::UltrasoundClip);
    const QString file = clip.write(folder.path()).front();
    DcmFileFormat object;
    ASSERT_TRUE(object.loadFile(file.toUtf8().constData()).good());
    auto film = std::make_unique<DcmPixelSequence>(DCM_PixelSequenceTag);
    // The first item of a pixel sequence is its offset table, the second a fragment. Both are
    // empty here, so there is nothing that a decoder could turn into pictures.
    for (int i = 0; i < 2; ++i) film->insert(new DcmPixelItem(DCM_PixelItemTag));
    auto pixels = std::make_unique<DcmPixelData>(DCM_PixelData);
    // The pixel data takes over the sequence and, in the next step, the dataset takes over the
    // pixel data; hence release() in both places. OFTrue lets the new element replace an existing
    // one.
    pixels->putOriginalRepresentation(EXS_MPEG4HighProfileLevel4_1, nullptr, film.release());
    object.getDataset()->insert(pixels.release(), OFTrue);
    ASSERT_TRUE(object.saveFile(file.toUtf8().constData(), EXS_MPEG4HighProfileLevel4_1).good());

    const Owned<IDcmDataset> dataset = load(file);
    ASSERT_TRUE(save(*dataset, path("saved"), dataset->GetOriginalXfer()));
    EXPECT_EQ(textOf(*load(path("saved")), 0x0002, 0x0010), "1.2.840.10008.1.2.4.102");
}

// Provokes two failures: a target whose folder does not exist, and an object that the syntax
// cannot hold.
TEST_F(DatasetTest, AFailedSaveLeavesTheOldFile) {
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    const QString file = ct.write(folder.path()).front();
    const Owned<IDcmDataset> dataset = load(file);
    EXPECT_FALSE(save(*dataset, path("no/such/folder.dcm")));
    EXPECT_FALSE(QString::fromUtf16(dataset->GetLastError()).isEmpty());
    // Dose images have 32 bits, for which JPEG has no form.
    dataset->PutAndInsertUint16(0x0028, 0x0100, 32, 0, true);
    // The target is the source file itself, so the refusal must come before that file is harmed;
    // the next line loads it afresh and expects a full frame.
    EXPECT_FALSE(save(*dataset, file, jpeg2000Lossless));
    EXPECT_EQ(frameOf(*load(file), 0).size(), std::size_t(ct.columns * ct.rows * 2));
}

// Saves the clip in each syntax and compares every frame with the same frame of the source, along
// with the colour model.
TEST_F(DatasetTest, EveryLosslessSyntaxGivesTheSameFrames) {
    Phantom clip(Phantom::UltrasoundClip);
    clip.slices = 3;
    const QString file = clip.write(folder.path()).front();
    for (const int syntax :
         {implicitLittle, explicitLittle, deflated, rle, jpegLsLossless, jpeg2000Lossless}) {
        ASSERT_TRUE(save(*load(file), path("other.dcm"), syntax)) << syntax;
        const Owned<IDcmDataset> other = load(path("other.dcm"));
        // One frame after the other, then back to the first.
        for (const std::uint32_t frame : {0u, 1u, 2u, 0u}) {
            QString colours;
            EXPECT_EQ(frameOf(*other, frame, &colours), frameOf(*load(file), frame))
                << syntax << " frame " << frame;
            EXPECT_EQ(colours, "RGB") << syntax;
        }
        // Frames count from 0, so with three of them number 3 is the first beyond the end. It must
        // be refused with an error text.
        EXPECT_TRUE(frameOf(*other, 3).empty());
        EXPECT_FALSE(QString::fromUtf16(other->GetLastError()).isEmpty());
    }
}

// In 4:2:2 two neighbouring pixels share one pair of colour values: two bytes of brightness and
// two of colour make 4 bytes for 2 pixels. A frame of 2 by 2 pixels thus has 8 bytes, not the 12
// that three samples for each pixel suggest.
TEST_F(DatasetTest, SubsampledColourHasTwoBytesForEachPixel) {
    const Owned<IDcmDataset> dataset = newDataset();
    put(*dataset, 0x0028, 0x0004, "YBR_FULL_422");
    put(*dataset, 0x0028, 0x0008, "2");
    // In this order: samples per pixel, rows, columns, bits allocated, bits stored, high bit,
    // pixel representation and planar configuration.
    for (const auto& [element, value] : {std::pair<std::uint16_t, std::uint16_t>{0x0002, 3},
                                         {0x0010, 2},
                                         {0x0011, 2},
                                         {0x0100, 8},
                                         {0x0101, 8},
                                         {0x0102, 7},
                                         {0x0103, 0},
                                         {0x0006, 0}})
        ASSERT_TRUE(dataset->PutAndInsertUint16(0x0028, element, value, 0, true));
    std::vector<std::uint8_t> pixels(16);
    for (std::size_t i = 0; i < pixels.size(); ++i) pixels[i] = std::uint8_t(i);
    ASSERT_TRUE(dataset->PutAndInsertUint8Array(0x7FE0, 0x0010, pixels.data(), 16, true));
    QString colours;
    // The 16 bytes hold two frames of 8, so frame 1 is bytes 8 to 15. The model must stay
    // YBR_FULL_422, as the last argument of GetUncompressedFrame is false in frameOf.
    EXPECT_EQ(frameOf(*dataset, 1, &colours), std::vector<std::uint8_t>(pixels.begin() + 8, pixels.end()));
    EXPECT_EQ(colours, "YBR_FULL_422");
}

// Frames of one bit per pixel follow each other without padding. With 1 row of 5 columns, frame 1
// covers bits 5 to 9 and so crosses from the first byte into the second.
TEST_F(DatasetTest, FramesOfSingleBitsBeginWithinAByte) {
    const Owned<IDcmDataset> dataset = newDataset();
    put(*dataset, 0x0028, 0x0004, "MONOCHROME2");
    put(*dataset, 0x0028, 0x0008, "3");
    for (const auto& [element, value] : {std::pair<std::uint16_t, std::uint16_t>{0x0002, 1},
                                         {0x0010, 1},
                                         {0x0011, 5},
                                         {0x0100, 1},
                                         {0x0101, 1},
                                         {0x0102, 0},
                                         {0x0103, 0}})
        ASSERT_TRUE(dataset->PutAndInsertUint16(0x0028, element, value, 0, true));
    const std::uint8_t pixels[] = {0x15, 0x7C};  // 10101 00000 11111, lowest bit first
    ASSERT_TRUE(dataset->PutAndInsertUint8Array(0x7FE0, 0x0010, pixels, 2, true));
    EXPECT_EQ(frameOf(*dataset, 0), std::vector<std::uint8_t>{0x15});
    EXPECT_EQ(frameOf(*dataset, 1), std::vector<std::uint8_t>{0x00});
    // Frame 2 starts at bit 10, which is bit 2 of the second byte: 0x7C shifted right by 2 gives
    // 0x1F. Each frame is returned shifted to begin at bit 0.
    EXPECT_EQ(frameOf(*dataset, 2), std::vector<std::uint8_t>{0x1F});
}

TEST_F(DatasetTest, TextsAreDecodedAndWrittenBackByteForByte) {
    // ESC $ B switches to the two-byte Japanese set and ESC ( B back to ASCII. The switch back
    // comes before each ^ and =, since these delimiters must be read in ASCII. Writing the decoded
    // name must produce the same escapes in the same places.
    const char* bytes =
        "Yamada^Tarou=\x1B$B;3ED\x1B(B^\x1B$BB@O:\x1B(B=\x1B$B$d$^$@\x1B(B^\x1B$B$?$m$&\x1B(B";
    const Owned<IDcmDataset> dataset = newDataset();
    // The backslash separates two values. The empty first one stands for the default repertoire,
    // in which the name begins.
    put(*dataset, 0x0008, 0x0005, "\\ISO 2022 IR 87");
    ASSERT_TRUE(dataset->PutAndInsertAnsiString(0x0010, 0x0010, bytes, true));
    const QString name = textOf(*dataset, 0x0010, 0x0010);
    EXPECT_EQ(name, "Yamada^Tarou=山田^太郎=やまだ^たろう");
    put(*dataset, 0x0010, 0x0010, name);
    const char* written = nullptr;
    ASSERT_TRUE(dataset->FindAndGetAnsiString(0x0010, 0x0010, written, false));
    EXPECT_STREQ(written, bytes);
}

// Builds a file by hand in explicit little endian, without preamble or meta information. The
// patient's name is marked UN and no character set is named, yet the name must come out as text.
TEST_F(DatasetTest, KnownElementsMarkedAsUnknownAreReadAsWhatTheyAre) {
    QFile file(path("un.dcm"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // The length is given because the bytes contain zeros: 8 for the header and 6 for the value.
    // The literal is split since \x00 would otherwise take in the digit 1 that follows.
    file.write(
        QByteArray("\x08\x00\x16\x00UI\x06\x00"
                   "1.2.3\0",
                   14));
    // UN has two reserved bytes and a length of four bytes, so the header takes 12 bytes and the
    // name 6.
    file.write(
        QByteArray("\x10\x00\x10\x00UN\x00\x00\x06\x00\x00\x00"
                   "M\xFCller",
                   18));
    file.close();
    EXPECT_EQ(textOf(*load(file.fileName()), 0x0010, 0x0010), "Müller");
}

// ISO_IR 144 has Cyrillic letters but no ü, and ISO_IR 100 the reverse. Neither the Cyrillic name
// nor the strict conversion can succeed, and both must leave name and character set alone.
TEST_F(DatasetTest, ATextThatDoesNotFitChangesNothing) {
    const Owned<IDcmDataset> dataset = newDataset();
    put(*dataset, 0x0008, 0x0005, "ISO_IR 100");
    put(*dataset, 0x0010, 0x0010, "Müller");
    EXPECT_FALSE(dataset->PutAndInsertString(0x0010, 0x0010, u"Иванов", u"ISO_IR 144", true));
    EXPECT_FALSE(dataset->ConvertCharacterSetTo(u"ISO_IR 144", false, false));
    EXPECT_EQ(textOf(*dataset, 0x0010, 0x0010), "Müller");
    EXPECT_EQ(textOf(*dataset, 0x0008, 0x0005), "ISO_IR 100");
    // With true as second argument the conversion may replace what does not fit, so ü becomes u.
    EXPECT_TRUE(dataset->ConvertCharacterSetTo(u"ISO_IR 144", true, false));
    EXPECT_EQ(textOf(*dataset, 0x0010, 0x0010), "Muller");
}

// The set passed with the text is used only for want of one in the object, and is then entered
// there. With neither, ü cannot be written and the call fails.
TEST_F(DatasetTest, TheGivenCharacterSetCountsWhereTheObjectNamesNone) {
    const Owned<IDcmDataset> dataset = newDataset();
    EXPECT_FALSE(dataset->PutAndInsertString(0x0010, 0x0010, u"Müller", u"", true));
    ASSERT_TRUE(dataset->PutAndInsertString(0x0010, 0x0010, u"Müller", u"ISO_IR 100", true));
    EXPECT_EQ(textOf(*dataset, 0x0008, 0x0005), "ISO_IR 100");
    EXPECT_EQ(textOf(*dataset, 0x0010, 0x0010), "Müller");
}

// The name is stored in Latin-1 while the object claims UTF-8, in which the byte FC is invalid, or
// names a set that does not exist because of its hyphen. Conversion must still recover the
// letters.
TEST_F(DatasetTest, AMisnamedCharacterSetIsNoObstacleToANewName) {
    for (const char* set : {"ISO_IR 192", "ISO-IR 100"}) {
        const Owned<IDcmDataset> dataset = newDataset();
        put(*dataset, 0x0008, 0x0005, set);
        ASSERT_TRUE(dataset->PutAndInsertAnsiString(0x0010, 0x0010, "M\xFCller", true));
        ASSERT_TRUE(dataset->ConvertToUtf8());
        EXPECT_EQ(textOf(*dataset, 0x0010, 0x0010), "Müller");
    }
}

TEST_F(DatasetTest, TextsWithoutASetAreConvertedFromTheChosenOne) {
    const Owned<IDcmDataset> dataset = newDataset();
    ASSERT_TRUE(dataset->PutAndInsertAnsiString(0x0010, 0x0010, "\xB8\xD2\xD0\xDD", true));
    Toolkit::get().SetUnnamedCharacterSet(u"ISO_IR 144");
    // EXPECT and not ASSERT, so that a failure still reaches the next line. The setting belongs to
    // the toolkit, not to this dataset, and would otherwise carry over into later tests.
    EXPECT_TRUE(dataset->ConvertCharacterSetTo(u"ISO_IR 192", false, false));
    Toolkit::get().SetUnnamedCharacterSet(u"");
    EXPECT_EQ(textOf(*dataset, 0x0010, 0x0010), "Иван");
}

// One item names its own character set; the other names none and so takes that of the dataset
// around it. Conversion has to decode each text by the set that applies to it.
TEST_F(DatasetTest, ConversionReachesItemsWithACharacterSetOfTheirOwn) {
    const Owned<IDcmDataset> dataset = newDataset(), item = newDataset(), plainItem = newDataset();
    put(*dataset, 0x0008, 0x0005, "ISO_IR 100");
    put(*dataset, 0x0010, 0x0010, "Müller");
    put(*item, 0x0008, 0x0005, "ISO_IR 144");
    put(*item, 0x0008, 0x1080, "Иванов");
    put(*plainItem, 0x0008, 0x0005, "ISO_IR 100");
    put(*plainItem, 0x0008, 0x1080, "Jérôme");
    // The set was needed to encode the name in Latin-1. Once it is removed, only the outer ISO_IR
    // 100 tells how to read the bytes.
    plainItem->FindAndDeleteElement(0x0008, 0x0005, false, false);
    // Position -2 appends, so this item is number 0 below and the next one number 1.
    ASSERT_TRUE(dataset->InsertSequenceItem(0x0008, 0x1115, item.get(), -2));
    ASSERT_TRUE(dataset->InsertSequenceItem(0x0008, 0x1115, plainItem.get(), -2));

    for (const bool isConverted : {false, true}) {
        // Converts in the second round only; the first checks that the texts are right before the
        // conversion.
        ASSERT_TRUE(!isConverted || dataset->ConvertToUtf8());
        IDcmDataset* first = nullptr;
        IDcmDataset* second = nullptr;
        ASSERT_TRUE(dataset->FindAndGetSequenceItem(0x0008, 0x1115, first, 0));
        ASSERT_TRUE(dataset->FindAndGetSequenceItem(0x0008, 0x1115, second, 1));
        const Owned<IDcmDataset> ownedFirst(first), ownedSecond(second);
        EXPECT_EQ(textOf(*first, 0x0008, 0x1080), "Иванов");
        EXPECT_EQ(textOf(*second, 0x0008, 0x1080), "Jérôme");
        EXPECT_EQ(textOf(*first, 0x0008, 0x0005), isConverted ? "ISO_IR 192" : "ISO_IR 144");
        EXPECT_EQ(textOf(*dataset, 0x0010, 0x0010), "Müller");
    }
}

TEST_F(DatasetTest, SequencesSurviveTheWayThroughAFile) {
    const Owned<IDcmDataset> dataset = newDataset(), item = newDataset();
    put(*item, 0x0008, 0x0100, "T-04000");
    // The refused insertion must not leave an empty sequence behind: after loading, counting the
    // items of (0008,1140) has to fail.
    EXPECT_FALSE(dataset->InsertSequenceItem(0x0008, 0x1140, nullptr, -2));
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(dataset->InsertSequenceItem(0x0008, 0x2218, item.get(), -2));
    ASSERT_TRUE(dataset->FindAndDeleteSequenceItem(0x0008, 0x2218, 1));
    ASSERT_TRUE(save(*dataset, path("items.dcm")));

    const Owned<IDcmDataset> loaded = load(path("items.dcm"));
    std::uint32_t count = 0;
    ASSERT_TRUE(loaded->GetSequenceItemCount(0x0008, 0x2218, count));
    EXPECT_EQ(count, 2u);
    EXPECT_FALSE(loaded->GetSequenceItemCount(0x0008, 0x1140, count));
    // With true the search goes down into the items, where the code value is; with false it stays
    // at the top level.
    EXPECT_TRUE(loaded->TagExists(0x0008, 0x0100, true));
    EXPECT_FALSE(loaded->TagExists(0x0008, 0x0100, false));
    IDcmDataset* none = nullptr;
    // Two items remain of three, numbered 0 and 1. Asking for number 2 fails and leaves the
    // pointer null.
    EXPECT_FALSE(loaded->FindAndGetSequenceItem(0x0008, 0x2218, none, 2));
    EXPECT_EQ(none, nullptr);
}

// The sequence does not exist yet, so item 0 is created. What is written through the returned item
// must belong to the dataset and remain after Free.
TEST_F(DatasetTest, AnItemCanBeWrittenInPlace) {
    const Owned<IDcmDataset> dataset = newDataset();
    IDcmDataset* item = nullptr;
    ASSERT_TRUE(dataset->FindOrCreateSequenceItem(0x0008, 0x2218, item, 0));
    put(*item, 0x0008, 0x0104, "Chest");
    item->Free();
    IDcmDataset* copy = nullptr;
    ASSERT_TRUE(dataset->FindAndGetSequenceItem(0x0008, 0x2218, copy, 0));
    EXPECT_EQ(textOf(*Owned<IDcmDataset>(copy), 0x0008, 0x0104), "Chest");
}

TEST_F(DatasetTest, NumbersReadAsNumbersAndAsText) {
    const Owned<IDcmDataset> dataset = newDataset();
    ASSERT_TRUE(dataset->PutAndInsertUint16(0x0028, 0x0010, 512, 0, true));
    put(*dataset, 0x0020, 0x0013, "-7");
    put(*dataset, 0x0028, 0x0030, "0.5\\0.25");
    EXPECT_EQ(textOf(*dataset, 0x0028, 0x0010), "512");
    std::int32_t number = 0;
    EXPECT_TRUE(dataset->FindAndGetSint32(0x0020, 0x0013, number, 0, false));
    EXPECT_EQ(number, -7);
    double spacing = 0;
    // Positions count from 0: number 1 is 0.25, and number 2 is refused as there are two values.
    EXPECT_TRUE(dataset->FindAndGetFloat64(0x0028, 0x0030, spacing, 1, false));
    EXPECT_EQ(spacing, 0.25);
    EXPECT_FALSE(dataset->FindAndGetFloat64(0x0028, 0x0030, spacing, 2, false));
    std::uint16_t rows = 0;
    EXPECT_FALSE(dataset->FindAndGetUint16(0x0020, 0x0013, rows, 0, false)) << "another type is refused";

    const std::uint16_t descriptor[] = {256, 0, 16};
    ASSERT_TRUE(dataset->PutAndInsertUint16Array(0x0028, 0x1101, descriptor, 3, true));
    // Position 2 replaces the third value alone: 256, 0, 16 becomes 256, 0, 8.
    ASSERT_TRUE(dataset->PutAndInsertUint16(0x0028, 0x1101, 8, 2, true));
    const std::uint16_t* values = nullptr;
    std::uint32_t count = 0;
    ASSERT_TRUE(dataset->FindAndGetUint16Array(0x0028, 0x1101, values, count, false));
    EXPECT_EQ(std::vector<std::uint16_t>(values, values + count), (std::vector<std::uint16_t>{256, 0, 8}));
}

// The last argument of the writing calls decides whether an existing element may be replaced; with
// false they fail and keep the value. textOf tells an empty element, "", from a missing one,
// "(absent)".
TEST_F(DatasetTest, ExistingElementsStayUnlessReplaced) {
    const Owned<IDcmDataset> dataset = newDataset();
    put(*dataset, 0x0010, 0x0020, "1");
    EXPECT_FALSE(dataset->PutAndInsertString(0x0010, 0x0020, u"2", u"", false));
    EXPECT_FALSE(dataset->InsertEmptyElement(0x0010, 0x0020, false));
    EXPECT_EQ(textOf(*dataset, 0x0010, 0x0020), "1");
    EXPECT_TRUE(dataset->InsertEmptyElement(0x0010, 0x0020, true));
    EXPECT_EQ(textOf(*dataset, 0x0010, 0x0020), "") << "present and empty";
    EXPECT_TRUE(dataset->TagExists(0x0010, 0x0020, false));
    EXPECT_FALSE(dataset->TagExistsWithValue(0x0010, 0x0020, false));
    EXPECT_TRUE(dataset->FindAndDeleteElement(0x0010, 0x0020, false, false));
    EXPECT_FALSE(dataset->FindAndDeleteElement(0x0010, 0x0020, false, false));
    EXPECT_EQ(textOf(*dataset, 0x0010, 0x0020), "(absent)");
}

// The source is cleared and its file removed before the copy is read, so the copy can lean on
// neither. The source's pixels have to be fetched before Clear.
TEST_F(DatasetTest, ACopyIsItsOwn) {
    Phantom ct(Phantom::CT);
    ct.slices = 1;
    const QString file = ct.write(folder.path()).front();
    const Owned<IDcmDataset> source = load(file), copy = newDataset();
    ASSERT_TRUE(copy->CopyFrom(source.get()));
    const std::vector<std::uint8_t> pixels = frameOf(*source, 0);
    ASSERT_TRUE(source->Clear());
    ASSERT_TRUE(QFile::remove(file));
    EXPECT_EQ(source->GetOriginalXfer(), -1);
    EXPECT_EQ(copy->GetOriginalXfer(), explicitLittle);
    EXPECT_EQ(textOf(*copy, 0x0002, 0x0010), "1.2.840.10008.1.2.1");
    EXPECT_EQ(frameOf(*copy, 0), pixels);
}

// A file with other contents and a missing file must be told apart by their messages, which the
// test compares word for word.
TEST_F(DatasetTest, OtherFilesAreRefusedWithAReason) {
    QFile file(path("text.dcm"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("This is a letter.");
    file.close();
    const Owned<IDcmDataset> dataset = newDataset();
    EXPECT_FALSE(dataset->LoadFile(utf16(path("text.dcm"))));
    EXPECT_EQ(QString::fromUtf16(dataset->GetLastError()), "This is no DICOM file");
    EXPECT_FALSE(dataset->LoadFile(utf16(path("missing.dcm"))));
    EXPECT_EQ(QString::fromUtf16(dataset->GetLastError()), "The file cannot be read");
}

// The name is stored in ISO_IR 144, so the dump has to decode it before it puts it between
// brackets.
TEST_F(DatasetTest, TheDumpTellsNamesInTheirLetters) {
    const Owned<IDcmDataset> dataset = newDataset();
    put(*dataset, 0x0008, 0x0005, "ISO_IR 144");
    put(*dataset, 0x0010, 0x0010, "Иванов");
    EXPECT_TRUE(QString::fromUtf16(dataset->DumpDataset(0)).contains("[Иванов]"));
}
