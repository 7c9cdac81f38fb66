#include <QLineF>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementDrawing.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/StoredFields.h"
#include "picture/measuring/kinds/LineParts.h"

namespace {

constexpr double normalAngle = 105, armLength = 1.5;  // angle in degrees, length in radii of the head

bool isHead(const MeasurementEntry& part) {
    return part.norbergPart < 3;
}

QPointF middleOf(const MeasurementEntry& head) {
    return (head.points[0] + head.points[1]) / 2;
}

QList<QPointF> circle(QPointF middle, double radius) {
    return {middle - QPointF(radius, radius), middle + QPointF(radius, radius)};
}

// Makes four entries: the two femoral heads, then the angle at each. Points of a head: two corners of the box
// around it. Points of an angle: the middle of its head, of the other head and of its head again, the end of
// the arm to the rim, the middle of its head again.
class NorbergAngle : public MeasurementKind {
public:
    NorbergAngle()
        : MeasurementKind({.number = Measurement::NorbergAngle,
                           .commands = "NorbergAngle2 NorbergAngle1 NorbergAngleBtn",
                           .caption = "Norberg Angle",
                           .shortCaption = "Norberg",
                           .icon = "angle",
                           .gesture = Gesture::TwoLines,
                           .points = 0,
                           .ownPoints = {},
                           .isLength = false,
                           .isRegion = false}) {}

    // Makes the four entries from a diameter of each head.
    QList<MeasurementEntry> Made(const MeasurementEntry& empty, const QList<QPointF>& drawn,
                                 const MeasurementScale& scale) const override {
        QList<MeasurementEntry> parts(4, empty);
        for (int i : {0, 1}) {
            const QLineF diameter(drawn[2 * i], drawn[2 * i + 1]);
            parts[i].kind = Measurement::Ellipse;
            parts[i].norbergPart = i + 1;
            parts[i].points = circle(diameter.center(), diameter.length() / 2);
        }
        const PixelUnit unit = scale.For({middleOf(parts[0]), middleOf(parts[1])});
        for (int i : {0, 1}) {
            const QPointF own = middleOf(parts[i]), other = middleOf(parts[1 - i]);
            const double radius = (parts[i].points[1].x() - own.x()) * unit.x;
            const TPlanarVect toOther = unit.Vector(own, other);
            // The arm points upwards on the screen, so it turns against the clock from the left head and with
            // the clock from the right one.
            const double turn = (toOther.X > 0 ? -1 : 1) * normalAngle * std::numbers::pi / 180;
            const TPlanarVect arm = toOther.Normalized().Rotated(turn) * (armLength * radius);
            MeasurementEntry& angle = parts[i + 2];
            angle.kind = Measurement::Angle;
            angle.norbergPart = i + 3;
            angle.points = {own, other, own, own + unit.ToImage(arm), own};
            angle = Completed(angle, scale);
        }
        return parts;
    }

    // An arm begins at the normal angle, and shows no value until somebody has moved it.
    void Complete(MeasurementEntry& part, const PixelUnit& unit) const override {
        if (isHead(part)) return;
        QList<QPointF>& p = part.points;
        p[2] = p[4] = p[0];
        if (part.text.isEmpty()) return;
        const auto degrees = LineParts::Degrees({p[0], p[1], unit}, {p[0], p[3], unit});
        part.text = degrees ? AngleText(*degrees) : NoValue;
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& part) const override {
        const QList<QPointF>& p = part.points;
        if (isHead(part)) {
            drawing.EllipseIn({p[0], p[1]});
            return;
        }
        drawing.Line(p[0], p[1]);
        drawing.Line(p[0], p[3]);
        if (!part.text.isEmpty()) drawing.LabelBeside(p[3], p[0], part.text);
    }

    QList<AnnotationGraphic> Graphics(const MeasurementEntry&) const override { return {}; }

    QList<MeasurementHandle> Handles(const MeasurementEntry& part) const override {
        if (!isHead(part)) return {{3, part.points[3]}};
        return MeasurementKind::Handles(part) + QList<MeasurementHandle>{{.image = middleOf(part)}};
    }

    void Drag(QList<MeasurementEntry>& parts, int member, int point, QPointF from, QPointF to,
              const MeasurementScale& scale) const override {
        if (parts.size() != 4) return;
        MeasurementEntry& part = parts[member];
        if (isHead(part) && point != MeasurementHandle::Whole) {
            // A head stays a circle: the longer way of the mouse is its new radius.
            const QPointF middle = middleOf(part), way = to - middle;
            part.points = circle(middle, std::max({std::abs(way.x()), std::abs(way.y()), 1.0}));
        } else {
            if (!isHead(part)) part.text = NoValue;
            MeasurementKind::Drag(parts, member, point, from, to, scale);
        }
        for (int i : {0, 1}) {
            MeasurementEntry& angle = parts[i + 2];
            const QPointF own = middleOf(parts[i]), arm = angle.points[3] - angle.points[0];
            angle.points = {own, middleOf(parts[1 - i]), own, own + arm, own};
            angle = Completed(angle, scale);
        }
    }

    bool Read(const QStringList& fields, MeasurementEntry& part) const override {
        const Measurement kind = isHead(part) ? Measurement::Ellipse : Measurement::Angle;
        if (part.norbergPart < 1 || part.norbergPart > 4 || part.kind != kind) return false;
        if (isHead(part)) return StoredFields::ReadPoints(fields, 5, 2, part.points);
        part.text = fields[2];
        return StoredFields::ReadPoints(fields, 3, 5, part.points);
    }
    QStringList Write(const MeasurementEntry& part) const override {
        QStringList values{part.text};
        if (isHead(part)) values << QString() << QString();
        return values + StoredFields::WholePixels(part.points);
    }
};

}  // namespace

const MeasurementKind& NorbergAngleKind() {
    static const NorbergAngle kind;
    return kind;
}
