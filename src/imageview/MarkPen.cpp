/*
 * Draws lines and shapes for marks on a picture. The bordered outlines pass through Bordered,
 * which runs the same drawing twice: with a pen three times as wide in the border's colour, then
 * with the line itself on top. The painter is left without a brush between calls, which the
 * outlines rely on.
 */
#include "imageview/MarkPen.h"

#include <QPainter>
#include <QPen>

namespace {

// Dashes count in widths of the line, also for the border, which is three times as wide.
QPen PenOf(QColor color, double width, MarkPen::Style style, double lineWidth) {
    QPen pen(color, width);
    if (style == MarkPen::Solid) {
        pen.setCapStyle(Qt::RoundCap);
        pen.setJoinStyle(Qt::RoundJoin);
        return pen;
    }
    // For a line of 2 pixels the border has 6, so the unit is 1/3 and a dash of 6 becomes 2 border
    // widths: 12 pixels, as on the line itself.
    const double unit = lineWidth / width;
    // Other caps would lengthen the dashes into the gaps.
    pen.setCapStyle(Qt::FlatCap);
    pen.setDashPattern(style == MarkPen::Dashed ? QList<qreal>{6 * unit, 4 * unit}
                                                : QList<qreal>{2 * unit, 4 * unit});
    return pen;
}

}  // namespace

MarkPen::MarkPen(QPainter& painter, int width) : painter(painter), width(width) {
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(Qt::NoBrush);
}

template <class Shape>
void MarkPen::Bordered(QColor color, Style style, QColor border, const Shape& shape) {
    painter.setPen(PenOf(border, 3 * width, style, width));
    shape();
    painter.setPen(PenOf(color, width, style, width));
    shape();
}

void MarkPen::DrawLine(QPointF from, QPointF to, QColor color, Style style) {
    painter.setPen(PenOf(color, width, style, width));
    painter.drawLine(from, to);
}

void MarkPen::DrawLineBordered(QPointF from, QPointF to, QColor color, Style style, QColor border) {
    Bordered(color, style, border, [&] { painter.drawLine(from, to); });
}

void MarkPen::DrawEllipseBordered(const QRectF& box, QColor color, QColor border) {
    Bordered(color, Solid, border, [&] { painter.drawEllipse(box); });
}

void MarkPen::DrawPolygonBordered(const QPolygonF& points, QColor color, QColor border) {
    Bordered(color, Solid, border, [&] { painter.drawPolygon(points); });
}

void MarkPen::DrawPolygonFilledBordered(const QPolygonF& points, QColor fill, QColor border) {
    painter.setPen(PenOf(border, width, Solid, width));
    painter.setBrush(fill);
    painter.drawPolygon(points);
    // Outlines drawn later must stay unfilled.
    painter.setBrush(Qt::NoBrush);
}
