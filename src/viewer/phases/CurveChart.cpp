#include "viewer/phases/CurveChart.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "ui/Styles.h"
#include "ui/language/Language.h"

namespace {

constexpr int margin = 20;       // between the lowest and highest value and the ends of the axis
constexpr int numberSpace = 12;  // from one curve's number to the next
constexpr struct {
    QRgb onDark, onLight;
} colors[] = {{0x7DB7E8, 0x1F5F99}, {0xE6B450, 0x8A5A00}, {0x6CBF7B, 0x1E7A36}, {0xD58BC6, 0x9A3F87},
              {0xC8C8C8, 0x4A4A4A}, {0xF07068, 0xB3261E}, {0x5FC9C4, 0x0E7C78}, {0xA58BE0, 0x5B3FA8}};

// What an axis shows: from `low` to `high`, with a mark at each whole multiple of `step`.
struct Scale {
    double low = 0, high = 1, step = 1;

    // `marks`: as many as there is room for.
    Scale(double lowest, double highest, int marks) : low(lowest), high(highest) {
        if (high - low < 1e-6) high = low + 1;
        const double rough = (high - low) / std::max(1, marks),
                     power = std::pow(10, std::floor(std::log10(rough)));
        step = power * 10;
        for (const double part : {5, 2, 1})
            if (power * part >= rough) step = power * part;
    }
    double Share(double value) const { return (value - low) / (high - low); }
    QList<double> Marks() const {
        QList<double> marks;
        for (double n = std::ceil(low / step - 1e-9); n * step <= high + step * 1e-9; ++n) marks << n * step;
        return marks;
    }
    QString Text(double mark) const {
        return QLocale().toString(mark, 'f', std::max(0, int(-std::floor(std::log10(step) + 1e-9))));
    }
};

}  // namespace

CurveChart::CurveChart(QWidget* parent) : QWidget(parent) {
    setMinimumSize(320, 200);
}

QColor CurveChart::CurveColor(int curve, bool isDark) {
    const auto& color = colors[curve % std::size(colors)];
    return QColor(isDark ? color.onDark : color.onLight);
}

void CurveChart::SetCurves(const QList<TimeCurve>& curves) {
    m_curves = curves;
    update();
}

void CurveChart::SetCurveVisible(int curve, bool visible) {
    visible ? void(m_hidden.remove(curve)) : void(m_hidden.insert(curve));
    update();
}

void CurveChart::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const StyleColors& style = StyleColors::Current();
    const QFontMetrics metrics = painter.fontMetrics();
    const int line = metrics.height();

    QList<QPointF> points;
    bool overTime = false;
    for (int i = 0; i < m_curves.size(); ++i) {
        if (!IsCurveVisible(i)) continue;
        points += m_curves[i].points;
        overTime |= m_curves[i].overTime;
    }
    const auto byY = [](const QPointF& a, const QPointF& b) { return a.y() < b.y(); };
    const auto byX = [](const QPointF& a, const QPointF& b) { return a.x() < b.x(); };
    if (points.isEmpty()) points = {{0, 0}, {1, 1}};
    const double lowest = std::min_element(points.begin(), points.end(), byY)->y(),
                 highest = std::max_element(points.begin(), points.end(), byY)->y(),
                 longest = std::max_element(points.begin(), points.end(), byX)->x();

    const int top = 2 * line, bottom = height() - 3 * line;
    // The margin beyond the values belongs to the axis, too.
    const double room = std::max(1, bottom - top - 2 * margin),
                 beyond = std::max(1e-6, highest - lowest) * margin / room;
    const Scale values(lowest - beyond, highest + beyond, (bottom - top) / (3 * line));
    int left = 0;
    for (const double mark : values.Marks())
        left = std::max(left, metrics.horizontalAdvance(values.Text(mark)));
    left += line;
    const int right = width() - 2 * line;
    Scale times(0, longest, (right - left) / (5 * line));
    if (!overTime) times.step = std::max(1.0, times.step);
    const auto place = [&](const QPointF& point) {
        return QPointF(left + times.Share(point.x()) * (right - left),
                       bottom - values.Share(point.y()) * (bottom - top));
    };

    // Axes.
    const bool isEmpty = m_curves.isEmpty();
    for (const double mark : values.Marks()) {
        const double y = place({0, mark}).y();
        painter.setPen(style.BevelLight);
        painter.drawLine(QPointF(left, y), QPointF(right, y));
        painter.setPen(style.Muted);
        if (!isEmpty)
            painter.drawText(QRectF(0, y - line, left - line / 2.0, 2 * line),
                             Qt::AlignRight | Qt::AlignVCenter, values.Text(mark));
    }
    for (const double mark : times.Marks()) {
        const double x = place({mark, 0}).x();
        painter.setPen(style.Muted);
        painter.drawLine(QPointF(x, bottom), QPointF(x, bottom + 4));
        if (!isEmpty)
            painter.drawText(QRectF(x - 3 * line, bottom + 6, 6 * line, line), Qt::AlignCenter,
                             times.Text(mark));
    }
    painter.drawLine(left, bottom, right, bottom);
    painter.drawLine(left, top, left, bottom);
    painter.setPen(style.Text);
    painter.drawText(QRect(0, 0, width(), line), Qt::AlignLeft | Qt::AlignVCenter,
                     TNyLocalize::Localize("SignalIntensity", "Signal intensity"));
    if (overTime)
        painter.drawText(QRect(left, height() - line, right - left, line), Qt::AlignRight | Qt::AlignVCenter,
                         TNyLocalize::Localize("TimeInSeconds", "Time in s"));
    if (isEmpty) {
        painter.setPen(style.Muted);
        painter.drawText(
            QRect(left + line, top, right - left - 2 * line, bottom - top),
            Qt::AlignCenter | Qt::TextWordWrap,
            TNyLocalize::Localize("NoCurves", "Measure a region in grouped series to see its curve."));
    }

    // Curves, and their numbers apart from each other.
    struct Number {
        int curve;
        double y;
    };
    QList<Number> numbers;
    for (int i = 0; i < m_curves.size(); ++i) {
        if (!IsCurveVisible(i)) continue;
        QPolygonF curve;
        for (const QPointF& point : m_curves[i].points) curve << place(point);
        painter.setPen(QPen(CurveColor(i, style.IsDark()), 2));
        painter.drawPolyline(curve);
        numbers << Number{i, curve.last().y()};
    }
    if (m_curves.size() < 2) return;
    std::sort(numbers.begin(), numbers.end(), [](const Number& a, const Number& b) { return a.y < b.y; });
    double free = 0;
    for (const Number& number : numbers) {
        const double y = std::max(number.y, free);
        free = y + std::max(numberSpace, line);
        painter.setPen(CurveColor(number.curve, style.IsDark()));
        painter.drawText(QRectF(right + 4, y - line, 2 * line, 2 * line), Qt::AlignLeft | Qt::AlignVCenter,
                         QString::number(number.curve + 1));
    }
}
