/*
 * Checks the way from stored pixel values to grey levels and the choice of the window on that way.
 * GreyTable applies slope and intercept, then a VOI table if there is one, then the window, and
 * last the colour scheme. ComputedWindow derives a window from the pixels, and ChooseWindow
 * decides between that, the image's own window and what the user did before. Small helpers build
 * frames of a single row for this. The last tests write real files and read them with ImageReader,
 * to see that the frames of a film share one window.
 */
#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "dicom/DcmHdrObj.h"
#include "picture/pixels/ColorSchemes.h"
#include "picture/pixels/GreyTable.h"
#include "picture/pixels/ImageReader.h"
#include "picture/pixels/WindowChoice.h"

namespace {

// Values must not be empty, since the smallest and largest are read from it. Up to 8 bits a value
// takes one byte, above that two.
PixelFrame frameOf(const std::vector<int>& values, int bitsStored, bool isSigned) {
    PixelFrame frame;
    frame.columns = int(values.size());
    frame.rows = 1;
    frame.bitsAllocated = bitsStored > 8 ? 16 : 8;
    frame.bitsStored = bitsStored;
    frame.isSigned = isSigned;
    frame.lowest = *std::min_element(values.begin(), values.end());
    frame.highest = *std::max_element(values.begin(), values.end());
    for (int value : values) {
        // The low byte comes first: 4095 is stored as FF 0F, and -1 as FF FF.
        frame.bytes.append(char(value & 0xFF));
        if (bitsStored > 8) frame.bytes.append(char(value >> 8 & 0xFF));
    }
    return frame;
}

int levelOf(const PixelFrame& frame, const GreyScale& grey, int stored) {
    // The table is indexed by the 16-bit pattern, so a stored -1 is looked up at 65535. Red is
    // enough to read, as grey has three equal channels.
    return qRed(GreyTable(frame, grey).colors()[quint16(stored)]);
}

GreyScale window(double width, double center) {
    GreyScale grey;
    grey.width = width;
    grey.center = center;
    return grey;
}

std::shared_ptr<ValueTable> tableOf(int first, int bits, std::vector<quint16> entries) {
    auto table = std::make_shared<ValueTable>();
    table->first = first;
    table->bits = bits;
    table->entries = std::move(entries);
    return table;
}

LoadedImage imageWith(const PixelFrame& frame, double width, double center, const QString& series = "1.2") {
    LoadedImage image;
    image.frame = std::make_shared<PixelFrame>(frame);
    image.data.WindowWidth = width;
    image.data.WindowCenter = center;
    image.data.SerInstUID = series;
    return image;
}

}  // namespace

TEST(GreyScale, FollowsTheStandardWindow) {
    GreyScale ct = window(400, 40);
    // Stored values lie 1024 above the Hounsfield values, hence the + 1024 in the loop.
    ct.intercept = -1024;
    const PixelFrame frame = frameOf({0, 4095}, 12, false);
    // The standard formula is ((x - 39.5) / 399 + 0.5) * 255. For 40 it gives 127.8, shown as 128,
    // and for -124 it gives 23. White is reached at 239, not at 240.
    const std::pair<int, int> expected[] = {{-1000, 0}, {-160, 0},  {-124, 23}, {40, 128},
                                            {239, 255}, {240, 255}, {3000, 255}};
    for (const auto& [hounsfield, grey] : expected)
        EXPECT_EQ(levelOf(frame, ct, hounsfield + 1024), grey) << hounsfield;
}

TEST(GreyScale, AWindowOfOneIsAStep) {
    // The formula divides by the width less one, here by zero. The standard makes it a step at the
    // centre less 0.5: -1 is black and 0 is white.
    const PixelFrame frame = frameOf({-2048, 2047}, 12, true);
    EXPECT_EQ(levelOf(frame, window(1, 0), -1), 0);
    EXPECT_EQ(levelOf(frame, window(1, 0), 0), 255);
}

TEST(GreyScale, AWindowBelowOneCountsExactly) {
    GreyScale map = window(0.5, 0.25);  // from 0 to 0.5
    map.slope = 0.001;
    const PixelFrame frame = frameOf({0, 4095}, 12, false);
    // Stored 250 is 0.25, the centre, and gives 127.5, rounded to 128. Stored 900 lies beyond 0.5
    // and stays white.
    for (const auto& [stored, grey] : {std::pair(0, 0), {250, 128}, {500, 255}, {900, 255}})
        EXPECT_EQ(levelOf(frame, map, stored), grey) << stored;
    // Below a width of one the usual formula would divide by a negative number, so the exact one
    // steps in. A function that is named is kept, and from one upwards nothing changes.
    EXPECT_EQ(FunctionOf(0.5, ""), "LINEAR_EXACT");
    EXPECT_EQ(FunctionOf(0.5, "SIGMOID"), "SIGMOID");
    EXPECT_EQ(FunctionOf(1, ""), "");
}

