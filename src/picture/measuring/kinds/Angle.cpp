/*
 * Measures the angle between two separately drawn lines. Complete derives the fifth point and the
 * text from the four drawn ones; drawing and export then only read these, so it has to run before
 * them.
 */
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementDrawing.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/kinds/LineParts.h"

namespace {

// Points: start and end of line A, end and start of line B, where they meet; (0,0) when they do not.
class Angle : public MeasurementKind {
public:
    Angle()
        : MeasurementKind({.number = Measurement::Angle,
                           .commands = "Angle1 Dichte1 AngleBtn",
                           .caption = "Angle",
                           .shortCaption = "",
                           .icon = "angle",
                           .gesture = Gesture::TwoLines,
                           .points = 5,
                           .ownPoints = {0, 1, 2, 3},
                           .isLength = false,
                           .isRegion = false}) {}

    void Complete(MeasurementEntry& entry, const PixelUnit& unit) const override {
        QList<QPointF>& p = entry.points;
        // Line B is stored end first. Swapping its points here makes both lines run from start to
        // end, on which the angles between their directions depend.
        const TLine a(p[0], p[1], unit), b(p[3], p[2], unit);
        // A null point stands for no crossing; Draw and Graphics both test for it.
        p[4] = a.IntersectionPoint(b).value_or(QPointF());
        entry.text = LineParts::BothAngles(a, b);
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        const QList<QPointF>& p = entry.points;
        drawing.Line(p[0], p[1]);
        drawing.Line(p[3], p[2]);
        const bool meet = !p[4].isNull();
        if (meet) {
            drawing.Prolong(p[0], p[1], p[4]);
            drawing.Prolong(p[2], p[3], p[4]);
        }
        // The label sits at the crossing only while that is visible. Otherwise it goes to line B,
        // so that the angle can still be read.
        if (meet && drawing.IsInView(p[4]))
            drawing.LabelBeside(p[4], (p[0] + p[2]) / 2, entry.text);
        else
            drawing.LabelBeside(p[2], p[3], entry.text);
    }

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        const QList<QPointF>& p = entry.points;
        QList<AnnotationGraphic> graphics = LineParts::Graphics("ANGLE", entry);
        const auto nearer = [&](QPointF a, QPointF b) {
            // Picks the end of a line that is closer to the crossing. For a line from (0,0) to
            // (10,0) and a crossing at (15,0) the distances are 15 and 5, so (10,0) is taken.
            return (a - p[4]).manhattanLength() < (b - p[4]).manhattanLength() ? a : b;
        };
        // The extra figure runs from one line over the crossing to the other; without a crossing
        // it is left out.
        if (!p[4].isNull())
            graphics += {.label = "CUTPOINT", .points = {nearer(p[0], p[1]), p[4], nearer(p[2], p[3])}};
        return graphics;
    }
};

}  // namespace

// One shared object, built at the first call, so the reference stays valid.
const MeasurementKind& AngleKind() {
    static const Angle kind;
    return kind;
}
