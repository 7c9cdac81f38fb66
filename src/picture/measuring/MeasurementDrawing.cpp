/*
 * Draws measurements and their handles onto a painter. Draw completes an entry, sets the colours,
 * unit and flags for it, and hands over to its kind, which calls back Line, Arrow, Label and the
 * like with image points; these convert to screen points and end in a few bordered strokes,
 * ellipses and outlines. Labels are only collected at first, and DrawTexts paints them. It
 * therefore belongs after the Draw calls, so that no line covers a text.
 */
#include "picture/measuring/MeasurementDrawing.h"

#include <QFontMetrics>
#include <QLineF>
#include <QPaintDevice>
#include <QPainter>
#include <cmath>
#include <utility>

#include "picture/ViewState.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementValues.h"

namespace {

const QColor MarkColor(251, 207, 161);
// A pen draws through the middle of a pixel, half a pixel beyond its corner.
const QPointF halfPixel(0.5, 0.5);
constexpr int barLength = 6, ringRadius = 5, arrowLength = 20, arrowDegrees = 17;

}  // namespace

MeasurementDrawing::MeasurementDrawing(QPainter& painter, const ViewState& state,
                                       const ViewGeometry& geometry)
    : m_painter(painter),
      m_state(state),
      m_geometry(geometry),
      m_places(geometry.clientSize()),
      m_scale(state),
      m_ratio(painter.device()->devicePixelRatioF()),
      m_fontSize(GetOverlayFontSize(state.textStyle, geometry.clientSize(), m_ratio)) {
    m_pen.SetCanvas(&painter);
    // At least one logical pixel, and thicker with large texts: a font size of 30 at a ratio of 1
    // gives 30 / 12 = 2.
    m_lineWidth = std::max(qRound(m_ratio), m_fontSize / 12);
    // Label and LabelBeside measure texts with the painter's font, so it has to stay set while
    // entries are drawn.
    painter.setFont(OverlayFont(m_fontSize));
    m_lineHeight = painter.fontMetrics().size(Qt::TextSingleLine, QStringLiteral("H")).height();
}

void MeasurementDrawing::Draw(const MeasurementEntry& stored, Look look) {
    const MeasurementEntry entry = Completed(stored, m_scale);
    m_unit = UnitOf(entry, m_scale);
    m_line = look == Calibrating ? QColor(Qt::red) : MarkColor;
    m_border = look == Marked ? Qt::red : Qt::black;
    // Label reads this flag and the next one while the kind draws, so both must be set before that
    // call.
    m_inSight = IsInSight(entry);
    m_isTyped = KindOf(entry).facts.gesture == Gesture::Text;
    KindOf(entry).Draw(*this, entry);
}

// Whether a part of the entry is in view. For a region its area counts, for other kinds the lines between the
// points.
bool MeasurementDrawing::IsInSight(const MeasurementEntry& entry) const {
    const QRectF view(QPointF(0, 0), QSizeF(m_geometry.clientSize()));
    QPolygonF figure;
    for (const QPointF& point : entry.points) figure += Screen(point);
    if (entry.IsRegion()) {
        // Two points are opposite corners. As a polygon they would have no area, so the four
        // corners of the box take their place.
        if (figure.size() == 2) figure = OnScreen(QRectF(entry.points[0], entry.points[1]));
        return figure.intersects(QPolygonF(view));
    }
    const QPolygonF border(view);
    for (int i = 0; i < figure.size(); ++i) {
        if (view.contains(figure[i])) return true;
        // A polygon made from a rectangle repeats its first corner, so five points give four
        // sides. This finds lines that cross the view while both ends are outside. The first point
        // has no line before it and skips the loop.
        for (int side = 0; i > 0 && side + 1 < border.size(); ++side)
            if (QLineF(figure[i - 1], figure[i]).intersects(QLineF(border[side], border[side + 1])) ==
                QLineF::BoundedIntersection)
                return true;
    }
    return false;
}

