/*
 * Handles the regions whose pixel values are summed up: rectangle, ellipse and polygon. Covers
 * tells which columns of a row belong to a region, while mean, minimum, maximum and deviation are
 * kept in the entry, and an empty text means that there are none yet. Draw, Graphics and Write
 * check for that before they give out values. Rectangle and ellipse share corners, labels and
 * stored form through BoxRegion; the polygon has its own, with an area besides.
 */
#include <QPolygonF>
#include <algorithm>
#include <cmath>

#include "picture/ViewState.h"
#include "picture/layers/CornerTextTemplate.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementDrawing.h"
#include "picture/measuring/RegionStatistics.h"
#include "picture/measuring/StoredFields.h"
#include "ui/language/Language.h"

namespace {

// Write joins maximum and deviation with this mark and Read splits at it, so another wording would
// no longer match texts already stored.
const QLatin1String DeviationMark(" / SD: ");

QString meanText(const MeasurementDrawing& drawing, const MeasurementEntry& entry) {
    const LoadedImagePtr& image = drawing.State().image;
    // The image is tested before it is looked into; without one the unit falls back to INT.
    const bool isHounsfield = image && CountsHounsfield(*image);
    return TNyLocalize::Localize("RegionMean", "Mean:") + ' ' + entry.text +
           QLatin1String(isHounsfield ? " HU" : " INT");
}

QString rangeText(const MeasurementDrawing& drawing, const MeasurementEntry& entry) {
    const LoadedImagePtr& image = drawing.State().image;
    // Without an image the deviation gets one decimal, as DeviationText needs the image.
    return QStringLiteral("Min: %1 / Max: %2 / SD: %3")
        .arg(WithoutExponent(entry.minimum), WithoutExponent(entry.maximum),
             image ? DeviationText(entry.deviation, *image) : QString::number(entry.deviation, 'f', 1));
}

// The stored area is counted by the file's own spacing, the shown area by the spacing in force.
QString areaText(const MeasurementDrawing& drawing, const MeasurementEntry& entry) {
    const QPointF file = drawing.State().image ? FilePixelSpacing(*drawing.State().image) : QPointF(1, 1);
    const PixelUnit& unit = drawing.Unit();
    // Dividing by the file's spacing gives the number of pixels, which the unit then scales. An
    // area of 50 at 0.5 by 0.5 is 200 pixels, and at 0.25 by 0.25 these make 12.5. Without an
    // image the stored area itself counts as the number of pixels.
    const double area = entry.area / (file.x() * file.y()) * unit.x * unit.y;
    return TNyLocalize::Localize("RegionArea", "Area:") + ' ' + QString::number(area, 'f', 1) + unit.name +
           QChar(0xB2);
}

class Region : public MeasurementKind {
public:
    using MeasurementKind::MeasurementKind;

    QList<MeasurementHandle> Handles(const MeasurementEntry& entry) const override {
        // This is the middle of the surrounding box, which can lie outside a polygon with a notch.
        const QPointF middle = QPolygonF(entry.points).boundingRect().center();
        return MeasurementKind::Handles(entry) + QList<MeasurementHandle>{{.image = middle}};
    }

protected:
    // The outline comes in separately because it differs from the entry's points, for example by a
    // repeated first corner. The anchor is the entry's point 1, so an entry needs at least two
    // points.
    static AnnotationGraphic graphicOf(const MeasurementEntry& entry, const QByteArray& label,
                                       QPolygonF points) {
        const QString text = entry.text.isEmpty() ? QString()
                                                  : QStringLiteral("Mean: %1\r\nMin\\Max: %2\\%3")
                                                        .arg(entry.text, GeneralNumber(entry.minimum),
                                                             GeneralNumber(entry.maximum));
        return {.label = label, .points = std::move(points), .text = text, .anchor = entry.points[1]};
    }
};

// Points: upper left and lower right corner. In the stored text mean, minimum, maximum and deviation come
// first.
class BoxRegion : public Region {
public:
    using Region::Region;

