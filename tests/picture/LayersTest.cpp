// Looks for texts, marks and shutters in the painted picture.

#include <gtest/gtest.h>

#include <numbers>

#include "dicom/DcmHdrObj.h"
#include "picture/DisplayState.h"
#include "picture/NoPicture.h"
#include "picture/RenderView.h"
#include "picture/ViewGeometry.h"
#include "picture/ViewMarks.h"
#include "picture/measuring/Measurement.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

struct Layers : testing::Test {
    // Writes the phantom under a path named by its series and opens the first file. The window
    // lies far below the pixel values, so black in a picture means covered or outside the image.
    ViewState Open(const Phantom& phantom) {
        ViewState state = StateOfFile({phantom.write(installation.path(phantom.seriesUid))[0], 1});
        state.grey.width = 2;  // white all over
        state.grey.center = -30000;
        return state;
    }
    TestInstallation installation;
};

/// The middle of all pixels that are not black.
QPointF MiddleOf(const QImage& picture) {
    // Adding 0.5 counts each pixel at its centre, so a lone pixel at 3, 4 gives 3.5, 4.5. Red
    // values up to 100 count as black, which leaves out faint smoothed edges. No real middle is
    // negative, so -1, -1 can stand for a picture with nothing bright in it.
    QPointF sum;
    int count = 0;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (qRed(picture.pixel(x, y)) > 100) {
                sum += QPointF(x + 0.5, y + 0.5);
                ++count;
            }
    return count ? sum / count : QPointF(-1, -1);
}

constexpr double quarters[] = {0, 90, 180, 270};

}  // namespace

// A shutter leaves a white shape on black, so the middle of the white is compared with the known
// middle of the shape, for four turns with and without a flip. The image is wider than tall and
// the shapes lie off its centre, so swapped rows and columns would show.
TEST_F(Layers, ShuttersLeaveWhatTheyFrameInEveryPosition) {
    Phantom ct(Phantom::CT);
    ct.columns = 400;
    ct.rows = 300;
    ct.columnSpacing = ct.rowSpacing = 1;
    ViewState state = Open(ct);
    const struct {
        const char* shape;
        QPointF middle;
    } cases[] = {{"CIRCULAR", {300, 100}}, {"RECTANGULAR", {75, 200}}, {"POLYGONAL", {320, 220}}};
    state.data.ShutterCircleCenter = {300, 100};  // row 100, column 300
    state.data.ShutterCircleRadius = 40;
    state.data.ShutterRect.setCoords(50, 180, 100, 220);
    state.data.ShutterPolygon = {{300, 220}, {320, 190}, {340, 220}, {320, 250}};
    for (const auto& c : cases)
        for (bool flip : {false, true})
            for (double angle : quarters) {
                state.data.ShutterShape = c.shape;
                state.flipRight = flip;
                state.angle = angle;
                const QImage picture = RenderView(state, {}, ViewLayer::Picture | ViewLayer::Shutters);
                const QPointF found = MiddleOf(picture),
                              expected = PixelGeometryOf(state).screenFromImage(c.middle);
                EXPECT_NEAR(found.x(), expected.x(), 1) << c.shape << flip << angle;
                EXPECT_NEAR(found.y(), expected.y(), 1) << c.shape << flip << angle;
            }
    // The circle covers columns 260 to 340 and the rectangle 50 to 100. Only what lies within both
    // stays visible, so the picture is black all over.
    state.data.ShutterShape = "RECTANGULAR\\CIRCULAR";
    EXPECT_EQ(MiddleOf(RenderView(state, {}, ViewLayer::Picture | ViewLayer::Shutters)), QPointF(-1, -1))
        << "both hold, and they have nothing in common";
}

// A pixel is 0.5 wide and 1 tall, so 48 rows need the height of 96 columns and the result is 64 x
// 96.
TEST_F(Layers, WholePicturesAreAsTallAndWideAsThePatient) {
    Phantom mr(Phantom::MR);  // 64 x 48
    mr.columnSpacing = 0.5;
    mr.rowSpacing = 1;
    ViewState state = Open(mr);
    // White, except the first pixel and the area beside the picture.
    state.grey.width = state.grey.center = 1;
    // Turning may enlarge the picture, but the white area keeps its 64 * 96 = 6144 pixels. The
    // tolerance covers slanted edges and the black first pixel.
    for (double angle : {0, 90, 30}) {
        state.angle = angle;
        const QImage picture = RenderWhole(state, ViewLayer::Picture).convertToFormat(QImage::Format_RGB32);
        if (angle == 0) {
            EXPECT_EQ(picture.size(), QSize(64, 96));
        }
        // RGB32 has four bytes per pixel and no padding between lines, so all pixels can be
        // counted as one array.
        const auto* pixels = reinterpret_cast<const QRgb*>(picture.constBits());
        const auto white = std::count_if(pixels, pixels + picture.sizeInBytes() / 4,
                                         [](QRgb pixel) { return qRed(pixel) > 100; });
        EXPECT_NEAR(white, 64 * 96, 100) << angle;
    }
    state.angle = 0;
    state.shape.Y = 1e6;  // a damaged header can give such a value
    EXPECT_LE(RenderWhole(state, ViewLayer::Picture).height(), 16384);
}

