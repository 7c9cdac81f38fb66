/*
 * Shows in one image where another one, the pilot, lies in the patient. The pilot's plane is made
 * into a ViewGeometry of its own, and from there paint() takes one of two ways: DrawCursor carries
 * a single pointed pixel over through patient coordinates, and DrawLines projects the whole pilot
 * image. Both draw with the pen that paint() has set. Nothing is kept between paints.
 */
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "picture/PlaneMath.h"
#include "picture/ViewMarks.h"
#include "picture/layers/MarkLayers.h"
#include "picture/layers/OverlayTexts.h"

namespace {

const QColor ScoutColor(238, 127, 0);
constexpr int crossGap = 10, border = 5;
// An angle between two images, in degrees. Up to it they are nearly parallel, and the outline of the other
// image would only be a rectangle over the picture.
constexpr double alongside = 30;

// The longest line between two corners when all corners lie on it, within four pixels.
std::optional<QLineF> seenFromTheSide(const QPolygonF& outline) {
    QLineF line;
    for (const QPointF& a : outline)
        for (const QPointF& b : outline)
            if (QLineF(a, b).length() > line.length()) line = {a, b};
    const auto lies = [&line](const QPointF& corner) {
        const QPointF way = corner - line.p1();
        // The cross product is the corner's distance from the line times the line's length, so the
        // limit of four pixels is multiplied by the length as well. For a line of 100 pixels, a
        // corner 3 pixels away gives 300 and passes, as the limit is 400.
        return std::abs(line.dx() * way.y() - line.dy() * way.x()) <= 4 * line.length();
    };
    return std::all_of(outline.begin(), outline.end(), lies) ? std::optional(line) : std::nullopt;
}

double lengthOnScreen(const ViewGeometry& geometry, QPointF way) {
    // The image's origin is mapped too, so that only the way counts and the position of the
    // picture drops out.
    return QLineF(geometry.screenFromImage({0, 0}), geometry.screenFromImage(way)).length();
}

class ScoutLayer : public Layer {
public:
    ScoutLayer() : Layer(ViewLayer::Drawings) {}

    void paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
               const QRect&) override {
        if (!state.picture || !state.marks || !state.marks->pilot) return;
        const ScoutPilot& pilot = *state.marks->pilot;
        // Positions can only be compared within one frame of reference. Two empty identifiers
        // would be equal but prove nothing, hence the test for empty.
        if (pilot.frameOfReferenceUid.isEmpty() || pilot.frameOfReferenceUid != state.data.FrameOfRefUID)
            return;
        const ViewGeometry reference = PlaneOf(pilot.size, pilot.orientation, pilot.position, pilot.spacing);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(ScoutColor, state.marks->scoutThickness * painter.device()->devicePixelRatioF()));
        if (state.marks->cursor3D)
            DrawCursor(painter, state, geometry, reference, pilot.pointed);
        else
            DrawLines(painter, *state.marks, geometry, reference);
    }

private:
    static void DrawLines(QPainter& painter, const ViewMarks& marks, const ViewGeometry& geometry,
                          const ViewGeometry& reference) {
        const auto figure = ProjectImage(reference, geometry);
        if (!figure) return;
        const QSizeF picture = geometry.storedSize();
        // Sizes of one image pixel on the screen. They turn distances in the image into screen
        // pixels, so the border looks equally wide at any zoom.
        const double column = lengthOnScreen(geometry, {1, 0}), row = lengthOnScreen(geometry, {0, 1});
        // Whether a place is in a corner of the picture or beyond. An image that ends only there covers this
        // one, and is not drawn.
        const auto atBorder = [&](QPointF image) {
            // Beyond an edge the smaller distance is negative, so places outside count as well.
            // Both directions must be near: with 512 columns at half a screen pixel each, x = 508
            // is 2 pixels from the edge and passes, but y must pass too.
            return std::min(image.x(), picture.width() - image.x()) * column < border &&
                   std::min(image.y(), picture.height() - image.y()) * row < border;
        };
        // The cut is dropped only if both its ends lie at corners; with one end elsewhere it
        // crosses the picture.
        const bool cuts = marks.scoutMode != slPlaneProjection && figure->cut &&
                          !(atBorder(figure->cut->p1()) && atBorder(figure->cut->p2()));
        if (cuts) painter.drawLine(geometry.imageToScreen().map(*figure->cut));
        const bool inside = !std::all_of(figure->outline.begin(), figure->outline.end(), atBorder);
        // The outline needs a mode other than slPlaneIntersection, a corner away from the
        // picture's corners, and an angle above 30 degrees.
        if (marks.scoutMode == slPlaneIntersection || !inside || figure->degrees <= alongside) return;
        // An image seen from the side is one line.
        const QPolygonF outline = geometry.imageToScreen().map(figure->outline);
        // Tested after mapping to the screen, because the tolerance is meant in screen pixels.
        const auto line = seenFromTheSide(outline);
        if (!line)
            DrawOutline(painter, outline);
        else if (!cuts)
            painter.drawLine(*line);
    }

    static void DrawOutline(QPainter& painter, const QPolygonF& outline) {
        // Saved and restored so that the dashes do not reach later drawing with this painter.
        painter.save();
        QPen dashed = painter.pen();
        dashed.setStyle(Qt::DashLine);
        painter.setPen(dashed);
        painter.drawPolygon(outline);
        painter.restore();
    }

    static void DrawCursor(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
                           const ViewGeometry& reference, QPoint pointed) {
        // Negative coordinates mean that no pixel is pointed at.
        if (pointed.x() < 0 || pointed.y() < 0) return;
        // Half a pixel is added to start from the middle of the pixel and not from its corner.
        const auto patient = reference.patientFromImage(QPointF(pointed) + QPointF(0.5, 0.5));
        const auto place = patient ? geometry.imageFromPatient(*patient) : std::nullopt;
        if (!place) return;
        const QPointF at = geometry.screenFromImage(place->image);
        const QSize view = geometry.clientSize();
        // Four lines run from the edges of the view and stop 10 pixels before the place, which
        // leaves the spot itself visible.
        painter.drawLine(QPointF(at.x(), 0), at - QPointF(0, crossGap));
        painter.drawLine(at + QPointF(0, crossGap), QPointF(at.x(), view.height()));
        painter.drawLine(QPointF(0, at.y()), at - QPointF(crossGap, 0));
        painter.drawLine(at + QPointF(crossGap, 0), QPointF(view.width(), at.y()));

        painter.setFont(
            OverlayFont(GetOverlayFontSize(state.textStyle, view, painter.device()->devicePixelRatioF())));
        const QString text =
            ShownNumbers(QString::number(std::abs(place->distance), 'f', 1) + QStringLiteral(" mm"));
        // Nothing is taken in this fresh object, so it only keeps the label inside the view.
        LabelPlaces places(view);
        const QPoint corner = at.toPoint() + QPoint(crossGap, crossGap);
        const QSize size = painter.fontMetrics().size(Qt::TextSingleLine, text);
        DrawOutlinedText(painter, places.PlaceLabel(corner, size).text.topLeft(), text);
    }
};

}  // namespace

std::unique_ptr<Layer> MakeScoutLayer() {
    return std::make_unique<ScoutLayer>();
}
