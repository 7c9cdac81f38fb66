/*
 * Checks how a line of text is fitted into a width and what the text layer paints. The first two
 * tests compare the texts and places that Fitted returns with widths measured in the same font.
 * The others paint a ViewState on black and look at the pixels, because what covers what shows
 * only in the result. Several paint before and after a small change to the state and compare the
 * counts.
 */
#include <gtest/gtest.h>

#include <QFontMetrics>
#include <QPainter>

#include "dicom/DcmHdrObj.h"
#include "picture/DisplayState.h"
#include "picture/RenderView.h"
#include "picture/layers/MarkLayers.h"
#include "picture/layers/OverlayTexts.h"
#include "picture/layers/TextLine.h"
#include "picture/pixels/Filters.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

const QFont font = OverlayFont(8);

int widthOf(const TextLine::Part& part) {
    return QFontMetrics(font).horizontalAdvance(part.text);
}

// Counts the pixels of a colour. Texts are white or grey, warnings red.
int count(const QImage& picture, QRect area, bool (*counts)(QRgb)) {
    // QRect::bottom() is top + height - 1, so the bounds are inclusive. The area has to lie inside
    // the picture.
    int found = 0;
    for (int y = area.top(); y <= area.bottom(); ++y)
        for (int x = area.left(); x <= area.right(); ++x) found += counts(picture.pixel(x, y));
    return found;
}

bool isRed(QRgb pixel) {
    return qRed(pixel) > 150 && qGreen(pixel) < 80;
}

// A red that isRed accepts has green below 80, so no pixel counts as both.
bool isBright(QRgb pixel) {
    return qGreen(pixel) > 120;
}

// The texts as in a view, since pictures for other programs have no warning.
QImage paintedTexts(const ViewState& state, QSize size) {
    QImage picture(size, QImage::Format_RGB32);
    // A new QImage holds arbitrary pixels, which could be counted as text.
    picture.fill(Qt::black);
    QPainter painter(&picture);
    MakeTextLayer()->paint(painter, state, GeometryOf(state, size), picture.rect());
    return picture;
}

// A line begins where a row has bright pixels in the first 150 columns and the row above has none.
// One that begins in row 0 is not counted, and an empty row inside a line splits it, so the tests
// compare two results.
int linesAtTheLeft(const ViewState& state) {
    const QImage picture = paintedTexts(state, {600, 500});
    int lines = 0;
    for (int y = 1; y < picture.height(); ++y)
        lines +=
            count(picture, {0, y, 150, 1}, isBright) > 0 && count(picture, {0, y - 1, 150, 1}, isBright) == 0;
    return lines;
}

}  // namespace

TEST(TextLine, NoTextCoversAnotherHoweverNarrowTheViewIs) {
    for (const bool keepsMiddle : {false, true}) {
        QString previous;
        for (int width = 700; width >= 30; --width) {
            TextLine line{{"Lindqvist, Maren"}, {"Sag T2 frFSE lumbar spine"}, {"Instance date: 1 Jan 2007"}};
            line.keepsLeft = true;
            line.keepsMiddle = keepsMiddle;
            line = Fitted(line, font, width, 20);
            int end = 0;
            for (const TextLine::Part* part : {&line.left, &line.middle, &line.right}) {
                if (part->text.isEmpty()) continue;
                // A kept middle stays whole and centred, even in a view narrower than itself. Were
                // it 150 wide in a view of 100, it would begin near -25, so the checks below could
                // not hold and the rest is skipped.
                if (part == &line.middle && keepsMiddle) {
                    EXPECT_EQ(part->text, "Sag T2 frFSE lumbar spine");
                    EXPECT_NEAR(part->x + widthOf(*part) / 2, width / 2, 1);
                    if (width < widthOf(*part)) break;  // then no other text has room
                }
                EXPECT_GE(part->x, end) << width << ' ' << part->text.toStdString();
                end = part->x + widthOf(*part);
                EXPECT_LE(end, width) << width << ' ' << part->text.toStdString();
            }
        }
    }
}

TEST(TextLine, TheDescriptionGoesBeforeTheName) {
    const auto texts = [](int width) {
        TextLine line{{"Lindqvist, Maren"}, {"Sag T2 frFSE lumbar spine"}, {"Hospital"}};
        line.keepsLeft = true;
        line = Fitted(line, font, width);
        return QStringList{line.left.text, line.middle.text, line.right.text};
    };
    EXPECT_EQ(texts(600), (QStringList{"Lindqvist, Maren", "Sag T2 frFSE lumbar spine", "Hospital"}));
    // As the width shrinks, the description is shortened first. At 110 it and the right text are
    // gone, while the kept name is still whole.
    const QStringList narrow = texts(230);
    EXPECT_TRUE(narrow[1].startsWith("Sag") && narrow[1].endsWith(QChar(0x2026))) << narrow[1].toStdString();
    EXPECT_EQ(texts(110), (QStringList{"Lindqvist, Maren", "", ""}));
}

