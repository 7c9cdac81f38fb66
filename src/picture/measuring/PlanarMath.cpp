/*
 * Calculates lengths, angles, crossings, distances and polygon tests in the image plane. Foot and
 * Intersections both rest on Intersection, and DistanceFromSegment leaves its middle case to
 * DistanceFromLine. Nothing is kept between calls; input without a direction gives an empty result
 * or a plain fallback instead of a division by zero.
 */
#include "picture/measuring/PlanarMath.h"

#include <cmath>

// An absolute limit, not scaled to the input. It is held against lengths and also against products
// of two lengths.
constexpr double nothing = 1e-8;

double TPlanarVect::Length() const {
    return std::hypot(X, Y);
}

TPlanarVect TPlanarVect::Normalized() const {
    const double length = Length();
    return length < nothing ? *this : *this * (1 / length);
}

TPlanarVect TPlanarVect::Rotated(double radians) const {
    const double c = std::cos(radians), s = std::sin(radians);
    return {X * c - Y * s, X * s + Y * c};
}

namespace PlanarMath {

double AngleBetween(TPlanarVect a, TPlanarVect b) {
    // The arc cosine is too coarse near 0 and 180 degrees.
    return a.Length() * b.Length() < nothing ? 0 : std::atan2(std::abs(a.Cross(b)), a.Dot(b));
}

std::optional<Crossing> Intersection(TPlanarVect p1, TPlanarVect p2, TPlanarVect p3, TPlanarVect p4) {
    const TPlanarVect a = p2 - p1, b = p4 - p3;
    const double cross = a.Cross(b);
    if (std::abs(cross) < nothing) return std::nullopt;
    const TPlanarVect between = p3 - p1;
    // For (0,0)-(4,0) and (1,-1)-(1,1) the cross product is 8, so the places are 2/8 = 0.25 and
    // 4/8 = 0.5, and the point is (1,0). Places outside 0 to 1 lie on the prolonged lines.
    const double onFirst = between.Cross(b) / cross, onSecond = between.Cross(a) / cross;
    return Crossing{p3 + b * onSecond, onFirst, onSecond};
}

std::optional<TPlanarVect> Foot(TPlanarVect p1, TPlanarVect p2, TPlanarVect p3) {
    const auto crossing = Intersection(p1, p2, p3, p3 + (p2 - p1).Perpendicular());
    return crossing ? std::optional(crossing->point) : std::nullopt;
}

double DistanceFromLine(TPlanarVect p1, TPlanarVect p2, TPlanarVect p3) {
    const TPlanarVect line = p2 - p1;
    // The small addend keeps the root above zero. When p1 equals p2 the result is therefore 0, not
    // the distance to that point.
    return std::abs(line.Cross(p3 - p1)) / std::sqrt(line.Dot(line) + nothing);
}

double DistanceFromSegment(TPlanarVect p1, TPlanarVect p2, TPlanarVect p3) {
    const TPlanarVect line = p2 - p1;
    const double place = line.Dot(p3 - p1), square = line.Dot(line);
    // Equal end points give 0 for both products and are caught here, before the line formula.
    if (place <= 0) return Distance(p1, p3);
    return place >= square ? Distance(p2, p3) : DistanceFromLine(p1, p2, p3);
}

std::optional<TPlanarVect> XAxisCrossing(TPlanarVect p, TPlanarVect q) {
    if (std::abs(q.Y - p.Y) < nothing) return std::nullopt;
    return TPlanarVect(q.X - q.Y * (q.X - p.X) / (q.Y - p.Y), 0);
}

double Area(const TPlanarPolygon& polygon) {
    if (polygon.size() < 3) return 0;
    double twice = 0;
    // Each edge adds its cross product, positive or negative by the sense of rotation, hence the
    // absolute value below.
    for (size_t i = 0; i < polygon.size(); ++i) twice += polygon[i].Cross(polygon[(i + 1) % polygon.size()]);
    return std::abs(twice) / 2;
}

bool Contains(const TPlanarPolygon& polygon, TPlanarVect point) {
    bool inside = false;
    // The last index wraps around for an empty polygon, but then the loop does not run.
    for (size_t i = 0, j = polygon.size() - 1; i < polygon.size(); j = i++) {
        const TPlanarVect a = polygon[i], b = polygon[j];
        // Skips edges that do not cross the height of the point, among them all horizontal ones,
        // so the division below never has a zero divisor. A corner at exactly this height counts
        // as below, which keeps two edges meeting there from being counted wrongly.
        if ((a.Y > point.Y) == (b.Y > point.Y)) continue;
        if (a.X + (point.Y - a.Y) * (b.X - a.X) / (b.Y - a.Y) >= point.X) inside = !inside;
    }
    return inside;
}

bool IsConvex(const TPlanarPolygon& polygon) {
    bool left = false, right = false;
    const size_t n = polygon.size();
    for (size_t i = 0; i < n; ++i) {
        const TPlanarVect corner = polygon[(i + 1) % n];
        const double turn = (corner - polygon[i]).Cross(polygon[(i + 2) % n] - corner);
        // Turns within the tolerance count for neither side, so corners on a straight edge do not
        // matter.
        left |= turn < -nothing;
        right |= turn > nothing;
    }
    return !(left && right);
}

TPlanarPolygon Transformed(const TPlanarPolygon& polygon, double radians, TPlanarVect by) {
    TPlanarPolygon result;
    for (TPlanarVect corner : polygon) result.push_back(corner.Rotated(radians) + by);
    return result;
}

std::vector<TPlanarVect> Intersections(const TPlanarPolygon& a, const TPlanarPolygon& b) {
    const auto within = [](double place) { return place >= 0 && place <= 1; };
    std::vector<TPlanarVect> points;
    for (size_t i = 0; i < a.size(); ++i)
        for (size_t j = 0; j < b.size(); ++j) {
            const auto crossing = Intersection(a[i], a[(i + 1) % a.size()], b[j], b[(j + 1) % b.size()]);
            // Both ends belong to an edge, so a crossing at a corner can be listed more than once.
            if (crossing && within(crossing->onFirst) && within(crossing->onSecond))
                points.push_back(crossing->point);
        }
    return points;
}

}  // namespace PlanarMath
