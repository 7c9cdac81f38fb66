#pragma once

#include <QList>

class TdcmHdrObj;
class TdcmPRObj;
struct MeasurementEntry;

/// Draws measurements as graphic annotations of a presentation state, for programs that do not know this
/// system's own form of them. Norberg angles and calibrations have no such form. A shutter hides parts of
/// every image of a state, so it is written only when each of them has the same.
void WriteGraphics(TdcmHdrObj& dataset, const QList<MeasurementEntry>& measurements, const TdcmPRObj& state);
