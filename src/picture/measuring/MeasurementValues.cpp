#include "picture/measuring/MeasurementValues.h"

#include <QLineF>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "picture/measuring/MeasuredLine.h"

namespace {

constexpr double degreesPerRadian = 180 / std::numbers::pi;
constexpr double normalNorbergAngle = 105, norbergArm = 1.5;  // degrees; radii of the head

const QString NoValue = QStringLiteral("-");

// Image points in the unit of a measurement: there right angles and lengths are those of the patient.
class Plane {
public:
    explicit Plane(const PixelUnit& unit) : m_unit(unit) {}

    TPlanarVect From(QPoint point) const { return {point.x() * m_unit.x, point.y() * m_unit.y}; }
    TPlanarVect ToImage(TPlanarVect point) const { return {point.X / m_unit.x, point.Y / m_unit.y}; }
    QPoint Back(TPlanarVect point) const { return ToImage(point).Round(); }
    TLine Line(QPoint from, QPoint to) const { return {from, to, m_unit}; }

private:
    PixelUnit m_unit;
};

QString angleOf(const TLine& a, const TLine& b, bool supplement) {
    if (a.Length() == 0 || b.Length() == 0) return NoValue;
    const double angle = a.IntersectionAngle(b), smaller = std::min(angle, 180 - angle);
    return supplement ? AngleText(smaller) + '/' + AngleText(180 - smaller) : AngleText(smaller);
}

void completeAngle(MeasurementEntry& entry, const Plane& plane) {
    QList<QPoint>& p = entry.points;
    const TLine a = plane.Line(p[0], p[1]), b = plane.Line(p[3], p[2]);
    p[4] = a.IntersectionPoint(b).value_or(QPoint());
    entry.text = angleOf(a, b, true);
}

// The angle between the two arms, from their vertex.
QString armsAngle(const TLine& a, const TLine& b) {
    return a.Length() == 0 || b.Length() == 0 ? NoValue : AngleText(a.IntersectionAngle(b));
}

void completeInteriorAngle(MeasurementEntry& entry, const Plane& plane) {
    QList<QPoint>& p = entry.points;
    p[3] = p[4] = p[1];
    entry.text = armsAngle(plane.Line(p[1], p[0]), plane.Line(p[1], p[2]));
}

void completeCobbAngle(MeasurementEntry& entry, const Plane& plane) {
    QList<QPoint>& p = entry.points;
    const TLine lineA = plane.Line(p[0], p[1]), lineB = plane.Line(p[2], p[3]);
    p[4] = lineA.IntersectionPoint(lineB).value_or(QPoint());
    const TPlanarVect a = plane.From(p[1]) - plane.From(p[0]), b = plane.From(p[3]) - plane.From(p[2]);
    const TPlanarVect middleA = (plane.From(p[0]) + plane.From(p[1])) * 0.5;
    const TPlanarVect middleB = (plane.From(p[2]) + plane.From(p[3])) * 0.5;
    const auto meeting =
        PlanarMath::Intersection(middleA, middleA + a.Perpendicular(), middleB, middleB + b.Perpendicular());
    p[5] = plane.Back(middleA);
    p[7] = plane.Back(middleB);
    const auto near = meeting ? NearImage(plane.ToImage(meeting->point)) : std::nullopt;
    p[6] = p[8] = p[9] = near.value_or(plane.Back((middleA + middleB) * 0.5));
    entry.text = angleOf(lineA, lineB, false);
}

void completePointToLine(MeasurementEntry& entry, const Plane& plane, const QString& unit) {
    QList<QPoint>& p = entry.points;
    const TPlanarVect point = plane.From(p[3]);
    const auto foot = PlanarMath::Foot(plane.From(p[0]), plane.From(p[1]), point);
    if (!foot) {
        p[2] = p[4] = p[0];
        entry.text = NoValue;
        return;
    }
    p[2] = plane.Back(*foot);
    p[4] = plane.Back(PlanarMath::Interpolate(point, *foot, 1.5));
    // Without rounding: of the exact foot.
    entry.text = LengthText(PlanarMath::Distance(point, *foot), unit);
}

// The second line keeps its start and its length, and stands at right angles to the base line.
void completePerpendicular(MeasurementEntry& entry, const Plane& plane) {
    QList<QPoint>& p = entry.points;
    const TPlanarVect base = plane.From(p[1]) - plane.From(p[0]), start = plane.From(p[3]);
    if (base.Length() == 0) {
        p[4] = {};
        entry.text = NoValue;
        return;
    }
    const TPlanarVect upright = base.Perpendicular().Normalized();
    const double length = (plane.From(p[2]) - start).Dot(upright);
    p[2] = plane.Back(start + upright * length);
    p[4] = plane.Back(*PlanarMath::Foot(plane.From(p[0]), plane.From(p[1]), start));
    entry.text = RatioText(base.Length(), std::abs(length));
    entry.note = AngleText(90);
}

void completeNorbergPart(MeasurementEntry& entry, const Plane& plane) {
    QList<QPoint>& p = entry.points;
    if (entry.norbergPart < 3) return;
    p[2] = p[4] = p[0];
    entry.text = armsAngle(plane.Line(p[0], p[1]), plane.Line(p[0], p[3]));
}

QPoint middle(const MeasurementEntry& head) {
    return (head.points[0] + head.points[1]) / 2;
}

}  // namespace

QString LengthText(double length, const QString& unit) {
    return QString::number(length, 'f', 1) + unit;
}

QString AngleText(double degrees) {
    return QString::number(degrees, 'f', 1) + QChar(0xB0);
}

