// Pixels and geometry of single frames, against phantoms whose values are calculated.
#include <gtest/gtest.h>

#include <QFileInfo>
#include <QProcess>
#include <QTemporaryDir>

#include "DatasetBytes.h"
#include "core/Files.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/HeaderReader.h"
#include "support/FileContent.h"
#include "support/Phantom.h"

namespace {

// A failed ASSERT leaves only this helper, so the calling test goes on to its next frame. Size and
// sample count come first because the loops below index by them. The slice counts from 0, whereas
// ReadFrame counts from 1.
void expectPixels(const PixelFramePtr& frame, const Phantom& phantom, int slice, const char* what) {
    ASSERT_NE(frame, nullptr) << what;
    ASSERT_EQ(frame->columns, phantom.columns) << what;
    ASSERT_EQ(frame->rows, phantom.rows) << what;
    ASSERT_EQ(frame->samples, phantom.isColour() ? 3 : 1) << what;
    int wrong = 0;
    for (int y = 0; y < phantom.rows; ++y)
        for (int x = 0; x < phantom.columns; ++x)
            for (int sample = 0; sample < frame->samples; ++sample)
                wrong += frame->value(x, y, sample) != phantom.value(x, y, slice, sample);
    EXPECT_EQ(wrong, 0) << what;
}

// A file with a few pixels of any kind.
class SmallImage {
public:
    // The defaults make a valid grey image of 2 by 2 pixels, so a test sets just what it is about.
    // A highBit of -1 means stored - 1: with 12 stored bits, 11 is written.
    int rows = 2, columns = 2, samples = 1, allocated = 16, stored = 16, highBit = -1, isSigned = 0,
        planar = 0, frames = 1;
    QByteArray model = "MONOCHROME2", pixels;
    // Written between (0028,0103) and the pixels, so a test adds its elements in ascending order
    // from (0028,0104) on, as DICOM demands.
    DatasetBytes more;  // elements above group 0028
    bool isDeflated = false;

    // Writes the file anew for each call, so fields changed between two calls take effect. The
    // header is gone on return; the frame lives on through its pointer.
    PixelFramePtr read(int frame = 1) const {
        write();
        return TdcmHdrObj(m_folder.filePath("image")).ReadFrame(frame);
    }
    int count() const {
        write();
        return TdcmHdrObj(m_folder.filePath("image")).FrameCount();
    }

private:
    void write() const {
        const auto number = [](int value) { return QByteArray(reinterpret_cast<const char*>(&value), 2); };
        DatasetBytes bytes;
        bytes.add(0x00280002, "US", number(samples))
            .add(0x00280004, "CS", model.size() % 2 ? model + ' ' : model)
            .add(0x00280006, "US", number(planar))
            .add(0x00280008, "IS",
                 QByteArray::number(frames) + (QByteArray::number(frames).size() % 2 ? " " : ""))
            .add(0x00280010, "US", number(rows))
            .add(0x00280011, "US", number(columns))
            .add(0x00280100, "US", number(allocated))
            .add(0x00280101, "US", number(stored))
            .add(0x00280102, "US", number(highBit < 0 ? stored - 1 : highBit))
            .add(0x00280103, "US", number(isSigned));
        const QByteArray start = DatasetBytes().add(0x00080060, "CS", "OT").bytes();
        const QByteArray dataset =
            start + bytes.bytes() + more.bytes() + DatasetBytes().add(0x7FE00010, "OW", pixels).bytes();
        // Removes the length that Qt puts in front, and the header and checksum of zlib.
        const QByteArray packed = qCompress(dataset).mid(6).chopped(4);
        // The deflated form gets a file header that names the syntax and stays uncompressed. The
        // plain form is a bare dataset beginning with (0008,0060), so the reader has to find out
        // the encoding without being told.
        WriteFile(m_folder.filePath("image"),
                  isDeflated ? DatasetBytes().file("1.2.840.10008.1.2.1.99") + packed : dataset);
    }

    QTemporaryDir m_folder;
};

// Flattens a frame row by row, with the samples of a pixel side by side. It stays at y = 0 and
// lets x run on, which relies on rows without gaps: in a grey image of 2 by 2, i = 3 asks for (3,
// 0), the last pixel. A missing frame gives an empty list.
std::vector<int> valuesOf(const PixelFramePtr& frame) {
    std::vector<int> values;
    if (frame)
        for (int i = 0; i < frame->rows * frame->columns * frame->samples; ++i)
            values.push_back(frame->value(i / frame->samples, 0, i % frame->samples));
    return values;
}

// Keeps the lower 16 bits of each number, so signed and unsigned values can share it: -2000
// becomes F830, in memory 30 F8 on a little-endian machine.
QByteArray words(std::initializer_list<int> values) {
    QByteArray bytes;
    for (const int value : values) bytes.append(reinterpret_cast<const char*>(&value), 2);
    return bytes;
}

}  // namespace

