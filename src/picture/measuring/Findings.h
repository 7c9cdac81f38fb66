#pragma once

#include "picture/measuring/MeasurementEntry.h"

/// Whether both are the same work of a reader. The values that follow from it do not count.
bool IsSameFinding(const MeasurementEntry& a, const MeasurementEntry& b);
/// Those that the others lack, in their order.
QList<MeasurementEntry> Without(const QList<MeasurementEntry>& findings,
                                const QList<MeasurementEntry>& others);

/// Measurements, texts and shutters of a series: what the files had when they were read, and what the reader
/// has made of it.
struct Findings {
    QList<MeasurementEntry> stored, own;

    bool IsChanged() const { return !Without(own, stored).isEmpty() || !Without(stored, own).isEmpty(); }
    /// The files have these by now. What others have added joins behind, what they have deleted goes, and the
    /// reader's changes stay. Doing it twice changes nothing.
    void Follow(const QList<MeasurementEntry>& now);
};