    void Complete(MeasurementEntry& entry, const PixelUnit&) const override {
        // A box dragged from (30, 40) to (10, 20) is stored as (10, 20), (30, 40). Draw and Write
        // can then count on the order of the corners, whichever way the mouse went.
        const QRectF box = QRectF(entry.points[0], entry.points[1]).normalized();
        entry.points = {box.topLeft(), box.bottomRight()};
    }

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        const QRectF figure(entry.points[0], entry.points[1]);
        DrawFigure(drawing, figure);
        // Labels go by the bounds of the figure on the screen, not by its corners in the image.
        // The mean stands one line above the range.
        const QRectF box = drawing.OnScreen(figure).boundingRect();
        if (entry.text.isEmpty()) return;
        const QPoint at = box.bottomRight().toPoint() + QPoint(3, 0);
        drawing.Label(at - QPoint(0, drawing.LineHeight()), box.bottomRight(), meanText(drawing, entry));
        drawing.Label(at, box.bottomRight(), rangeText(drawing, entry));
    }

    bool Read(const QStringList& fields, MeasurementEntry& entry) const override {
        // The points come first because the direct access to the fields 2 to 4 below counts on a
        // shorter list having been refused here.
        if (!StoredFields::ReadPoints(fields, 5, 2, entry.points)) return false;
        // "160 / SD: 12.5" splits into maximum and deviation. Without the mark, values[0] is the
        // whole field and value(1) is empty.
        const QStringList values = fields[4].split(DeviationMark);
        entry.text = fields[2];
        entry.minimum = StoredFields::NumberOrZero(fields[3]);
        entry.maximum = StoredFields::NumberOrZero(values[0]);
        entry.deviation = StoredFields::NumberOrZero(values.value(1));
        return true;
    }
    QStringList Write(const MeasurementEntry& entry) const override {
        // The three fields are written even when empty, which keeps the points at field 5, where
        // Read expects them. Zeros in their place would look like measured values.
        QStringList values{entry.text, QString(), QString()};
        if (!entry.text.isEmpty()) {
            values[1] = StoredFields::Shortest(entry.minimum);
            values[2] = StoredFields::Shortest(entry.maximum) + DeviationMark +
                        StoredFields::WithDecimals(entry.deviation);
        }
        return values + StoredFields::WholePixels(entry.points);
    }

protected:
    // Draws the shape alone; Draw adds the labels for both kinds of box.
    virtual void DrawFigure(MeasurementDrawing& drawing, const QRectF& figure) const = 0;
};

class Rectangle : public BoxRegion {
public:
    Rectangle()
        : BoxRegion({.number = Measurement::Rectangle,
                     .commands = "ROIDichtemessung1 ROI1 SQRRoiBtn",
                     .caption = "Rectangle ROI",
                     .shortCaption = "Rectangle",
                     .icon = "rectangle",
                     .gesture = Gesture::Box,
                     .points = 2,
                     .ownPoints = {},
                     .isLength = false,
                     .isRegion = true}) {}

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        const QPointF a = entry.points[0], b = entry.points[1];
        // Goes round the corners and repeats the first, so that the outline is closed.
        return {graphicOf(entry, "RECTROI", {a, {b.x(), a.y()}, b, {a.x(), b.y()}, a})};
    }

    // Gives the first column and the one after the last. The row plays no part, so the caller has
    // to keep to rows within the box.
    std::vector<std::pair<int, int>> Covers(const MeasurementEntry& region, int) const override {
        // The braces matter: minmax of a list returns values, while the form with two arguments
        // would return references to numbers that are gone after this line.
        const auto [from, to] = std::minmax({region.points[0].x(), region.points[1].x()});
        // A pixel counts when its middle lies in the box, the left edge included and the right one
        // not. From 2.3 to 5.6 this gives 2 and 6, the columns 2 to 5.
        return {{int(std::ceil(from - 0.5)), int(std::ceil(to - 0.5))}};
    }