TEST(GreyScale, KnowsTheOtherVoiFunctions) {
    EXPECT_DOUBLE_EQ(WindowLevel(50, 100, 50, "LINEAR_EXACT"), 0.5);
    EXPECT_DOUBLE_EQ(WindowLevel(0, 100, 50, "LINEAR_EXACT"), 0);
    EXPECT_DOUBLE_EQ(WindowLevel(50, 100, 50, "SIGMOID"), 0.5);
    // The standard's curve is 1 / (1 + exp(-4 * (x - c) / w)), and -4 * 50 / 100 is -2.
    EXPECT_NEAR(WindowLevel(100, 100, 50, "SIGMOID"), 1 / (1 + std::exp(-2.0)), 1e-12);
}

// The plain formula would not do here: for 0 it gives 0.5 / 254 * 255 = 0.502, rounded to 1. The
// neutral window must hand the values on as they are.
TEST(GreyScale, LeavesEightBitsAloneUnderTheNeutralWindow) {
    const PixelFrame frame = frameOf({0, 255}, 8, false);
    for (int value : {0, 1, 100, 127, 128, 254, 255})
        EXPECT_EQ(levelOf(frame, window(255, 127), value), value);
}

TEST(GreyScale, PassesModalityAndVoiTableInTurn) {
    GreyScale grey;
    grey.slope = 2;
    grey.intercept = -2048;
    // Stored 0 is -2048 and meets the first entry. Stored 1 is -2046, two further on, and meets
    // the third, 30.
    grey.voiTable = tableOf(-2048, 8, {10, 20, 30, 255});  // begins at a negative modality value
    // For the table's 8-bit output this window changes nothing: (10 - 127.5) / 255 + 0.5 is 10 /
    // 255.
    grey.width = 256;
    grey.center = 128;
    const PixelFrame frame = frameOf({0, 4095}, 12, false);
    EXPECT_EQ(levelOf(frame, grey, 0), 10);
    EXPECT_EQ(levelOf(frame, grey, 1), 30);
    EXPECT_EQ(levelOf(frame, grey, 4000), 255);  // a value beyond the end gets the table's last entry
}

TEST(GreyScale, ShowsMonochrome1Positive) {
    GreyScale grey = window(256, 128);
    // The window alone would leave 0 black and 255 white. It is the scheme that turns them round.
    grey.scheme = NaturalScheme(1);
    const PixelFrame frame = frameOf({0, 4095}, 12, false);
    EXPECT_EQ(levelOf(frame, grey, 0), 255);
    EXPECT_EQ(levelOf(frame, grey, 255), 0);
}

TEST(ColorSchemes, RunThroughTheirPoints) {
    EXPECT_EQ(ColorsOf(2)[96], qRgb(255, 0, 0));
    EXPECT_EQ(ColorsOf(2)[48], qRgb(128, 0, 0));
    EXPECT_EQ(ColorsOf(13)[255], qRgb(255, 0, 0));
    // A negative number is the same scheme read backwards, so the red of place 96 is found at 255
    // - 96.
    EXPECT_EQ(ColorsOf(-2)[255 - 96], qRgb(255, 0, 0));
    EXPECT_EQ(ColorsOf(12)[77], qRgb(77, 77, 77));
}

TEST(ComputedWindow, ReachesFromTheLowestToTheHighestValue) {
    const PixelFrame mr = frameOf({-50, 0, 950}, 16, true);
    // The width counts both ends, 950 + 50 + 1 = 1001, and the centre is (-50 + 950 + 1) / 2 =
    // 450.5. With these the formula puts the lowest value exactly on black and the highest on
    // white.
    EXPECT_EQ(ComputedWindow(mr, {}, false), (GreyWindow{1001, 450.5}));
    const GreyScale computed = window(1001, 450.5);
    EXPECT_EQ(levelOf(mr, computed, -50), 0);
    EXPECT_EQ(levelOf(mr, computed, 950), 255);
}

TEST(ComputedWindow, LeavesOutPaddingAndWithAutoContrastTheRarestValues) {
    std::vector<int> values(1000, 100);
    for (int i = 0; i < 500; ++i) values[size_t(i)] = 200;
    // A single bright pixel among a thousand. Auto contrast ignores it, which leaves 100 to 200:
    // width 101, centre 150.5.
    values[0] = 4000;
    PixelFrame frame = frameOf(values, 16, true);
    EXPECT_EQ(ComputedWindow(frame, {}, true), (GreyWindow{101, 150.5}));
    values[1] = -2000;
    frame = frameOf(values, 16, true);
    frame.lowest = 100;  // the reader leaves padding out of the range
    EXPECT_EQ(ComputedWindow(frame, {}, true), (GreyWindow{101, 150.5}));
}

