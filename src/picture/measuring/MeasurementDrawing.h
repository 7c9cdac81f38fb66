#pragma once

#include "picture/ViewGeometry.h"
#include "picture/layers/OverlayTexts.h"
#include "picture/measuring/MeasurementEntry.h"
#include "picture/measuring/MeasurementScale.h"
#include "ui/GraphicsApi.h"

class QPainter;

/// Draws measurements with their values: those of the store, and the one that a tool is about to make. One
/// object for one picture, since the texts give way to each other.
class MeasurementDrawing {
public:
    enum Look {
        Plain,
        Marked,      ///< the erase tool will delete it
        Calibrating  ///< the line that the image is calibrated by
    };

    MeasurementDrawing(QPainter& painter, const ViewState& state, const ViewGeometry& geometry);

    /// Draws an entry with values calculated anew, by the spacing that is in force now. The values of a
    /// figure out of sight are left out.
    void Draw(const MeasurementEntry& entry, Look look = Plain);
    void DrawHandles(const MeasurementEntry& entry, Look look = Plain);
    /// Draws the values of all entries drawn so far. Call it last, so that no line crosses them.
    void DrawTexts();

    /// @name What figures are made of, in the colours of the entry being drawn. Points are those of the image
    /// @{
    enum Stroke { Solid, Dotted };
    void Line(QPointF from, QPointF to, Stroke stroke = Solid);
    void LineWithBars(QPointF from, QPointF to);
    /// Draws a dotted line from the nearer end of a line to a place off the line.
    void Prolong(QPointF from, QPointF to, QPointF place);
    void Arrow(QPointF from, QPointF head);
    void Ring(QPointF middle);
    /// Draws an ellipse that is turned with the picture.
    void EllipseIn(const QRectF& figure);
    /// Writes a text beyond the end of a line, and returns its place on the screen.
    QPoint LabelBeside(QPointF end, QPointF other, const QString& text);
    /// @}

    /// @name Figures in pixels of the screen
    /// @{
    void Ellipse(const QRectF& box);
    void Outline(const QPolygonF& corners);
    /// `at` is the upper left corner that the text should have, `anchor` the place that it belongs to.
    QPoint Label(QPoint at, QPointF anchor, const QString& text);
    QPointF Screen(QPointF image) const { return m_geometry.screenFromImage(image); }
    QPolygonF OnScreen(const QRectF& figure) const;  ///< the figure's four corners
    bool IsInView(QPointF image) const;
    int LineHeight() const { return m_lineHeight; }
    /// @}

    const ViewState& State() const { return m_state; }
    const PixelUnit& Unit() const { return m_unit; }  ///< size of a pixel for the entry being drawn
    QString LengthOf(QPointF from, QPointF to) const;

private:
    void DrawStroke(QPointF from, QPointF to, Stroke stroke = Solid);
    bool IsInSight(const MeasurementEntry& entry) const;

    struct PlacedText {
        LabelPlaces::Place place;
        QPointF anchor;
        QString text;
    };

    QPainter& m_painter;
    const ViewState& m_state;
    const ViewGeometry& m_geometry;
    TGDIPen m_pen;
    LabelPlaces m_places;
    MeasurementScale m_scale;
    const double m_ratio;  ///< painted pixels for each pixel of the desktop
    int m_fontSize, m_lineHeight, m_lineWidth;

    QList<PlacedText> m_texts;
    bool m_inSight = true,
         m_isTyped = false;  // whether the drawn figure is in view, and its text typed by the reader
    PixelUnit m_unit;
    QColor m_line, m_border;
};
