/*
 * Handles free text on an image, with or without an arrow. Whether there is an arrow follows from
 * the two points alone, and drawing, export and handles all branch on it. Storage goes through the
 * base class; only the text field is coded on top when it cannot be stored as it is.
 */
#include <algorithm>

#include "dicom/TextFields.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementDrawing.h"

namespace {

// Whether a field of the stored text can hold this text as it is. Others are coded.
bool isPlain(const QString& text) {
    // The double brace matters only at the start, the backslash and "<<" anywhere.
    return !text.startsWith(QLatin1String("{{")) && !text.contains('\\') &&
           !text.contains(QLatin1String("<<")) && std::none_of(text.begin(), text.end(), [](QChar c) {
               // Leaves the printable characters of Latin-1. A line break is below the space, so a
               // text of several lines is always coded.
               return c < u' ' || (c >= u'\x7F' && c < u'\xA0') || c > u'\xFF';
           });
}

// Points: text, arrow head; both are equal when there is no arrow.
class Annotation : public MeasurementKind {
public:
    Annotation()
        : MeasurementKind({.number = Measurement::Annotation,
                           .commands = "Annotation2 Annotation1 AnnoBtn",
                           .caption = "Annotation",
                           .shortCaption = "Text",
                           .icon = "annotation",
                           .gesture = Gesture::Text,
                           .points = 2,
                           .ownPoints = {},
                           .isLength = false,
                           .isRegion = false}) {}

    // The text is no calculated value, so completing the entry again after a change of scale must
    // leave it alone.
    void Complete(MeasurementEntry&, const PixelUnit&) const override {}

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        // Splitting gives at least one element, even for an empty text, so first() is valid below.
        const QStringList lines = entry.text.split('\n');
        const QPointF text = drawing.Screen(entry.points[0]);
        QPoint at;
        if (HasArrow(entry)) {
            drawing.Arrow(entry.points[0], entry.points[1]);
            at = drawing.LabelBeside(entry.points[0], entry.points[1], lines.first());
        } else {
            at = drawing.Label(text.toPoint() + QPoint(3, 3), text, lines.first());
        }
        // Each further line starts one line height below the position that the previous label
        // returned, so the lines follow the first one wherever it was placed.
        for (const QString& line : lines.mid(1))
            at = drawing.Label(at + QPoint(0, drawing.LineHeight()), text, line);
    }

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        // The points are filled only for an arrow; the text hangs on its anchor in both cases.
        return {{.label = "ANNOTATION",
                 .points = HasArrow(entry) ? QPolygonF(entry.points) : QPolygonF(),
                 .text = entry.text,
                 .anchor = entry.points[0]}};
    }

    // Without an arrow there is one handle, which moves the text.
    QList<MeasurementHandle> Handles(const MeasurementEntry& entry) const override {
        if (HasArrow(entry)) return MeasurementKind::Handles(entry);
        return {{.image = entry.points[0]}};
    }

    bool Read(const QStringList& fields, MeasurementEntry& entry) const override {
        if (!MeasurementKind::Read(fields, entry)) return false;
        // Runs for plain and coded texts alike. The separator must be the same as in Write.
        entry.text = DecodeNameField(entry.text, '/');
        return true;
    }
    QStringList Write(const MeasurementEntry& entry) const override {
        QStringList fields = MeasurementKind::Write(entry);
        // The base class puts the text into the first field, which is replaced here by its coded
        // form.
        if (!isPlain(entry.text)) fields[0] = EncodeAsCharCodes(entry.text, '/');
        return fields;
    }

private:
    static bool HasArrow(const MeasurementEntry& entry) { return entry.points[0] != entry.points[1]; }
};

}  // namespace

const MeasurementKind& AnnotationKind() {
    static const Annotation kind;
    return kind;
}
