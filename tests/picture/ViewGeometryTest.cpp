/*
 * Checks how image pixels, the turned and zoomed picture on the screen and points in the patient
 * map to each other, and which letters stand at the picture's edges. A ViewGeometry gets an image
 * with its FrameInfo, then a turn, a client size and a zoom, and its answers are compared with
 * values worked out by hand. Tests that need a pixel shape or another zoom call the setters
 * themselves.
 */
#include <gtest/gtest.h>

#include "picture/ViewGeometry.h"

namespace {

// Rows run towards +x and columns towards +y, and the middle of the first pixel lies at (-100,
// -120, 35).
FrameInfo axial() {
    FrameInfo info;
    info.orientation = "1\\0\\0\\0\\1\\0";
    info.position = "-100\\-120\\35";
    info.pixelSpacing = "0.5\\0.5";
    return info;
}

ViewGeometry geometryOf(QSize size, const FrameInfo& info, bool right, bool down, double degrees) {
    ViewGeometry geometry;
    geometry.setImage(size, info, {});
    geometry.setTurn(right, down, degrees);
    geometry.setClient({1000, 800});
    geometry.setZoom(100, {0, 0});
    return geometry;
}

struct Turn {
    bool right, down;
    double degrees;
};
// Mirroring top to bottom equals mirroring left to right and turning by 180 degrees, so these
// eight cover every combination of mirroring and quarter turns.
const Turn eightPositions[] = {{false, false, 0},   {false, false, 90}, {false, false, 180},
                               {false, false, 270}, {true, false, 0},   {true, false, 90},
                               {true, false, 180},  {true, false, 270}};

QString textOf(const Turn& turn) {
    return QStringLiteral("right %1, down %2, %3 degrees").arg(turn.right).arg(turn.down).arg(turn.degrees);
}

}  // namespace

TEST(ViewGeometry, MirrorsFirstAndTurnsClockwiseAfterwards) {
    const ViewGeometry turned = geometryOf({400, 600}, axial(), false, false, 90);
    EXPECT_EQ(turned.turnedSize(), QSize(600, 400));
    // After the turn x is counted from the old lower edge: 600 - 80 = 520. Mirrored both ways
    // first, the point is (350, 520), which turns to (600 - 520, 350).
    EXPECT_EQ(turned.turnedFromImage({50, 80}), QPointF(520, 50));
    EXPECT_EQ(geometryOf({400, 600}, axial(), true, true, 90).turnedFromImage({50, 80}), QPointF(80, 350));
}

TEST(ViewGeometry, ScreenPointsLeadBackToTheirImagePoints) {
    TPixelSpacing shape;
    shape.X = 0.5;
    shape.Y = 1.3;
    for (const Turn& turn : eightPositions)
        for (double percent : {25.0, 100.0, 400.0}) {
            ViewGeometry geometry;
            geometry.setImage({311, 200}, axial(), shape);
            geometry.setTurn(turn.right, turn.down, turn.degrees);
            geometry.setZoom(percent, {-37, 12});
            // The fractions would be lost if either direction rounded to whole pixels.
            const QPointF back = geometry.imageFromScreen(geometry.screenFromImage({17.25, 180.5}));
            EXPECT_NEAR(back.x(), 17.25, 1e-6) << qPrintable(textOf(turn)) << " at " << percent;
            EXPECT_NEAR(back.y(), 180.5, 1e-6) << qPrintable(textOf(turn)) << " at " << percent;
        }
}

TEST(ViewGeometry, ShowsPixelsInTheirTrueProportion) {
    TPixelSpacing shape;
    shape.X = 1;
    shape.Y = 2;
    ViewGeometry geometry;
    geometry.setImage({100, 100}, axial(), shape);
    EXPECT_EQ(geometry.turnedSize(), QSize(100, 200));
    geometry.setTurn(false, false, 90);
    EXPECT_EQ(geometry.turnedSize(), QSize(200, 100));
    shape.Y = 1.005;  // nobody sees half a percent, and a picture that is not scaled is sharper
    geometry.setImage({100, 100}, axial(), shape);
    EXPECT_EQ(geometry.turnedSize(), QSize(100, 100));
}