protected:
    void DrawFigure(MeasurementDrawing& drawing, const QRectF& figure) const override {
        drawing.Outline(drawing.OnScreen(figure));
    }
};

class Ellipse : public BoxRegion {
public:
    Ellipse()
        : BoxRegion({.number = Measurement::Ellipse,
                     .commands = "RoundROI2 miCircularROIToolPopup actCircularROI RoundRoiBtn",
                     .caption = "Circular ROI",
                     .shortCaption = "Circle",
                     .icon = "ellipse",
                     .gesture = Gesture::Box,
                     .points = 2,
                     .ownPoints = {},
                     .isLength = false,
                     .isRegion = true}) {}

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        const QRectF box(entry.points[0], entry.points[1]);
        const QPointF middle = box.center();
        const QPolygonF across{{box.left(), middle.y()}, {box.right(), middle.y()}},
            upright{{middle.x(), box.top()}, {middle.x(), box.bottom()}};
        // The ends of the longer axis come first. A box 40 wide and 20 high gives left, right,
        // top, bottom; a circle does the same.
        const bool wide = std::abs(box.width()) >= std::abs(box.height());
        AnnotationGraphic ellipse = graphicOf(entry, "ROUNDROI", wide ? across + upright : upright + across);
        // Marks the four points as ends of the axes; without it they would read as a line through
        // four corners.
        ellipse.isEllipse = true;
        return {ellipse};
    }

    std::vector<std::pair<int, int>> Covers(const MeasurementEntry& region, int row) const override {
        const QRectF box = QRectF(region.points[0], region.points[1]).normalized();
        const QPointF middle = box.center();
        // The distance of the row's middle from the centre, in half heights: 0 at the centre, -1
        // and 1 at the rim.
        const double away = (row + 0.5 - middle.y()) / (box.height() / 2);
        // The limit at 0 avoids the root of a negative number for rows beyond the rim. The tiny
        // addition keeps a pixel whose middle lies exactly on the rim from being lost to rounding.
        const double half = box.width() / 2 * std::sqrt(std::max(0.0, 1 - away * away)) + 1e-9;
        // In a box from (0, 0) to (10, 10), row 1 has away = -0.7 and half = 3.57. That gives 1
        // and 9, the columns 1 to 8.
        return {{int(std::ceil(middle.x() - half - 0.5)), int(std::floor(middle.x() + half - 0.5)) + 1}};
    }

protected:
    void DrawFigure(MeasurementDrawing& drawing, const QRectF& figure) const override {
        // EllipseIn takes the figure in image coordinates, whereas Outline gets it already
        // converted to the screen.
        drawing.EllipseIn(figure);
    }
};

// Points: the corners. In the stored text a field with all values comes first, then the number of corners.
class Polygon : public Region {
public:
    Polygon()
        : Region({.number = Measurement::Polygon,
                  .commands = "PolygonalROI2 PolygonalROI1 PolyRoiBtn",
                  .caption = "Polygonal ROI",
                  .shortCaption = "Polygon",
                  .icon = "polygon",
                  .gesture = Gesture::Corners,
                  .points = 0,
                  .ownPoints = {},
                  .isLength = true,
                  .isRegion = true}) {}

    // No corner is derived from another, so they all stay as drawn.
    void Complete(MeasurementEntry&, const PixelUnit&) const override {}

    void Draw(MeasurementDrawing& drawing, const MeasurementEntry& entry) const override {
        QPolygonF outline;
        for (const QPointF& corner : entry.points) outline += drawing.Screen(corner);
        drawing.Outline(outline);
        if (entry.text.isEmpty()) return;
        const QPointF middle = outline.boundingRect().center();
        const QPoint down(0, drawing.LineHeight() + 3);
        // Each further label starts from the position returned for the one before, which keeps
        // mean, range and area in one stack.
        QPoint at = drawing.Label(middle.toPoint(), middle, meanText(drawing, entry));
        at = drawing.Label(at + down, at, rangeText(drawing, entry));
        drawing.Label(at + down, at, areaText(drawing, entry));
    }

