#pragma once

#include "picture/measuring/MeasurementEntry.h"

/// Whether both entries are the same finding of a reader. Calculated values do not count.
bool IsSameFinding(const MeasurementEntry& a, const MeasurementEntry& b);
/// The findings that `others` lacks, in their order.
QList<MeasurementEntry> Without(const QList<MeasurementEntry>& findings,
                                const QList<MeasurementEntry>& others);

/// Measurements, texts and shutters of a series: what the files had when they were read, and what the reader
/// has made of it.
struct Findings {
    QList<MeasurementEntry> stored, own;

    bool IsChanged() const { return !Without(own, stored).isEmpty() || !Without(stored, own).isEmpty(); }
    /// Takes over what the files have now. Findings that others have added are appended, those that they have
    /// deleted are removed, and the reader's changes stay. Doing it twice changes nothing.
    void Follow(const QList<MeasurementEntry>& now);
};