// A suffix needs capitals and digits up to the very end, and the last one counts: "a#FRM1#FRM2" is
// frame 2 of "a#FRM1". Otherwise the whole text is the file name and the frame is 1, even with ten
// digits, which might overflow an int. Frame 0 doesn't exist, so "a#FRM0" gives frame 1 of "a".
TEST(FrameKey, IsOnlyASuffixOfDigits) {
    const struct {
        const char *text, *file;
        int frame;
    } cases[] = {{"a.dcm#FRM12", "a.dcm", 12}, {"a.dcm", "a.dcm", 1},
                 {"a#FRM0", "a", 1},           {"a#frm2", "a#frm2", 1},
                 {"a#FRM2b", "a#FRM2b", 1},    {"a#FRM", "a#FRM", 1},
                 {"a#FRM1#FRM2", "a#FRM1", 2}, {"a#FRM1234567890", "a#FRM1234567890", 1}};
    for (const auto& c : cases) EXPECT_EQ(FrameKey::parse(c.text), (FrameKey{c.file, c.frame})) << c.text;
    // The way back. With 1 as the argument, frame 1 needs no suffix, and parse turns the plain
    // name into frame 1 again.
    EXPECT_EQ((FrameKey{"a", 3}).text(5), "a#FRM3");
    EXPECT_EQ((FrameKey{"a", 1}).text(1), "a");
}

TEST(Frames, HoldTheStoredValues) {
    const QTemporaryDir folder;
    for (const Phantom::Kind kind : {Phantom::CT, Phantom::MR, Phantom::Ultrasound, Phantom::Radiograph}) {
        Phantom phantom(kind);
        phantom.slices = 3;
        phantom.markerSlice = 1;
        const QStringList files = phantom.write(folder.filePath(QString::number(kind)));
        const PixelFramePtr frame = TdcmHdrObj(files[1]).ReadFrame(1);
        expectPixels(frame, phantom, 1, qPrintable(phantom.modality()));
        EXPECT_EQ(frame->highest, phantom.markerValue());
    }
    for (const Phantom::Kind kind : {Phantom::UltrasoundClip, Phantom::EnhancedMR})
        for (const char* syntax : {"1.2.840.10008.1.2.1", "1.2.840.10008.1.2", "1.2.840.10008.1.2.2"}) {
            Phantom phantom(kind);
            phantom.columns = 15;  // an odd number of bytes for each frame
            phantom.rows = 15;
            phantom.markerColumn = 7;
            phantom.transferSyntax = syntax;
            TdcmHdrObj header(phantom.write(folder.filePath(syntax))[0]);
            for (int slice = 0; slice < phantom.slices; ++slice)
                expectPixels(header.ReadFrame(slice + 1), phantom, slice, syntax);
            expectPixels(header.ReadFrame(99), phantom, phantom.slices - 1, "beyond the end: the last frame");
        }
}

TEST(Frames, AreTheSameInEveryLosslessSyntax) {
    const QTemporaryDir folder;
    for (const Phantom::Kind kind : {Phantom::CT, Phantom::MR, Phantom::Ultrasound, Phantom::UltrasoundClip})
        for (const char* syntax : {"1.2.840.10008.1.2.5", "1.2.840.10008.1.2.4.57", "1.2.840.10008.1.2.4.70",
                                   "1.2.840.10008.1.2.4.80", "1.2.840.10008.1.2.1.99"}) {
            Phantom phantom(kind);
            phantom.slices = 3;
            phantom.transferSyntax = syntax;
            const QStringList files = phantom.write(folder.path());
            TdcmHdrObj header(files.last());
            EXPECT_TRUE(header.NeedsToolkitForPixels());
            // Fits both layouts: the clip has its slices in one file, where frame 3 is slice 2.
            // The last file of the other kinds holds slice 2 alone, and the number 3 is brought
            // down to its only frame.
            expectPixels(header.ReadFrame(3), phantom, 2, syntax);
        }
}

TEST(Frames, AreFoundAmongFragmentsWithoutAnOffsetTable) {
    const QTemporaryDir folder;
    Phantom phantom(Phantom::EnhancedMR);
    phantom.columns = phantom.rows = 200;
    const QString plain = phantom.write(folder.path())[0];
    for (const char* program : {"dcmcjpls", "dcmcjpeg"}) {
        const QString compressed = folder.filePath(program);
        // The DCMTK tool cuts frames into fragments of at most 1 kB (+fs 1) and leaves the offset
        // table empty (-ot), so the reader must find the beginnings itself. A tool that can't be
        // started gives -2 and ends the test here.
        ASSERT_EQ(QProcess::execute(program, {"+fs", "1", "-ot", plain, compressed}), 0);
        TdcmHdrObj header(compressed);
        // The empty table is an item, too. One fragment for each frame would make slices + 1
        // items, so a higher count proves that some frame was split.
        ASSERT_GT(header.GetObject(0x7FE0, 0x0010).sequence->ItemsCount(), phantom.slices + 1);
        for (int frame : {4, 2, 3, 1, 5}) expectPixels(header.ReadFrame(frame), phantom, frame - 1, program);
    }
}