    QList<AnnotationGraphic> Graphics(const MeasurementEntry& entry) const override {
        // Only the graphic repeats the first corner; the entry does without it, as Covers closes
        // the outline itself.
        return {graphicOf(entry, "POLYROI", QPolygonF(entry.points) << entry.points.first())};
    }

    bool Read(const QStringList& fields, MeasurementEntry& entry) const override {
        // toInt gives 0 for a text that is not a number, so this is refused like a polygon with
        // fewer than three corners.
        const int corners = fields[3].toInt();
        if (corners < 3 || !StoredFields::ReadPoints(fields, 4, corners, entry.points)) return false;
        // "120>80>160>12.5>340" holds mean, minimum, maximum, deviation and area. Values absent at
        // the end are read from empty strings.
        const QStringList values = fields[2].split('>');
        entry.text = values[0];
        entry.minimum = StoredFields::NumberOrZero(values.value(1));
        entry.maximum = StoredFields::NumberOrZero(values.value(2));
        entry.deviation = StoredFields::NumberOrZero(values.value(3));
        entry.area = StoredFields::NumberOrZero(values.value(4));
        return true;
    }
    QStringList Write(const MeasurementEntry& entry) const override {
        const QStringList values{
            entry.text, StoredFields::Shortest(entry.minimum), StoredFields::Shortest(entry.maximum),
            StoredFields::WithDecimals(entry.deviation), StoredFields::WithDecimals(entry.area)};
        // All values share one field, so the number of corners stays at field 3. An empty text
        // leaves the field empty, not filled with zeros.
        return QStringList{entry.text.isEmpty() ? QString() : values.join('>'),
                           QString::number(entry.points.size())} +
               StoredFields::WholePixels(entry.points);
    }

    // Finds the pixels inside by the even-odd rule.
    std::vector<std::pair<int, int>> Covers(const MeasurementEntry& region, int row) const override {
        const double y = row + 0.5;
        std::vector<double> crossings;
        // Starting from the last corner includes the edge that closes the outline.
        QPointF before = region.points.last();
        for (const QPointF& corner : region.points) {
            // A corner exactly at y counts as not beyond it, so an outline passing through a
            // corner crosses once, not twice. Level edges never pass the test, which also keeps
            // the divisor from being zero.
            if ((before.y() > y) != (corner.y() > y))
                crossings.push_back(corner.x() +
                                    (y - corner.y()) * (before.x() - corner.x()) / (before.y() - corner.y()));
            before = corner;
        }
        // The crossings arrive in the order of the edges, but the pairs below need them from left
        // to right.
        std::sort(crossings.begin(), crossings.end());
        std::vector<std::pair<int, int>> columns;
        // Finds the first column whose middle lies to the right of x. Crossings at 2.3 and 5.6
        // give 2 and 6, the columns 2 to 5. Using one rule for both ends means that two polygons
        // with a common edge do not both claim a pixel on it.
        const auto behind = [](double x) { return int(std::floor(x - 0.5)) + 1; };
        // Inside lies between the first and second crossing, the third and fourth, and so on, so a
        // notched outline gives several ranges. A narrow one can be empty: 2.6 and 3.2 both give
        // 3. A row without crossings gives no range.
        for (size_t i = 0; i + 1 < crossings.size(); i += 2)
            columns.emplace_back(behind(crossings[i]), behind(crossings[i + 1]));
        return columns;
    }
};

}  // namespace

const MeasurementKind& RectangleKind() {
    static const Rectangle kind;
    return kind;
}

const MeasurementKind& EllipseKind() {
    static const Ellipse kind;
    return kind;
}

const MeasurementKind& PolygonKind() {
    static const Polygon kind;
    return kind;
}
