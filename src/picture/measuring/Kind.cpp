/*
 * Holds what a kind of measurement does unless it overrides it, and the search for an entry's
 * kind. Made and Drag both end in Completed, so that derived points and values fit the points just
 * set. KindOf goes through KindOfTool, so entries and tools find their kind by the same rule.
 */
#include "picture/measuring/Kind.h"

#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/StoredFields.h"

QList<MeasurementEntry> MeasurementKind::Made(const MeasurementEntry& empty, const QList<QPointF>& drawn,
                                              const MeasurementScale& scale) const {
    MeasurementEntry entry = empty;
    entry.points = drawn;
    // Surplus points are dropped, and missing ones begin as 0, 0.
    if (facts.points) entry.points.resize(facts.points);
    return {Completed(entry, scale)};
}

QList<MeasurementHandle> MeasurementKind::Handles(const MeasurementEntry& entry) const {
    QList<MeasurementHandle> handles;
    for (int i = 0; i < entry.points.size(); ++i)
        if (facts.ownPoints.isEmpty() || facts.ownPoints.contains(i)) handles += {i, entry.points[i]};
    return handles;
}

void MeasurementKind::Drag(QList<MeasurementEntry>& group, int member, int point, QPointF from, QPointF to,
                           const MeasurementScale& scale) const {
    MeasurementEntry& entry = group[member];
    // Whole is -1 and no index, so it is tested first. A drag from 10, 10 to 13, 12 then adds 3, 2
    // to each point.
    if (point == MeasurementHandle::Whole)
        for (QPointF& one : entry.points) one += to - from;
    else
        entry.points[point] = to;
    entry = Completed(entry, scale);
}

bool MeasurementKind::Read(const QStringList& fields, MeasurementEntry& entry) const {
    // The caller must pass at least three fields; the points begin at the fourth.
    entry.text = fields[2];
    return StoredFields::ReadPoints(fields, 3, facts.points, entry.points);
}

QStringList MeasurementKind::Write(const MeasurementEntry& entry) const {
    return QStringList(entry.text) + StoredFields::WholePixels(entry.points);
}

std::vector<std::pair<int, int>> MeasurementKind::Covers(const MeasurementEntry&, int) const {
    return {};
}

bool MeasurementKind::EndsAtPixels() const {
    return facts.gesture == Gesture::Box || facts.gesture == Gesture::Frame ||
           facts.gesture == Gesture::Corners;
}

const MeasurementKind& KindOf(const MeasurementEntry& entry) {
    const Measurement number = entry.norbergPart ? Measurement::NorbergAngle : entry.kind;
    return *KindOfTool(int(number), entry.pointToLine);
}

const MeasurementKind* KindOfTool(int number, bool fromPoint) {
    const MeasurementKind* found = nullptr;
    for (const MeasurementKind* kind : MeasurementKinds()) {
        if (int(kind->facts.number) != number) continue;
        // Kept even if the gesture differs, so that a number with a single kind finds it whatever
        // `fromPoint` is.
        found = kind;
        if ((kind->facts.gesture == Gesture::LineAndPoint) == fromPoint) break;
    }
    return found;
}
