/*
 * Draws each shape in one or three strokes over the same geometry, with the painter given to
 * SetCanvas. Bordered lines, ellipses and rectangles go through drawBordered, which runs drawPass
 * for the border, the white line and the coloured line in that order; the plain line and the
 * polygons need a single drawPass. The painter's pen is shared state: its width is read at the
 * start of a call, and drawPass leaves its own pen in the painter, so the next call takes over the
 * last line's width.
 */
#include "ui/GraphicsApi.h"

#include "core/Logger.h"

namespace {

// The pen of one pass. Dashes are in multiples of the line's own width, so that border and line run together:
// the border is three lines wide.
QPen makePen(const QColor& color, double width, TCustomDashStyle style, bool border, bool line) {
    QPen pen(color, width);
    pen.setJoinStyle(Qt::MiterJoin);
    // With a width of 2 the border's pen is 6 wide. dsDash gives it dashes of 3 x 1/3 x 6 = 6
    // pixels and the line's pen 3 x 2 = 6, so gaps fall on gaps.
    const double share = border ? 1.0 / 3 : 1;
    if (style == dsDash)
        pen.setDashPattern({3 * share, 3 * share});
    else if (style == dsCustom && line)
        pen.setDashPattern({2 * share, 10 * share});
    // Round ends would fill the gaps between dashes.
    pen.setCapStyle(pen.style() == Qt::SolidLine ? Qt::RoundCap : Qt::FlatCap);
    return pen;
}

// To be asked before the pen's width is read, since that already uses the painter.
bool hasCanvas(const QPainter* canvas) {
    if (!canvas)
        TLogger::getInstance()->LogError(
            "Set a Canvas before using the abstract pen (IAbstractPen.SetCanvas)");
    return canvas;
}

// Runs `draw` with coordinates that mean the middle of a pixel. Afterwards only the painter's pen has
// changed.
template <class Draw>
void drawPass(QPainter& canvas, const QPen& pen, const QBrush& brush, Draw draw) {
    canvas.save();
    canvas.setRenderHint(QPainter::Antialiasing);
    // The centre of pixel 10 lies at 10.5, so a whole coordinate hits a pixel and not the edge
    // between two.
    canvas.translate(0.5, 0.5);
    canvas.setPen(pen);
    canvas.setBrush(brush);
    draw(canvas);
    canvas.restore();
    // restore() also brings back the former pen, so this one must be set after it to outlast the
    // pass.
    canvas.setPen(pen);
}

template <class Draw>
void drawBordered(QPainter* canvas, const QColor& color, TCustomDashStyle style, const QColor& borderColor,
                  bool line, const QBrush& fill, Draw draw) {
    if (!hasCanvas(canvas)) return;
    // Read once, before the first pass: that pass leaves the border's pen in the painter, three
    // times as wide. A pen of width 0 counts as 1.
    const double width = qMax(1.0, canvas->pen().widthF());
    drawPass(*canvas, makePen(borderColor, 3 * width, style, true, line), Qt::NoBrush, draw);
    drawPass(*canvas, makePen(Qt::white, width, style, false, line), Qt::NoBrush, draw);
    // Only the last pass fills, up to the middle of the outline. An opaque fill therefore covers
    // the inner half of the border.
    drawPass(*canvas, makePen(color, width, style, false, line), fill, draw);
}

// Corners may come in any order: (10, 5) and (2, 1) give a rectangle at (2, 1), 8 wide and 4 high.
QRectF between(double x1, double y1, double x2, double y2) {
    return QRectF(QPointF(x1, y1), QPointF(x2, y2)).normalized();
}

}  // namespace

void TGDIPen::DrawEllipseBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                                  TCustomDashStyle Style, const QColor& BorderColor) {
    drawBordered(FCanvas, Color, Style, BorderColor, false, Qt::NoBrush,
                 [&](QPainter& canvas) { canvas.drawEllipse(between(X1, Y1, X2, Y2)); });
}

void TGDIPen::DrawEllipseFilledBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                                        TCustomDashStyle Style, const QColor& FillColor,
                                        const QColor& BorderColor) {
    drawBordered(FCanvas, Color, Style, BorderColor, false, FillColor,
                 [&](QPainter& canvas) { canvas.drawEllipse(between(X1, Y1, X2, Y2)); });
}

// Passes true for `line`, so dsCustom gives dashes here; the bordered ellipses and rectangles pass
// false and get a solid outline.
void TGDIPen::DrawLineBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                               TCustomDashStyle Style, const QColor& BorderColor) {
    drawBordered(FCanvas, Color, Style, BorderColor, true, Qt::NoBrush,
                 [&](QPainter& canvas) { canvas.drawLine(QPointF(X1, Y1), QPointF(X2, Y2)); });
}

void TGDIPen::DrawLine(double X1, double Y1, double X2, double Y2, const QColor& Color,
                       TCustomDashStyle Style) {
    if (!hasCanvas(FCanvas)) return;
    const double width = qMax(1.0, FCanvas->pen().widthF());
    drawPass(*FCanvas, makePen(Color, width, Style, false, true), Qt::NoBrush,
             [&](QPainter& canvas) { canvas.drawLine(QPointF(X1, Y1), QPointF(X2, Y2)); });
}

void TGDIPen::DrawPolygonFilled(const QPolygon& Points, const QColor& Color, TCustomDashStyle Style,
                                const QColor& FillColor) {
    if (!hasCanvas(FCanvas) || Points.isEmpty()) return;
    const double width = qMax(1.0, FCanvas->pen().widthF());
    drawPass(*FCanvas, makePen(Color, width, Style, false, false), FillColor,
             [&](QPainter& canvas) { canvas.drawPolygon(Points); });
}

void TGDIPen::DrawPolygonFilledBordered(const QPolygon& Points, const QColor& FillColor,
                                        TCustomDashStyle Style, const QColor& BorderColor) {
    // An empty polygon returns before the painter's pen is changed.
    if (!hasCanvas(FCanvas) || Points.isEmpty()) return;
    const double width = qMax(1.0, FCanvas->pen().widthF());
    drawPass(*FCanvas, makePen(BorderColor, width, Style, true, false), FillColor,
             [&](QPainter& canvas) { canvas.drawPolygon(Points); });
}

void TGDIPen::DrawRectangleBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                                    TCustomDashStyle Style, const QColor& BorderColor) {
    drawBordered(FCanvas, Color, Style, BorderColor, false, Qt::NoBrush,
                 [&](QPainter& canvas) { canvas.drawRect(between(X1, Y1, X2, Y2)); });
}