// Counting the images of a disc must not read all of its films.
TEST(Frames, AreCountedWithoutLookingForThem) {
    const QTemporaryDir folder;
    Phantom clip(Phantom::UltrasoundClip);
    clip.transferSyntax = "1.2.840.10008.1.2.5";
    const QString file = clip.write(folder.path())[0];
    // After this kind of reading the pixel element exists but has no items, so FrameCount has to
    // manage without fragments. Loading them would break the second expectation.
    const auto countOf = [](const QString& name) {
        TdcmHdrObj header;
        HeaderReader::ReadUpToPixels(header, name);
        EXPECT_TRUE(header.TagExists({0x7FE0, 0x0010}));
        EXPECT_FALSE(header.GetObject(0x7FE0, 0x0010).sequence->HasItems());
        return header.FrameCount();
    };
    EXPECT_EQ(countOf(file), clip.slices);
    // 199999 is just below the limit of 200000 that BelievableFrames sets for any file, so only
    // the file's size can bring the count down. -nb avoids a backup file.
    ASSERT_EQ(QProcess::execute("dcmodify", {"-nb", "-m", "(0028,0008)=199999", file}), 0);
    // BelievableFrames allows a frame for ten bytes; nine leaves a margin. A file of 39000 bytes
    // gives at most 3900, below 4333.
    EXPECT_LT(countOf(file), QFileInfo(file).size() / 9) << "no more than the file has room for";
}

// On a slow disc it takes as long to pass over the frames of a film as to read them.
TEST(Frames, TheFirstOneOfAFilmIsReadAlone) {
    for (const char* syntax : {"1.2.840.10008.1.2.5", "1.2.840.10008.1.2.4.70", "1.2.840.10008.1.2.4.80"}) {
        const QTemporaryDir folder;
        Phantom clip(Phantom::UltrasoundClip);
        clip.transferSyntax = syntax;
        const QString file = clip.write(folder.path()).value(0);
        QByteArray bytes = contentOf(file);
        const QByteArray item("\xFE\xFF\0\xE0", 4);
        // Starts the search at (7FE0,0010) with its VR, so that items of sequences further up in
        // the file aren't taken for frames.
        qsizetype place = bytes.indexOf(QByteArray("\xE0\x7F\x10\0OB", 6));
        for (int i = 0; i <= clip.slices; ++i) {  // the table of offsets, then the frames
            place = bytes.indexOf(item, place + 1);
            ASSERT_GE(place, 0) << i;
            // Spoils the item tag of each frame but the fourth; item 0, the table, stays whole. A
            // reader that steps from frame to frame would stumble over the first, so frame 4 has
            // to be reached directly.
            if (i > 0 && i != 4) bytes[place] = 0;
        }
        WriteFile(file, bytes);
        TdcmHdrObj header;
        HeaderReader::ReadUpToPixels(header, file);
        expectPixels(header.ReadFrame(4), clip, 3, syntax);
        // Neither a successful read nor the failed one of frame 3 may keep the header from finding
        // frame 4 again. A frame without its item tag gives null, not pixels from a wrong place.
        expectPixels(header.ReadFrame(4), clip, 3, syntax);
        EXPECT_EQ(header.ReadFrame(3), nullptr) << syntax;
        expectPixels(header.ReadFrame(4), clip, 3, "behind a damaged one");
    }
}

TEST(Frames, DecodeLossyColours) {
    const QTemporaryDir folder;
    Phantom phantom(Phantom::Ultrasound);
    phantom.slices = 1;
    phantom.transferSyntax = "1.2.840.10008.1.2.4.50";
    TdcmHdrObj header(phantom.write(folder.path())[0]);
    const PixelFramePtr frame = header.ReadFrame(1);
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(header.GetDecompressedColorModel(), "RGB");
    for (int sample = 0; sample < 3; ++sample)
        EXPECT_NEAR(frame->value(50, 40, sample), phantom.value(50, 40, 0, sample), 8);
}

