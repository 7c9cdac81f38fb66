#pragma once

#include "picture/measuring/MeasurementScale.h"

/// A line between two image points, measured with the size of its pixels.
class TLine {
public:
    TLine(QPointF start, QPointF end, const PixelUnit& spacing = {})
        : m_start(start), m_end(end), m_spacing(spacing) {}

    double Length() const { return m_spacing.Length(m_start, m_end); }
    /// Degrees, 0 to 180, between the directions of both lines, by this line's spacing. 0 when one has no
    /// length.
    double IntersectionAngle(const TLine& line) const;
    /// Where both lines meet, however far they are prolonged. Nothing for parallel lines, and for nearly
    /// parallel ones that meet far outside of any image.
    std::optional<QPointF> IntersectionPoint(const TLine& line) const;

private:
    QPointF m_start, m_end;
    PixelUnit m_spacing;
};

/// Returns `place`, or nothing when it is far outside of any image.
std::optional<QPointF> NearImage(QPointF place);
