#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementDrawing.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/kinds/LineParts.h"

namespace {

// Points: start and end of line A, start and end of line B, the place where the lines meet, the middle of A
// and the end of its perpendicular, the same of B, the place where the perpendiculars meet. For parallel
// lines the last one is half way between the middles.
class CobbAngle : public MeasurementKind {
public:
    CobbAngle()
        : MeasurementKind({.number = Measurement::CobbAngle,
                           .commands = "CobbsAngle2 CobbsAngle1 CobbsBtn",
                           .caption = "Cobb's Angle",
                           .shortCaption = "Cobb",
                           .icon = "cobb-angle",
                           .gesture = Gesture::TwoLines,
                           .points = 10,
                           .ownPoints = {0, 1, 2, 3},
                           .isLength = false,
                           .isRegion = false}) {}

    QList<MeasurementEntry> Made(const MeasurementEntry& empty, const QList<QPointF>& drawn,
                                 const MeasurementScale& scale) const override {
        return MeasurementKind::Made(empty, {drawn[0], drawn[1], drawn[3], drawn[2]}, scale);
    }

    void Complete(MeasurementEntry& entry, const PixelUnit& unit) const override {
        QList<QPointF>& p = entry.points;
        const TLine lineA(p[0], p[1], unit), lineB(p[2], p[3], unit);
        p[4] = lineA.IntersectionPoint(lineB).value_or(QPointF());
        p[5] = (p[0] + p[1]) / 2;
        p[7] = (p[2] + p[3]) / 2;
        const TPlanarVect middleA = unit.FromImage(p[5]), middleB = unit.FromImage(p[7]);
        const auto meeting =
            PlanarMath::Intersection(middleA, middleA + unit.Vector(p[0], p[1]).Perpendicular(), middleB,
                                     middleB + unit.Vector(p[2], p[3]).Perpendicular());
        const auto near = meeting ? NearImage(unit.ToImage(meeting->point)) : std::nullopt;
        p[6] = p[8] = p[9] = near.value_or((p[5] + p[7]) / 2);
        // Both angles, since a spine can be bent by more than 90 degrees.
        entry.text = LineParts::BothAngles(lineA, lineB);
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        const QList<QPointF>& p = entry.points;
        drawing.Line(p[0], p[1]);
        drawing.Line(p[2], p[3]);
        drawing.Line(p[5], p[6], MeasurementDrawing::Dotted);
        drawing.Line(p[7], p[8], MeasurementDrawing::Dotted);
        drawing.LabelBeside(p[9], (p[5] + p[7]) / 2, entry.text);
    }

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        const QList<QPointF>& p = entry.points;
        return {{.label = "COBBANGLE-L1", .points = {p[0], p[1]}},
                {.label = "COBBANGLE-L2", .points = {p[2], p[3]}},
                {.label = "COBBANGLE-L3", .points = {p[5], p[6]}},
                {.label = "COBBANGLE-L4", .points = {p[7], p[8]}, .text = entry.text, .anchor = p[8]}};
    }
};

}  // namespace

const MeasurementKind& CobbAngleKind() {
    static const CobbAngle kind;
    return kind;
}
