/*
 * Measures the straight way between two points, or the differences along both axes when the unit
 * belongs to an ultrasound curve. Complete derives length and text from the points; Draw, Graphics
 * and Write only use what Complete or Read left in the entry, so Complete has to run again after a
 * point moves. The kind object itself holds no data of a single measurement.
 */
#include <cmath>

#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementDrawing.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/StoredFields.h"

namespace {

// The differences between two points of a curve: "45.2 cm/s, 0.32 s".
QString differencesIn(const UltrasoundCurve& curve, QPointF way) {
    // The vertical difference comes first, and an axis without a unit is left out. With 0.4 cm/s
    // per row and 0.008 s per column, a way of (40, -113) gives "45.2 cm/s, 0.32 s": signs are
    // dropped, and seconds get two decimals instead of one.
    QStringList parts;
    for (const auto& [value, unit] : {std::pair(way.y() * curve.perRow, curve.upUnit),
                                      std::pair(way.x() * curve.perColumn, curve.acrossUnit)})
        if (!unit.isEmpty()) parts += QString::number(std::abs(value), 'f', unit == "s" ? 2 : 1) + ' ' + unit;
    return parts.join(", ");
}

// Points: start, end. In the stored text the length follows once more, as a number.
class Distance : public MeasurementKind {
public:
    Distance()
        : MeasurementKind({.number = Measurement::Distance,
                           .commands = "Distanzmessung1 miDistanceToolPopup actDistance LineBtn",
                           .caption = "Distance",
                           .shortCaption = "",
                           .icon = "distance",
                           .gesture = Gesture::OneLine,
                           .points = 2,
                           .ownPoints = {},
                           .isLength = true,
                           .isRegion = false}) {}

    void Complete(MeasurementEntry& entry, const PixelUnit& unit) const override {
        entry.length = unit.Length(entry.points[0], entry.points[1]);
        // The test for zero comes before the one for a curve, so two equal points give NoValue
        // there too, not a pair of zeros.
        entry.text = entry.length == 0 ? NoValue
                     : unit.curve      ? differencesIn(*unit.curve, entry.points[1] - entry.points[0])
                                       : LengthText(entry.length, unit.name);
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        drawing.LineWithBars(entry.points[0], entry.points[1]);
        drawing.LabelBeside(entry.points[1], entry.points[0], entry.text);
    }

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        return {{.label = "LENGHT", .points = entry.points, .text = entry.text, .anchor = entry.points[1]}};
    }

    bool Read(const QStringList& fields, MeasurementEntry& entry) const override {
        // The length follows the four coordinates. value() yields an empty string when the list
        // ends earlier, where fields[7] would reach past its end.
        entry.length = StoredFields::NumberOrZero(fields.value(7));
        return MeasurementKind::Read(fields, entry);
    }
    QStringList Write(const MeasurementEntry& entry) const override {
        return MeasurementKind::Write(entry) << StoredFields::Shortest(entry.length);
    }
};

}  // namespace

const MeasurementKind& DistanceKind() {
    static const Distance kind;
    return kind;
}
