/*
 * Follows pictures and documents from the source file to the finished DICOM object. StageSource
 * turns a source into one staged file per page or picture, or names the problem that prevents it.
 * Staged files are then turned, inverted or given a shutter in place, and WriteFinalObject makes
 * the final object from them. The tests read the outcome back from pixels, rendered views or
 * header values, so they check what a user would see and what other programs would receive.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QImageWriter>
#include <QPainter>
#include <QPdfWriter>
#include <QtEndian>

#include "core/Files.h"
#include "dicom/Tags.h"
#include "import/ImportRun.h"
#include "import/StagedFiles.h"
#include "import/StagedPicture.h"
#include "picture/RenderView.h"
#include "picture/ViewState.h"
#include "picture/pixels/ImageReader.h"
#include "support/TestInstallation.h"

namespace {

// A TIFF file with pages of 16 bits, one strip each. Qt reads such files but does not write them.
QByteArray deepTiff(int pages, int columns, int rows) {
    // The length is given because the text contains zeros. "II" announces little-endian numbers,
    // and the last four bytes are the place for the first directory's position.
    QByteArray file("II*\0\0\0\0\0", 8);
    const auto put16 = [&](quint16 v) { file.append(reinterpret_cast<const char*>(&v), 2); };
    const auto put32 = [&](quint32 v) { file.append(reinterpret_cast<const char*>(&v), 4); };
    // Position of the link that the next page has to fill in. For pages of 5 x 4 the first pixels
    // start at 8 and the directory at 48. Its count and nine entries take 110 bytes, so the next
    // link is at 158 and the second page starts at 162.
    qsizetype link = 4;
    for (int page = 0; page < pages; ++page) {
        const quint32 pixels = quint32(file.size());
        // The value tells page and place: on page 2 the pixel with index 19 is 2019.
        for (int i = 0; i < columns * rows; ++i) put16(quint16(1000 * page + i));
        qToLittleEndian(quint32(file.size()), file.data() + link);
        // TIFF wants the entries in ascending order of their tags. One strip holds the whole page,
        // so the rows per strip equal the rows, and the strip has two bytes for each pixel.
        const std::pair<quint16, quint32> entries[] = {
            {256, columns}, {257, rows}, {258, 16},
            {259, 1},       {262, 1},    {273, pixels},
            {277, 1},       {278, rows}, {279, columns * rows * 2}};
        put16(quint16(std::size(entries)));
        for (const auto& [tag, value] : entries) {
            put16(tag);
            // Each entry is written as a single 32-bit number, which fits into the entry itself,
            // so no values have to be stored elsewhere.
            put16(4);
            put32(1);
            put32(value);
        }
        link = file.size();
        // Zero ends the chain of pages. If another page follows, it overwrites this with its own
        // directory.
        put32(0);
    }
    return file;
}

class StagedFilesTest : public testing::Test {
protected:
    // Stages a file of the test folder. The function asks for a new name for each file it writes;
    // the number goes on counting between calls, so one test can stage several sources without
    // overwriting.
    StagingOutcome Stage(const QString& name, const RawLayout& raw = {}) {
        return StageSource(
            folder.path(name), [this] { return folder.path(QString("staged%1.dcm").arg(++number)); }, raw);
    }
    // Stages a dark picture whose upper left pixel is red.
    QString StagedPicture() {
        QImage picture(30, 20, QImage::Format_RGB32);
        picture.fill(Qt::black);
        picture.setPixel(0, 0, qRgb(255, 0, 0));
        // Neither black nor fully bright, so that a grey window visibly changes it.
        picture.setPixel(9, 9, qRgb(40, 60, 20));
        picture.save(folder.path("corner.bmp"));
        return Stage("corner.bmp").files.value(0).file;
    }
    QByteArray Read(const QString& name) const {
        QFile file(folder.path(name));
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }
    // Searches for the red pixel to tell how the picture lies. After an inversion red has become
    // cyan and black has become white, so nothing matches and (-1, -1) is returned.
    static QPoint RedPixel(const QString& file) {
        const PixelFramePtr frame = ImageReader().Read({file})->frame;
        for (int y = 0; y < frame->rows; ++y)
            for (int x = 0; x < frame->columns; ++x)
                if (frame->value(x, y, 0) > 200 && frame->value(x, y, 1) < 50) return {x, y};
        return {-1, -1};
    }

    TestInstallation folder;
    int number = 0;
};

}  // namespace

TEST_F(StagedFilesTest, EachPageOfATiffKeepsItsDepth) {
    WriteFile(folder.path("film.tif"), deepTiff(3, 5, 4));
    const StagingOutcome outcome = Stage("film.tif");
    ASSERT_EQ(outcome.files.size(), 3);
    const PixelFramePtr frame = ImageReader().Read({outcome.files[2].file})->frame;
    ASSERT_TRUE(frame);
    // Column 4 of row 3 has index 3 * 5 + 4 = 19, and page 2 adds 2000. With 8 bits this value
    // could not be kept.
    EXPECT_EQ(frame->value(4, 3), 2019);
}

TEST_F(StagedFilesTest, PicturesOfTelephonesStandUpright) {
    QImage picture(40, 20, QImage::Format_RGB32);
    picture.fill(Qt::blue);
    QImageWriter writer(folder.path("phone.jpg"));
    // The JPEG keeps its 40 x 20 pixels and merely notes the rotation. When the note is obeyed,
    // the staged picture has 20 columns.
    writer.setTransformation(QImageIOHandler::TransformationRotate90);
    ASSERT_TRUE(writer.write(picture));
    const StagingOutcome outcome = Stage("phone.jpg");
    ASSERT_EQ(outcome.files.size(), 1);
    EXPECT_EQ(TdcmHdrObj(outcome.files[0].file).ReadTagValue(Tag::Columns), "20");
}

// A reader may return a picture even when part of the file is missing. Damage has to be reported
// for JPEG, TIFF and PDF, but not where all of the picture is there.
TEST_F(StagedFilesTest, WhatIsCutOffIsNotTaken) {
    QImage picture(600, 400, QImage::Format_RGB32);
    for (int y = 0; y < 400; ++y)
        for (int x = 0; x < 600; ++x) picture.setPixel(x, y, qRgb(x * y, x + y, x * 7));
    // Writes whole.jpg anew for each kind, so the file that is staged below is the one just
    // returned.
    const auto jpeg = [&](bool isProgressive) {
        QImageWriter writer(folder.path("whole.jpg"));
        writer.setProgressiveScanWrite(isProgressive);
        EXPECT_TRUE(writer.write(picture));
        return Read("whole.jpg");
    };
    // Half of a progressive file can already contain the whole picture in coarse form, so it is
    // harder to recognise as damaged than an ordinary one.
    for (const bool isProgressive : {false, true}) {
        const QByteArray whole = jpeg(isProgressive);
        WriteFile(folder.path("half.jpg"), whole.left(whole.size() / 2));
        // The last two bytes of a JPEG are its end mark, so no picture data is lost.
        WriteFile(folder.path("endless.jpg"), whole.chopped(2));
        EXPECT_EQ(Stage("whole.jpg").problem, StagingProblem::None) << isProgressive;
        EXPECT_EQ(Stage("half.jpg").problem, StagingProblem::Damaged) << isProgressive;
        EXPECT_EQ(Stage("endless.jpg").problem, StagingProblem::None) << "only the end mark is missing";
    }

    const QByteArray film = deepTiff(3, 5, 4);
    // The file has 470 bytes and is cut at 323. The third page starts at 316 and its directory
    // would be at 356, so two pages are complete and the link to the third leads beyond the end.
    WriteFile(folder.path("film.tif"), film.left(film.size() * 2 / 3 + 10));
    EXPECT_EQ(Stage("film.tif").problem, StagingProblem::Damaged);

    {
        // The painter is destroyed before the writer, and both before the file is read. Until then
        // the document is not complete.
        QPdfWriter writer(folder.path("whole.pdf"));
        QPainter painter(&writer);
        painter.drawText(100, 100, "first");
        writer.newPage();
        painter.drawImage(100, 100, picture);
    }
    const QByteArray document = Read("whole.pdf");
    // A PDF has its table of objects at the end, so the cut removes it.
    WriteFile(folder.path("half.pdf"), document.left(document.size() * 3 / 4));
    EXPECT_EQ(Stage("whole.pdf").problem, StagingProblem::None);
    EXPECT_EQ(Stage("half.pdf").problem, StagingProblem::Damaged);

    QByteArray locked = document;
    const QByteArray key(32, 'k');
    // The entry goes into the trailer, behind the objects and their table, so the positions in
    // that table stay right. Both keys need 32 bytes; what they contain does not matter here, as
    // the document just has to ask for a password.
    locked.insert(locked.lastIndexOf("/Size"),
                  "/Encrypt << /Filter /Standard /V 1 /R 2 /P -4 /O (" + key + ") /U (" + key + ") >>\n");
    WriteFile(folder.path("locked.pdf"), locked);
    EXPECT_EQ(Stage("locked.pdf").problem, StagingProblem::Locked);
}

TEST_F(StagedFilesTest, WhatNobodyCouldSeeIsNotTaken) {
    // 576 million pixels, which at one bit each take about 72 MB in memory here and very little as
    // PNG. The size in pixels has to be the reason for the refusal, not the size of the file.
    QImage picture(24000, 24000, QImage::Format_Mono);
    picture.fill(0);
    ASSERT_TRUE(picture.save(folder.path("map.png")));
    EXPECT_EQ(Stage("map.png").problem, StagingProblem::TooLarge);
}

TEST_F(StagedFilesTest, WhatShowsThroughIsWhite) {
    QImage drawing(20, 10, QImage::Format_ARGB32);
    // Transparent pixels have the colour black underneath. If the transparency were simply
    // dropped, the whole drawing would be black and the drawn pixel invisible.
    drawing.fill(Qt::transparent);
    drawing.setPixel(3, 3, qRgb(0, 0, 0));
    ASSERT_TRUE(drawing.save(folder.path("drawing.png")));
    const QImage seen =
        RenderView(StateOfFile(FrameKey{Stage("drawing.png").files.value(0).file}), {}, ViewLayer::Picture);
    EXPECT_EQ(qGray(seen.pixel(10, 8)), 255);
    EXPECT_EQ(qGray(seen.pixel(3, 3)), 0);
}

// The shutter leaves columns and rows 5 to 14 open. (2, 2) and (25, 10) lie outside it and (10,
// 10) inside, for a grey picture as well as for a coloured one.
TEST_F(StagedFilesTest, WhatAShutterCoversIsBlackForEverybody) {
    QImage grey(30, 20, QImage::Format_Grayscale8);
    grey.fill(200);
    ASSERT_TRUE(grey.save(folder.path("grey.png")));
    QImage colour(30, 20, QImage::Format_RGB32);
    colour.fill(qRgb(200, 100, 50));
    ASSERT_TRUE(colour.save(folder.path("colour.png")));
    for (const char* name : {"grey.png", "colour.png"}) {
        const QString file = Stage(name).files.value(0).file;
        ASSERT_TRUE(SetStagedShutter(file, QRect(5, 5, 10, 10)));
        const QString final = folder.path("final.dcm");
        WriteFinalObject({.staged = file, .target = final, .characterSet = "ISO_IR 100"});
        EXPECT_TRUE(TdcmHdrObj(final).TagExists(Tag::ShutterShape));
        const QImage seen = RenderView(StateOfFile(FrameKey{final}), {}, ViewLayer::Picture);
        EXPECT_LE(qGray(seen.pixel(2, 2)), 1) << name;
        EXPECT_LE(qGray(seen.pixel(25, 10)), 1) << name;
        // The grey picture has 200 here. The coloured one has a grey value of about 126.
        EXPECT_GT(qGray(seen.pixel(10, 10)), 100) << name;
    }
}

TEST_F(StagedFilesTest, WhatCannotBeReadLeavesNothing) {
    WriteFile(folder.path("broken.jpg"), "no picture");
    WriteFile(folder.path("broken.pdf"), "no document");
    WriteFile(folder.path("short.raw"), QByteArray(99, 'x'));
    WriteFile(folder.path("notes.txt"), "no DICOM");
    EXPECT_EQ(Stage("broken.jpg").problem, StagingProblem::Unreadable);
    EXPECT_EQ(Stage("broken.pdf").problem, StagingProblem::Unreadable);
    // 10 x 10 pixels of 8 bits need 100 bytes, and the file has 99.
    EXPECT_EQ(Stage("short.raw", {10, 10, SC_8bit}).problem, StagingProblem::TooShort);
    EXPECT_EQ(Stage("notes.txt").problem, StagingProblem::Unsupported);
    // A failed attempt must not leave a file behind under a name that it was given.
    EXPECT_TRUE(QDir(folder.path()).entryList({"staged*"}).isEmpty());
}

TEST_F(StagedFilesTest, TurnsThePictureAndItsShutter) {
    struct Case {
        PictureTurn turn;
        QPoint corner;
        QList<int> shutter;  // left, right, upper, lower
    };
    // The shutter is set with left 2, right 12, upper 3 and lower 5 on a picture of 30 x 20.
    // Upside down, the horizontal edges become 20 - 5 = 15 and 20 - 3 = 17. Clockwise, they become
    // the vertical ones, with the same numbers, and the former left and right become upper and
    // lower.
    for (const Case& c : {Case{PictureTurn::UpsideDown, {0, 19}, {2, 12, 15, 17}},
                          Case{PictureTurn::LeftToRight, {29, 0}, {18, 28, 3, 5}},
                          Case{PictureTurn::Clockwise, {19, 0}, {15, 17, 2, 12}},
                          Case{PictureTurn::Anticlockwise, {0, 29}, {3, 5, 18, 28}}}) {
        const QString file = StagedPicture();
        ASSERT_TRUE(SetStagedShutter(file, QRect(2, 3, 10, 2)));
        ASSERT_TRUE(TurnStagedPicture(file, c.turn));
        EXPECT_EQ(RedPixel(file), c.corner);
        const TdcmHdrObj header(file);
        QList<int> edges;
        for (TTagArray tag : {Tag::ShutterLeftVerticalEdge, Tag::ShutterRightVerticalEdge,
                              Tag::ShutterUpperHorizontalEdge, Tag::ShutterLowerHorizontalEdge})
            edges << header.ReadTagValue(tag).toInt();
        EXPECT_EQ(edges, c.shutter) << int(c.turn);
    }
}

// In other programs a photograph must look as it did when it was imported.
TEST_F(StagedFilesTest, TheWindowOfAPhotographBecomesPartOfIt) {
    const QString file = StagedPicture();
    const GreyWindow bright{100, 50};
    WriteFinalObject(
        {.staged = file, .target = folder.path("final.dcm"), .characterSet = "ISO_IR 100", .window = bright});
    ViewState seen = StateOfFile(FrameKey{file});
    seen.grey.width = bright.width;
    seen.grey.center = bright.center;
    EXPECT_EQ(RenderView(StateOfFile(FrameKey{folder.path("final.dcm")}), {}), RenderView(seen, {}));
    // Makes sure that the window changes the view at all; otherwise the comparison before would
    // prove nothing.
    EXPECT_NE(RenderView(StateOfFile(FrameKey{file}), {}), RenderView(seen, {}));
}

// The staged file belongs to Doe^John. Written for him, it keeps its comment and the name inside
// the item. Written for Roe^Jane, both have to go, while the item itself stays.
TEST_F(StagedFilesTest, AnotherPatientInheritsNoCommentsAndNoNamesInItems) {
    constexpr TTagArray comment{0x0020, 0x4000}, items{0x0008, 0x1140};
    const QString file = StagedPicture(), final = folder.path("final.dcm");
    TdcmHdrObj object;
    // The object is written back over the file it was read from, so the pixels have to be read too
    // or they would be lost.
    object.SetReadPixelData(true);
    object.SetWriteWithPreamble(true);
    object.ReadDCMHeader(file);
    object.AddTag(Tag::PatientName, "Doe^John");
    object.AddTag(comment, "seen before");
    TdcmHdrObj* item = object.AddSequence(items)->AddItem();
    item->AddTag(Tag::PatientName, "Doe^John");
    item->AddTag(Tag::ReferencedSOPInstanceUID, "1.2.3");
    ASSERT_TRUE(object.WriteDCMHeader(file, true));
    for (const char* name : {"Doe^John", "Roe^Jane"}) {
        WriteFinalObject({.staged = file,
                          .target = final,
                          .characterSet = "ISO_IR 100",
                          .elements = {{Tag::PatientName, name}}});
        const TdcmHdrObj written(final);
        // The object in memory still has the first name in both passes, so this is true for
        // Doe^John and false for Roe^Jane.
        const bool isSame = object.ReadTagValue(Tag::PatientName) == name;
        EXPECT_EQ(written.ReadTagValue(Tag::PatientName), name);
        EXPECT_EQ(written.TagExists(comment), isSame);
        // Items are counted from 1, so this is the one item added above.
        const TdcmHdrObj* kept = written.GetSubSequenceItem(items, 1);
        ASSERT_TRUE(kept);
        EXPECT_EQ(kept->TagExists(Tag::PatientName), isSame);
    }
}

TEST_F(StagedFilesTest, ChangesCanBeTakenBackOneByOne) {
    const QString file = StagedPicture();
    // The first version has to be kept before the first change, since SetBackToOrigin returns to
    // it later.
    ASSERT_TRUE(KeepFirstVersion(file));
    ASSERT_TRUE(TurnStagedPicture(file, PictureTurn::LeftToRight));
    ASSERT_TRUE(TurnStagedPicture(file, PictureTurn::UpsideDown));
    ASSERT_TRUE(InvertStagedPicture(file));
    // The red pixel went from (0, 0) to (29, 0) and (29, 19), and the inversion has removed the
    // red.
    EXPECT_EQ(RedPixel(file), QPoint(-1, -1));
    ASSERT_TRUE(StepBack(file));
    EXPECT_EQ(RedPixel(file), QPoint(29, 19));
    ASSERT_TRUE(SetBackToOrigin(file));
    EXPECT_EQ(RedPixel(file), QPoint(0, 0));
    // Going back to the origin can be undone as well. This step leads to the version after the
    // first turn, not to the one shown just before.
    ASSERT_TRUE(StepBack(file));
    EXPECT_EQ(RedPixel(file), QPoint(29, 0));
    ASSERT_TRUE(StepBack(file));
    // No earlier version is left. The call reports this and leaves the picture as it is.
    EXPECT_FALSE(StepBack(file));
    EXPECT_EQ(RedPixel(file), QPoint(0, 0));
}