TEST_F(Layers, WhatTheReaderHasCoveredStaysCovered) {
    Phantom ct(Phantom::CT);
    ct.columns = 400;
    ct.rows = 300;
    ct.columnSpacing = ct.rowSpacing = 1;
    ViewState state = Open(ct);
    MeasurementEntry shutter;
    shutter.kind = Measurement::Shutter;
    shutter.points = {{50, 180}, {100, 220}};
    auto marks = std::make_shared<ViewMarks>();
    marks->entries = {{1, shutter}};
    state.marks = marks;
    state.data.ShutterShape = "RECTANGULAR";
    state.data.ShutterRect.setCoords(200, 10, 220, 20);
    // The two shutters have nothing in common. Were both applied, nothing would be left; were
    // neither, the middle would be that of the image, 200, 150. Only the reader's shutter alone
    // gives 75, 200.
    state.showShutters = false;  // hides the file's shutters only
    for (double angle : {0.0, 90.0, 33.0}) {
        state.angle = angle;
        const QImage picture = RenderView(state, {}, ViewLayer::Picture | ViewLayer::Shutters);
        const QPointF found = MiddleOf(picture), expected = PixelGeometryOf(state).screenFromImage({75, 200});
        EXPECT_NEAR(found.x(), expected.x(), 1) << angle;
        EXPECT_NEAR(found.y(), expected.y(), 1) << angle;
    }
}

TEST_F(Layers, WhatHasNoPictureSaysWhy) {
    const auto reasonOf = [&](const char* sopClass, TTagArray pixels) {
        TdcmHdrObj object;
        object.AddTag(0x0008, 0x0016, sopClass);
        object.AddTag(0x0028, 0x0010, "1");
        object.AddTag(0x0028, 0x0011, "2");
        // A tag with group 0 stands for an object without pixel data. Eight bytes are two floats,
        // which fits 1 row and 2 columns.
        if (pixels.Group) object.AddTag(pixels, QByteArray(8, '\0'), "OF");
        const QString file = installation.path("object.dcm");
        object.SetWriteWithPreamble(true);
        EXPECT_TRUE(object.WriteDCMHeader(file, true));
        return WhyNoPicture(*StateOfFile({file, 1}).image);
    };
    EXPECT_TRUE(reasonOf("1.2.840.10008.5.1.4.1.1.30", {0x7FE0, 0x0008}).contains("floating-point"));
    EXPECT_TRUE(reasonOf("1.2.840.10008.5.1.4.1.1.88.59", {}).contains("KeyObjectSelection"));
    EXPECT_TRUE(WhyNoPicture(*StateOfFile({installation.path("gone.dcm"), 1}).image).contains("exist"));
    EXPECT_EQ(WhyNoPicture(*Open(Phantom(Phantom::CT)).image), "");
}

TEST_F(Layers, ScoutLinesStandWhereTheOtherImageCuts) {
    Phantom axial(Phantom::CT), sagittal(Phantom::CT);
    axial.columns = 300;
    axial.rows = 200;
    axial.columnSpacing = axial.rowSpacing = 1;
    axial.origin = {0, 0, 0};
    sagittal.frameOfReferenceUid = axial.frameOfReferenceUid;
    sagittal.columns = sagittal.rows = 200;
    sagittal.columnSpacing = sagittal.rowSpacing = 1;
    // This plane stands at x = 70 and its 200 columns run along y, so it cuts the axial image
    // along column 70. The centre of that column is 70.5 in image coordinates, and the middle of
    // the line is at 100.
    sagittal.origin = {70, 0, 100};
    sagittal.rowDirection = {0, 1, 0};
    sagittal.columnDirection = {0, 0, -1};
    ViewState state = Open(axial);
    auto marks = std::make_shared<ViewMarks>();
    marks->pilot = ScoutPilot(Open(sagittal).data);
    marks->scoutMode = slPlaneIntersection;
    // The state shares this object, so later changes to marks show in the next picture without
    // another assignment.
    state.marks = marks;
    for (bool flip : {false, true})
        for (double angle : quarters) {
            state.flipRight = flip;
            state.angle = angle;
            const QPointF found = MiddleOf(RenderView(state, {}, ViewLayer::Drawings)),
                          expected = PixelGeometryOf(state).screenFromImage({70.5, 100});
            EXPECT_NEAR(found.x(), expected.x(), 1) << flip << angle;
            EXPECT_NEAR(found.y(), expected.y(), 1) << flip << angle;
        }
    state.angle = 20;
    EXPECT_NE(MiddleOf(RenderView(state, {}, ViewLayer::Drawings)), QPointF(-1, -1)) << "turned freely";
    state.angle = 0;
    // The smaller image lies beside this one. It is drawn when the two are at an angle, not when they are
    // nearly parallel.
    marks->scoutMode = slPlaneProjection;
    sagittal.columns = sagittal.rows = 100;
    sagittal.origin = {70, 50, 0};
    sagittal.rowDirection = {1, 0, 0};
    const auto isDrawn = [&](double degrees) {
        // At 0 degrees the second image is parallel to the axial one; more degrees tip its columns
        // out of that plane. The limit lies somewhere between 27 and 40.
        sagittal.columnDirection = {0, std::cos(degrees * std::numbers::pi / 180),
                                    std::sin(degrees * std::numbers::pi / 180)};
        marks->pilot = ScoutPilot(Open(sagittal).data);
        return MiddleOf(RenderView(state, {}, ViewLayer::Drawings)) != QPointF(-1, -1);
    };
    EXPECT_FALSE(isDrawn(0));
    EXPECT_FALSE(isDrawn(27));
    EXPECT_TRUE(isDrawn(40));
    // The pilot is still the one at 40 degrees that was just drawn, so only the changed identifier
    // can keep the lines away.
    marks->pilot->frameOfReferenceUid += "1";
    EXPECT_EQ(MiddleOf(RenderView(state, {}, ViewLayer::Drawings)), QPointF(-1, -1))
        << "another patient's space";
}
