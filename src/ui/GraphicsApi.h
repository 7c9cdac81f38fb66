/*
 * Gives callers an interface for lines and outlined shapes, and an implementation of it on a
 * QPainter. A caller first hands over a painter with SetCanvas and then calls the drawing methods,
 * which take the line's width from that painter's pen and leave their last pen in it. The
 * overloads with QPoint only unpack the points and call the virtual methods with doubles, so an
 * implementation writes the drawing just once.
 */
#pragma once

#include <QColor>
#include <QPainter>
#include <QPolygon>

// TGDIPen scales the pattern with the line's width: dsDash has dashes and gaps of three widths,
// dsCustom dashes of two widths and gaps of ten. dsCustom acts on lines only; shapes get a solid
// outline.
enum TCustomDashStyle { dsSolid, dsDash, dsCustom };

/// Draws lines and shapes that stay visible on any picture: a wide border, a white line on it, the coloured
/// line on top. The width of the painter's pen at the call is that of the coloured line. Coordinates are
/// pixels; the middle of a pixel is drawn.
class IAbstractPen {
public:
    virtual ~IAbstractPen() = default;

    virtual void DrawEllipseBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                                     TCustomDashStyle Style, const QColor& BorderColor) = 0;
    virtual void DrawEllipseFilledBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                                           TCustomDashStyle Style, const QColor& FillColor,
                                           const QColor& BorderColor) = 0;
    virtual void DrawLineBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                                  TCustomDashStyle Style, const QColor& BorderColor) = 0;
    // A single stroke in Color, without the border and the white line.
    virtual void DrawLine(double X1, double Y1, double X2, double Y2, const QColor& Color,
                          TCustomDashStyle Style) = 0;
    virtual void DrawPolygonFilled(const QPolygon& Points, const QColor& Color, TCustomDashStyle Style,
                                   const QColor& FillColor) = 0;
    virtual void DrawPolygonFilledBordered(const QPolygon& Points, const QColor& FillColor,
                                           TCustomDashStyle Style, const QColor& BorderColor) = 0;
    virtual void DrawRectangleBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                                       TCustomDashStyle Style, const QColor& BorderColor) = 0;
    /// The painter must stay active while the pen draws.
    virtual void SetCanvas(QPainter* ACanvas) = 0;

    // Not virtual: it ends in the virtual method of the same name. A class that overrides that one
    // hides this overload unless it has a using declaration, as TGDIPen does.
    void DrawLineBordered(QPoint Start, QPoint End, const QColor& Color, TCustomDashStyle Style,
                          const QColor& BorderColor) {
        DrawLineBordered(Start.x(), Start.y(), End.x(), End.y(), Color, Style, BorderColor);
    }
    void DrawLine(QPoint Start, QPoint End, const QColor& Color, TCustomDashStyle Style) {
        DrawLine(Start.x(), Start.y(), End.x(), End.y(), Color, Style);
    }
};

/// Without a canvas it draws nothing and logs an error.
class TGDIPen : public IAbstractPen {
public:
    using IAbstractPen::DrawLine;
    using IAbstractPen::DrawLineBordered;

    void DrawEllipseBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                             TCustomDashStyle Style, const QColor& BorderColor) override;
    void DrawEllipseFilledBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                                   TCustomDashStyle Style, const QColor& FillColor,
                                   const QColor& BorderColor) override;
    void DrawLineBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                          TCustomDashStyle Style, const QColor& BorderColor) override;
    void DrawLine(double X1, double Y1, double X2, double Y2, const QColor& Color,
                  TCustomDashStyle Style) override;
    // Fill and outline in one pass, without a border. An empty polygon draws nothing.
    void DrawPolygonFilled(const QPolygon& Points, const QColor& Color, TCustomDashStyle Style,
                           const QColor& FillColor) override;
    void DrawPolygonFilledBordered(const QPolygon& Points, const QColor& FillColor, TCustomDashStyle Style,
                                   const QColor& BorderColor) override;
    void DrawRectangleBordered(double X1, double Y1, double X2, double Y2, const QColor& Color,
                               TCustomDashStyle Style, const QColor& BorderColor) override;
    // Takes null too, after which the drawing methods log an error and return.
    void SetCanvas(QPainter* ACanvas) override { FCanvas = ACanvas; }

private:
    // Not owned. It must be replaced or reset before the painter is destroyed, as only null is
    // recognised as missing.
    QPainter* FCanvas = nullptr;
};
