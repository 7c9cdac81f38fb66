/*
 * Checks the way from stored pixels to the screen. Frames of noise or single values are scaled
 * through a ViewGeometry and compared with what the geometry or a plain calculation says; filters
 * are compared in the same manner. The displayed area is recorded and placed again under turns and
 * flips. The cache tests fill it beyond its budget and look at what remains.
 */
#include <gtest/gtest.h>

#include <random>

#include "picture/DisplayedArea.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/pixels/Filters.h"
#include "picture/pixels/ImgObj.h"

namespace {

template <class Value>
PixelFramePtr noise(int columns, int rows, int samples, int bitsStored, int lowest, int highest) {
    auto frame = std::make_shared<PixelFrame>();
    frame->columns = columns;
    frame->rows = rows;
    frame->samples = samples;
    frame->bitsAllocated = sizeof(Value) * 8;
    frame->bitsStored = bitsStored;
    frame->isSigned = std::is_signed_v<Value>;
    frame->lowest = lowest;
    frame->highest = highest;
    std::mt19937 random(7);
    // Numbers are drawn as int and then narrowed, because the standard distribution does not take
    // 8-bit types. The fixed seed repeats the same pixels in each run, so a failure can be
    // repeated.
    std::uniform_int_distribution<int> values(lowest, highest);
    for (int i = 0; i < columns * rows * samples; ++i) {
        const Value value = Value(values(random));
        frame->bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    return frame;
}

ViewGeometry geometryOf(const PixelFrame& frame, bool right, bool down, double degrees, double percent) {
    ViewGeometry geometry;
    geometry.setImage({frame.columns, frame.rows}, {}, {});
    geometry.setTurn(right, down, degrees);
    geometry.setZoom(percent, {0, 0});
    // The client size comes last, because the picture's size depends on image, turn and zoom. The
    // window then shows the whole picture with nothing around it.
    geometry.setClient(geometry.pictureRect().size());
    return geometry;
}

// The scaled pixels as a frame, to read them.
PixelFrame scaled(const PixelFramePtr& frame, const ViewGeometry& geometry, int background = 0) {
    const ScaledPixelsPtr pixels =
        TdcmImgObj(frame, background)
            .GetInterpolatedBuffer(geometry, QRect(QPoint(0, 0), geometry.clientSize()));
    // Copying the frame keeps its sample format, with which value() reads the scaled bytes; size
    // and bytes are then exchanged for the scaled ones.
    PixelFrame result = *frame;
    result.columns = pixels->place.width();
    result.rows = pixels->place.height();
    result.bytes = pixels->bytes;
    return result;
}

}  // namespace

TEST(Picture, StandsWhereTheGeometrySaysInAllEightPositions) {
    const PixelFramePtr frames[] = {
        noise<quint8>(31, 20, 1, 8, 0, 255), noise<qint16>(31, 20, 1, 12, -2048, 2047),
        noise<quint16>(31, 20, 1, 16, 0, 65535), noise<quint8>(31, 20, 3, 8, 0, 255)};
    for (const PixelFramePtr& frame : frames)
        for (bool right : {false, true})
            for (bool down : {false, true})
                for (double degrees : {0, 90, 180, 270}) {
                    // At 100 percent a screen pixel shows one image pixel unchanged, so the
                    // geometry's own way back, pixelAt, tells which value must stand there. As 31
                    // x 20 is not square, exchanged axes would be noticed.
                    const ViewGeometry geometry = geometryOf(*frame, right, down, degrees, 100);
                    const PixelFrame shown = scaled(frame, geometry);
                    int wrong = 0;
                    for (int y = 0; y < shown.rows; ++y)
                        for (int x = 0; x < shown.columns; ++x) {
                            const QPoint pixel = *geometry.pixelAt({x, y});
                            for (int s = 0; s < frame->samples; ++s)
                                wrong += shown.value(x, y, s) != frame->value(pixel.x(), pixel.y(), s);
                        }
                    EXPECT_EQ(wrong, 0) << right << down << degrees << " samples " << frame->samples;
                }
}

TEST(Picture, InterpolatesBetweenTheMiddlesOfPixels) {
    auto frame = std::make_shared<PixelFrame>();
    frame->columns = 2;
    frame->rows = 1;
    frame->bytes = QByteArray("\x00\x64", 2);
    const PixelFrame shown = scaled(frame, geometryOf(*frame, false, false, 0, 400));
    // Four screen columns cover one pixel. The middle of column 2 lies at 2.5 / 4 - 0.5 = 0.125
    // between the two pixel middles, which gives 12.5 of 100. Columns before the first middle or
    // after the last keep the edge value.
    const std::vector<int> expected{0, 0, 13, 38, 63, 88, 100, 100};  // 12.5, 37.5, ... round to even
    ASSERT_EQ(shown.columns, 8);
    for (int x = 0; x < 8; ++x) EXPECT_NEAR(shown.value(x, 0), expected[size_t(x)], 1) << x;
}

TEST(Picture, SmallZoomsPassOverNoPixel) {
    auto frame = std::make_shared<PixelFrame>();
    frame->columns = frame->rows = 100;
    frame->bytes = QByteArray(100 * 100, '\0');
    frame->bytes[57 * 100 + 33] = char(250);  // one bright speck
    const PixelFrame shown = scaled(frame, geometryOf(*frame, false, false, 0, 10));
    EXPECT_EQ(shown.value(3, 5), 2);  // 250 over 10 x 10 pixels, rounded to even
    int sum = 0;
    for (char byte : shown.bytes) sum += quint8(byte);
    // The speck at column 33, row 57 falls into the block (3, 5) alone; a share in a neighbouring
    // block would raise the sum.
    EXPECT_EQ(sum, 2);
}

TEST(Picture, FreeAnglesAddNoValuesOfTheirOwn) {
    const PixelFramePtr frame = noise<qint16>(40, 30, 1, 12, 100, 900);
    const ViewGeometry geometry = geometryOf(*frame, false, false, 30, 100);
    // 40 cos 30° + 30 sin 30° is 49.6 and 40 sin 30° + 30 cos 30° is 46.0, both rounded to whole
    // pixels.
    EXPECT_EQ(geometry.turnedSize(), QSize(50, 46));
    const PixelFrame shown = scaled(frame, geometry, BackgroundValue(*frame, 2));
    EXPECT_EQ(shown.value(0, 0), -2048);
    for (int y = 0; y < shown.rows; ++y)
        for (int x = 0; x < shown.columns; ++x) {
            const int value = shown.value(x, y);
            // A value between -2048 and 100 would mean that the background had been mixed into the
            // edge of the picture.
            EXPECT_TRUE(value == -2048 || (value >= 100 && value <= 900)) << x << " " << y << " " << value;
        }
    EXPECT_EQ(BackgroundValue(*frame, 1), 2047);
}

TEST(Picture, OnePixelFillsItsPlace) {
    const PixelFramePtr frame = noise<quint8>(1, 1, 1, 8, 77, 77);
    // With no neighbour to interpolate with, the single value must fill the 7 x 7 pixels.
    const PixelFrame shown = scaled(frame, geometryOf(*frame, false, false, 0, 700));
    EXPECT_EQ(shown.bytes, QByteArray(49, 77));
}

TEST(Filters, AgreeWithAPlainConvolution) {
    const PixelFramePtr frame = noise<qint16>(23, 70, 1, 12, -2048, 2047);
    const PixelFramePtr sharp = ApplyFilter(frame, Filter::Sharpen);
    for (int y = 0; y < frame->rows; ++y)
        for (int x = 0; x < frame->columns; ++x) {
            int expected = frame->value(x, y);
            if (x > 0 && y > 0 && x < frame->columns - 1 && y < frame->rows - 1) {
                // The loop below takes the middle pixel away once as well, so 16 times the pixel
                // less its eight neighbours remains. A pixel of 100 among neighbours of 90 gives
                // (1600 - 720) / 8 = 110. Pixels at the border lack neighbours and stay as they
                // are.
                int sum = 17 * expected;
                for (int dy : {-1, 0, 1})
                    for (int dx : {-1, 0, 1}) sum -= frame->value(x + dx, y + dy);
                // The result is cut to the 12 bits stored, not to the 16 allocated.
                expected = std::clamp(sum / 8, -2048, 2047);
            }
            ASSERT_EQ(sharp->value(x, y), expected) << x << " " << y;
        }
    EXPECT_TRUE(sharp->isSigned);
}

TEST(Filters, LeaveFlatPicturesAndTheSharedFrameAlone) {
    const PixelFramePtr flat = noise<quint8>(12, 12, 3, 8, 90, 90);
    for (int filter = 0; filter <= int(Filter::SlightlySoften); ++filter)
        EXPECT_EQ(ApplyFilter(flat, Filter(filter), 2)->bytes, flat->bytes) << filter;
    const PixelFramePtr frame = noise<quint16>(12, 12, 1, 12, 0, 4095);
    // Copies the bytes themselves. A plain QByteArray copy would share the frame's memory, and a
    // filter writing into it could go unnoticed.
    const QByteArray before(frame->bytes.constData(), frame->bytes.size());
    EXPECT_NE(ApplyFilter(frame, Filter::Blur)->bytes, before);
    EXPECT_EQ(frame->bytes, before);
    const PixelFramePtr narrow = noise<quint8>(2, 9, 1, 8, 0, 255);
    // Two columns have no inner pixel, so the very same frame comes back and not an equal copy.
    EXPECT_EQ(ApplyFilter(narrow, Filter::Blur), narrow);
}

TEST(Filters, LimitTheirPasses) {
    // Softening is limited to one pass, the low pass to 10 and sharpening to 50; a negative number
    // gives none.
    EXPECT_EQ(FilterPasses(Filter::Soften, 2), 1);
    EXPECT_EQ(FilterPasses(Filter::LowPass, 15), 10);
    EXPECT_EQ(FilterPasses(Filter::Sharpen, 3), 3);
    EXPECT_EQ(FilterPasses(Filter::Sharpen, 65535), 50);
    EXPECT_EQ(FilterPasses(Filter::HighPass, -1), 0);
}

TEST(DisplayedArea, FittedPicturesShowAllFourEdges) {
    // 1000 / 5120 is 19.5 percent and must be rounded down: at 20 percent the picture would be
    // 1024 high and lose an edge.
    EXPECT_EQ(FittedZoomPct({4096, 5120}, {1000, 1000}), 19);
    EXPECT_EQ(FittedZoomPct({512, 512}, {1024, 1024}), 200);
    // The window would allow 10240 percent; 2000 is the limit.
    EXPECT_EQ(FittedZoomPct({10, 10}, {1024, 1024}), 2000);
}

namespace {

ViewGeometry geometryOf(const Placement& placement, QSize client, bool flip = false, double degrees = 0) {
    ViewGeometry geometry;
    geometry.setImage({400, 600}, {}, {});
    geometry.setTurn(flip, false, degrees);
    // The placement is set once image, turn and client are known.
    geometry.setClient(client);
    geometry.setZoom(placement.zoomPct, placement.position);
    return geometry;
}

}  // namespace

TEST(DisplayedArea, ComesBackAsItWasRecorded) {
    const QSize client(700, 500);
    // At 200 percent the picture is 800 x 1200 and larger than the window, so the position decides
    // which part is seen.
    const Placement shown{false, 200, {-120, -350}};
    for (bool flip : {false, true})
        for (double degrees : {0, 90, 180, 270}) {
            const ViewGeometry geometry = geometryOf(shown, client, flip, degrees);
            const PRArea area = AreaOf(geometry, false);
            EXPECT_EQ(area.mode, PRArea::Magnify);
            const Placement back = PlaceArea(area, {}, geometry);
            EXPECT_FALSE(back.fit);
            EXPECT_EQ(back.zoomPct, 200);
            EXPECT_EQ(back.position, shown.position) << flip << degrees;
            EXPECT_TRUE(PlaceArea(AreaOf(geometry, true), shown, geometry).fit);

            // The same part of the image after a turn: its middle stays in the middle.
            const ViewGeometry turned = geometryOf(shown, client, !flip, degrees + 90);
            const Placement there = PlaceArea(area, {}, turned);
            const QPointF middle(client.width() / 2, client.height() / 2),
                looked = geometry.imageFromScreen(middle),
                found = geometryOf(there, client, !flip, degrees + 90).imageFromScreen(middle);
            // Positions are whole steps on the screen, so the middle may be off by one image
            // pixel.
            EXPECT_NEAR(found.x(), looked.x(), 1) << flip << degrees;
            EXPECT_NEAR(found.y(), looked.y(), 1) << flip << degrees;
        }
}

TEST(DisplayedArea, SurvivesDamagedStates) {
    const ViewGeometry geometry = geometryOf({}, {700, 500});
    PRArea area;
    area.mode = PRArea::Magnify;
    area.magnification = 1e9;
    EXPECT_EQ(PlaceArea(area, {}, geometry).zoomPct, 2000);
    area = {};
    area.topLeft = area.bottomRight = {50, 50};  // an empty area counts as none
    EXPECT_TRUE(PlaceArea(area, {}, geometry).fit);
}

TEST(DisplayedArea, AtFullSizeNothingRecordedMeansNoChange) {
    const Placement present{false, 100, {5, 5}};
    const ViewGeometry geometry = geometryOf(present, {700, 500});
    EXPECT_TRUE(PlaceArea({}, present, geometry).fit);
    // The last argument forbids fitting. The zoom stays at 100 and the 400 x 600 image is centred:
    // (700 - 400) / 2 = 150 and (500 - 600) / 2 = -50.
    const Placement kept = PlaceArea({}, present, geometry, false);
    EXPECT_FALSE(kept.fit);
    EXPECT_EQ(kept.position, QPointF(150, -50));
}

namespace {

LoadedImagePtr imageOf(int megabytes) {
    auto image = std::make_shared<LoadedImage>();
    auto frame = std::make_shared<PixelFrame>();
    frame->bytes = QByteArray(megabytes << 20, 'x');
    // Frame and picture are the same object, and the sizes expected below count its bytes once.
    image->frame = image->picture = frame;
    return image;
}

}  // namespace

TEST(ImageCache, MakesRoomForTheNewestAndKeepsItWhateverItsSize) {
    TdcmCacheList cache;
    cache.AddPixelPresentation({"first", 1}, imageOf(1));  // larger than the first budget
    EXPECT_TRUE(cache.HasPixelPresentation({"first", 1}));
    cache.SetMaxCacheInMB(5);
    // A budget below 10 MB is raised to 10.
    EXPECT_EQ(cache.MaxCacheInMB(), 10u);
    for (int frame = 1; frame <= 4; ++frame) cache.AddPixelPresentation({"a", frame}, imageOf(3));
    EXPECT_FALSE(cache.HasPixelPresentation({"first", 1}));
    EXPECT_FALSE(cache.HasPixelPresentation({"a", 1}));
    EXPECT_TRUE(cache.HasPixelPresentation({"a", 2}));
    // The fourth image would bring the total to 13 MB. The oldest entries go first: "first" leaves
    // 12, the first slice leaves 9, which fits.
    EXPECT_EQ(cache.Size(), 9u << 20);
    cache.AddPixelPresentation({"a", 2}, imageOf(1));  // replaces the former entry, and its size
    EXPECT_EQ(cache.Size(), 7u << 20);
    EXPECT_FALSE(cache.HasPixelPresentation({"A", 2}));  // names that differ in their case are two files
}

TEST(ImageCache, AFullCacheGivesUpScaledCopiesBeforeImages) {
    TdcmCacheList cache;
    cache.SetMaxCacheInMB(20);
    ViewStateKey state;
    const auto copy = [] {
        auto pixels = std::make_shared<ScaledPixels>();
        pixels->bytes = QByteArray(4 << 20, 'x');
        return pixels;
    };
    // The images need 15 of the 20 MB, which leaves room for one copy of 4 MB. Copies have to go
    // even when an image is older, so the slices all stay and just the last copy does.
    constexpr int Slices = 15;
    for (int frame = 1; frame <= Slices; ++frame) {
        cache.AddPixelPresentation({"a", frame}, imageOf(1));
        cache.AddFovBuffer({"a", frame}, state, copy());
    }
    for (int frame = 1; frame <= Slices; ++frame)
        EXPECT_TRUE(cache.HasPixelPresentation({"a", frame})) << frame;
    EXPECT_EQ(cache.GetFovBuffer({"a", 1}, state), nullptr);
    EXPECT_NE(cache.GetFovBuffer({"a", Slices}, state), nullptr);
    EXPECT_LE(cache.Size(), 20u << 20);
}

TEST(ImageCache, ScaledPixelsServeEveryWindowButNoOtherTurn) {
    TdcmCacheList cache;
    cache.SetMaxCacheInMB(10);
    const FrameKey key{"a", 1};
    ViewStateKey state;
    state.zoom = 2;
    auto pixels = std::make_shared<ScaledPixels>();
    cache.AddFovBuffer(key, state, pixels);
    EXPECT_EQ(cache.GetFovBuffer(key, state), pixels);
    ViewStateKey flipped = state;
    flipped.flipRight = true;
    EXPECT_EQ(cache.GetFovBuffer(key, flipped), nullptr);
    cache.DeletePresentation(key);
    // Scaled pixels go together with the entry they were made from, or a reloaded image could show
    // old ones.
    EXPECT_EQ(cache.GetFovBuffer(key, state), nullptr);
    // Deleting a key the cache has never seen must pass without an error.
    cache.DeletePresentation({"unknown", 1});
}
