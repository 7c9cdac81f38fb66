#include "picture/measuring/MeasuredLine.h"

#include <cmath>
#include <numbers>

constexpr double farthestPlace = 10000;

double TLine::IntersectionAngle(const TLine& line) const {
    return PlanarMath::AngleBetween(spacing.Vector(start, end), spacing.Vector(line.start, line.end)) * 180 /
           std::numbers::pi;
}

std::optional<QPoint> TLine::IntersectionPoint(const TLine& line) const {
    const auto crossing =
        PlanarMath::Intersection(QPointF(start), QPointF(end), QPointF(line.start), QPointF(line.end));
    return crossing ? NearImage(crossing->point) : std::nullopt;
}

std::optional<QPoint> NearImage(TPlanarVect place) {
    if (!(std::abs(place.X) <= farthestPlace && std::abs(place.Y) <= farthestPlace)) return std::nullopt;
    return place.Round();
}