TEST(ViewGeometry, MapsPatientPointsThroughTheMiddleOfPixels) {
    FrameInfo oblique = axial();
    oblique.orientation = "0.8\\0.6\\0\\0\\0\\-1";
    oblique.pixelSpacing = "2\\0.5";  // between rows first
    const ViewGeometry geometry = geometryOf({256, 256}, oblique, false, false, 0);
    // This is the middle of column 10 in row 4, ten steps of 0.5 and four of 2 from the middle of
    // the first pixel, which gives (-96, -117, 27).
    const auto place = geometry.patientFromImage({10.5, 4.5});
    ASSERT_TRUE(place);
    EXPECT_NEAR(place->x, -100 + 0.8 * 0.5 * 10, 1e-9);
    EXPECT_NEAR(place->y, -120 + 0.6 * 0.5 * 10, 1e-9);
    EXPECT_NEAR(place->z, 35 - 2 * 4, 1e-9);

    // The cross product of the row and column directions. A step of 7 along it must leave the
    // image point alone and come back as a positive distance.
    const Vec3 normal{-0.6, 0.8, 0};
    const auto back = geometry.imageFromPatient(*place + normal * 7);
    ASSERT_TRUE(back);
    EXPECT_NEAR(back->image.x(), 10.5, 1e-9);
    EXPECT_NEAR(back->image.y(), 4.5, 1e-9);
    EXPECT_NEAR(back->distance, 7, 1e-9);
}

TEST(ViewGeometry, HasNoPatientPointsWithoutGeometry) {
    // No text, five numbers instead of six, rows parallel to columns, and a letter in place of a
    // number: none of them defines a plane.
    for (const QString& damaged : {QString(), QStringLiteral("1\\0\\0\\0\\1"),
                                   QStringLiteral("1\\0\\0\\1\\0\\0"), QStringLiteral("a\\0\\0\\0\\1\\0")}) {
        FrameInfo info = axial();
        info.orientation = damaged;
        EXPECT_FALSE(geometryOf({10, 10}, info, false, false, 0).patientFromImage({1, 1}))
            << qPrintable(damaged);
    }
    FrameInfo info = axial();
    info.pixelSpacing = "0\\0.5";
    EXPECT_FALSE(geometryOf({10, 10}, info, false, false, 0).imageFromPatient({1, 1, 1}));
}

TEST(ViewGeometry, NamesTheEdgesOfAnAxialImage) {
    struct {
        Turn turn;
        const char *left, *top;
    } const cases[] = {
        {{false, false, 0}, "R", "A"},   {{false, false, 90}, "P", "R"}, {{false, false, 180}, "L", "P"},
        {{false, false, 270}, "A", "L"}, {{true, false, 0}, "L", "A"},   {{true, false, 90}, "P", "L"},
        {{true, false, 180}, "R", "P"},  {{true, false, 270}, "A", "R"}, {{false, true, 0}, "R", "P"},
    };
    for (const auto& c : cases) {
        // A clockwise quarter turn brings the lower edge to the left and the left edge to the top.
        // Mirrored first, the image has L at the left and P below, so the turn gives P and L;
        // turning first would give A and R.
        const ViewGeometry geometry =
            geometryOf({400, 600}, axial(), c.turn.right, c.turn.down, c.turn.degrees);
        const auto fromAxes = geometry.edgeLetters("");
        EXPECT_EQ(fromAxes.first, c.left) << qPrintable(textOf(c.turn));
        EXPECT_EQ(fromAxes.second, c.top) << qPrintable(textOf(c.turn));
        // Patient Orientation names where rows and columns lead.
        EXPECT_EQ(geometry.edgeLetters("L\\P"), fromAxes) << qPrintable(textOf(c.turn));
    }
}

