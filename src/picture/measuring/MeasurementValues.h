#pragma once

#include "picture/measuring/MeasurementScale.h"
#include "picture/measuring/MeasurementStore.h"

/// The size of a pixel for an entry: where the points lie that the user has set counts, not where others
/// follow.
PixelUnit UnitOf(const MeasurementEntry& entry, const MeasurementScale& scale);

/// An entry with all that follows from the points that the user set: cut points, feet, perpendiculars,
/// lengths, angles and their texts. Regions keep their statistics; see RegionStatistics.h.
MeasurementEntry Completed(MeasurementEntry entry, const MeasurementScale& scale);

/// The points that the user sets one by one; the others follow from them. Empty for regions and shutters,
/// whose corners are all set.
QList<int> OwnPoints(const MeasurementEntry& entry);

/// Moves one point, or the whole entry, and completes it. Norberg angles need their four parts:
/// MoveNorbergPoint.
MeasurementEntry WithMovedPoint(const MeasurementEntry& entry, int point, QPoint to,
                                const MeasurementScale& scale);
MeasurementEntry WithMovedPoints(const MeasurementEntry& entry, QPoint by, const MeasurementScale& scale);

/// The four parts of a Norberg angle from the diameters drawn across the two femoral heads.
QList<MeasurementEntry> MakeNorbergAngle(const MeasurementEntry& key, const QPoint (&first)[2],
                                         const QPoint (&second)[2], const MeasurementScale& scale);
/// Moves a corner of a head, the end of an arm, or with point -1 the whole head; both angles follow.
void MoveNorbergPoint(QList<MeasurementEntry>& parts, int part, int point, QPoint to,
                      const MeasurementScale& scale);

QString LengthText(double length, const QString& unit);  ///< "12.3mm"
QString AngleText(double degrees);                       ///< "45.0°"
/// "87.5%12.3/10.8": the second length in percent of the first, then both. "-" when the first has none.
QString RatioText(double first, double second);
