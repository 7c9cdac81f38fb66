#pragma once

#include <QList>
#include <QPointF>
#include <QStringList>

/// Numbers and points in the fields of stored texts.
namespace StoredFields {

double NumberOrZero(const QString& field);
QString Shortest(double value);      ///< fewest digits that give the same value again
QString WithDecimals(double value);  ///< like Shortest, with one decimal at least

/// Reads `count` points, beginning with the field `first`. False when a field is missing, or is no place in
/// or near an image.
bool ReadPoints(const QStringList& fields, int first, int count, QList<QPointF>& points);
QStringList WholePixels(const QList<QPointF>& points);

}  // namespace StoredFields