void MeasurementDrawing::DrawHandles(const MeasurementEntry& entry, Look look) {
    m_line = MarkColor;
    m_border = look == Marked ? Qt::red : Qt::black;
    for (const MeasurementHandle& handle : KindOf(entry).Handles(entry)) {
        // These are half sizes in device pixels: at a ratio of 2 a square is 16 wide and a large
        // ring 28.
        const QPointF at = Screen(handle.image), one(m_ratio, m_ratio), square = 4 * one, large = 7 * one,
                      small = 2 * one;
        if (handle.point != MeasurementHandle::Whole) {
            Outline(QRectF(at - square, at + square));
            continue;
        }
        Ellipse({at - large, at + large});
        // The inner ring has a border in its own colour. The old border is put back afterwards,
        // because the handles that follow use it too.
        const QColor border = std::exchange(m_border, MarkColor);
        Ellipse({at - small, at + small});
        m_border = border;
    }
}

void MeasurementDrawing::DrawTexts() {
    // Taking the list out empties it, so a second call does not paint the same labels again.
    for (const auto& [place, anchor, text] : std::exchange(m_texts, {})) {
        const QRect& box = place.text;
        if (m_state.textStyle.solidBackground) m_painter.fillRect(box, Qt::black);
        if (place.moved) {
            m_painter.setPen(QPen(Qt::red, 1, Qt::DotLine));
            // The dotted line ties a moved label to its anchor. It ends at the top left corner
            // when the anchor is above the box, otherwise at the bottom left one.
            m_painter.drawLine(anchor, anchor.y() >= box.top() ? box.bottomLeft() : box.topLeft());
            m_painter.drawRect(box);
        }
        DrawOutlinedText(m_painter, box.topLeft(), text);
    }
}

// --- on the screen

bool MeasurementDrawing::IsInView(QPointF image) const {
    return QRectF(QPointF(0, 0), QSizeF(m_geometry.clientSize())).contains(Screen(image));
}

void MeasurementDrawing::Ellipse(const QRectF& box) {
    const QRectF place = box.normalized().translated(-halfPixel);
    m_painter.setPen(QPen(m_line, m_lineWidth));
    m_pen.DrawEllipseBordered(place.left(), place.top(), place.right(), place.bottom(), m_line, dsSolid,
                              m_border);
}

// Returns corners instead of a rectangle, since a turned view can tilt the figure. EllipseIn
// relies on their order: top left, top right, bottom right, bottom left.
QPolygonF MeasurementDrawing::OnScreen(const QRectF& figure) const {
    return {QList<QPointF>{Screen(figure.topLeft()), Screen(figure.topRight()), Screen(figure.bottomRight()),
                           Screen(figure.bottomLeft())}};
}

// Draws the border of all sides first, since it must not cross a line at the corners.
void MeasurementDrawing::Outline(const QPolygonF& corners) {
    // With a line width of 2 the border is drawn 6 wide, and 2 of it remain visible on each side
    // of the line.
    for (const auto& [shade, width] :
         {std::pair(m_border, 3 * m_lineWidth), std::pair(m_line, m_lineWidth)}) {
        m_painter.setPen(QPen(shade, width));
        m_pen.DrawPolygonFilled(corners.translated(-halfPixel).toPolygon(), shade, dsSolid, Qt::transparent);
    }
}

QPoint MeasurementDrawing::Label(QPoint at, QPointF anchor, const QString& text) {
    // An entry out of view reserves no place that a visible label may need. The caller still gets
    // a position to go on with.
    if (!m_inSight) return at;
    const QSize size = m_painter.fontMetrics().size(Qt::TextSingleLine, text);
    m_texts += {m_places.PlaceLabel(at, size), anchor, m_isTyped ? text : ShownNumbers(text)};
    // This can differ from `at`, because PlaceLabel may have moved the label.
    return m_texts.last().place.text.topLeft();
}

void MeasurementDrawing::DrawStroke(QPointF from, QPointF to, Stroke stroke) {
    const QPointF a = from - halfPixel, b = to - halfPixel;
    m_painter.setPen(QPen(m_line, m_lineWidth));
    m_pen.DrawLineBordered(a.x(), a.y(), b.x(), b.y(), m_line, stroke == Dotted ? dsDash : dsSolid, m_border);
}

// --- in the image

void MeasurementDrawing::Line(QPointF from, QPointF to, Stroke stroke) {
    DrawStroke(Screen(from), Screen(to), stroke);
}

