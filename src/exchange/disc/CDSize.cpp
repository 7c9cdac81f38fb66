/*
 * Paints a gauge of disc space from three sizes in MB: the disc, what it holds, and the project.
 * The setters store the sizes and ask for a repaint; paintEvent() turns them into pixels, and
 * PaintScale() adds ticks and labels with the same ratio. Without a disc a notice replaces the
 * gauge, and for an unknown disc the bar stays bare.
 */
#include "exchange/disc/CDSize.h"

#include <QPainter>

#include "ui/Colors.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"

namespace {

constexpr int thickness = 12, lyingHeight = 36;
constexpr int tickLengths[] = {2, 4, 6};
constexpr double beyondDisc = 0.35;

// Megabytes per tick. A 700 MB gauge gets ticks of 10 MB and a label per 100 MB, a 4480 MB gauge
// 100 and 1000.
int scaleUnit(int maxMemory) {
    return maxMemory < 1001 ? 10 : maxMemory < 7001 ? 100 : 500;
}

}  // namespace

TCDSize::TCDSize(QWidget* parent) : QWidget(parent) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

QSize TCDSize::sizeHint() const {
    return {120, lyingHeight + qMax(0, fontMetrics().height() - 16)};
}

void TCDSize::SetMedium(Medium medium, int MaxCDSize, int MemOccupied) {
    m_medium = medium;
    FMaxCDSize = MaxCDSize;
    FMemOccupied = MemOccupied;
    update();
}

void TCDSize::SetMemShaded(int MemShaded) {
    FMemShaded = MemShaded;
    update();
}

void TCDSize::paintEvent(QPaintEvent*) {
    const StyleColors& colors = StyleColors::Current();
    QPainter painter(this);
    if (m_medium == Medium::None) {
        painter.fillRect(rect(), colors.BevelShadow);
        QFont large = font();
        large.setPointSize(10);
        large.setBold(true);
        painter.setFont(large);
        painter.setPen(colors.Muted);
        painter.drawText(rect(), Qt::AlignCenter, TNyLocalize::Localize("DiscNone", "NO CD/DVD"));
        return;
    }
    // The code below paints a horizontal gauge. An upright one is turned, so that it begins at the bottom.
    const bool isUpright = height() > width();
    const int length = isUpright ? height() : width();
    if (isUpright) {
        // Maps the point (x, y) to (y, length - x): x now runs upwards from the bottom edge.
        painter.translate(0, length);
        painter.rotate(-90);
    }
    painter.fillRect(0, 0, length, thickness, colors.BevelShadow);
    if (m_medium == Medium::Unknown) return;

    // The gauge covers the larger of disc and need. With an empty 700 MB disc, a 1000 MB project
    // and 200 pixels, the disc ends at 140 and the project at 200; the part beyond 140 is painted
    // fainter.
    const int maxMemory = qMax(FMaxCDSize, FMemShaded + FMemOccupied);
    const auto at = [&](int memory) { return qRound(double(length) * memory / maxMemory); };
    const int used = at(FMemOccupied), project = at(FMemOccupied + FMemShaded), end = at(FMaxCDSize);
    painter.fillRect(0, 0, used, thickness, colors.BevelLight);
    painter.fillRect(used, 0, qMin(project, end) - used, thickness,
                     Fits() ? colors.ButtonHot : colors.Danger);
    if (project > end) {
        painter.fillRect(end, 0, project - end, thickness,
                         Blend(colors.Danger, colors.BevelShadow, beyondDisc));
        painter.fillRect(end - 1, 0, 2, thickness, Qt::white);
    }
    PaintScale(painter, length, maxMemory);
}

void TCDSize::PaintScale(QPainter& painter, int length, int maxMemory) const {
    const int unit = scaleUnit(maxMemory);
    QFont small = font();
    small.setPointSize(8);
    painter.setFont(small);
    painter.setPen(StyleColors::Current().Muted);
    const QFontMetrics metrics(small);
    for (int tick = 1; tick * unit <= maxMemory; ++tick) {
        const int x = qRound(double(length) * tick * unit / maxMemory);
        // Multiples of ten get the longest tick, other multiples of five the middle one.
        painter.drawLine(x, thickness + 1, x,
                         thickness + tickLengths[tick % 10 == 0  ? 2
                                                 : tick % 5 == 0 ? 1
                                                                 : 0]);
        if (tick % 10 != 0) continue;
        const QString text = QString("%1 mb").arg(tick * unit);
        const int half = metrics.horizontalAdvance(text) / 2;
        // A label that would stick out at either end is left out; its tick stays.
        if (x - half >= 0 && x + half <= length)
            painter.drawText(x - half, thickness + tickLengths[2] + metrics.ascent() + 1, text);
    }
}
