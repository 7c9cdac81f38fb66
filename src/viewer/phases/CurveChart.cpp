/*
 * Paints curves as a chart with two axes, on the screen and on paper. A Plot lives for one
 * drawing: its constructor derives both scales from the visible curves and fits the frame to the
 * width of the labels, and Draw then paints axes, titles, curves and numbers in that frame. The
 * widget itself keeps just the curves and the set of hidden indices, and repaints when either
 * changes.
 */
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

// The range of an axis, with a mark at each whole multiple of `step`.
struct Scale {
    double low = 0, high = 1, step = 1;

    Scale() = default;
    // `marks`: the greatest number of marks that there is room for.
    Scale(double lowest, double highest, int marks) : low(lowest), high(highest) {
        // Equal ends would make Share divide by zero and leave no usable logarithm below.
        if (high - low < 1e-6) high = low + 1;
        const double rough = (high - low) / std::max(1, marks),
                     power = std::pow(10, std::floor(std::log10(rough)));
        step = power * 10;
        // Goes from the coarsest to the finest step, so the smallest one that fits wins. For 0 to
        // 130 with 5 marks `rough` is 26 and `power` 10: 50 fits, 20 and 10 do not, so the marks
        // are 0, 50 and 100.
        for (const double part : {5, 2, 1})
            if (power * part >= rough) step = power * part;
    }
    double Share(double value) const { return (value - low) / (high - low); }
    QList<double> Marks() const {
        QList<double> marks;
        // Counting multiples avoids adding up rounding errors, and the tolerance keeps a mark that
        // lies exactly on an end of the axis.
        for (double n = std::ceil(low / step - 1e-9); n * step <= high + step * 1e-9; ++n) marks << n * step;
        return marks;
    }
    QString Text(double mark) const {
        // As many decimals as the step needs: 0.5 gives one, 50 gives none.
        return QLocale().toString(mark, 'f', std::max(0, int(-std::floor(std::log10(step) + 1e-9))));
    }
};

struct ChartColors {
    QColor text, muted, grid;
    bool isDark;
};

// Paints the curves in an area that begins at 0, 0.
class Plot {
public:
    // Leaves three lines of text below the frame for marks and title, and two at its right for the
    // curve numbers. The lists are held by reference and must outlive the Plot.
    Plot(QPainter& painter, QSize size, const QList<TimeCurve>& curves, const QSet<int>& hidden,
         const ChartColors& colors)
        : m_painter(painter),
          m_curves(curves),
          m_hidden(hidden),
          m_colors(colors),
          m_line(painter.fontMetrics().height()),
          m_frame(QPoint(0, m_line / 2), QPoint(size.width() - 2 * m_line, size.height() - 3 * m_line)) {
        findScales();
    }

    void Draw() {
        m_painter.setRenderHint(QPainter::Antialiasing);
        drawAxes();
        if (m_curves.isEmpty()) return drawHint();
        drawTitles();
        drawCurves();
        if (m_curves.size() > 1) drawNumbers();
    }

private:
    void findScales() {
        QList<double> x, y;
        for (int i = 0; i < m_curves.size(); ++i) {
            if (m_hidden.contains(i)) continue;
            m_overTime |= m_curves[i].overTime;
            for (const QPointF& point : m_curves[i].points) {
                x << point.x();
                y << point.y();
            }
        }
        // With nothing visible a made-up range is used, as minmax_element needs values.
        if (x.isEmpty()) x = y = {0, 1};
        const auto [lowest, highest] = std::minmax_element(y.cbegin(), y.cend());
        const int room = std::max(1, m_frame.height() - 2 * margin);
        // Converts the margin from pixels to values. With 200 pixels of room and values from 0 to
        // 100 this is 10, so the axis spans 120 over 240 pixels and 20 remain at each end.
        const double beyond = *highest > *lowest ? (*highest - *lowest) * margin / room : 1;
        m_values = Scale(*lowest - beyond, *highest + beyond, m_frame.height() / (3 * m_line));
        int widest = 0;
        for (const double mark : m_values.Marks())
            widest = std::max(widest, m_painter.fontMetrics().horizontalAdvance(m_values.Text(mark)));
        // The labels must be measured before the left edge is known, and the time scale below
        // needs the final width.
        m_frame.setLeft(widest + 2 * m_line);
        m_times = Scale(0, *std::max_element(x.cbegin(), x.cend()), m_frame.width() / (5 * m_line));
        // Without times a step of 0.5 would mark places between the whole numbers.
        if (!m_overTime) m_times.step = std::max(1.0, m_times.step);
    }
    QPointF place(const QPointF& point) const {
        return {m_frame.left() + m_times.Share(point.x()) * m_frame.width(),
                m_frame.bottom() - m_values.Share(point.y()) * m_frame.height()};
    }

