/*
 * Keeps points that lie between pixels in a side text and puts them back. Write makes a line from
 * an entry's name and exact coordinates; Restore reduces these to whole pixels again and so gets
 * the key under which the entry itself is looked up. Both depend on nameOf and WholePixels giving
 * equal results.
 */
#include "picture/measuring/ExactPoints.h"

#include <QHash>

#include "picture/measuring/StoredFields.h"

namespace {

const QLatin1Char between(';');

// The image, frame and kind of an entry. Restore tells entries apart by these and by their whole pixels.
QString nameOf(const MeasurementEntry& entry) {
    return entry.sopUid + '#' + QString::number(entry.frame) + '\\' + QString::number(int(entry.kind));
}

}  // namespace

QString ExactPoints::Write(const QList<MeasurementEntry>& entries) {
    QStringList lines;
    for (const MeasurementEntry& entry : entries) {
        QStringList exact;
        for (const QPointF& point : entry.points)
            exact << StoredFields::Shortest(point.x()) << StoredFields::Shortest(point.y());
        // An entry at whole pixels needs no line.
        if (exact != StoredFields::WholePixels(entry.points))
            lines += nameOf(entry) + '\\' + exact.join('\\');
    }
    return lines.join(between);
}

void ExactPoints::Restore(const QString& text, QList<MeasurementEntry>& entries) {
    QHash<QString, QList<QList<QPointF>>> exact;  // equal entries have a list of points each
    for (const QString& line : text.split(between, Qt::SkipEmptyParts)) {
        const QStringList fields = line.split('\\');
        QList<QPointF> points;
        // Fields 0 and 1 are the name, so 6 fields hold 2 points. A line that cannot be read is
        // skipped.
        if (!StoredFields::ReadPoints(fields, 2, int(fields.size() - 2) / 2, points)) continue;
        exact[(fields.mid(0, 2) + StoredFields::WholePixels(points)).join('\\')] += points;
    }
    if (exact.isEmpty()) return;
    for (MeasurementEntry& entry : entries) {
        const auto found =
            exact.find(nameOf(entry) + '\\' + StoredFields::WholePixels(entry.points).join('\\'));
        // Entries with the same key take their points in the order of writing, each list once.
        if (found != exact.end() && !found->isEmpty()) entry.points = found->takeFirst();
    }
}
