#include "picture/measuring/MeasurementDrawing.h"

#include <QFontMetrics>
#include <QLineF>
#include <QPainter>
#include <cmath>
#include <utility>

#include "picture/layers/CornerTextTemplate.h"
#include "picture/measuring/MeasurementHandles.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/RegionStatistics.h"

namespace {

const QColor MarkColor(251, 207, 161);
constexpr int barLength = 6, cutPointRadius = 5, arrowLength = 20, arrowDegrees = 17;

bool isComputedTomography(const QString& sopClassUid) {
    return sopClassUid == QLatin1String("1.2.840.10008.5.1.4.1.1.2") ||
           sopClassUid == QLatin1String("1.2.840.10008.5.1.4.1.1.2.1");
}

}  // namespace

MeasurementDrawing::MeasurementDrawing(QPainter& painter, const ViewState& state,
                                       const ViewGeometry& geometry)
    : m_painter(painter),
      m_state(state),
      m_geometry(geometry),
      m_places(geometry.clientSize()),
      m_scale(state),
      m_fontSize(GetOverlayFontSize(state.textStyle, geometry.clientSize())) {
    m_pen.SetCanvas(&painter);
    m_lineWidth = std::max(1, m_fontSize / 12);
    painter.setFont(OverlayFont(m_fontSize));
    m_lineHeight = painter.fontMetrics().size(Qt::TextSingleLine, QStringLiteral("H")).height();
}

void MeasurementDrawing::Draw(const MeasurementEntry& stored, Look look) {
    m_entry = Completed(stored, m_scale);
    m_unit = UnitOf(m_entry, m_scale);
    m_line = look == Calibrating ? QColor(Qt::red) : MarkColor;
    m_border = look == Marked ? Qt::red : Qt::black;
    if (m_entry.norbergPart) {
        DrawNorbergPart();
        return;
    }
    switch (m_entry.kind) {
        case Measurement::Distance:
            DrawDistance();
            break;
        case Measurement::Angle:
            DrawAngle();
            break;
        case Measurement::InteriorAngle:
            DrawInteriorAngle();
            break;
        case Measurement::CobbAngle:
            DrawCobbAngle();
            break;
        case Measurement::Annotation:
            DrawAnnotation();
            break;
        case Measurement::Rectangle:
        case Measurement::Ellipse:
            if (m_geometry.isQuarterTurn()) DrawRegion();
            break;
        case Measurement::Polygon:
            DrawPolygonROI();
            break;
        case Measurement::Ratio:
            DrawRatio();
            break;
        case Measurement::Perpendicular:
            DrawPerpendicular();
            break;
        default:
            break;
    }
}

void MeasurementDrawing::DrawHandles(const MeasurementEntry& stored, Look look) {
    const QColor edge = look == Marked ? Qt::red : Qt::black;
    for (const MeasurementHandle& handle : HandlesOf(stored)) {
        const QPointF at = m_geometry.screenFromImage(handle.image);
        if (handle.point == MeasurementHandle::Whole) {
            Ellipse({at - QPointF(7, 7), at + QPointF(7, 7)}, MarkColor, edge);
            Ellipse({at - QPointF(2, 2), at + QPointF(2, 2)}, MarkColor, MarkColor);
        } else {
            Outline(QRectF(at - QPointF(4, 4), at + QPointF(4, 4)), MarkColor, edge);
        }
    }
}

void MeasurementDrawing::DrawTexts() {
    for (const auto& [place, anchor, text] : std::exchange(m_labels, {})) {
        const QRect& box = place.text;
        if (m_state.textStyle.solidBackground) m_painter.fillRect(box, Qt::black);
        if (place.moved) {
            m_painter.setPen(QPen(Qt::red, 1, Qt::DotLine));
            m_painter.drawLine(anchor, anchor.y() >= box.top() ? box.bottomLeft() : box.topLeft());
            m_painter.drawRect(box);
        }
        DrawOutlinedText(m_painter, box.topLeft(), text);
    }
}

// --- parts

QPointF MeasurementDrawing::Screen(int point) const {
    return m_geometry.screenFromImage(m_entry.points[point]);
}

void MeasurementDrawing::Line(QPointF from, QPointF to, bool dotted) {
    m_painter.setPen(QPen(m_line, m_lineWidth));
    m_pen.DrawLineBordered(from.x(), from.y(), to.x(), to.y(), m_line, dotted ? dsDash : dsSolid, m_border);
}

