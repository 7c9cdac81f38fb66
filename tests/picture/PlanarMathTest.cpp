/*
 * Checks plane geometry on small figures whose answers can be worked out by hand, first with free
 * functions on vectors, lines and polygons, then with the line and polygon objects used for
 * measuring. Questions without an answer give an empty result. Degenerate input, such as a zero
 * vector or a line of one point, must give a defined result and not NaN.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "picture/measuring/MeasuredLine.h"
#include "picture/measuring/PlanarMath.h"
#include "picture/measuring/PolyAnno.h"

namespace {

using namespace PlanarMath;
constexpr double pi = std::numbers::pi;

TEST(PlanarMath, AnglesStayNumbersForParallelVectors) {
    // The tenths are chosen for their rounding: a cosine of parallel vectors can come out just
    // above 1, where std::acos gives NaN, and EXPECT_NEAR fails on NaN.
    const struct {
        TPlanarVect a, b;
        double angle;
    } cases[] = {
        {{1, 0}, {0, 2}, pi / 2}, {{0.1, 0.3}, {0.2, 0.6}, 0}, {{0.1, 0.3}, {-0.3, -0.9}, pi},
        {{1, 1}, {1, 0}, pi / 4}, {{0, 0}, {1, 0}, 0},         {{1, 0}, {-1, std::sqrt(3.0)}, 2 * pi / 3},
    };
    for (const auto& c : cases) EXPECT_NEAR(AngleBetween(c.a, c.b), c.angle, 1e-7) << c.a.X << ' ' << c.a.Y;
}

TEST(PlanarMath, LinesMeetOnceOrNever) {
    const auto crossing = Intersection({0, 0}, {10, 10}, {0, 10}, {5, 5});
    ASSERT_TRUE(crossing);
    EXPECT_NEAR(crossing->point.X, 5, 1e-9);
    // Fractions of the way along each line: (5, 5) is halfway along the first and the very end of
    // the second.
    EXPECT_NEAR(crossing->onFirst, 0.5, 1e-9);
    EXPECT_NEAR(crossing->onSecond, 1, 1e-9);
    EXPECT_FALSE(Intersection({0, 0}, {10, 10}, {0, 1}, {10, 11}));
    EXPECT_FALSE(Foot({3, 3}, {3, 3}, {0, 0}));
    EXPECT_EQ(QPointF(*Foot({0, 0}, {10, 0}, {4, 7})).toPoint(), QPoint(4, 0));
}

TEST(PlanarMath, DistancesFromLineAndSegment) {
    EXPECT_NEAR(DistanceFromLine({0, 0}, {10, 0}, {20, 3}), 3, 1e-6);
    // The nearest point is the end (10, 0), 3 across and 4 up; the endless line would give 4.
    EXPECT_NEAR(DistanceFromSegment({0, 0}, {10, 0}, {13, 4}), 5, 1e-6);
    EXPECT_NEAR(DistanceFromSegment({0, 0}, {10, 0}, {5, 4}), 4, 1e-6);
}

TEST(PlanarMath, PolygonsCountTheirClosingEdge) {
    const TPlanarPolygon arrow{{0, 0}, {10, 0}, {10, 10}, {5, 5}, {0, 10}};
    // The square's 100 less the notch, 10 * 5 / 2 = 25.
    EXPECT_DOUBLE_EQ(Area(arrow), 75);
    EXPECT_FALSE(IsConvex(arrow));
    EXPECT_TRUE(IsConvex({{0, 0}, {4, 0}, {4, 4}, {0, 4}}));
    // Level with the notch's tip (5, 5), so a ray along this row runs exactly through a corner.
    EXPECT_TRUE(Contains(arrow, {1, 5}));
    EXPECT_FALSE(Contains(arrow, {5, 8}));
    EXPECT_DOUBLE_EQ(Area({{0, 0}, {4, 0}}), 0);
}

TEST(PlanarMath, PolygonsMeetWhereTheirEdgesCross) {
    const TPlanarPolygon square{{0, 0}, {4, 0}, {4, 4}, {0, 4}};
    const auto points = Intersections(square, Transformed(square, 0, {2, 2}));
    ASSERT_EQ(points.size(), 2u);
    EXPECT_EQ(QPointF(points[0]).toPoint(), QPoint(4, 2));
    EXPECT_EQ(QPointF(points[1]).toPoint(), QPoint(2, 4));
    // Turned first, then shifted: (4, 0) becomes (0, 4) and then (1, 4).
    EXPECT_EQ(QPointF(Transformed(square, pi / 2, {1, 0})[1]).toPoint(), QPoint(1, 4));
    EXPECT_EQ(QPointF(*XAxisCrossing({0, 2}, {4, -2})).toPoint(), QPoint(2, 0));
    EXPECT_FALSE(XAxisCrossing({0, 2}, {4, 2}));
}

TEST(MeasuredLine, LengthAngleAndMeetingPoint) {
    const TLine line({0, 0}, {10, 10}), flat({0, 0}, {10, 0}, {1, 0.5, "mm"});
    EXPECT_EQ(line.IntersectionAngle(line), 0);
    EXPECT_NEAR(line.IntersectionAngle(TLine({5, 5}, {0, 0})), 180, 1e-6) << "the other way";
    // A spacing of 0.5 halves the 20 rows, which leaves (10, 10).
    EXPECT_NEAR(flat.IntersectionAngle(TLine({0, 0}, {10, 20})), 45, 1e-6) << "by its own spacing";
    EXPECT_FALSE(line.IntersectionPoint(TLine({1, 0}, {11, 10})));
    // They would meet at x = -20000.
    EXPECT_FALSE(TLine({0, 0}, {4000, 0}).IntersectionPoint(TLine({0, 5}, {4000, 6}))) << "far away";
    EXPECT_EQ(line.IntersectionPoint(TLine({0, 8}, {8, 0})), QPoint(4, 4));
    const TLine click({3, 3}, {3, 3});
    EXPECT_EQ(click.Length(), 0);
    EXPECT_EQ(click.IntersectionAngle(line), 0);
}

TEST(PolyAnno, ClosesNearItsFirstPoint) {
    TPolyAnno polygon;
    polygon.AddPoint(0, 0);
    polygon.AddPoint(50, 0);
    polygon.AddPoint(7, 7);
    EXPECT_FALSE(polygon.IsOpen());
    EXPECT_EQ(polygon.GetPointCount(), 1);
    EXPECT_FALSE(polygon.AddPoint(9, 9));

    TPolyAnno stored;
    // Corners only 4 apart are nearer than the (7, 7) that closed the polygon above, so 0 is
    // passed to keep the four of them.
    for (QPoint p : {QPoint(0, 0), QPoint(4, 0), QPoint(4, 4), QPoint(0, 4)})
        stored.AddPoint(p.x(), p.y(), 0);
    stored.SetAIifNearPolyPoint(9, 0);
    EXPECT_EQ(stored.ActiveIndex(), -1);
    stored.ClosePolygon();
    EXPECT_EQ(stored.GetPointCount(), 4);
    EXPECT_EQ(stored.GetCenterPoint(), QPoint(2, 2));
    EXPECT_TRUE(stored.PointInPoly({2, 2}));
}

}  // namespace
