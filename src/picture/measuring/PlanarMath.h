#pragma once

#include <QPointF>
#include <optional>
#include <vector>

/// A point or a vector in the image plane.
struct TPlanarVect {
    double X = 0, Y = 0;

    TPlanarVect() = default;
    TPlanarVect(double x, double y) : X(x), Y(y) {}
    TPlanarVect(QPointF p) : X(p.x()), Y(p.y()) {}
    operator QPointF() const { return {X, Y}; }

    bool operator==(const TPlanarVect&) const = default;
    TPlanarVect operator+(TPlanarVect b) const { return {X + b.X, Y + b.Y}; }
    TPlanarVect operator-(TPlanarVect b) const { return {X - b.X, Y - b.Y}; }
    TPlanarVect operator-() const { return {-X, -Y}; }
    TPlanarVect operator*(double k) const { return {X * k, Y * k}; }

    double Length() const;
    TPlanarVect Normalized() const;  ///< unchanged when it has no length
    TPlanarVect Perpendicular() const { return {-Y, X}; }
    TPlanarVect Rotated(double radians) const;
    double Dot(TPlanarVect b) const { return X * b.X + Y * b.Y; }
    double Cross(TPlanarVect b) const { return X * b.Y - Y * b.X; }
};
using TPlanarPolygon = std::vector<TPlanarVect>;

/// Lines and polygons in the image plane. What is shorter than 1e-8 counts as nothing.
namespace PlanarMath {

double AngleBetween(TPlanarVect a, TPlanarVect b);  ///< radians, 0 to pi; 0 when one has no length
inline double Distance(TPlanarVect a, TPlanarVect b) {
    return (a - b).Length();
}
inline TPlanarVect Interpolate(TPlanarVect p, TPlanarVect q, double t) {
    return p + (q - p) * t;
}

/// A crossing of two lines, with its place on each: 0 at the first point, 1 at the second.
struct Crossing {
    TPlanarVect point;
    double onFirst = 0, onSecond = 0;
};
/// Where two lines cross; nothing for parallel ones.
std::optional<Crossing> Intersection(TPlanarVect p1, TPlanarVect p2, TPlanarVect p3, TPlanarVect p4);
/// Where the perpendicular from p3 meets the line; nothing when the line has no length.
std::optional<TPlanarVect> Foot(TPlanarVect p1, TPlanarVect p2, TPlanarVect p3);
double DistanceFromLine(TPlanarVect p1, TPlanarVect p2, TPlanarVect p3);
double DistanceFromSegment(TPlanarVect p1, TPlanarVect p2, TPlanarVect p3);
/// Where a line meets the x-axis; nothing when it runs along it.
std::optional<TPlanarVect> XAxisCrossing(TPlanarVect p, TPlanarVect q);

double Area(const TPlanarPolygon& polygon);  ///< the closing edge counts; 0 for fewer than three points
bool Contains(const TPlanarPolygon& polygon, TPlanarVect point);
bool IsConvex(const TPlanarPolygon& polygon);
/// The polygon turned about the origin, then moved.
TPlanarPolygon Transformed(const TPlanarPolygon& polygon, double radians, TPlanarVect by);
/// Where the edges of two polygons cross, in the order of the first one's edges.
std::vector<TPlanarVect> Intersections(const TPlanarPolygon& a, const TPlanarPolygon& b);

}  // namespace PlanarMath
