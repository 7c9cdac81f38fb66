#include <QLocale>
#include <cmath>

#include "core/Texts.h"
#include "dicom/TextFields.h"
#include "picture/measuring/MeasurementStore.h"

// The stored text of an entry: fields between backslashes. Field 0 is SOP Instance UID + "#" + frame, or the
// UID alone for what belongs to the whole image; field 1 the kind. The points of each kind, in field order:
//
//   distance                start, end
//   angle                   line A: start, end; line B: end, start; cut point
//     of a Norberg group    head's centre, end of arm 1, centre, end of arm 2, centre
//   rectangle, ellipse      two opposite corners; a femoral head is such an ellipse without values
//   shutter                 two opposite corners
//   annotation              text, arrow head (both equal: no arrow)
//   Cobb angle              line A: start, end; line B: start, end; cut point;
//                           perpendicular A: middle, end; perpendicular B: middle, end; where these cut
//   polygon                 its corners
//   ratio                   as angle, without cut point
//   perpendicular           base line: start, end; second line: end, start; cut point
//     from a point          base line: start, end; foot, point, the same way half as far again
//   interior angle          end of arm 1, vertex, end of arm 2, vertex, vertex

namespace {

constexpr int longestCoordinate = 1'000'000;  // far beyond any image: what is larger is damage
const QLatin1String OldMark("OldPR"), NorbergMark("NOR"), PointToLineMark("P2L"), DeviationMark(" / SD: ");

// Where a kind's points begin and how many there are; a polygon has its own count.
struct Layout {
    int kind, firstPoint, points;
};
constexpr Layout layouts[] = {
    {Measurement::Distance, 3, 2},      {Measurement::Angle, 3, 5},         {Measurement::Rectangle, 5, 2},
    {Measurement::Shutter, 2, 2},       {Measurement::Annotation, 3, 2},    {Measurement::CobbAngle, 3, 10},
    {Measurement::Ellipse, 5, 2},       {Measurement::Polygon, 4, 0},       {Measurement::Ratio, 3, 4},
    {Measurement::Perpendicular, 3, 5}, {Measurement::InteriorAngle, 3, 5},
};

const Layout* layoutOf(int kind) {
    for (const Layout& layout : layouts)
        if (layout.kind == kind) return &layout;
    return nullptr;
}

double numberOrZero(const QString& text) {
    return ReadNumber(text).value_or(0);
}

QString shortest(double value) {
    const double size = std::abs(value);
    if (size != 0 && (size < 1e-4 || size >= 1e15))
        return QString::number(value, 'g', QLocale::FloatingPointShortest);
    return QString::number(value, 'f', QLocale::FloatingPointShortest);
}

QString withDecimals(double value) {
    const QString text = shortest(value);
    return text.contains('.') || text.contains('e') ? text : text + QLatin1String(".0");
}

bool readPoints(const QStringList& fields, int first, int count, QList<QPoint>& points) {
    if (count < 0 || fields.size() < first + 2 * count) return false;
    for (int i = first; i < first + 2 * count; i += 2) {
        const auto x = ReadNumber(fields[i]), y = ReadNumber(fields[i + 1]);
        if (!x || !y || std::abs(*x) > longestCoordinate || std::abs(*y) > longestCoordinate) return false;
        points += QPoint(int(std::nearbyint(*x)), int(std::nearbyint(*y)));
    }
    return true;
}

bool isPlain(const QString& text) {
    return !text.startsWith(QLatin1String("{{")) && !text.contains('\\') &&
           !text.contains(QLatin1String("<<")) && std::none_of(text.begin(), text.end(), [](QChar c) {
               return c < u' ' || (c >= u'\x7F' && c < u'\xA0') || c > u'\xFF';
           });
}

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

// Takes the marks at the end off, behind the fields that may hold any text.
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
    if (norberg) entry.norbergPart = fields.takeLast().toInt();
}

void readStatistics(const QStringList& fields, MeasurementEntry& entry) {
    if (entry.kind == Measurement::Polygon) {
        const QStringList values = fields[2].split('>');
        entry.text = values[0];
        entry.minimum = numberOrZero(values.value(1));
        entry.maximum = numberOrZero(values.value(2));
        entry.deviation = numberOrZero(values.value(3));
        entry.area = numberOrZero(values.value(4));
    } else if (entry.IsRegion()) {
        const QStringList values = fields[4].split(DeviationMark);
        entry.minimum = numberOrZero(fields[3]);
        entry.maximum = numberOrZero(values[0]);
        entry.deviation = numberOrZero(values.value(1));
    }
}

