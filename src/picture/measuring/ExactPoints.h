#pragma once

#include "picture/measuring/MeasurementEntry.h"

/// Stored texts keep whole pixels. The exact points of entries that end between pixels are stored beside
/// them, in a text of their own.
namespace ExactPoints {

/// The text with the exact points; empty when all points are whole pixels.
QString Write(const QList<MeasurementEntry>& entries);
/// Gives the entries their exact points back. An entry that another program has moved since, or that is not
/// in the text, keeps its whole pixels.
void Restore(const QString& text, QList<MeasurementEntry>& entries);

}  // namespace ExactPoints
