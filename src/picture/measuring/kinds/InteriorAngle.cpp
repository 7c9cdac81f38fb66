/*
 * Measures the angle at a vertex between two arms. Three points are the user's own; Complete
 * copies the vertex into the other two and sets the text, which Draw and Graphics then show. The
 * copies give the entry the two point pairs that LineParts::Graphics expects.
 */
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementDrawing.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/kinds/LineParts.h"

namespace {

// Points: end of arm 1, vertex, end of arm 2, and the vertex twice more.
class InteriorAngle : public MeasurementKind {
public:
    InteriorAngle()
        : MeasurementKind(
              {.number = Measurement::InteriorAngle,
               .commands = "miInteriorAngle miInteriorAnglePopup actInteriorAngleClick btnInteriorAngle",
               .caption = "Interior Angle",
               .shortCaption = "Interior",
               .icon = "angle",
               .gesture = Gesture::TwoArms,
               .points = 5,
               .ownPoints = {0, 1, 2},
               .isLength = false,
               .isRegion = false}) {}

    void Complete(MeasurementEntry& entry, const PixelUnit& unit) const override {
        QList<QPointF>& p = entry.points;
        // Has to be done whenever the vertex moves: Graphics takes the second arm from point 2 to
        // point 3, which would otherwise end at the old vertex.
        p[3] = p[4] = p[1];
        // Both lines start at the vertex. With one of them reversed, an angle of 60° would come
        // out as 120°.
        const auto degrees = LineParts::Degrees({p[1], p[0], unit}, {p[1], p[2], unit});
        entry.text = degrees ? AngleText(*degrees) : NoValue;
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        const QList<QPointF>& p = entry.points;
        drawing.Line(p[0], p[1]);
        drawing.Line(p[1], p[2]);
        drawing.LabelBeside(p[1], (p[0] + p[2]) / 2, entry.text);
    }

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        return LineParts::Graphics("ANGLE", entry);
    }
};

}  // namespace

const MeasurementKind& InteriorAngleKind() {
    static const InteriorAngle kind;
    return kind;
}