void MeasurementDrawing::Ellipse(const QRectF& box, const QColor& color, const QColor& edge) {
    m_painter.setPen(QPen(color, m_lineWidth));
    m_pen.DrawEllipseBordered(box.left(), box.top(), box.right(), box.bottom(), color, dsSolid, edge);
}

// The border of all sides first: it must not cross a line at the corners.
void MeasurementDrawing::Outline(const QPolygonF& points, const QColor& color, const QColor& edge) {
    for (const auto& [shade, width] : {std::pair(edge, 3 * m_lineWidth), std::pair(color, m_lineWidth)}) {
        m_painter.setPen(QPen(shade, width));
        m_pen.DrawPolygonFilled(points.toPolygon(), shade, dsSolid, Qt::transparent);
    }
}

void MeasurementDrawing::LineWithBars(int from, int to) {
    const QPointF a = Screen(from), b = Screen(to);
    Line(a, b);
    const TPlanarVect across = TPlanarVect(b - a).Normalized().Perpendicular() * (barLength / 2.0);
    for (QPointF end : {a, b}) Line(end - QPointF(across), end + QPointF(across));
}

// From the nearer end of the line, when the place lies off it.
void MeasurementDrawing::DottedTo(QPointF cut, int from, int to) {
    const QPointF a = Screen(from), b = Screen(to);
    if (PlanarMath::DistanceFromSegment(a, b, cut) < 2) return;
    Line(QLineF(a, cut).length() < QLineF(b, cut).length() ? a : b, cut, true);
}

QString MeasurementDrawing::IntensityUnit() const {
    return isComputedTomography(m_state.data.SopClassUID) ? QStringLiteral(" HU") : QStringLiteral(" INT");
}

QString MeasurementDrawing::LengthOf(int from, int to) const {
    return LengthText(m_unit.Length(m_entry.points[from], m_entry.points[to]), m_unit.name);
}

QPoint MeasurementDrawing::DrawMeasurementLabel(QPointF anchor, QPointF other, const QString& text) {
    const QSize size = m_painter.fontMetrics().size(Qt::TextSingleLine, text);
    const double x =
        anchor.x() >= other.x() ? anchor.x() + m_fontSize : anchor.x() - size.width() - m_fontSize;
    const double y = anchor.y() >= other.y() ? anchor.y() + 3 : anchor.y() - size.height() - 3;
    return DrawLabelText(QPointF(x, y).toPoint(), anchor, text);
}

QPoint MeasurementDrawing::DrawLabelText(QPoint at, QPointF anchor, const QString& text) {
    const QSize size = m_painter.fontMetrics().size(Qt::TextSingleLine, text);
    m_labels += Label{m_places.PlaceLabel(at, size), anchor, text};
    return m_labels.last().place.text.topLeft();
}

// --- figures

void MeasurementDrawing::DrawDistance() {
    LineWithBars(0, 1);
    DrawMeasurementLabel(Screen(1), Screen(0), m_entry.text);
}

void MeasurementDrawing::DrawAngle() {
    Line(Screen(0), Screen(1));
    Line(Screen(3), Screen(2));
    const QRectF view(QPointF(0, 0), QSizeF(m_geometry.clientSize()));
    const bool meet = !m_entry.points[4].isNull();
    if (meet) {
        DottedTo(Screen(4), 0, 1);
        DottedTo(Screen(4), 2, 3);
    }
    if (!meet || !view.contains(Screen(4))) {
        DrawMeasurementLabel(Screen(2), Screen(3), m_entry.text);
        return;
    }
    DrawMeasurementLabel(Screen(4), (Screen(0) + Screen(2)) / 2, m_entry.text);
}

void MeasurementDrawing::DrawInteriorAngle() {
    Line(Screen(0), Screen(1));
    Line(Screen(1), Screen(2));
    DrawMeasurementLabel(Screen(1), (Screen(0) + Screen(2)) / 2, m_entry.text);
}

void MeasurementDrawing::DrawCobbAngle() {
    Line(Screen(0), Screen(1));
    Line(Screen(2), Screen(3));
    Line(Screen(5), Screen(6), true);
    Line(Screen(7), Screen(8), true);
    DrawMeasurementLabel(Screen(9), (Screen(5) + Screen(7)) / 2, m_entry.text);
}