bool readKey(const QString& key, MeasurementEntry& entry) {
    const int hash = key.indexOf('#');
    entry.sopUid = key.left(hash);
    bool ok = true;
    if (hash >= 0) entry.frame = key.mid(hash + 1).toInt(&ok);
    return ok && entry.frame >= 0 && !entry.sopUid.isEmpty();
}

QStringList coordinates(const QList<QPoint>& points) {
    QStringList fields;
    for (const QPoint& point : points) fields << QString::number(point.x()) << QString::number(point.y());
    return fields;
}

// Fields 2 up to the first point.
QStringList writeValues(const MeasurementEntry& entry) {
    switch (entry.kind) {
        case Measurement::Shutter:
            return {};
        case Measurement::Annotation:
            return {isPlain(entry.text) ? entry.text : EncodeAsCharCodes(entry.text, '/')};
        case Measurement::Polygon: {
            const QStringList values{entry.text, shortest(entry.minimum), shortest(entry.maximum),
                                     withDecimals(entry.deviation), withDecimals(entry.area)};
            return {entry.text.isEmpty() ? QString() : values.join('>'),
                    QString::number(entry.points.size())};
        }
        case Measurement::Rectangle:
        case Measurement::Ellipse:
            if (entry.text.isEmpty()) return {QString(), QString(), QString()};
            return {entry.text, shortest(entry.minimum),
                    shortest(entry.maximum) + DeviationMark + withDecimals(entry.deviation)};
        default:
            return {entry.text};
    }
}

}  // namespace

bool MeasurementEntry::IsRegion() const {
    return norbergPart == 0 &&
           (kind == Measurement::Rectangle || kind == Measurement::Ellipse || kind == Measurement::Polygon);
}

bool MeasurementEntry::IsCalibration() const {
    return kind == Measurement::Calibration || kind == Measurement::BareCalibration;
}

std::optional<MeasurementEntry> ReadEntry(const QString& text) {
    MeasurementEntry entry;
    QStringList fields = withoutOldMark(text, entry.old).split('\\');
    if (fields.size() < 5 || !readKey(fields[0], entry)) return std::nullopt;
    entry.kind = fields[1].toInt();

    if (entry.IsCalibration()) {
        const auto length = ReadNumber(fields[2]), x = ReadNumber(fields[3]), y = ReadNumber(fields[4]);
        if (!length || !x || !y || *x <= 0 || *y <= 0) return std::nullopt;
        entry.length = *length;
        entry.spacing = {*x, *y};
        entry.frame = 0;
        return entry;
    }

    const Layout* layout = layoutOf(entry.kind);
    if (!layout) return std::nullopt;
    readMarks(fields, entry);
    const int count = entry.kind == Measurement::Polygon ? fields.value(3).toInt() : layout->points;
    if (count < 1 || !readPoints(fields, layout->firstPoint, count, entry.points)) return std::nullopt;

    if (entry.kind != Measurement::Shutter) entry.text = fields[2];
    if (entry.kind == Measurement::Annotation) entry.text = DecodeNameField(entry.text, '/');
    if (entry.kind == Measurement::Distance) entry.length = numberOrZero(fields.value(7));
    if (entry.kind == Measurement::Ratio || entry.kind == Measurement::Perpendicular)
        entry.note = fields.value(13);
    readStatistics(fields, entry);
    return entry;
}

QString WriteEntry(const MeasurementEntry& entry) {
    QStringList fields{entry.frame > 0 ? entry.sopUid + '#' + QString::number(entry.frame) : entry.sopUid,
                       QString::number(entry.kind)};
    if (entry.IsCalibration()) {
        fields << shortest(entry.length) << shortest(entry.spacing.x()) << shortest(entry.spacing.y());
        return fields.join('\\');
    }
    fields << writeValues(entry) << coordinates(entry.points);
    if (entry.kind == Measurement::Distance) fields << shortest(entry.length);
    if (entry.kind == Measurement::Ratio) fields << QStringLiteral("0") << QStringLiteral("0") << entry.note;
    if (entry.kind == Measurement::Perpendicular) fields << entry.note;
    if (entry.pointToLine) fields << PointToLineMark;
    if (entry.norbergPart) fields << QString::number(entry.norbergPart);
    if (entry.old) fields << OldMark;
    if (entry.norbergPart) fields << NorbergMark;
    return fields.join('\\');
}