// The toolkit refuses a file with implicit elements around compressed pixels.
TEST(Frames, AreReadFromFilesThatContradictTheirSyntax) {
    const QTemporaryDir folder;
    Phantom phantom(Phantom::MR);
    phantom.slices = 1;
    phantom.markerSlice = 0;
    phantom.transferSyntax = "1.2.840.10008.1.2.5";
    TdcmHdrObj sound;
    sound.SetReadPixelData(true);
    sound.SetFileName(phantom.write(folder.path())[0]);
    DatasetBytes bytes(DatasetBytes::Implicit);
    bytes.add(0x00080016, "UI", "1.2.840.10008.5.1.4.1.1.4\0");
    bytes.add(0x00280002, "US", words({1})).add(0x00280004, "CS", "MONOCHROME2 ");
    for (const int element : {0x0010, 0x0011, 0x0100, 0x0101, 0x0102, 0x0103})
        bytes.add(0x00280000 + element, "US", words({sound.ReadTagValue(0x0028, element).toInt()}));
    bytes.add(0x7FE00010, "OB", {}, DatasetBytes::Undefined);
    const TdcmHdrObj& fragments = *sound.GetObject(0x7FE0, 0x0010).sequence;
    // Items count from 1, and the first is the table of offsets. These count from the first
    // fragment, so they stay right although the elements in front have changed.
    for (int i = 1; i <= fragments.ItemsCount(); ++i)
        bytes.add(0xFFFEE000, "", fragments.GetSequenceItem(i)->PixelFragment());
    // The file header announces RLE, which calls for explicit VRs, while the elements behind it
    // are implicit. This is the contradiction the reader must see through.
    WriteFile(folder.filePath("odd"), bytes.endSequence().file(phantom.transferSyntax.toLatin1()));
    expectPixels(TdcmHdrObj(folder.filePath("odd")).ReadFrame(1), phantom, 0, "repaired");
}

TEST(Frames, UseOnlyTheStoredBits) {
    SmallImage image;
    // With 12 stored bits the upper four are ignored, so 0xF800 gives 0x800. In the signed reading
    // bit 11 is the sign: the same word gives -2048, and 0xFFF gives -1.
    image.pixels = words({0xF800, 0x07FF, 0x0FFF, 0});
    image.stored = 12;
    EXPECT_EQ(valuesOf(image.read()), (std::vector<int>{0x800, 0x7FF, 0xFFF, 0}));
    image.isSigned = 1;
    EXPECT_EQ(valuesOf(image.read()), (std::vector<int>{-2048, 2047, -1, 0}));
    image.isSigned = 0;
    // Lossy compression may give values with more than the stored bits.
    image.more.add(0x00282110, "CS", "01");
    // Now 0xF800 is held at 0xFFF, the highest value of 12 bits. Cutting off its upper bits would
    // turn the brightest pixel into 0x800.
    EXPECT_EQ(valuesOf(image.read()), (std::vector<int>{0xFFF, 0x7FF, 0xFFF, 0}));
    // Bits 4 to 15 hold the value, so each word moves down by four: 0xF800 becomes 0xF80 and
    // 0x07FF becomes 0x07F.
    image.highBit = 15;  // the value lies in the upper bits
    image.isSigned = 0;
    EXPECT_EQ(valuesOf(image.read()), (std::vector<int>{0xF80, 0x07F, 0x0FF, 0}));

    SmallImage small;
    small.allocated = small.stored = 8;
    small.isSigned = 1;
    small.pixels = QByteArray("\xFF\x01\x80\x7F");
    EXPECT_EQ(valuesOf(small.read()), (std::vector<int>{-1, 1, -128, 127}));
}

// (0028,0120) names -2000 as padding. If such pixels counted, lowest would be -2000 instead of 5.
TEST(Frames, LeavePaddingOutOfTheRange) {
    SmallImage image;
    image.isSigned = 1;
    image.pixels = words({-2000, 5, 100, -2000});
    image.more.add(0x00280120, "SS", words({-2000}));
    const PixelFramePtr frame = image.read();
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(frame->lowest, 5);
    EXPECT_EQ(frame->highest, 100);
}

// Values of 32 bits are shifted right until the highest fits into 16: 300000 / 4 = 75000 is still
// above 65535, 300000 / 8 = 37500 isn't, so the shift is 3. The three lowest bits are lost.
TEST(Frames, DivideLongValues) {
    SmallImage image;
    image.allocated = image.stored = 32;
    const quint32 values[] = {0, 70000, 300000, 8};
    image.pixels = QByteArray(reinterpret_cast<const char*>(values), sizeof values);
    const PixelFramePtr frame = image.read();
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(frame->shift, 3);
    EXPECT_EQ(valuesOf(frame), (std::vector<int>{0, 8750, 37500, 1}));
    FrameInfo info;
    info.slope = 0.5;
    info.intercept = 1;
    // The shift is undone before slope and intercept apply: 8750 * 8 = 70000, and 70000 * 0.5 + 1
    // = 35001.
    EXPECT_DOUBLE_EQ(ModalityValue(*frame, info, 8750), 35001);
}