QString RatioText(double first, double second) {
    if (!(first > 0)) return NoValue;
    return QStringLiteral("%1%%2/%3")
        .arg(QString::number(second / first * 100, 'f', 1), QString::number(first, 'f', 1),
             QString::number(second, 'f', 1));
}

PixelUnit UnitOf(const MeasurementEntry& entry, const MeasurementScale& scale) {
    QList<QPoint> own;
    for (int i : OwnPoints(entry)) own += entry.points[i];
    return scale.For(own.isEmpty() ? entry.points : own);
}

MeasurementEntry Completed(MeasurementEntry entry, const MeasurementScale& scale) {
    const PixelUnit unit = UnitOf(entry, scale);
    const Plane plane(unit);
    const QList<QPoint>& p = entry.points;
    if (entry.norbergPart) {
        completeNorbergPart(entry, plane);
        return entry;
    }
    switch (entry.kind) {
        case Measurement::Distance:
            entry.length = plane.Line(p[0], p[1]).Length();
            entry.text = p[0] == p[1] ? NoValue : LengthText(entry.length, unit.name);
            break;
        case Measurement::Angle:
            completeAngle(entry, plane);
            break;
        case Measurement::InteriorAngle:
            completeInteriorAngle(entry, plane);
            break;
        case Measurement::CobbAngle:
            completeCobbAngle(entry, plane);
            break;
        case Measurement::Ratio:
            entry.text = entry.note =
                RatioText(plane.Line(p[0], p[1]).Length(), plane.Line(p[3], p[2]).Length());
            break;
        case Measurement::Perpendicular:
            if (entry.pointToLine)
                completePointToLine(entry, plane, unit.name);
            else
                completePerpendicular(entry, plane);
            break;
        default:
            break;
    }
    return entry;
}

QList<int> OwnPoints(const MeasurementEntry& entry) {
    if (entry.norbergPart >= 3) return {0, 1, 3};
    switch (entry.kind) {
        case Measurement::Distance:
        case Measurement::Annotation:
            return {0, 1};
        case Measurement::Angle:
        case Measurement::CobbAngle:
        case Measurement::Ratio:
            return {0, 1, 2, 3};
        case Measurement::Perpendicular:
            return entry.pointToLine ? QList<int>{0, 1, 3} : QList<int>{0, 1, 2, 3};
        case Measurement::InteriorAngle:
            return {0, 1, 2};
        default:
            return {};
    }
}

MeasurementEntry WithMovedPoint(const MeasurementEntry& entry, int point, QPoint to,
                                const MeasurementScale& scale) {
    MeasurementEntry moved = entry;
    if (point >= 0 && point < moved.points.size()) moved.points[point] = to;
    return Completed(moved, scale);
}

MeasurementEntry WithMovedPoints(const MeasurementEntry& entry, QPoint by, const MeasurementScale& scale) {
    MeasurementEntry moved = entry;
    for (QPoint& point : moved.points) point += by;
    return Completed(moved, scale);
}

QList<MeasurementEntry> MakeNorbergAngle(const MeasurementEntry& key, const QPoint (&first)[2],
                                         const QPoint (&second)[2], const MeasurementScale& scale) {
    QList<MeasurementEntry> parts(4, key);
    const QPoint(*diameters[2])[2] = {&first, &second};
    QPoint centers[2];
    for (int i = 0; i < 2; ++i) {
        const QPoint a = (*diameters[i])[0], b = (*diameters[i])[1];
        const int radius = int(std::nearbyint(QLineF(a, b).length() / 2));
        centers[i] = (a + b) / 2;
        parts[i].kind = Measurement::Ellipse;
        parts[i].norbergPart = i + 1;
        parts[i].points = {centers[i] - QPoint(radius, radius), centers[i] + QPoint(radius, radius)};
    }
    const Plane plane(scale.For({centers[0], centers[1]}));
    for (int i = 0; i < 2; ++i) {
        const TPlanarVect center = plane.From(centers[i]), toOther = plane.From(centers[1 - i]) - center;
        const QPoint rim(parts[i].points[1].x(), centers[i].y());
        // Upwards on the screen, so against the clock from the left head and with it from the right one.
        const double turn = (toOther.X > 0 ? -1 : 1) * normalNorbergAngle / degreesPerRadian;
        const TPlanarVect arm =
            toOther.Normalized().Rotated(turn) * (norbergArm * plane.Line(centers[i], rim).Length());
        MeasurementEntry& angle = parts[i + 2];
        angle.kind = Measurement::Angle;
        angle.norbergPart = i + 3;
        angle.points = {centers[i], centers[1 - i], centers[i], plane.Back(center + arm), centers[i]};
        angle = Completed(angle, scale);
    }
    return parts;
}

void MoveNorbergPoint(QList<MeasurementEntry>& parts, int part, int point, QPoint to,
                      const MeasurementScale& scale) {
    if (part >= 3) {
        parts[part - 1] = WithMovedPoint(parts[part - 1], 3, to, scale);
        return;
    }
    MeasurementEntry& head = parts[part - 1];
    const QPoint before = middle(head);
    if (point < 0) {
        for (QPoint& corner : head.points) corner += to - before;
    } else {
        // A head stays a circle: the longer way of the mouse is its new radius.
        const int radius = std::max({std::abs(to.x() - before.x()), std::abs(to.y() - before.y()), 1});
        head.points = {before - QPoint(radius, radius), before + QPoint(radius, radius)};
    }
    const QPoint centers[2] = {middle(parts[0]), middle(parts[1])};
    for (int i = 0; i < 2; ++i) {
        MeasurementEntry& angle = parts[i + 2];
        const QPoint arm = angle.points[3] - angle.points[0];
        angle.points = {centers[i], centers[1 - i], centers[i], centers[i] + arm, centers[i]};
        angle = Completed(angle, scale);
    }
}
