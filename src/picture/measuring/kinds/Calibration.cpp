#include "core/Texts.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/StoredFields.h"

namespace {

// The spacing that replaces the file's own for the whole image. It has no points and no figure. The distance
// right before it in the store is the line that it was made from; calibrations of older programs can be
// without it.
class Calibration : public MeasurementKind {
public:
    explicit Calibration(Measurement number)
        : MeasurementKind({.number = number,
                           .commands = "",
                           .caption = "",
                           .shortCaption = "",
                           .icon = "",
                           .gesture = Gesture::None,
                           .points = 0,
                           .ownPoints = {},
                           .isLength = false,
                           .isRegion = false}) {}

    void Complete(MeasurementEntry&, const PixelUnit&) const override {}
    void Draw(MeasurementDrawing&, const MeasurementEntry&) const override {}
    QList<AnnotationGraphic> Graphics(const MeasurementEntry&) const override { return {}; }

    bool Read(const QStringList& fields, MeasurementEntry& entry) const override {
        const auto length = ReadNumber(fields[2]), x = ReadNumber(fields[3]), y = ReadNumber(fields[4]);
        if (!length || !x || !y || *x <= 0 || *y <= 0) return false;
        entry.length = *length;
        entry.spacing = {*x, *y};
        entry.frame = 0;
        return true;
    }
    QStringList Write(const MeasurementEntry& entry) const override {
        return {StoredFields::Shortest(entry.length), StoredFields::Shortest(entry.spacing.x()),
                StoredFields::Shortest(entry.spacing.y())};
    }
};

}  // namespace

const MeasurementKind& CalibrationKind() {
    static const Calibration kind(Measurement::Calibration);
    return kind;
}

const MeasurementKind& BareCalibrationKind() {
    static const Calibration kind(Measurement::BareCalibration);
    return kind;
}
