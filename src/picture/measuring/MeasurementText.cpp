#include <algorithm>

#include "picture/measuring/Kind.h"

// The stored text of an entry: fields between backslashes. Field 0 is SOP Instance UID + "#" + frame, or the
// UID alone for what belongs to the whole image; field 1 the kind's number. What follows is the kind's own;
// marks are at the end.

namespace {

const QLatin1String OldMark("OldPR"), NorbergMark("NOR"), PointToLineMark("P2L");

// Older programs put the mark in front of the whole entry.
QString withoutOldMark(const QString& text, bool& old) {
    for (const QString& mark : {QStringLiteral("\\OldPR"), QStringLiteral("OldPR")}) {
        if (!text.startsWith(mark)) continue;
        old = true;
        const QString rest = text.mid(mark.size());
        return rest.startsWith('\\') ? rest.mid(1) : rest;
    }
    return text;
}

// Removes the marks at the end, which follow the fields that may hold any text.
void readMarks(QStringList& fields, MeasurementEntry& entry) {
    bool norberg = false;
    while (fields.size() > 5) {
        const QString& last = fields.last();
        if (last == NorbergMark)
            norberg = true;
        else if (last == OldMark)
            entry.old = true;
        else if (last == PointToLineMark)
            entry.pointToLine = true;
        else
            break;
        fields.removeLast();
    }
    if (norberg && fields.size() > 5) entry.norbergPart = fields.takeLast().toInt();
}

bool readKey(const QString& key, MeasurementEntry& entry) {
    const int hash = key.indexOf('#');
    entry.sopUid = key.left(hash);
    bool ok = true;
    if (hash >= 0) entry.frame = key.mid(hash + 1).toInt(&ok);
    return ok && entry.frame >= 0 && !entry.sopUid.isEmpty();
}

}  // namespace

bool MeasurementEntry::IsRegion() const {
    return KindOf(*this).facts.isRegion;
}

bool MeasurementEntry::IsCalibration() const {
    return kind == Measurement::Calibration || kind == Measurement::BareCalibration;
}

std::optional<MeasurementEntry> ReadEntry(const QString& text) {
    MeasurementEntry entry;
    QStringList fields = withoutOldMark(text, entry.old).split('\\');
    if (fields.size() < 5 || !readKey(fields[0], entry)) return std::nullopt;
    const MeasurementKind* kind = KindOfTool(fields[1].toInt());
    if (!kind) return std::nullopt;
    entry.kind = kind->facts.number;
    readMarks(fields, entry);
    return KindOf(entry).Read(fields, entry) ? std::optional(entry) : std::nullopt;
}

QString WriteEntry(const MeasurementEntry& entry) {
    QStringList fields{entry.frame > 0 ? entry.sopUid + '#' + QString::number(entry.frame) : entry.sopUid,
                       QString::number(int(entry.kind))};
    fields << KindOf(entry).Write(entry);
    if (entry.pointToLine) fields << PointToLineMark;
    if (entry.norbergPart) fields << QString::number(entry.norbergPart);
    if (entry.old && !entry.IsCalibration()) fields << OldMark;
    if (entry.norbergPart) fields << NorbergMark;
    return fields.join('\\');
}