    void drawAxes() {
        // Without curves the scale is made up, so the grid gets no numbers.
        const bool hasValues = !m_curves.isEmpty();
        for (const double mark : m_values.Marks()) {
            const double y = place({0, mark}).y();
            m_painter.setPen(m_colors.grid);
            m_painter.drawLine(QPointF(m_frame.left(), y), QPointF(m_frame.right(), y));
            m_painter.setPen(m_colors.muted);
            const QRectF text(0, y - m_line, m_frame.left() - m_line / 2.0, 2 * m_line);
            if (hasValues) m_painter.drawText(text, Qt::AlignRight | Qt::AlignVCenter, m_values.Text(mark));
        }
        m_painter.setPen(m_colors.muted);
        for (const double mark : m_times.Marks()) {
            const double x = place({mark, 0}).x();
            m_painter.drawLine(QPointF(x, m_frame.bottom()), QPointF(x, m_frame.bottom() + 4));
            const QRectF text(x - 3 * m_line, m_frame.bottom() + 6, 6 * m_line, m_line);
            if (hasValues) m_painter.drawText(text, Qt::AlignCenter, m_times.Text(mark));
        }
        m_painter.drawLine(m_frame.bottomLeft(), m_frame.bottomRight());
        m_painter.drawLine(m_frame.topLeft(), m_frame.bottomLeft());
    }

    void drawTitles() {
        m_painter.setPen(m_colors.text);
        if (m_overTime)
            m_painter.drawText(QRect(m_frame.left(), m_frame.bottom() + 2 * m_line, m_frame.width(), m_line),
                               Qt::AlignCenter, TNyLocalize::Localize("TimeInSeconds", "Time in s"));
        m_painter.save();
        // After the turn x runs upwards from the lower end of the axis, so the title is centred
        // along its height.
        m_painter.translate(0, m_frame.bottom());
        m_painter.rotate(-90);
        m_painter.drawText(QRect(0, 0, m_frame.height(), m_line), Qt::AlignCenter,
                           TNyLocalize::Localize("SignalIntensity", "Signal intensity"));
        m_painter.restore();
    }

    void drawHint() {
        m_painter.drawText(
            m_frame, Qt::AlignCenter | Qt::TextWordWrap,
            TNyLocalize::Localize("NoCurves", "Measure a region in grouped series to see its curve."));
    }

    void drawCurves() {
        for (int i = 0; i < m_curves.size(); ++i) {
            // Going by index keeps the colour and number of a curve when others are hidden.
            if (m_hidden.contains(i)) continue;
            QPolygonF line;
            for (const QPointF& point : m_curves[i].points) line << place(point);
            m_painter.setPen(QPen(CurveChart::CurveColor(i, m_colors.isDark), 2));
            m_painter.drawPolyline(line);
        }
    }

    // Writes each number at the end of its curve, so that no two overlap.
    void drawNumbers() {
        QList<std::pair<double, int>> ends;
        for (int i = 0; i < m_curves.size(); ++i)
            if (!m_hidden.contains(i)) ends << std::pair(place(m_curves[i].points.last()).y(), i);
        std::sort(ends.begin(), ends.end());
        double free = 0;
        // From top to bottom, each number moves down if the one before needs the space: ends at
        // 50, 52 and 90 with lines of 16 pixels give 50, 66 and 90.
        for (const auto& [end, curve] : ends) {
            const double y = std::max(end, free);
            free = y + std::max(numberSpace, m_line);
            m_painter.setPen(CurveChart::CurveColor(curve, m_colors.isDark));
            m_painter.drawText(QRectF(m_frame.right() + 6, y - m_line, 2 * m_line, 2 * m_line),
                               Qt::AlignLeft | Qt::AlignVCenter, QString::number(curve + 1));
        }
    }

    QPainter& m_painter;
    const QList<TimeCurve>& m_curves;
    const QSet<int>& m_hidden;
    const ChartColors m_colors;
    // Must be declared before m_frame, whose initial value is computed from it.
    const int m_line;  // height of a line of text
    QRect m_frame;     // the area for the curves, right of one axis and above the other
    Scale m_values, m_times;
    bool m_overTime = false;
};

}  // namespace

CurveChart::CurveChart(QWidget* parent) : QWidget(parent) {
    setMinimumSize(320, 200);
}

QColor CurveChart::CurveColor(int curve, bool isDark) {
    // The colours start again after the last: curve 8 looks like curve 0.
    const auto& color = colors[curve % std::size(colors)];
    return QColor(isDark ? color.onDark : color.onLight);
}

void CurveChart::SetCurves(const QList<TimeCurve>& curves) {
    // Hidden indices stay hidden with the new curves.
    m_curves = curves;
    update();
}

void CurveChart::SetCurveVisible(int curve, bool visible) {
    if (visible)
        m_hidden.remove(curve);
    else
        m_hidden.insert(curve);
    update();
}

void CurveChart::DrawOnPaper(QPainter& painter, const QRect& area) const {
    painter.save();
    // Plot draws from 0, 0, so the origin is moved to the area.
    painter.translate(area.topLeft());
    Plot(painter, area.size(), m_curves, m_hidden, {Qt::black, Qt::darkGray, Qt::lightGray, false}).Draw();
    painter.restore();
}

void CurveChart::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const StyleColors& style = StyleColors::Current();
    Plot(painter, size(), m_curves, m_hidden, {style.Text, style.Muted, style.BevelLight, style.IsDark()})
        .Draw();
}
