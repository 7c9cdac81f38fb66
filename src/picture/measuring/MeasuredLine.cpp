/*
 * Measures angles between lines by the pixel spacing, but looks for their crossing in plain image
 * points. A crossing too far outside is treated like none.
 */
#include "picture/measuring/MeasuredLine.h"

#include <cmath>
#include <numbers>

constexpr double farthestPlace = 10000;

double TLine::IntersectionAngle(const TLine& line) const {
    return PlanarMath::AngleBetween(m_spacing.Vector(m_start, m_end),
                                    m_spacing.Vector(line.m_start, line.m_end)) *
           180 / std::numbers::pi;
}

std::optional<QPointF> TLine::IntersectionPoint(const TLine& line) const {
    const auto crossing = PlanarMath::Intersection(m_start, m_end, line.m_start, line.m_end);
    return crossing ? NearImage(crossing->point) : std::nullopt;
}

std::optional<QPointF> NearImage(QPointF place) {
    // Exactly 10000 still counts as near; NaN fails the comparison and gives nothing.
    const bool near = std::abs(place.x()) <= farthestPlace && std::abs(place.y()) <= farthestPlace;
    return near ? std::optional(place) : std::nullopt;
}
