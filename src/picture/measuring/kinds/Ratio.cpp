/*
 * Compares the lengths of two lines. Complete puts the same result into text and note: the text
 * serves the picture and the graphics, while the note is stored once more behind the points. Draw
 * labels each line with its own length and adds the ratio under the label of line B.
 */
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementDrawing.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/kinds/LineParts.h"

namespace {

// Points: start and end of line A, end and start of line B. In the stored text "0", "0" and the result
// follow.
class Ratio : public MeasurementKind {
public:
    Ratio()
        : MeasurementKind({.number = Measurement::Ratio,
                           .commands = "Ratio2 Ratio1 RatioBtn",
                           .caption = "Ratio",
                           .shortCaption = "",
                           .icon = "ratio",
                           .gesture = Gesture::TwoLines,
                           .points = 4,
                           .ownPoints = {},
                           .isLength = true,
                           .isRegion = false}) {}

    void Complete(MeasurementEntry& entry, const PixelUnit& unit) const override {
        const QList<QPointF>& p = entry.points;
        // Line A goes in first and line B second, matching the "B:A" that Draw writes; swapping
        // them would turn the ratio round.
        entry.text = entry.note = RatioText(unit.Length(p[0], p[1]), unit.Length(p[3], p[2]));
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        const QList<QPointF>& p = entry.points;
        drawing.LineWithBars(p[0], p[1]);
        drawing.LineWithBars(p[3], p[2]);
        drawing.LabelBeside(p[1], p[0], QStringLiteral("A ") + drawing.LengthOf(p[0], p[1]));
        const QPoint b = drawing.LabelBeside(p[2], p[3], QStringLiteral("B ") + drawing.LengthOf(p[3], p[2]));
        // Keeps the text up to its first percent sign: "50% x" would show as "50%". A text without
        // the sign, such as NoValue, is shown whole.
        const QString percent = entry.text.contains('%') ? entry.text.section('%', 0, 0) + '%' : entry.text;
        drawing.Label(b + QPoint(0, drawing.LineHeight()), drawing.Screen(p[2]),
                      QStringLiteral("B:A = ") + percent);
    }

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        return LineParts::Graphics("RATIO", entry);
    }

    bool Read(const QStringList& fields, MeasurementEntry& entry) const override {
        // Four points fill the fields 3 to 10 and the two zeros 11 and 12, so the result is at 13.
        // Dropping the zeros in Write would shift it.
        entry.note = fields.value(13);
        return MeasurementKind::Read(fields, entry);
    }
    QStringList Write(const MeasurementEntry& entry) const override {
        return MeasurementKind::Write(entry) << QStringLiteral("0") << QStringLiteral("0") << entry.note;
    }
};

}  // namespace

const MeasurementKind& RatioKind() {
    static const Ratio kind;
    return kind;
}
