
/*
 * Describes the shutter as a kind of measurement that is set by two corners but computes, draws
 * and exports nothing by itself. Complete, Draw and Graphics are overridden with empty bodies, so
 * what is left is the handles and the way the points go to and from stored fields. ShutterKind()
 * hands out one shared instance.
 */
#include "picture/measuring/Kind.h"
#include "picture/measuring/StoredFields.h"

namespace {

// Points: two opposite corners of what stays visible. The layer of shutters paints it, and a stored state has
// separate elements for other programs (PresentationGraphics).
class Shutter : public MeasurementKind {
public:
    Shutter()
        : MeasurementKind({.number = Measurement::Shutter,
                           .commands = "Shutter Shutter1 ShutterBtn",
                           .caption = "Shutter",
                           .shortCaption = "",
                           .icon = "shutter",
                           .gesture = Gesture::Frame,
                           .points = 2,
                           .ownPoints = {},
                           .isLength = false,
                           .isRegion = false}) {}

    void Complete(MeasurementEntry&, const PixelUnit&) const override {}
    void Draw(MeasurementDrawing&, const MeasurementEntry&) const override {}
    QList<AnnotationGraphic> Graphics(const MeasurementEntry&) const override { return {}; }

    // Needs both points, as it indexes them directly. Corners (10, 20) and (30, 60) give a further
    // handle at (20, 40), placed after those of the base class.
    QList<MeasurementHandle> Handles(const MeasurementEntry& entry) const override {
        const QPointF middle = (entry.points[0] + entry.points[1]) / 2;
        return MeasurementKind::Handles(entry) + QList<MeasurementHandle>{{.image = middle}};
    }

    bool Read(const QStringList& fields, MeasurementEntry& entry) const override {
        return StoredFields::ReadPoints(fields, 2, 2, entry.points);
    }
    QStringList Write(const MeasurementEntry& entry) const override {
        return StoredFields::WholePixels(entry.points);
    }
};

}  // namespace

const MeasurementKind& ShutterKind() {
    static const Shutter kind;
    return kind;
}
