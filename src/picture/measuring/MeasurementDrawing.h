#pragma once

#include "picture/ViewGeometry.h"
#include "picture/layers/OverlayTexts.h"
#include "picture/measuring/MeasurementScale.h"
#include "picture/measuring/MeasurementStore.h"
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

    /// Values are worked out anew, with the spacing that is in force now.
    void Draw(const MeasurementEntry& entry, Look look = Plain);
    void DrawHandles(const MeasurementEntry& entry, Look look = Plain);
    /// The values come last, so that no line crosses them.
    void DrawTexts();

private:
    void DrawDistance();
    void DrawAngle();
    void DrawInteriorAngle();
    void DrawCobbAngle();
    void DrawAnnotation();
    void DrawRegion();
    void DrawPolygonROI();
    void DrawRatio();
    void DrawPerpendicular();
    void DrawNorbergPart();

    QPointF Screen(int point) const;
    void Line(QPointF from, QPointF to, bool dotted = false);
    void Ellipse(const QRectF& box, const QColor& color, const QColor& edge);
    void Outline(const QPolygonF& points, const QColor& color, const QColor& edge);
    void LineWithBars(int from, int to);
    void DottedTo(QPointF cut, int from, int to);
    QString IntensityUnit() const;
    QString LengthOf(int from, int to) const;
    QString RangeText() const;
    QString AreaText() const;

    /// Beyond the end of a line, seen from its other point. Returns where the text went.
    QPoint DrawMeasurementLabel(QPointF anchor, QPointF other, const QString& text);
    QPoint DrawLabelText(QPoint at, QPointF anchor, const QString& text);

    struct Label {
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
    int m_fontSize, m_lineHeight, m_lineWidth;

    QList<Label> m_labels;
    MeasurementEntry m_entry;  ///< the one being drawn
    PixelUnit m_unit;
    QColor m_line, m_border;
};
