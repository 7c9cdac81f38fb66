/*
 * Declares the pen for marks. It borrows its painter, which must outlive it, and changes that
 * painter's hints, pen and brush.
 */
#pragma once

#include <QColor>
#include <QPointF>
#include <QPolygonF>
#include <QRectF>

class QPainter;

/// Lines and shapes with a border that keeps them visible on any picture.
class MarkPen {
public:
    enum Style { Solid, Dashed, Dotted };

    MarkPen(QPainter& painter, int width);

    void DrawLine(QPointF from, QPointF to, QColor color, Style style = Solid);
    void DrawLineBordered(QPointF from, QPointF to, QColor color, Style style, QColor border);
    void DrawEllipseBordered(const QRectF& box, QColor color, QColor border);
    void DrawPolygonBordered(const QPolygonF& points, QColor color, QColor border);
    void DrawPolygonFilledBordered(const QPolygonF& points, QColor fill, QColor border);

private:
    // Calls `shape` once for the border and once for the line, so it must draw the same both
    // times.
    template <class Shape>
    void Bordered(QColor color, Style style, QColor border, const Shape& shape);

    QPainter& painter;
    int width;
};
