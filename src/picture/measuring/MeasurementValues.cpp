/*
 * Fills in what can be calculated for a measurement and formats its numbers. The pixel unit has to
 * be known first, since the kind of the entry calculates with it.
 */
#include "picture/measuring/MeasurementValues.h"

#include "picture/measuring/Kind.h"

PixelUnit UnitOf(const MeasurementEntry& entry, const MeasurementScale& scale) {
    const QList<int>& own = KindOf(entry).facts.ownPoints;
    // A kind without a list of own points has its unit taken from all points.
    if (own.isEmpty()) return scale.For(entry.points);
    QList<QPointF> set;
    for (int i : own) set += entry.points[i];
    return scale.For(set);
}

MeasurementEntry Completed(MeasurementEntry entry, const MeasurementScale& scale) {
    const PixelUnit unit = UnitOf(entry, scale);
    KindOf(entry).Complete(entry, unit);
    return entry;
}

QString LengthText(double length, const QString& unit) {
    return QString::number(length, 'f', 1) + unit;
}

QString AngleText(double degrees) {
    return QString::number(degrees, 'f', 1) + QChar(0xB0);
}

QString RatioText(double first, double second) {
    // Written as a negation so that NaN ends here as well as zero. Lengths 8 and 6 give
    // "75.0%8.0/6.0".
    if (!(first > 0)) return NoValue;
    return QStringLiteral("%1%%2/%3")
        .arg(QString::number(second / first * 100, 'f', 1), QString::number(first, 'f', 1),
             QString::number(second, 'f', 1));
}