TEST(Texts, DirectionsAndWarningStayWhileCineRuns) {
    TestInstallation installation;
    ViewState state = StateOfFile({Phantom(Phantom::CT).write(installation.path("ct"))[0], 1});
    state.patientMix.PatientDiffers = true;
    state.showRuler = false;
    for (const QSize size : {QSize(600, 500), QSize(160, 120)})
        for (const bool cine : {false, true})
            for (const bool texts : {false, true}) {
                state.cineTexts = cine;
                state.showTexts = texts;
                const QImage picture = paintedTexts(state, size);
                // The areas follow the size: at 160 x 120 they are 40 x 20 pixels for the name,
                // the upper 40 rows for the warning and a square from row 60 on for the direction
                // letter. Only the name depends on showTexts.
                const QRect name(0, 0, size.width() / 4, 20), top(0, 0, size.width(), size.height() / 3),
                    left(0, size.height() / 2, 20, 20);
                EXPECT_EQ(count(picture, name, isBright) > 0, texts) << size.width() << cine;
                EXPECT_GT(count(picture, top, isRed), 20) << size.width() << cine << texts;
                EXPECT_GT(count(picture, left, isBright), 3) << size.width() << cine << texts;
            }
}

TEST(Texts, InALowPictureTheNoteOnLengthsCoversNoWarningAndNoLetter) {
    TestInstallation installation;
    ViewState state = StateOfFile({Phantom(Phantom::CT).write(installation.path("ct"))[0], 1});
    state.patientMix.PatientDiffers = true;
    state.data.FrameRate = 40;
    state.textStyle.minSize = 16;
    state.showRuler = false;
    const QSize size(240, 160);
    for (const bool cine : {false, true})
        for (const bool texts : {false, true}) {
            state.cineTexts = cine;
            state.showTexts = texts;
            // Paints the current state at each call. A note painted over the warning would lower
            // the number of red pixels.
            const auto warning = [&] { return count(paintedTexts(state, size), {{}, size}, isRed); };
            state.realSize = false;
            const int free = warning();
            state.realSize = true;  // has the note
            EXPECT_EQ(warning(), free) << cine << texts;
            // If the note hid the letter, both pictures would be equal. The orientation stays
            // changed for the next round, where both counts of the warning share it.
            state.data.PatientOrient = "L\\F";
            const QImage right = paintedTexts(state, size);
            state.data.PatientOrient = "R\\F";
            EXPECT_NE(paintedTexts(state, size), right) << cine << texts;
        }
}

TEST(Texts, InALowPictureThePlaceOfThePointedPixelCoversNoLetter) {
    TestInstallation installation;
    ViewState state = StateOfFile({Phantom(Phantom::CT).write(installation.path("ct"))[0], 1});
    state.showTexts = state.realSize = true;
    state.textStyle.minSize = 16;
    state.showRuler = false;
    const auto letters = [&] {
        return count(paintedTexts(state, {300, 170}), {0, 0, 300, 170},
                     [](QRgb p) { return qGreen(p) > 230; });
    };
    const int free = letters();
    // The count stays equal only if the place hides none of the brightest pixels and adds none
    // itself.
    state.data.ScrPosX = state.data.ScrPosY = 5;
    EXPECT_EQ(letters(), free);
}

TEST(Texts, APictureSaysHowItDiffersFromThatOfTheDevice) {
    TestInstallation installation;
    ViewState state = StateOfFile({Phantom(Phantom::CT).write(installation.path("ct"))[0], 1});
    state.showTexts = true;
    state.showRuler = false;
    const int before = linesAtTheLeft(state);
    state.picture = ApplyFilter(state.picture, Filter::Soften);
    EXPECT_EQ(linesAtTheLeft(state), before + 1);

    // Frame and image are copied to give them an overlay. The state then refers to this very
    // frame, so the mark set below shows without a new image.
    auto frame = std::make_shared<PixelFrame>(*state.image->frame);
    frame->overlay = QByteArray(frame->columns * frame->rows, '\0');
    auto image = std::make_shared<LoadedImage>(*state.image);
    image->frame = frame;
    state.image = image;
    state.showOverlay = false;
    EXPECT_EQ(linesAtTheLeft(state), before + 1) << "an overlay without marks";
    frame->overlay[9] = char(255);
    // One line comes from the filter and two more from an overlay that has a mark but is hidden.
    // Showing the overlay leaves only the filter's line.
    EXPECT_EQ(linesAtTheLeft(state), before + 3);
    state.showOverlay = true;
    EXPECT_EQ(linesAtTheLeft(state), before + 1);

    // In a low picture the letter stays free, however many notes there are.
    state.showOverlay = false;
    state.realSize = true;
    state.data.LossyCompression = 1;
    state.textStyle.minSize = 16;
    const auto letters = [&] {
        return count(paintedTexts(state, {240, 160}), {0, 0, 240, 160},
                     [](QRgb p) { return qGreen(p) > 230; });
    };
    // The filter and the hidden overlay stay for both counts; only realSize and LossyCompression
    // are taken back in between.
    const int covered = letters();
    state.realSize = false;
    state.data.LossyCompression = 0;
    EXPECT_EQ(letters(), covered);
}
