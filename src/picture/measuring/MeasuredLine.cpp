#include "picture/measuring/MeasuredLine.h"

#include <cmath>
#include <numbers>

constexpr double farthestPlace = 10000;

double TLine::IntersectionAngle(const TLine& line) const {
    return PlanarMath::AngleBetween(m_spacing.Vector(m_start, m_end),
                                    m_spacing.Vector(line.m_start, line.m_end)) *
           180 / std::numbers::pi;
}

std::optional<QPoint> TLine::IntersectionPoint(const TLine& line) const {
    const auto crossing = PlanarMath::Intersection(QPointF(m_start), QPointF(m_end), QPointF(line.m_start),
                                                   QPointF(line.m_end));
    return crossing ? NearImage(crossing->point) : std::nullopt;
}

std::optional<QPoint> NearImage(TPlanarVect place) {
    if (!(std::abs(place.X) <= farthestPlace && std::abs(place.Y) <= farthestPlace)) return std::nullopt;
    return place.Round();
}
