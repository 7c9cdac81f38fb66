/*
 * Compares lists of findings and merges what the files have now into what the reader has. Without
 * is the difference of two lists, and Follow is built from it; both rest on IsSameFinding.
 */
#include "picture/measuring/Findings.h"

#include <QHash>
#include <algorithm>

#include "picture/measuring/Kind.h"

bool IsSameFinding(const MeasurementEntry& a, const MeasurementEntry& b) {
    return a.sopUid == b.sopUid && a.frame == b.frame && a.kind == b.kind && a.points == b.points &&
           a.spacing == b.spacing && a.norbergPart == b.norbergPart && a.pointToLine == b.pointToLine &&
           (!a.IsCalibration() || a.length == b.length) &&
           (KindOf(a).facts.gesture != Gesture::Text || a.text == b.text);
}

QList<MeasurementEntry> Without(const QList<MeasurementEntry>& findings,
                                const QList<MeasurementEntry>& others) {
    QHash<QString, QList<const MeasurementEntry*>> byImage;  // a series can have thousands of findings
    for (const MeasurementEntry& other : others) byImage[other.sopUid] += &other;
    QList<MeasurementEntry> rest;
    for (const MeasurementEntry& finding : findings) {
        const auto image = byImage.constFind(finding.sopUid);
        if (image == byImage.cend() || std::none_of(image->begin(), image->end(), [&](const auto* other) {
                return IsSameFinding(*other, finding);
            }))
            rest += finding;
    }
    return rest;
}

void Findings::Follow(const QList<MeasurementEntry>& now) {
    // Example: stored A B, own A C, now B D. A is gone from the files and leaves own, D is new and
    // joins it, which gives C D. B, which the reader had deleted, stays out.
    own = Without(own, Without(stored, now));
    own += Without(Without(now, stored), own);
    // Comes last, since both steps above need the old list.
    stored = now;
}
