/*
 * Checks the numbers that measurements show. A MeasurementScale picks the unit for the drawn
 * points from a calibration, the ultrasound regions or the pixel spacing; Completed then fills in
 * dependent points and the text. Measured takes mean, extremes, deviation and area from the pixels
 * of a region. The Norberg angle is tested as a group of parts that change together when one is
 * dragged.
 */
#include <gtest/gtest.h>

#include <QPolygonF>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "dicom/DcmHdrObj.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementStore.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/RegionStatistics.h"

namespace {

// The text stays empty, so whatever a test finds in it was put there by the code under test.
MeasurementEntry entryOf(Measurement kind, const QList<QPointF>& points, bool pointToLine = false) {
    MeasurementEntry entry;
    entry.sopUid = "1.2.3";
    entry.frame = 1;
    entry.kind = kind;
    entry.points = points;
    entry.pointToLine = pointToLine;
    return entry;
}

// Spacing is in millimetres per pixel, first between columns, then between rows.
DICOMdata imageOf(double across, double upright) {
    DICOMdata data;
    data.PixelSpacing = {across, upright, "x", "PixelSpacing"};
    data.PixelSpacingPresent = true;
    return data;
}

// Stands in a list for a point that the calculation has to set. Its value is (0, 0), which is also
// what remains when there is no such point.
const QPointF none;

TEST(MeasurementValues, CountInMillimetresOfTheImage) {
    // In the flat image a row counts half a millimetre. A line over 10 columns and 20 rows is thus
    // 10 mm by 10 mm, which makes 14.1 mm and an angle of 45 degrees instead of 63.
    const MeasurementScale square(imageOf(1, 1), {}), flat(imageOf(1, 0.5), {});
    const struct {
        const char* what;
        const MeasurementScale& scale;
        MeasurementEntry entry;
        // Ratios show the second length as a percentage of the first: 5 of 10 is 50.0%. A first
        // length of zero gives "-" instead of a division by zero. In the perpendicular case the
        // second line is 5.4 long as drawn, but counts 5.0 at a right angle to the base, hence
        // 25.0% of 20.
        const char* text;
    } cases[] = {
        {"distance", square, entryOf(Measurement::Distance, {{0, 0}, {3, 4}}), "5.0mm"},
        {"10 columns, 20 rows of half a millimetre", flat, entryOf(Measurement::Distance, {{5, 5}, {15, 25}}),
         "14.1mm"},
        {"a click", flat, entryOf(Measurement::Distance, {{5, 5}, {5, 5}}), "-"},
        {"angle of the same line to the horizontal", flat,
         entryOf(Measurement::Angle, {{0, 0}, {10, 0}, {15, 25}, {5, 5}, none}), "45.0°/135.0°"},
        {"parallel lines", square, entryOf(Measurement::Angle, {{0, 0}, {10, 10}, {20, 10}, {10, 0}, none}),
         "0.0°/180.0°"},
        {"interior angle", square,
         entryOf(Measurement::InteriorAngle, {{10, 0}, {0, 0}, {-10, 10}, none, none}), "135.0°"},
        {"Cobb angle", square,
         entryOf(Measurement::CobbAngle,
                 {{0, 0}, {10, 0}, {20, 20}, {10, 30}, none, none, none, none, none, none}),
         "45.0°/135.0°"},
        {"ratio", square, entryOf(Measurement::Ratio, {{0, 0}, {10, 0}, {0, 5}, {0, 0}}), "50.0%10.0/5.0"},
        {"ratio to nothing", square, entryOf(Measurement::Ratio, {{0, 0}, {0, 0}, {0, 5}, {0, 0}}), "-"},
        {"point to line", flat,
         entryOf(Measurement::Perpendicular, {{0, 10}, {10, 10}, none, {30, 30}, none}, true), "10.0mm"},
        {"perpendicular", square,
         entryOf(Measurement::Perpendicular, {{0, 0}, {20, 0}, {7, 10}, {5, 5}, none}), "25.0%20.0/5.0"},
    };
    for (const auto& c : cases) EXPECT_EQ(Completed(c.entry, c.scale).text.toStdString(), c.text) << c.what;
}

TEST(MeasurementValues, DependentPointsFollow) {
    const MeasurementScale scale(imageOf(1, 1), {});
    const auto angle =
        Completed(entryOf(Measurement::Angle, {{0, 0}, {10, 10}, {0, 20}, {5, 15}, none}), scale);
    // The first line is y = x, the second x + y = 20; prolonged, they meet at (10, 10).
    EXPECT_EQ(angle.points[4], QPoint(10, 10));
    const auto foot =
        Completed(entryOf(Measurement::Perpendicular, {{0, 0}, {10, 0}, none, {4, 20}, none}, true), scale);
    // The foot of (4, 20) on the level base is (4, 0). The fifth point lies beyond the base, on
    // the side away from the drawn point.
    EXPECT_EQ(foot.points[2], QPoint(4, 0));
    EXPECT_EQ(foot.points[4], QPoint(4, -10));
    const auto nearlyParallel =
        Completed(entryOf(Measurement::Angle, {{0, 0}, {3000, 0}, {3000, 101}, {0, 100}, none}), scale);
    // The second line falls one row in 3000 columns, so the lines would meet 300000 columns to the
    // left. Such a point is not set.
    EXPECT_EQ(nearlyParallel.points[4], none);
    const auto cobb =
        Completed(entryOf(Measurement::CobbAngle,
                          {{0, 0}, {10, 0}, {0, 20}, {10, 20}, none, none, none, none, none, none}),
                  scale);
    // The middles of the two lines are (5, 0) and (5, 20), and the last point lies halfway between
    // them. It must be found for parallel lines too.
    EXPECT_EQ(cobb.points[9], QPoint(5, 10));
}

TEST(MeasurementValues, CalibrationAndUltrasoundRegionsGoBeforeTheHeader) {
    const QList<QPointF> line{{10, 10}, {20, 10}};
    // Ten columns at the calibrated 2 mm make 20; the header's 0.5 mm would give 5.
    EXPECT_EQ(MeasurementScale(imageOf(0.5, 0.5), QPointF(2, 2)).For(line).Length(line[0], line[1]), 20);

    DICOMdata ultrasound = imageOf(0.5, 0.5);
    ultrasound.HasUSRegion = true;
    ultrasound.USRegion = {{QRect(0, 0, 100, 50), 0.1, -0.1, "mm"}, {QRect(0, 50, 100, 50), 0.2, 0.2, "mm"}};
    const MeasurementScale scale(ultrasound, {});
    // The line lies in the upper region, at 0.1 mm per column, so it is 1 mm long. The negative
    // step between rows must not disturb this.
    EXPECT_DOUBLE_EQ(scale.For(line).Length(line[0], line[1]), 1);
    // This line begins in one region and ends in the other. Neither spacing holds for the whole of
    // it, and the header's must not step in.
    EXPECT_EQ(scale.For({{10, 10}, {10, 90}}).name, "pxl");
    EXPECT_EQ(MeasurementScale(DICOMdata(), {}).For(line).name, "pxl");
}

TEST(MeasurementValues, ALineInACurveShowsBothDifferences) {
    TdcmHdrObj header;
    TdcmHdrObj* regions = header.AddSequence({0x0018, 0x6011});
    // Two regions of 200 columns by 100 rows lie one above the other. Both have time across, 0.005
    // s per column; upright the first has a speed and the second a depth in centimetres.
    for (const auto& [top, unit, step] : {std::tuple(0, "7", "-1.5"), std::tuple(100, "3", "0.02")}) {
        TdcmHdrObj& region = *regions->AddItem();
        const std::pair<int, QByteArray> elements[] = {
            {0x6018, "0"},     {0x601A, QByteArray::number(top)},
            {0x601C, "199"},   {0x601E, QByteArray::number(top + 99)},
            {0x6024, "4"},     {0x6026, unit},
            {0x602C, "0.005"}, {0x602E, step}};
        for (const auto& [element, value] : elements) region.AddTag(0x0018, element, value);
    }
    for (const std::optional<QPointF> calibration :
         {std::optional<QPointF>(), std::optional(QPointF(2, 2))}) {
        const MeasurementScale scale(imageOf(0.5, 0.5), calibration, &header);
        const auto textOf = [&](const QList<QPointF>& points) {
            return Completed(entryOf(Measurement::Distance, points), scale).text;
        };
        // 30 rows of 1.5 cm/s make 45.0, and 64 columns of 0.005 s make 0.32. The calibration
        // changes neither, as it is a length per pixel.
        EXPECT_EQ(textOf({{10, 50}, {74, 20}}), "45.0 cm/s, 0.32 s");
        // 50 rows of 0.02 cm are 1 cm, shown as 10.0 mm and without a sign, although the line runs
        // upwards.
        EXPECT_EQ(textOf({{74, 160}, {74, 110}}), "10.0 mm, 0.00 s");
        EXPECT_EQ(textOf({{10, 250}, {20, 250}}), calibration ? "20.0mm" : "5.0mm") << "beside them";
        // The axes have different units here, so no single unit could serve an angle or an area.
        EXPECT_EQ(scale.For({{10, 50}, {74, 20}}).name, "pxl") << "angles and areas";
    }
}

TEST(MeasurementValues, PixelsOfUnknownSizeKeepTheirProportion) {
    DICOMdata film;
    film.AspectRatio = {200, 100};  // twice as tall as wide
    const MeasurementScale scale(film, {});
    // The arm to (10, 5) goes 10 columns across and 5 rows down. As a row counts double, both are
    // equal and the angle is 45 degrees.
    EXPECT_EQ(
        Completed(entryOf(Measurement::InteriorAngle, {{10, 0}, {0, 0}, {10, 5}, none, none}), scale).text,
        QString::fromUtf8("45.0°"));
    const PixelUnit unit = scale.For({{0, 0}});
    EXPECT_EQ(unit.name, "pxl");
    EXPECT_EQ(unit.Length({0, 0}, {0, 10}), 2 * unit.Length({0, 0}, {10, 0})) << "what a calibration scales";
}

TEST(MeasurementValues, NorbergAngleFollowsItsHeads) {
    const MeasurementScale scale(imageOf(1, 1), {});
    const MeasurementKind& kind = *KindOfTool(int(Measurement::NorbergAngle));
    // Four clicks are the ends of two level diameters. They make four parts: the two heads, then
    // an angle for each side. The first head has its centre at (100, 100) and a radius of 20, so
    // its box runs from (80, 80) to (120, 120).
    QList<MeasurementEntry> parts = kind.Made(entryOf(Measurement::NorbergAngle, {}),
                                              {{80, 100}, {120, 100}, {280, 100}, {320, 100}}, scale);
    ASSERT_EQ(parts.size(), 4);
    EXPECT_EQ(parts[0].points, (QList<QPointF>{{80, 80}, {120, 120}}));
    for (int i : {2, 3}) {
        EXPECT_EQ(parts[i].text, "") << "nobody has placed the arm";
        // Rows count downwards, so a smaller y is higher up.
        EXPECT_LT(parts[i].points[3].y(), 100) << "upwards";
    }
    EXPECT_LT(parts[2].points[3].x(), 100) << "outwards";
    EXPECT_GT(parts[3].points[3].x(), 300);

    // Moves the arm of the left angle straight above its centre. The line to the other centre is
    // level, which gives 90 degrees, and placing the arm is what brings the text.
    kind.Drag(parts, 2, 3, parts[2].points[3], {100, 50}, scale);
    EXPECT_EQ(parts[2].text, QString::fromUtf8("90.0°"));
    // Moving the whole second head takes its centre to (300, 300). The line between the centres
    // now falls at 45 degrees, so the left angle grows to 135 without its arm being touched.
    kind.Drag(parts, 1, MeasurementHandle::Whole, {300, 100}, {300, 300}, scale);
    EXPECT_EQ(parts[2].text, QString::fromUtf8("135.0°"));
    EXPECT_EQ(parts[3].text, "") << "each side by itself";
    EXPECT_EQ(CopiedTo("1.2.4", 1, parts[2]).text, parts[2].text);
    EXPECT_EQ(parts[3].points[0], QPointF(300, 300));
}

// The expected values come from a decision for each single pixel, with Qt's polygons and the formula of the
// ellipse.
TEST(RegionStatistics, CountThePixelsWhoseMiddleLiesInside) {
    // The frame below has 24 columns and 18 rows. The second box begins left of and above it and
    // ends below it, so just the pixels that exist may count.
    const QList<QPointF> box{{3, 4}, {20, 15}}, beyond{{-6, -3}, {9, 40}};
    const struct {
        const char* what;
        Measurement kind;
        QList<QPointF> points;
    } regions[] = {
        {"rectangle", Measurement::Rectangle, box},
        {"rectangle drawn upwards, over the edge", Measurement::Rectangle, {beyond[1], beyond[0]}},
        {"ellipse", Measurement::Ellipse, box},
        {"ellipse over the edge", Measurement::Ellipse, beyond},
        {"triangle", Measurement::Polygon, {{2, 2}, {21, 8}, {9, 16}}},
        {"horseshoe",
         Measurement::Polygon,
         {{1, 1}, {22, 1}, {22, 17}, {15, 17}, {15, 6}, {8, 6}, {8, 17}, {1, 17}}},
        {"bow that crosses itself", Measurement::Polygon, {{0, 0}, {24, 17}, {24, 0}, {0, 17}}},
    };
    for (const auto& [bits, isSigned] : {std::pair(8, false), {16, false}, {16, true}}) {
        auto frame = std::make_shared<PixelFrame>();
        frame->columns = 24;
        frame->rows = 18;
        frame->bitsAllocated = frame->bitsStored = bits;
        frame->isSigned = isSigned;
        // The bytes vary from pixel to pixel, so that one pixel too many or too few is likely to
        // change the results.
        for (int i = 0; i < 24 * 18 * bits / 8; ++i) frame->bytes.append(char(i * i * 7 + i / 24));
        LoadedImage image;
        image.frame = frame;
        image.info.slope = 2;
        image.info.intercept = -100;
        for (const auto& region : regions) {
            // Corners may come in either order; normalized() makes width and height positive. For
            // polygons this rectangle is not used.
            const QRectF area = QRectF(region.points[0], region.points[1]).normalized();
            const auto inside = [&](QPointF at) {
                if (region.kind == Measurement::Rectangle) return area.contains(at);
                if (region.kind == Measurement::Polygon)
                    return QPolygonF(region.points).containsPoint(at, Qt::OddEvenFill);
                const QPointF way = at - area.center();
                // Width and height are whole diameters, so the edge of the ellipse lies at 0.5 and
                // not at 1.
                return std::hypot(way.x() / area.width(), way.y() / area.height()) <= 0.5;
            };
            std::vector<double> values;
            // Goes over the pixels of the frame alone and asks for their middles, half a pixel
            // from the corner. Values are compared after slope and intercept: a stored 60 counts
            // as 60 * 2 - 100 = 20.
            for (int y = 0; y < 18; ++y)
                for (int x = 0; x < 24; ++x)
                    if (inside({x + 0.5, y + 0.5})) values.push_back(frame->value(x, y) * 2 - 100);
            const double mean = std::accumulate(values.begin(), values.end(), 0.0) / double(values.size());
            double squares = 0;
            for (double value : values) squares += (value - mean) * (value - mean);

            const MeasurementEntry found = Measured(entryOf(region.kind, region.points), image);
            SCOPED_TRACE(testing::Message() << region.what << ", " << bits << (isSigned ? " signed" : ""));
            EXPECT_EQ(found.text.toDouble(), std::nearbyint(mean));
            EXPECT_EQ(found.minimum, *std::min_element(values.begin(), values.end()));
            EXPECT_EQ(found.maximum, *std::max_element(values.begin(), values.end()));
            // Divides by one less than the number of pixels, as for a sample. The tolerance leaves
            // room for a result rounded to one decimal.
            EXPECT_NEAR(found.deviation, std::sqrt(squares / double(values.size() - 1)), 0.051);
            if (region.kind == Measurement::Polygon) {
                // The image has no spacing, so the area of a polygon is its number of pixels.
                EXPECT_EQ(found.area, double(values.size()));
            }
        }
    }
}

TEST(RegionStatistics, NothingAndOnePixelHaveValuesToo) {
    auto frame = std::make_shared<PixelFrame>();
    frame->columns = frame->rows = 4;
    frame->bytes.fill(50, 16);
    LoadedImage image;
    image.frame = frame;
    // Both corners lie in the same column, so no pixel middle is inside. The mean must not be
    // divided by zero pixels.
    const MeasurementEntry nothing = Measured(entryOf(Measurement::Rectangle, {{2, 1}, {2, 3}}), image);
    EXPECT_EQ(nothing.text, "0");
    EXPECT_EQ(nothing.maximum, 0);
    const MeasurementEntry one = Measured(entryOf(Measurement::Ellipse, {{2, 1}, {3, 2}}), image);
    EXPECT_EQ(one.text, "50");
    // A deviation divided by the number of pixels less one would be 0 / 0 here; the expected
    // answer is 0.
    EXPECT_EQ(one.deviation, 0);
}

TEST(RegionStatistics, PaddingAroundACtIsNoTissue) {
    auto frame = std::make_shared<PixelFrame>();
    frame->columns = frame->rows = 4;
    frame->bitsAllocated = frame->bitsStored = 16;
    frame->isSigned = true;
    const std::array<qint16, 16> values{-3000, -3000, 40, 60, -3000, -3000, 40, 60,
                                        -3000, -3000, 40, 60, -3000, -3000, 40, 60};
    frame->bytes = QByteArray(reinterpret_cast<const char*>(values.data()), sizeof values);
    frame->lowest = 40;  // padding is left out
    frame->highest = 60;
    LoadedImage image;
    image.frame = frame;
    const MeasurementEntry all = entryOf(Measurement::Rectangle, {{0, 0}, {4, 4}});
    // Eight pixels of -3000, four of 40 and four of 60 add up to -23600, which over 16 pixels is
    // -1475.
    EXPECT_EQ(Measured(all, image).text, "-1475") << "other images measure what they declare";
    // This uid is the CT image class of the DICOM standard. With it the values below the frame's
    // lowest are left out, and the mean becomes 400 / 8 = 50.
    image.data.SopClassUID = "1.2.840.10008.5.1.4.1.1.2";
    const MeasurementEntry found = Measured(all, image);
    EXPECT_EQ(found.text, "50");
    EXPECT_EQ(found.minimum, 40);
    // The area stays that of the drawn region; padding is left out of the values, not of the size.
    EXPECT_EQ(found.area, 16);
    // Where a region holds nothing but padding, its values are used after all instead of an empty
    // result.
    EXPECT_EQ(Measured(entryOf(Measurement::Rectangle, {{0, 0}, {2, 2}}), image).text, "-3000");
}

TEST(MeasurementValues, OnlyWhatWasDrawnDecidesAboutTheUltrasoundRegion) {
    DICOMdata image;
    image.HasUSRegion = true;
    image.USRegion = {{QRect(0, 0, 50, 50), 0.5, 0.5, "mm"}};
    const MeasurementScale scale(image, {});
    // The base line prolonged meets the second one outside the region.
    const MeasurementEntry entry =
        Completed(entryOf(Measurement::Perpendicular, {{10, 40}, {20, 40}, {45, 10}, {45, 20}, none}), scale);
    EXPECT_EQ(UnitOf(entry, scale).name, "mm");
    const MeasurementEntry lines =
        Completed(entryOf(Measurement::Angle, {{10, 10}, {20, 11}, {20, 14}, {10, 14}, none}), scale);
    // The first line rises by 0.1 per column from 10 and reaches 14 at column 50, while the region
    // ends at column 49. A calculated point outside must not cost the line its millimetres.
    EXPECT_FALSE(image.USRegion[0].RegionRect.contains(lines.points[4].toPoint()));
    EXPECT_EQ(UnitOf(lines, scale).name, "mm");
    // Here the corner (20, 80) was drawn outside, so the region's spacing does not hold for the
    // polygon.
    EXPECT_EQ(UnitOf(entryOf(Measurement::Polygon, {{10, 10}, {20, 10}, {20, 80}}), scale).name, "pxl");
}

}  // namespace