TEST(ComputedWindow, CountsOnlyTheRegionAskedFor) {
    const PixelFrame frame = frameOf({5, 10, 20, 3000}, 16, false);
    // The region is left, top, width and height. It covers the values 10 and 20, so neither 5 nor
    // 3000 may have an influence.
    EXPECT_EQ(ComputedWindow(frame, {}, false, {1, 0, 2, 1}), (GreyWindow{11, 15.5}));
    // The region lies to the right of the four columns. A width below one tells the caller that no
    // value was found.
    EXPECT_LT(ComputedWindow(frame, {}, false, {7, 0, 2, 1}).width, 1);
}

TEST(ComputedWindow, OfValuesBelowOneIsTheirSpan) {
    GreyScale map;
    map.slope = 1e-6;
    const PixelFrame frame = frameOf({0, 3000}, 12, false);
    // The values reach from 0 to 0.003. Adding one to the span, as for whole numbers, would drown
    // them.
    EXPECT_DOUBLE_EQ(ComputedWindow(frame, map, false).width, 0.003);
    // A step for changing the window has to suit its size: 1/256 of the span here, but 1 for
    // ordinary whole numbers.
    EXPECT_DOUBLE_EQ(WindowUnit(frame, map), 0.003 / 256);
    EXPECT_EQ(WindowUnit(frame, {}), 1) << "CT";
}

TEST(ComputedWindow, WorksBehindAVoiTable) {
    GreyScale grey;
    // The ends of the table, 0 and 300, would give a width of 301. The largest entry lies in
    // between, so the entries in use have to be looked through.
    grey.voiTable = tableOf(0, 12, {0, 4000, 50, 300});  // the values of a table need not rise
    EXPECT_EQ(ComputedWindow(frameOf({0, 3}, 12, false), grey, false), (GreyWindow{4001, 2000.5}));
}

TEST(ChooseWindow, TakesTheFirstThatApplies) {
    const PixelFrame frame = frameOf({0, 999}, 12, false);
    const LoadedImage image = imageWith(frame, 400, 200);
    WindowMemory memory;
    // The wishes are added one after the other and stay set, so each new one has to win over those
    // before it.
    WindowWishes wishes;
    EXPECT_EQ(ChooseWindow(image, {}, memory, wishes), (GreyWindow{400, 200}));
    wishes.recordedForSeries = {{300, 30}};
    EXPECT_EQ(ChooseWindow(image, {}, memory, wishes), (GreyWindow{300, 30}));
    // Holds the last window, the change made to it and the series it was made in. That change now
    // comes before the window recorded for the series.
    memory = {{500, 50}, true, 16, {100, 0}, "1.2"};
    // The image's width of 400, widened by the user's 100.
    EXPECT_EQ(ChooseWindow(image, {}, memory, wishes), (GreyWindow{500, 200}));
    wishes.useLast = true;
    EXPECT_EQ(ChooseWindow(image, {}, memory, wishes), (GreyWindow{500, 50}));
    wishes.recordedForImage = {{77, 7}};
    EXPECT_EQ(ChooseWindow(image, {}, memory, wishes), (GreyWindow{77, 7}));
    wishes.automatic = true;
    // Overrides even the window recorded for this image and computes one from the values 0 to 999.
    EXPECT_EQ(ChooseWindow(image, {}, memory, wishes), (GreyWindow{1000, 500}));
}

TEST(ChooseWindow, KeepsEachSliceBrightnessUnderOneCommonChange) {
    const PixelFrame frame = frameOf({0, 999}, 12, false);
    const WindowMemory memory{{500, 200}, true, 16, {100, 0}, "1.2"};
    WindowWishes wishes;
    EXPECT_EQ(ChooseWindow(imageWith(frame, 600, 300), {}, memory, wishes), (GreyWindow{700, 300}));
    // Another series: the change of 100 does not carry over, and the image's own window stays.
    EXPECT_EQ(ChooseWindow(imageWith(frame, 600, 300, "1.3"), {}, memory, wishes), (GreyWindow{600, 300}));
    // Without the dynamic way the slices share the recorded window instead of keeping their own
    // centre.
    wishes.dynamic = false;
    wishes.recordedForSeries = {{500, 200}};
    EXPECT_EQ(ChooseWindow(imageWith(frame, 600, 300), {}, memory, wishes), (GreyWindow{500, 200}));
}

