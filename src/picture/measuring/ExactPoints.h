#pragma once

#include "picture/measuring/MeasurementEntry.h"

/// Stored texts keep whole pixels. What is lost by that stands beside them in a text of its own: the points
/// of those entries that end between pixels.
namespace ExactPoints {

/// Empty when whole pixels say all.
QString Write(const QList<MeasurementEntry>& entries);
/// Gives the entries their points back. One that another program has moved since, or that is not in the text,
/// keeps its whole pixels.
void Restore(const QString& text, QList<MeasurementEntry>& entries);

}  // namespace ExactPoints
