/*
 * Works out angles between two lines and turns four points of an entry into two line graphics, for
 * the kinds to share.
 */
#include "picture/measuring/kinds/LineParts.h"

#include <algorithm>

#include "picture/measuring/MeasurementValues.h"

std::optional<double> LineParts::Degrees(const TLine& a, const TLine& b) {
    // A line without length has no direction to compare.
    if (a.Length() == 0 || b.Length() == 0) return std::nullopt;
    return a.IntersectionAngle(b);
}

QString LineParts::BothAngles(const TLine& a, const TLine& b) {
    const auto degrees = Degrees(a, b);
    if (!degrees) return NoValue;
    // Lines at 100° give min(100, 80), so the text has 80° first and 100° second.
    const double smaller = std::min(*degrees, 180 - *degrees);
    return AngleText(smaller) + '/' + AngleText(180 - smaller);
}

QList<AnnotationGraphic> LineParts::Graphics(const QByteArray& name, const MeasurementEntry& entry) {
    const QList<QPointF>& p = entry.points;
    return {{.label = name + "-L1", .points = {p[0], p[1]}, .text = entry.text, .anchor = p[1]},
            {.label = name + "-L2", .points = {p[2], p[3]}}};
}