TEST(ViewGeometry, AnimalsHaveCodesOfTheirOwn) {
    const struct {
        // The left and top edges get the opposites of the two codes; once mirrored, the left edge
        // shows the first code itself. The second code can decide how the first is read: R beside
        // D has the opposite CD, and D beside DI gets no letter.
        const char *orientation, *left, *top, *flippedLeft;
    } cases[] = {{"CD\\V", "CR", "D", "CD"},      {"LE\\CD", "RT", "CR", "LE"}, {"R\\D", "CD", "V", "R"},
                 {"M\\DI", "L", "PR", "M"},       {"D\\DI", "", "PR", "D"},     {"PA\\DI", "D", "PR", "PA"},
                 {"DLE\\CD", "VRT", "CR", "DLE"}, {"L\\F", "R", "H", "L"},      {"PR\\L", "AL", "R", "PR"}};
    for (const auto& c : cases) {
        const auto letters = geometryOf({400, 600}, {}, false, false, 0).edgeLetters(c.orientation);
        EXPECT_EQ(letters.first, c.left) << c.orientation;
        EXPECT_EQ(letters.second, c.top) << c.orientation;
        EXPECT_EQ(geometryOf({400, 600}, {}, true, false, 0).edgeLetters(c.orientation).first, c.flippedLeft);
    }
    // The third value changes the reading. PR\L alone is taken as P with R, whose opposite is AL;
    // here PR is one code with the opposite DI.
    EXPECT_EQ(geometryOf({400, 600}, {}, false, false, 0).edgeLetters("PR\\L\\QUADRUPED"),
              std::pair(QString("DI"), QString("M")));
}

TEST(ViewGeometry, LettersBeginWithTheStrongestDirection) {
    EXPECT_EQ(DirectionLetters({0.9, 0.3, 0.1}), "LPH");
    EXPECT_EQ(DirectionLetters({-0.1, -0.3, -0.9}), "FAR");
    EXPECT_EQ(DirectionLetters({0.7, 0.7, 0}), "");
    EXPECT_EQ(geometryOf({100, 100}, axial(), false, false, 30).edgeLetters("L\\P").first, "");
    // At 30 degrees the left edge points by 0.87 to R and by 0.5 to P. The axes can name such a
    // mixture, while the Patient Orientation text above gives nothing.
    EXPECT_EQ(geometryOf({100, 100}, axial(), false, false, 30).edgeLetters("").first, "RP");
}

TEST(ViewGeometry, AStraightenedRadiographKeepsItsLetters) {
    // Up to 25 degrees from a quarter turn, the letters of that turn hold: 65 counts as 90, while
    // 26 and 64 are too far from both 0 and 90.
    const struct {
        double degrees;
        const char *left, *top;
    } cases[] = {{5, "R", "H"}, {-5, "R", "H"}, {25, "R", "H"}, {26, "", ""},
                 {64, "", ""},  {65, "F", "R"}, {95, "F", "R"}, {185, "L", "F"}};
    for (const auto& c : cases)
        EXPECT_EQ(geometryOf({400, 600}, {}, false, false, c.degrees).edgeLetters("L\\F"),
                  std::pair(QString(c.left), QString(c.top)))
            << c.degrees;
}

TEST(ViewGeometry, KnowsTheVisiblePart) {
    ViewGeometry geometry = geometryOf({400, 600}, axial(), false, false, 0);
    geometry.setZoom(200, {-100, 50});
    // The client is 1000 x 800. The picture begins 100 left of it, so column 100 / 2 = 50 comes
    // first and 700 / 2 = 350 columns show; below y = 50 there is room for 750 / 2 = 375 rows.
    EXPECT_EQ(geometry.fov(), QRect(50, 0, 350, 375));
    EXPECT_EQ(geometry.pictureRect(), QRect(-100, 50, 800, 1200));
    EXPECT_EQ(geometry.pixelAt({0, 50}), QPoint(50, 0));
    EXPECT_EQ(geometry.pixelAt({0, 49}), std::nullopt);
    geometry.setZoom(200, {2000, 0});
    EXPECT_TRUE(geometry.fov().isEmpty());
}
