#pragma once

#include "picture/measuring/MeasurementEntry.h"
#include "picture/measuring/MeasurementScale.h"

/// The size of a pixel at the place of an entry. Only the points that the user has set decide on the place,
/// not those that are calculated from them.
PixelUnit UnitOf(const MeasurementEntry& entry, const MeasurementScale& scale);

/// An entry with all that follows from the points that the user set: cut points, feet, perpendiculars,
/// lengths, angles and their texts. Regions keep their statistics; see RegionStatistics.h.
MeasurementEntry Completed(MeasurementEntry entry, const MeasurementScale& scale);

inline const QString NoValue = QStringLiteral("-");      ///< the value of a line without length
QString LengthText(double length, const QString& unit);  ///< "12.3mm"
QString AngleText(double degrees);                       ///< "45.0°"
/// "87.5%12.3/10.8": the second length in percent of the first, then both. "-" when the first has none.
QString RatioText(double first, double second);
