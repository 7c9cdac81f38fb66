#pragma once

#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasuredLine.h"

/// What kinds that measure along two lines have in common.
namespace LineParts {

/// The angle in degrees between the directions of two lines; nothing when one has no length.
std::optional<double> Degrees(const TLine& a, const TLine& b);
/// The two angles between the lines, the smaller one first: "80.0°/100.0°"; "-" when one has no length.
QString BothAngles(const TLine& a, const TLine& b);

/// Points 0 and 1 as "NAME-L1" with the value at its end, points 2 and 3 as "NAME-L2".
QList<AnnotationGraphic> Graphics(const QByteArray& name, const MeasurementEntry& entry);

}  // namespace LineParts
