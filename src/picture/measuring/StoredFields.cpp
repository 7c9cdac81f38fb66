/*
 * Converts numbers and points between stored text fields and values. Reading refuses fields that
 * are no usable number, except in NumberOrZero, which turns them into 0; writing picks the
 * notation by the size of the value.
 */
#include "picture/measuring/StoredFields.h"

#include <QLocale>
#include <cmath>

#include "core/Texts.h"

constexpr int maxCoordinate = 1'000'000;  // far beyond any image; larger values are damage

namespace StoredFields {

double NumberOrZero(const QString& field) {
    return ReadNumber(field).value_or(0);
}

QString Shortest(double value) {
    const double size = std::abs(value);
    // Zero is kept out of the exponent form: 0 becomes "0", but 0.00005 becomes "5e-05".
    if (size != 0 && (size < 1e-4 || size >= 1e15))
        return QString::number(value, 'g', QLocale::FloatingPointShortest);
    return QString::number(value, 'f', QLocale::FloatingPointShortest);
}

QString WithDecimals(double value) {
    const QString text = Shortest(value);
    // 3 becomes "3.0"; a text with an exponent stays as it is.
    return text.contains('.') || text.contains('e') ? text : text + QLatin1String(".0");
}

bool ReadPoints(const QStringList& fields, int first, int count, QList<QPointF>& points) {
    // Halving the number of fields avoids doubling an unchecked `count`, which could overflow.
    if (count < 0 || (fields.size() - first) / 2 < count) return false;
    for (int i = first; i < first + 2 * count; i += 2) {
        const auto x = ReadNumber(fields[i]), y = ReadNumber(fields[i + 1]);
        if (!x || !y || std::abs(*x) > maxCoordinate || std::abs(*y) > maxCoordinate) return false;
        // Points read before a bad field stay in the list, even though the result is then false.
        points += QPointF(*x, *y);
    }
    return true;
}

QStringList WholePixels(const QList<QPointF>& points) {
    QStringList fields;
    for (const QPointF& point : points)
        for (double place : {point.x(), point.y()}) fields << QString::number(qint64(std::nearbyint(place)));
    return fields;
}

}  // namespace StoredFields