TEST(ChooseWindow, WithoutAnyWindowLooksAtThePixels) {
    EXPECT_EQ(ChooseWindow(imageWith(frameOf({10, 109}, 12, false), NoWindow, NoWindow), {}, {}, {}),
              (GreyWindow{100, 60}));
    const PixelFrame full = frameOf({0, 255}, 8, false), half = frameOf({0, 127}, 7, false);
    // Full eight-bit images get the neutral window, not the computed 256 and 128, so their values
    // are shown unchanged. With fewer bits, a sign or a slope the window is computed.
    EXPECT_EQ(ChooseWindow(imageWith(full, NoWindow, NoWindow), {}, {}, {}), (GreyWindow{255, 127}));
    EXPECT_EQ(ChooseWindow(imageWith(half, NoWindow, NoWindow), {}, {}, {}), (GreyWindow{128, 64}));
    const PixelFrame below = frameOf({-128, 127}, 8, true);
    EXPECT_EQ(ChooseWindow(imageWith(below, NoWindow, NoWindow), {}, {}, {}), (GreyWindow{256, 0}));
    GreyScale twice;
    twice.slope = 2;
    EXPECT_EQ(ChooseWindow(imageWith(full, NoWindow, NoWindow), twice, {}, {}), (GreyWindow{511, 255.5}));
    EXPECT_EQ(levelOf(half, {}, 127), 255) << "seven bits reach white, too";
}

namespace {

// Writes three frames of four pixels. Returns the window with which each is shown.
QList<GreyWindow> windowsOf(const std::array<quint16, 12>& values, const QByteArray& slope,
                            int missingBytes = 0) {
    // Removes itself and the file at the end, so the windows are returned by value.
    const QTemporaryDir folder;
    TdcmHdrObj file;
    for (const auto& [tag, value] : {std::pair<TTagArray, QByteArray>{{0x0028, 0x0004}, "MONOCHROME2"},
                                     {{0x0028, 0x0008}, "3"},
                                     {{0x0028, 0x0002}, "1"},
                                     {{0x0028, 0x0010}, "2"},
                                     {{0x0028, 0x0011}, "2"},
                                     {{0x0028, 0x0100}, "16"},
                                     {{0x0028, 0x0101}, "16"},
                                     {{0x0028, 0x0102}, "15"},
                                     {{0x0028, 0x0103}, "0"},
                                     {{0x0028, 0x1052}, "0"},
                                     {{0x0028, 0x1053}, slope}})
        file.AddTag(tag, value);
    // Twelve values of two bytes make three frames of 2 by 2 pixels.
    file.AddTag({0x7FE0, 0x0010}, QByteArray(reinterpret_cast<const char*>(values.data()), sizeof values),
                "OW");
    file.SetWriteWithPreamble(true);
    EXPECT_TRUE(file.WriteDCMHeader(folder.filePath("a.dcm"), true));
    const qint64 size = QFileInfo(folder.filePath("a.dcm")).size();
    // Shortening the file takes the bytes from the last frame, since the pixels come last in it.
    EXPECT_TRUE(QFile::resize(folder.filePath("a.dcm"), size - missingBytes));
    ImageReader reader;
    QList<GreyWindow> windows;
    for (int frame = 1; frame <= 3; ++frame) {
        const LoadedImagePtr image = reader.Read({folder.filePath("a.dcm"), frame});
        // A frame that could not be read adds no entry, so the length of the list tells how many
        // were readable.
        if (image->frame) windows << ChooseWindow(*image, {}, {}, {});
    }
    return windows;
}

}  // namespace

TEST(CommonWindow, AKidneyThatEmptiesFades) {
    // The largest value, 900, is in the first frame. The third alone reaches 90 and would get a
    // width of 91, which would make a kidney that has emptied look as bright as a full one.
    EXPECT_EQ(windowsOf({0, 0, 900, 800, 0, 0, 400, 300, 10, 0, 90, 80}, "1"),
              QList<GreyWindow>(3, {901, 450.5}));
}

TEST(CommonWindow, FilmsThatAreCutOffHaveOneToo) {
    // Two bytes are one pixel of the third frame. That frame drops out, and the other two still
    // share their window.
    EXPECT_EQ(windowsOf({0, 0, 900, 800, 0, 0, 400, 300, 10, 0, 90, 80}, "1", 2),
              QList<GreyWindow>(2, {901, 450.5}));
}

TEST(CommonWindow, AnEmptyFrameLeavesSmallValuesVisible) {
    // The first frame is empty and has no span of its own. It takes the common one, 3000 *
    // 0.000001 = 0.003.
    const QList<GreyWindow> windows = windowsOf({0, 0, 0, 0, 0, 0, 2000, 3000, 0, 0, 1000, 900}, "0.000001");
    ASSERT_EQ(windows.size(), 3);
    for (const GreyWindow& window : windows) EXPECT_NEAR(window.width, 0.003, 1e-9);
}