// Frames of single bits follow each other without a gap.
TEST(Frames, UnpackSingleBits) {
    // Three frames of 5 bits take 15 bits, so frame 2 begins at bit 5 and runs into the second
    // byte, and frame 3 begins at bit 10. Rounding frames up to whole bytes would miss both.
    SmallImage image;
    image.rows = 1;
    image.columns = 5;
    image.frames = 3;
    image.allocated = image.stored = 1;
    image.pixels = QByteArray("\x15\x7C", 2);  // 10101 00000 11111, lowest bit first
    EXPECT_EQ(valuesOf(image.read(1)), (std::vector<int>{255, 0, 255, 0, 255}));
    EXPECT_EQ(valuesOf(image.read(2)), (std::vector<int>{0, 0, 0, 0, 0}));
    EXPECT_EQ(valuesOf(image.read(3)), (std::vector<int>{255, 255, 255, 255, 255}));
}

TEST(Frames, TurnEveryColourModelIntoRgb) {
    SmallImage image;
    image.samples = 3;
    image.allocated = image.stored = 8;
    image.model = "RGB";
    image.pixels = QByteArray("\1\2\3\4\5\6\7\10\11\12\13\14");
    const std::vector<int> expected{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    EXPECT_EQ(valuesOf(image.read()), expected);
    image.planar = 1;
    image.pixels = QByteArray("\1\4\7\12\2\5\10\13\3\6\11\14");
    EXPECT_EQ(valuesOf(image.read()), expected);

    // Grey keeps its value. Pure red is 76, 85, 255 in this colour model.
    image.planar = 0;
    image.model = "YBR_FULL";
    // Red of the second pixel is 76 + 1.402 * (255 - 128) = 254. Green comes out near 0, and blue
    // slightly below it, so it has to be held at 0.
    image.pixels = QByteArray("\x64\x80\x80\x4C\x55\xFF\0\x80\x80\xFF\x80\x80", 12);
    EXPECT_EQ(valuesOf(image.read()), (std::vector<int>{100, 100, 100, 254, 0, 0, 0, 0, 0, 255, 255, 255}));

    // Two pixels share their colour; the second frame begins right behind the first.
    image.model = "YBR_FULL_422";
    image.frames = 2;
    // Two brightnesses and one pair of colour values make two pixels, so a frame takes 8 bytes.
    // With three bytes for each pixel, the second frame would be looked for at byte 12.
    image.pixels = QByteArray(8, '\0') + QByteArray("\x0A\x14\x80\x80\x1E\x28\x80\x80");
    EXPECT_EQ(valuesOf(image.read(2)), (std::vector<int>{10, 10, 10, 20, 20, 20, 30, 30, 30, 40, 40, 40}));
}

// The toolkit reads deflated files.
TEST(Frames, AreTheSameInDeflatedFiles) {
    SmallImage colours;
    colours.samples = 3;
    colours.allocated = colours.stored = 8;
    colours.model = "YBR_FULL_422";
    colours.frames = 2;
    colours.pixels = QByteArray(8, '\0') + QByteArray("\x0A\x14\x80\x80\x1E\x28\x80\x80");
    SmallImage bits;
    bits.rows = 1;
    bits.columns = 5;
    bits.frames = 3;
    bits.allocated = bits.stored = 1;
    bits.pixels = QByteArray("\x15\x7C", 2);
    // In both images a frame isn't rows * columns * samples bytes long: it takes 8 bytes instead
    // of 12, or 5 bits. Reading frame 2 matters, because a wrong length moves its beginning but
    // not that of frame 1.
    for (SmallImage* image : {&colours, &bits}) {
        const std::vector<int> plain = valuesOf(image->read(2));
        // Two failed reads would give equal, empty lists and pass the comparison below.
        EXPECT_FALSE(plain.empty());
        image->isDeflated = true;
        EXPECT_EQ(valuesOf(image->read(2)), plain) << image->model.toStdString();
    }
}

TEST(Frames, PaintPalettesOfSixteenBits) {
    SmallImage image;
    image.model = "PALETTE COLOR";
    image.pixels = words({0, 1, 2, 9});
    for (int channel = 0; channel < 3; ++channel) {
        image.more.add(0x00281101 + channel, "US", words({3, 0, 16}));
    }
    // Green has twice the values of red. The frame keeps the upper byte of an entry, so pixel
    // value 1 gives 0x20 and 0x40.
    for (int channel = 0; channel < 2; ++channel)
        image.more.add(0x00281201 + channel, "OW",
                       words({0x1000 << channel, 0x2000 << channel, 0x3000 << channel}));
    // The blue palette comes in segments: a value, then a line to the end.
    image.more.add(0x00281223, "OW", words({0, 1, 0x0000, 1, 2, 0x8000}));
    // The first blue segment lists one value, 0; the second runs in two steps to 0x8000, which
    // makes the entries 0, 0x4000 and 0x8000. Pixel value 9 lies beyond the palettes and takes the
    // last entries.
    EXPECT_EQ(valuesOf(image.read()),
              (std::vector<int>{0x10, 0x20, 0, 0x20, 0x40, 0x40, 0x30, 0x60, 0x80, 0x30, 0x60, 0x80}));

    // Pixels of 8 bits keep their values, since the view colours them.
    image.allocated = image.stored = 8;
    image.pixels = QByteArray("\0\1\2\1", 4);
    EXPECT_EQ(valuesOf(image.read()), (std::vector<int>{0, 1, 2, 1}));
}

TEST(Frames, FindOverlaysBesideAndInsideThePixels) {
    SmallImage image;
    image.stored = 12;
    // The overlay has no data of its own but sits in bit 12, just above the stored bits. 0x1001 is
    // the value 1 with the overlay on, and the bit must not leak into the pixel value.
    image.pixels = words({0x1001, 2, 3, 0x1004});
    image.more.add(0x60000010, "US", words({2}))
        .add(0x60000011, "US", words({2}))
        .add(0x60000102, "US", words({12}));
    PixelFramePtr frame = image.read();
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(frame->overlay, QByteArray("\xFF\0\0\xFF", 4));
    EXPECT_EQ(valuesOf(frame), (std::vector<int>{1, 2, 3, 4}));

    // Now the overlay has its own data. Bit 1 is its first row, second column; with the origin at
    // row 2, column 1, it lands on the last pixel. Its second row would lie below the image.
    image.more = DatasetBytes()
                     .add(0x60000010, "US", words({2}))
                     .add(0x60000011, "US", words({2}))
                     .add(0x60000050, "SS", words({2, 1}))  // begins in the second row
                     .add(0x60003000, "OW", QByteArray("\x02\0", 2));
    frame = image.read();
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(frame->overlay, QByteArray("\0\0\0\xFF", 4));

    image.more
        .add(0x601E0010, "US", words({1}))  // a second overlay, with a side marker
        .add(0x601E0011, "US", words({1}))
        .add(0x601E3000, "OW", QByteArray("\x01\0", 2));
    // Overlays are merged into one: the marker has no origin and so begins at the first pixel,
    // while the other keeps its place.
    frame = image.read();
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(frame->overlay, QByteArray("\xFF\0\0\xFF", 4));
}

TEST(Frames, AreNoMoreThanTheFileHolds) {
    SmallImage image;
    // Ten words are 20 bytes and a frame takes 8, which makes two and a half frames. The broken
    // third one still counts.
    image.frames = 2'147'483'647;
    image.pixels = words({1, 2, 3, 4, 5, 6, 7, 8, 9, 10});  // the third frame is cut off
    EXPECT_EQ(valuesOf(image.read(2)), (std::vector<int>{5, 6, 7, 8}));
    EXPECT_EQ(image.count(), 3);
    // The result lies between 1 and 200000. A given file size lowers the limit to a frame for ten
    // bytes, 39000 / 10 = 3900, but leaves a smaller number such as 20 alone.
    EXPECT_EQ(BelievableFrames(0), 1);
    EXPECT_EQ(BelievableFrames(2'147'483'647), 200'000);
    EXPECT_EQ(BelievableFrames(2'147'483'647, 39'000), 3900);
    EXPECT_EQ(BelievableFrames(20, 39'000), 20);
}

TEST(Frames, RefuseHeadersThatContradictThemselves) {
    // Applies one change to an image that can be read, so a refusal comes from that change. The
    // last line of the test checks the unchanged image.
    const auto refused = [](auto change) {
        SmallImage image;
        image.pixels = words({1, 2, 3, 4});
        change(image);
        return image.read() == nullptr;
    };
    // 60000 * 60000 is 3600000000, more than an int of 32 bits holds. A wrapped product must not
    // make the size look acceptable.
    EXPECT_TRUE(refused([](SmallImage& i) { i.rows = 60000, i.columns = 60000; }));
    EXPECT_TRUE(refused([](SmallImage& i) { i.rows = 0; }));
    EXPECT_TRUE(refused([](SmallImage& i) { i.samples = 2; }));
    EXPECT_TRUE(refused([](SmallImage& i) { i.allocated = 12; }));
    EXPECT_TRUE(refused([](SmallImage& i) { i.stored = 17; }));
    EXPECT_TRUE(refused([](SmallImage& i) { i.pixels.chop(2); }));
    EXPECT_FALSE(refused([](SmallImage&) {}));
}

TEST(FrameInfo, ComesFromTheFrameOfAnEnhancedObject) {
    const QTemporaryDir folder;
    Phantom phantom(Phantom::EnhancedMR);
    phantom.slices = 20;
    phantom.slope = 2;
    const TdcmHdrObj header(phantom.write(folder.path())[0]);
    EXPECT_TRUE(header.IsEnhSOPC());
    const FrameTable frames = header.Frames();
    ASSERT_EQ(frames->size(), 20u);
    const FrameInfo& seventh = (*frames)[6];
    EXPECT_EQ(seventh.position, "-30\\-40\\68");
    EXPECT_EQ(seventh.orientation, "1\\0\\0\\0\\1\\0");
    EXPECT_EQ(seventh.pixelSpacing, "1.25\\0.8");
    EXPECT_EQ(seventh.sliceLocation, "68");
    EXPECT_EQ(seventh.windowWidth, phantom.windowWidth + 6);
    EXPECT_EQ(seventh.slope, 2);
    EXPECT_EQ(seventh.rescaleType, "US");
    EXPECT_EQ(seventh.inStackPosition, 7);
    QString text;
    EXPECT_TRUE(header.GetEnhIPP(7, text));
    EXPECT_EQ(text, seventh.position);
    EXPECT_TRUE(header.GetEnhIOP(7, text));
    // This call finds nothing, although the table gives 68, which equals the z of the position of
    // this axial slice.
    EXPECT_FALSE(header.GetEnhSliceLocation(7, text));
}

// Segmentations and other objects have functional groups, too.
TEST(FrameInfo, FindsFunctionalGroupsInAnyObject) {
    TdcmHdrObj header;
    header.AddTag(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.66.4");
    header.AddTag(0x0028, 0x0008, "2");
    // The shared item holds the values for all frames, the other sequence one item for each frame.
    // The table has to join them: frame 2 gets its own position and the shared spacing.
    TdcmHdrObj* shared = header.AddSequence({0x5200, 0x9229})->AddItem();
    shared->AddSequence({0x0028, 0x9110})->AddItem()->AddTag(0x0028, 0x0030, "0.5\\0.25");
    TdcmHdrObj* frames = header.AddSequence({0x5200, 0x9230});
    for (const char* place : {"0\\0\\1", "0\\0\\4"})
        frames->AddItem()->AddSequence({0x0020, 0x9113})->AddItem()->AddTag(0x0020, 0x0032, place);
    const FrameTable table = header.Frames();
    ASSERT_EQ(table->size(), 2u);
    EXPECT_EQ((*table)[1].position, "0\\0\\4");
    EXPECT_EQ((*table)[1].pixelSpacing, "0.5\\0.25");
}

// The location runs along the normal of the slice, with a sign that doesn't depend on the side it
// is seen from: z for axial, y for coronal, -x for sagittal slices. The first sagittal case has
// the normal (-1, 0, 0), which gives -20; its mirror image has (1, 0, 0) and would give 20, but
// must agree.
TEST(FrameInfo, OnePlaceHasOneLocationFromBothSides) {
    for (const auto& [orientation, location] : {std::pair("1\\0\\0\\0\\1\\0", "40"),
                                                {"-1\\0\\0\\0\\1\\0", "40"},
                                                {"0\\1\\0\\0\\0\\-1", "-20"},
                                                {"0\\-1\\0\\0\\0\\-1", "-20"},
                                                {"1\\0\\0\\0\\0\\-1", "30"},
                                                {"-1\\0\\0\\0\\0\\-1", "30"}}) {
        TdcmHdrObj header;
        header.AddTag(0x0020, 0x0032, "20\\30\\40");
        header.AddTag(0x0020, 0x0037, orientation);
        EXPECT_EQ(header.Frames()->front().sliceLocation, location) << orientation;
    }
}

TEST(FrameInfo, PlacesEachPlaneOfADoseGrid) {
    TdcmHdrObj header;
    header.AddTag(0x0020, 0x0032, "-10\\20\\-50.5");
    header.AddTag(0x0020, 0x0037, "1\\0\\0\\0\\1\\0");
    header.AddTag(0x0028, 0x0008, "3");
    header.AddTag(0x3004, 0x000E, "1.5e-4");
    // The offsets count from the first plane, or are positions in the patient.
    for (const char* offsets : {"0\\3\\7.5", "-50.5\\-47.5\\-43"}) {
        // Offsets that begin with 0 are added to z: -50.5 + 7.5 = -43. Those that begin with z
        // itself are taken as they are, so both lists give the same planes.
        header.AddTag(0x3004, 0x000C, offsets);
        const FrameTable table = header.Frames();
        EXPECT_EQ((*table)[0].position, "-10\\20\\-50.5");
        EXPECT_EQ((*table)[2].position, "-10\\20\\-43");
        EXPECT_EQ((*table)[2].sliceLocation, "-43");
        EXPECT_DOUBLE_EQ((*table)[2].slope, 1.5e-4);
    }
}

TEST(FrameInfo, PlacesReconstructedSlicesOfAGammaCamera) {
    const auto frames = [](const char* type, const char* spacing, const char* numbers = "1\\2\\3") {
        TdcmHdrObj header;
        header.AddTag(0x0008, 0x0008, type);
        header.AddTag(0x0018, 0x0088, spacing);
        header.AddTag(0x0028, 0x0008, "3");
        header.AddTag({0x0054, 0x0080}, numbers, "US");
        TdcmHdrObj* detector = header.AddSequence({0x0054, 0x0022})->AddItem();
        detector->AddTag(0x0020, 0x0032, "-10\\20\\50.5");
        detector->AddTag(0x0020, 0x0037, "1\\0\\0\\0\\1\\0");
        return header.Frames();
    };
    // The detector's position is that of the first slice, and the sign of the spacing counts: 50.5
    // + 2 * -4.5 = 41.5.
    const FrameTable slices = frames("ORIGINAL\\PRIMARY\\RECON TOMO\\EMISSION", "-4.5");
    EXPECT_EQ((*slices)[0].position, "-10\\20\\50.5");
    EXPECT_EQ((*slices)[2].position, "-10\\20\\41.5");
    EXPECT_EQ((*slices)[2].sliceLocation, "41.5");
    EXPECT_EQ((*slices)[2].orientation, "1\\0\\0\\0\\1\\0");
    // Slice numbers count relative to the first one in the file. Taken as they are, 7 would put
    // the first frame at 50.5 - 6 * 4.5 = 23.5.
    const FrameTable part = frames("ORIGINAL\\PRIMARY\\RECON TOMO\\EMISSION", "-4.5", "7\\8\\9");
    EXPECT_EQ((*part)[0].position, "-10\\20\\50.5") << "that of the first slice in the file";
    EXPECT_EQ((*part)[2].position, "-10\\20\\41.5");
    EXPECT_EQ(frames("ORIGINAL\\PRIMARY\\TOMO\\EMISSION", "4.5")->front().orientation, "")
        << "from outside: R for L is worse than none";
    // Without a spacing the place of the last slice can't be worked out, so it stays empty instead
    // of repeating that of the first.
    EXPECT_EQ(frames("ORIGINAL\\PRIMARY\\RECON TOMO\\EMISSION", "")->back().position, "");
}

TEST(FrameInfo, ComesFromTheTopLevelOtherwise) {
    const QTemporaryDir folder;
    Phantom phantom(Phantom::CT);
    phantom.intercept = -1024;
    const QStringList files = phantom.write(folder.path());
    TdcmHdrObj header(files[2]);
    const FrameInfo& info = header.Frames()->front();
    EXPECT_EQ(info.position, "-30\\-40\\56");
    EXPECT_EQ(info.windowCenter, 40);
    const PixelFramePtr frame = header.ReadFrame(1);
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(ModalityValue(*frame, info, frame->value(7, 9)), phantom.value(7, 9, 2) - 1024);
    QString text;
    EXPECT_FALSE(header.GetEnhIPP(1, text));

    double first = 0, second = 0;
    EXPECT_DOUBLE_EQ(
        TdcmHdrObj::CalcDistanceBetweenSlices(info.orientation, info.orientation, info.position,
                                              TdcmHdrObj(files[3]).Frames()->front().position, first, second),
        30);
    EXPECT_EQ(first, 56);
    EXPECT_EQ(TdcmHdrObj::CalcDistanceBetweenSlices("1\\0", "", info.position, info.position, first, second),
              0);
}

TEST(ValueTable, CoversSignedValuesAndBothEnds) {
    TdcmHdrObj header;
    header.AddTag(0x0028, 0x0103, "1");
    TdcmHdrObj* item = header.AddSequence({0x0028, 0x3000})->AddItem();
    // The three entries stand for -1, 0 and 1. Without the sign, the table would begin at 65535
    // and at(0) would give 10.
    item->AddTag({0x0028, 0x3002}, "3\\65535\\16", "US");  // -1 written as an unsigned number
    item->AddTag({0x0028, 0x3006}, words({10, 20, 3000}), "OW");
    const auto table = header.Frames()->front().modalityTable;
    ASSERT_NE(table, nullptr);
    EXPECT_EQ(table->first, -1);
    // Follows from the largest entry, not from the 16 in the descriptor: 3000 lies above 2047 and
    // below 4096, which takes 12 bits.
    EXPECT_EQ(table->bits, 12);
    // Values outside the table take the entry at the nearer end.
    EXPECT_EQ(table->at(-5), 10);
    EXPECT_EQ(table->at(0), 20);
    EXPECT_EQ(table->at(99), 3000);
}
