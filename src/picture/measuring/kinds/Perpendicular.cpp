/*
 * Measures with a line at right angles to a base line, in two ways: a second line that is forced
 * upright, and the distance from a point to the base line. Both find the foot in Complete, write
 * the derived points back into the entry and set its text; drawing, handles and graphics rely on
 * those points. The calculation runs in the coordinates of the unit and is converted back to the
 * image at the end.
 */
#include <cmath>

#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementDrawing.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/kinds/LineParts.h"

namespace {

// The common part of the two perpendiculars, whose stored text has the angle after the points.
class RightAngled : public MeasurementKind {
public:
    using MeasurementKind::MeasurementKind;

    // Points 2 and 3 are the second line of a Perpendicular, but the foot and the point of a
    // PointToLine. Both pairs can therefore go out as the second line graphic.
    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        return LineParts::Graphics("PERPEND", entry);
    }
    bool Read(const QStringList& fields, MeasurementEntry& entry) const override {
        // Five points take ten fields, which puts the note at 13. A shorter list leaves the note
        // empty.
        entry.note = fields.value(13);
        return MeasurementKind::Read(fields, entry);
    }
    QStringList Write(const MeasurementEntry& entry) const override {
        return MeasurementKind::Write(entry) << entry.note;
    }
};

// Points: base line: start, end; second line: end, start; where they meet. The second line keeps its start
// and its length, and is at right angles to the base line.
class Perpendicular : public RightAngled {
public:
    Perpendicular()
        : RightAngled({.number = Measurement::Perpendicular,
                       .commands = "PerpendicularDistance2 PerpendicularDistance1 PerpendicularBtn",
                       .caption = "Perpendicular Distance",
                       .shortCaption = "Perpend.",
                       .icon = "line",
                       .gesture = Gesture::TwoLines,
                       .points = 5,
                       .ownPoints = {0, 1, 2, 3},
                       .isLength = true,
                       .isRegion = false}) {}

    void Complete(MeasurementEntry& entry, const PixelUnit& unit) const override {
        QList<QPointF>& p = entry.points;
        // Pixels may be wider than high, and then a right angle in image coordinates is not one in
        // the picture's real measure. That is why the points are converted before any angle is
        // formed.
        const TPlanarVect base = unit.Vector(p[0], p[1]), start = unit.FromImage(p[3]);
        const std::optional<TPlanarVect> foot =
            PlanarMath::Foot(unit.FromImage(p[0]), unit.FromImage(p[1]), start);
        // Without a foot there is no direction to stand upright on, so this returns before the
        // base is normalized. The second line stays as it was drawn.
        if (!foot) {
            p[4] = {};
            entry.text = NoValue;
            return;
        }
        const TPlanarVect upright = base.Perpendicular().Normalized();
        // Only the part of the second line at right angles to the base counts. On a level base, a
        // line drawn as (3, 4) becomes (0, 4) and has the length 4. The sign keeps the end on the
        // side where it was drawn, and completing the entry again changes nothing more.
        const double length = unit.Vector(p[3], p[2]).Dot(upright);
        p[2] = unit.ToImage(start + upright * length);
        p[4] = unit.ToImage(*foot);
        entry.text = RatioText(base.Length(), std::abs(length));
        entry.note = AngleText(90);
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        const QList<QPointF>& p = entry.points;
        drawing.LineWithBars(p[0], p[1]);
        drawing.LineWithBars(p[3], p[2]);
        drawing.Ring(p[4]);
        // The labels show the length of each line; the ratio in entry.text is not drawn here.
        drawing.LabelBeside(p[2], p[3], drawing.LengthOf(p[3], p[2]));
        drawing.LabelBeside(p[1], p[0], drawing.LengthOf(p[0], p[1]));
    }

    QList<MeasurementHandle> Handles(const MeasurementEntry& entry) const override {
        // The foot is derived, so its handle names no point that could be dragged by itself.
        return RightAngled::Handles(entry) + QList<MeasurementHandle>{{.image = entry.points[4]}};
    }
};

// Points: base line: start, end; foot; point; a place beyond the foot, half as far from it as the point.
class PointToLine : public RightAngled {
public:
    // The number is the same as that of Perpendicular, so it cannot tell the two apart; the flag
    // pointToLine, set in Made, does.
    PointToLine()
        : RightAngled({.number = Measurement::Perpendicular,
                       .commands = "miPointToLineDistance miPointToLineDistancePopup actPointToLineClick "
                                   "btnPointToLineDistance",
                       .caption = "Point to Line Distance",
                       .shortCaption = "Pt - Line",
                       .icon = "line",
                       .gesture = Gesture::LineAndPoint,
                       .points = 5,
                       .ownPoints = {0, 1, 3},
                       .isLength = true,
                       .isRegion = false}) {}

    QList<MeasurementEntry> Made(const MeasurementEntry& empty, const QList<QPointF>& drawn,
                                 const MeasurementScale& scale) const override {
        MeasurementEntry entry = empty;
        entry.pointToLine = true;
        // The empty point holds the place of the foot, so that the third drawn point lands at
        // index 3, where Complete looks for it.
        return RightAngled::Made(entry, {drawn[0], drawn[1], {}, drawn[2]}, scale);
    }

    void Complete(MeasurementEntry& entry, const PixelUnit& unit) const override {
        QList<QPointF>& p = entry.points;
        const TPlanarVect point = unit.FromImage(p[3]);
        const auto foot = PlanarMath::Foot(unit.FromImage(p[0]), unit.FromImage(p[1]), point);
        if (!foot) {
            // Puts both derived points on the start of the base line, so that they do not keep
            // places from an earlier calculation.
            p[2] = p[4] = p[0];
            entry.text = NoValue;
            return;
        }
        p[2] = unit.ToImage(*foot);
        // A factor of 1 would end at the foot. From a point 10 above the line, 1.5 ends 5 below
        // it; the text still gives only the 10 up to the foot.
        p[4] = unit.ToImage(PlanarMath::Interpolate(point, *foot, 1.5));
        entry.text = LengthText(PlanarMath::Distance(point, *foot), unit.name);
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        const QList<QPointF>& p = entry.points;
        drawing.Line(p[0], p[1]);
        drawing.Line(p[2], p[3], MeasurementDrawing::Dotted);
        drawing.Prolong(p[0], p[1], p[2]);
        drawing.LabelBeside(p[3], p[2], entry.text);
    }

    // The base line has no handles: it only moves with the whole entry.
    QList<MeasurementHandle> Handles(const MeasurementEntry& entry) const override {
        return {{3, entry.points[3]}, {.image = entry.points[2]}, {.image = entry.points[4]}};
    }
};

}  // namespace

const MeasurementKind& PerpendicularKind() {
    static const Perpendicular kind;
    return kind;
}

const MeasurementKind& PointToLineKind() {
    static const PointToLine kind;
    return kind;
}