void MeasurementDrawing::DrawAnnotation() {
    const QPointF text = Screen(0), head = Screen(1);
    if (m_entry.points[0] != m_entry.points[1]) {
        const double direction = std::atan2(text.y() - head.y(), text.x() - head.x());
        QPolygonF arrow{head};
        for (double side : {-1.0, 1.0}) {
            const double angle = direction + side * arrowDegrees * M_PI / 180;
            arrow += head + arrowLength * QPointF(std::cos(angle), std::sin(angle));
        }
        Line(text, (arrow[0] + arrow[1] + arrow[2]) / 3);
        m_painter.setPen(QPen(m_border, m_lineWidth));
        m_pen.DrawPolygonFilledBordered(arrow.toPolygon(), m_line, dsSolid, m_border);
    }
    const QStringList lines = m_entry.text.split('\n');
    QPoint at = text.toPoint() + QPoint(3, 3);
    for (const QString& one : lines) at = DrawLabelText(at, text, one) + QPoint(0, m_lineHeight);
}

void MeasurementDrawing::DrawRegion() {
    const QRectF box = QRectF(Screen(0), Screen(1)).normalized();
    if (m_entry.kind == Measurement::Ellipse)
        Ellipse(box, m_line, m_border);
    else
        Outline(box, m_line, m_border);
    if (m_entry.text.isEmpty()) return;
    const QPointF anchor = box.bottomRight();
    const QPoint at = anchor.toPoint() + QPoint(3, 0);
    DrawLabelText(at - QPoint(0, m_lineHeight), anchor,
                  QStringLiteral("Mean: ") + m_entry.text + IntensityUnit());
    DrawLabelText(at, anchor, RangeText());
}

QString MeasurementDrawing::RangeText() const {
    return QStringLiteral("Min: %1 / Max: %2 / SD: %3")
        .arg(GeneralNumber(m_entry.minimum), GeneralNumber(m_entry.maximum),
             QString::number(m_entry.deviation, 'f', 1));
}

// The stored area counts the file's own spacing; what is shown counts the one in force.
QString MeasurementDrawing::AreaText() const {
    const QPointF file = m_state.image ? FilePixelSpacing(*m_state.image) : QPointF(1, 1);
    const double area = m_entry.area / (file.x() * file.y()) * m_unit.x * m_unit.y;
    return QString::number(area, 'f', 1) + m_unit.name + QChar(0xB2);
}

void MeasurementDrawing::DrawPolygonROI() {
    QPolygonF outline;
    for (int i = 0; i < m_entry.points.size(); ++i) outline += Screen(i);
    Outline(outline, m_line, m_border);
    if (m_entry.text.isEmpty()) return;
    const QPointF center = outline.boundingRect().center();
    const QPoint down(0, m_lineHeight + 3);
    QPoint at =
        DrawLabelText(center.toPoint(), center, QStringLiteral("Mean: ") + m_entry.text + IntensityUnit());
    at = DrawLabelText(at + down, at, RangeText());
    DrawLabelText(at + down, at, QStringLiteral("Area: ") + AreaText());
}

void MeasurementDrawing::DrawRatio() {
    LineWithBars(0, 1);
    LineWithBars(3, 2);
    DrawMeasurementLabel(Screen(1), Screen(0), QStringLiteral("A ") + LengthOf(0, 1));
    const QPoint below = DrawMeasurementLabel(Screen(2), Screen(3), QStringLiteral("B ") + LengthOf(3, 2)) +
                         QPoint(0, m_lineHeight);
    const QString percent = m_entry.text.contains('%') ? m_entry.text.section('%', 0, 0) + '%' : m_entry.text;
    DrawLabelText(below, Screen(2), QStringLiteral("B:A = ") + percent);
}

void MeasurementDrawing::DrawPerpendicular() {
    if (m_entry.pointToLine) {
        Line(Screen(0), Screen(1));
        Line(Screen(2), Screen(3), true);
        DottedTo(Screen(2), 0, 1);
        DrawMeasurementLabel(Screen(3), Screen(2), m_entry.text);
        return;
    }
    LineWithBars(0, 1);
    LineWithBars(3, 2);
    const QPointF cut = Screen(4), reach(cutPointRadius, cutPointRadius);
    Ellipse({cut - reach, cut + reach}, m_line, m_border);
    DrawMeasurementLabel(Screen(2), Screen(3), LengthOf(3, 2));
    DrawMeasurementLabel(Screen(1), Screen(0), LengthOf(0, 1));
}

void MeasurementDrawing::DrawNorbergPart() {
    if (m_entry.norbergPart < 3) {
        Ellipse(QRectF(Screen(0), Screen(1)).normalized(), m_line, m_border);
        return;
    }
    Line(Screen(0), Screen(1));
    Line(Screen(0), Screen(3));
    DrawMeasurementLabel(Screen(3), Screen(0), m_entry.text);
}
