#pragma once

#include <QByteArray>
#include <QPolygonF>
#include <QStringList>
#include <utility>
#include <vector>

#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementEntry.h"
#include "picture/measuring/MeasurementScale.h"

class MeasurementDrawing;

/// How the mouse makes a measurement, and the points that this gives, in their order.
enum class Gesture {
    OneLine,       ///< a drag: start, end
    TwoLines,      ///< two drags: start and end of the first, end and start of the second
    LineAndPoint,  ///< a drag, then a click, which may be dragged too: start, end, point
    TwoArms,       ///< a drag to a vertex, then one from there: end, vertex, end
    Box,           ///< a drag: two opposite corners, those of pixels
    Frame,         ///< like Box; an image has only one
    Corners,       ///< a click for each corner, up to the first one again; corners of pixels
    Text,          ///< a drag from the text to the thing meant; then the text is asked for
    None           ///< no tool of its own
};

/// A place where a measurement can be grabbed.
struct MeasurementHandle {
    static constexpr int Whole = -1;

    int point = Whole;  ///< place in the list of the entry's points; Whole: the entry moves as it is
    QPointF image;      ///< place of the handle in image pixels
};

/// What other programs see of a measurement: a line or closed figure, a text, or both.
struct AnnotationGraphic {
    QByteArray label;  ///< such as "LENGHT"; stored states have always had these spellings
    QPolygonF points;  ///< image pixels; of an ellipse the ends of its longer axis, then of the shorter one
    QString text{};
    QPointF anchor{};  ///< upper left corner of the text
    bool isEllipse = false;
};

/// All that is special about one kind of measurement. Tools, menus, pointers, notes, drawing, stored texts
/// and graphics for other programs ask it, and know no kind by name.
///
/// docs/measurements.md tells how to add one. Objects live as long as the program; all operations run in any
/// thread.
class MeasurementKind {
public:
    struct Facts {  // without defaults, so that the compiler warns when a fact is left out
        Measurement number;
        const char* commands;  ///< names of the kind's command, that of the menu entry first; empty: none
        const char *caption, *shortCaption, *icon;
        Gesture gesture;
        int points;            ///< number of an entry's points; 0: as many as were drawn
        QList<int> ownPoints;  ///< points that the user sets, while the others follow; empty: all
        bool isLength;         ///< shows a length or an area: the view then says where its scale comes from
        bool isRegion;         ///< its values come from the pixels that Covers returns
    };
    explicit MeasurementKind(Facts facts) : facts(std::move(facts)) {}
    virtual ~MeasurementKind() = default;

    const Facts facts;

    /// The complete entries that a gesture makes. Usually there is one, which begins with the points as they
    /// were drawn.
    virtual QList<MeasurementEntry> Made(const MeasurementEntry& empty, const QList<QPointF>& drawn,
                                         const MeasurementScale& scale) const;
    /// Works out what follows from the points that the user sets: the other points, lengths, angles, texts.
    virtual void Complete(MeasurementEntry& entry, const PixelUnit& unit) const = 0;
    /// Draws a complete entry.
    virtual void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const = 0;
    /// The entry for other programs. Empty for a kind that they cannot show.
    virtual QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const = 0;

    /// The entry's handles in order of drawing, usually at its own points.
    virtual QList<MeasurementHandle> Handles(const MeasurementEntry& entry) const;
    /// Moves a handle of one entry; the whole group may follow. Entries are complete again afterwards.
    virtual void Drag(QList<MeasurementEntry>& group, int member, int point, QPointF from, QPointF to,
                      const MeasurementScale& scale) const;

    /// Read and write the stored text without image, number and marks: usually the value, then the points.
    /// Read gets all fields, and returns false when they are no entry of this kind.
    virtual bool Read(const QStringList& fields, MeasurementEntry& entry) const;
    virtual QStringList Write(const MeasurementEntry& entry) const;

    /// The pixels of a row whose middles are in a region, as runs of columns: the first one, and the one
    /// after the last.
    virtual std::vector<std::pair<int, int>> Covers(const MeasurementEntry& region, int row) const;

    bool EndsAtPixels() const;  ///< its points are corners of pixels
};

/// All kinds, in the order of the menu.
const std::vector<const MeasurementKind*>& MeasurementKinds();
const MeasurementKind& KindOf(const MeasurementEntry& entry);
/// The kind that a mouse tool makes; null for a number that makes none. One number stands for two kinds:
/// perpendiculars between two lines, and from a point.
const MeasurementKind* KindOfTool(int number, bool fromPoint = false);