void MeasurementDrawing::LineWithBars(QPointF from, QPointF to) {
    const QPointF a = Screen(from), b = Screen(to);
    DrawStroke(a, b);
    // Half a bar goes to each side, 3 pixels at a ratio of 1. It is worked out on the screen, so
    // the bars keep their length however large the image is shown.
    const QPointF across = TPlanarVect(b - a).Normalized().Perpendicular() * (barLength / 2.0 * m_ratio);
    for (QPointF end : {a, b}) DrawStroke(end - across, end + across);
}

void MeasurementDrawing::Prolong(QPointF from, QPointF to, QPointF place) {
    const QPointF a = Screen(from), b = Screen(to), end = Screen(place);
    // A place on the line, or less than 2 pixels from it, needs no prolonging.
    if (PlanarMath::DistanceFromSegment(a, b, end) < 2) return;
    // Starts at the nearer end, so that the dots do not run along the line itself: with ends at 0
    // and 100 and a place at 150, they go from 100 to 150.
    DrawStroke(QLineF(a, end).length() < QLineF(b, end).length() ? a : b, end, Dotted);
}

void MeasurementDrawing::Arrow(QPointF from, QPointF to) {
    const QPointF start = Screen(from), head = Screen(to);
    // Points from the head back to the start, so the other two corners lie 17 degrees to either
    // side of the shaft. For equal points atan2 gives 0, and the head is drawn all the same.
    const double direction = std::atan2(start.y() - head.y(), start.x() - head.x());
    QPolygonF arrow{head};
    for (double side : {-1.0, 1.0}) {
        const double angle = direction + side * arrowDegrees * M_PI / 180;
        arrow += head + arrowLength * m_ratio * QPointF(std::cos(angle), std::sin(angle));
    }
    // The shaft ends at the centre of the head, about 13 pixels before the tip at a ratio of 1, so
    // it does not stick out there. The head is painted afterwards and covers this end.
    DrawStroke(start, (arrow[0] + arrow[1] + arrow[2]) / 3);
    m_painter.setPen(QPen(m_border, m_lineWidth));
    m_pen.DrawPolygonFilledBordered(arrow.translated(-halfPixel).toPolygon(), m_line, dsSolid, m_border);
}

void MeasurementDrawing::EllipseIn(const QRectF& figure) {
    const QPolygonF corners = OnScreen(figure);
    const QPointF across = (corners[1] - corners[0]) / 2, down = (corners[3] - corners[0]) / 2;
    // Half axes as lengths, which a turn leaves alone: an `across` of 30, 40 gives 50, and the
    // painter is rotated by about 53 degrees.
    const QPointF reach(std::hypot(across.x(), across.y()), std::hypot(down.x(), down.y()));
    if (m_geometry.isQuarterTurn()) return Ellipse(corners.boundingRect());
    m_painter.save();
    m_painter.translate((corners[0] + corners[2]) / 2);
    m_painter.rotate(std::atan2(across.y(), across.x()) * 180 / M_PI);
    Ellipse({-reach, reach});
    // Takes back the shift and the rotation, which would otherwise move everything drawn later.
    m_painter.restore();
}

void MeasurementDrawing::Ring(QPointF middle) {
    const QPointF at = Screen(middle), reach(ringRadius * m_ratio, ringRadius * m_ratio);
    Ellipse({at - reach, at + reach});
}

QPoint MeasurementDrawing::LabelBeside(QPointF end, QPointF other, const QString& text) {
    const QPointF anchor = Screen(end), from = Screen(other);
    const QSize size = m_painter.fontMetrics().size(Qt::TextSingleLine, text);
    // The text goes to the side that faces away from `other`, clear of the line between them. With
    // a font size of 20, an anchor at x = 100 and the other end at 40, it begins at 120.
    const double x =
        anchor.x() >= from.x() ? anchor.x() + m_fontSize : anchor.x() - size.width() - m_fontSize;
    const double y = anchor.y() >= from.y() ? anchor.y() + 3 : anchor.y() - size.height() - 3;
    return Label(QPointF(x, y).toPoint(), anchor, text);
}

QString MeasurementDrawing::LengthOf(QPointF from, QPointF to) const {
    // Uses the unit that Draw has set for the current entry, so it is meant to be called while a
    // kind draws.
    return LengthText(m_unit.Length(from, to), m_unit.name);
}
