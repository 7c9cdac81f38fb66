/*
 * Draws a reduced picture of the screens with their views, and turns clicks, drags and drops on it
 * into signals. The geometry goes from the widget's size to a screen and from there to a view;
 * painting and hit testing share it, so they agree on where a view is. The mouse handlers pass on
 * the pressed series and the position of the drag, which painting reads too. The draft is only
 * read here: a move is announced, and the receiver changes the draft and has the map repainted.
 */
#include "viewer/hanging/ScreenMap.h"

#include <QApplication>
#include <QDragEnterEvent>
#include <QPainter>
#include <QPainterPath>

#include "ui/Styles.h"
#include "ui/controls/ThumbDrag.h"

namespace {

constexpr int edge = 2;   // pixels around a screen and between its views
constexpr int reach = 6;  // pixels around a screen where a dropped series is not taken away

// Paints a text with a dark edge, so that it can be read on any picture.
void paintText(QPainter& painter, const QRect& area, Qt::Alignment alignment, const QString& text,
               const QColor& color) {
    const QFontMetrics metrics(painter.font());
    const QString shown = metrics.elidedText(text, Qt::ElideRight, area.width());
    const int room = area.width() - metrics.horizontalAdvance(shown);
    QPainterPath path;
    path.addText(area.x() + (alignment & Qt::AlignHCenter ? room / 2 : 0), area.y() + metrics.ascent(),
                 painter.font(), shown);
    painter.strokePath(path, QPen(QColor(0, 0, 0, 200), 3, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.fillPath(path, color);
}

}  // namespace

ScreenMap::ScreenMap(const ProtocolDraft& draft, QSize monitor, std::function<Series(int)> series)
    : m_draft(draft), m_monitor(monitor.isEmpty() ? QSize(16, 9) : monitor), m_series(std::move(series)) {
    setAcceptDrops(bool(m_series));
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void ScreenMap::SetChosen(int series) {
    m_chosen = series;
    update();
}

// The area of a monitor's screen. Screens are side by side, in the shape of the monitors, and as large as
// possible.
QRect ScreenMap::screenOf(int monitor) const {
    const int count = m_draft.Monitors();
    // The gaps are taken off before the width is shared. Two monitors in a widget of 600 by 292
    // get 293 pixels each; a shape of 16 to 9 then gives screens of 293 by 164, the second
    // starting at 307.
    const QSize room((width() - (count - 1) * betweenScreens) / count, height());
    const QSize size = m_monitor.scaled(room, Qt::KeepAspectRatio);
    return {QPoint((monitor - 1) * (size.width() + betweenScreens), 0), size};
}

QRect ScreenMap::areaOf(const ProtocolDraft::Place& place) const {
    const QRect inner = screenOf(place.monitor).adjusted(edge, edge, -edge, -edge);
    const QPoint grid = m_draft.Grid(place.monitor);
    const int column = (place.number - 1) % grid.x(), row = (place.number - 1) / grid.x();
    // Counts one gap more, as if the last view had one too, and rounds the borders instead of the
    // widths, so that no pixels are left over. With 300 pixels and 3 columns the borders are 0,
    // 100, 201 and 302, and the views are 98, 99 and 99 wide.
    const auto border = [](int length, int index, int count) { return (length + edge) * index / count; };
    const int left = border(inner.width(), column, grid.x()),
              right = border(inner.width(), column + 1, grid.x());
    const int top = border(inner.height(), row, grid.y()), bottom = border(inner.height(), row + 1, grid.y());
    return {inner.x() + left, inner.y() + top, right - left - edge, bottom - top - edge};
}

// Each view is widened by one pixel, so that neighbours meet in the gap of 2 between them and a
// pointer there still finds a view.
std::optional<ProtocolDraft::Place> ScreenMap::placeAt(QPoint point) const {
    for (int monitor = 1; monitor <= m_draft.Monitors(); ++monitor)
        for (int number = 1; number <= m_draft.Views(monitor); ++number)
            if (areaOf({monitor, number}).adjusted(-1, -1, 1, 1).contains(point))
                return ProtocolDraft::Place{monitor, number};
    return {};
}

void ScreenMap::paintSeries(QPainter& painter, const QRect& area, int series) const {
    const Series shown = m_series(series);
    const THPArray& hanging = m_draft.Hanging(series);
    const QPoint tiles = hanging.GetTiling();
    const int columns = std::clamp(tiles.x(), 1, 5), rows = std::clamp(tiles.y(), 1, 5);
    // Turned before it is fitted, so that the scale follows the new width and height.
    const QImage picture = shown.picture.transformed(QTransform().rotate(hanging.FRotation));
    for (int tile = 0; tile < columns * rows && !picture.isNull(); ++tile) {
        const int column = tile % columns, row = tile / columns;
        // Leaves a pixel for the dividing line. With 200 pixels and 3 columns the cells start at
        // 0, 66 and 133 and are 65 wide, and the lines are at 65 and 132.
        const QRect cell(area.x() + area.width() * column / columns, area.y() + area.height() * row / rows,
                         area.width() / columns - (columns > 1), area.height() / rows - (rows > 1));
        QRect target(QPoint(), picture.size().scaled(cell.size(), Qt::KeepAspectRatio));
        target.moveCenter(cell.center());
        painter.drawImage(target, picture);
    }
    painter.setPen(QColor(0x505050));
    for (int column = 1; column < columns; ++column)
        painter.drawLine(area.x() + area.width() * column / columns - 1, area.top(),
                         area.x() + area.width() * column / columns - 1, area.bottom());
    for (int row = 1; row < rows; ++row)
        painter.drawLine(area.left(), area.y() + area.height() * row / rows - 1, area.right(),
                         area.y() + area.height() * row / rows - 1);
    paintText(painter, area.adjusted(24, 3, -6, 0), Qt::AlignHCenter, shown.description, QColor(0xDCDCDC));
}

void ScreenMap::paintEvent(QPaintEvent*) {
    const StyleColors& colors = StyleColors::Current();
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    if (!isEnabled()) painter.setOpacity(0.4);
    QFont bold = font();
    bold.setBold(true);
    for (int monitor = 1; monitor <= m_draft.Monitors(); ++monitor) {
        painter.fillRect(screenOf(monitor), colors.BevelLight);
        for (int number = 1; number <= m_draft.Views(monitor); ++number) {
            const QRect area = areaOf({monitor, number});
            painter.fillRect(area, Qt::black);
            const int series = m_series ? m_draft.At({monitor, number}) : -1;
            painter.setClipRect(area);
            if (series >= 0) paintSeries(painter, area, series);
            painter.setFont(bold);
            paintText(painter, area.adjusted(7, 3, 0, 0), Qt::AlignLeft, QString::number(number),
                      series >= 0 ? QColor(Qt::white) : QColor(0xA0A0A0));
            painter.setFont(font());
            painter.setClipping(false);
            // The first test keeps an empty view from being framed when m_chosen is -1, which
            // stands for no choice.
            if (series < 0 || series != m_chosen) continue;
            painter.setPen(QPen(colors.ButtonHot, 2, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
            painter.drawRect(area.adjusted(0, 0, -1, -1));
        }
    }
    if (!m_draggedTo || m_pressed < 0) return;
    if (const auto place = placeAt(*m_draggedTo)) {
        painter.setPen(QPen(colors.Link, 2, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
        painter.drawRect(areaOf(*place).adjusted(0, 0, -1, -1));
    }
    const QImage picture = m_series(m_pressed).picture;
    painter.setOpacity(0.7);
    painter.drawImage(QRect(*m_draggedTo - QPoint(8, 8), picture.size().scaled(72, 72, Qt::KeepAspectRatio)),
                      picture);
}

void ScreenMap::mousePressEvent(QMouseEvent* event) {
    const auto place = placeAt(event->pos());
    // Any other button, an empty view or a map without series gives -1, and then moving and
    // releasing do nothing.
    m_pressed = m_series && place && event->button() == Qt::LeftButton ? m_draft.At(*place) : -1;
    m_pressedAt = event->pos();
    if (m_pressed >= 0) emit SeriesChosen(m_pressed);
}

void ScreenMap::mouseMoveEvent(QMouseEvent* event) {
    // A shaky click does not start a drag. Once one has started the distance no longer counts, so
    // the series can be carried back to where it was pressed.
    const bool isFar = (event->pos() - m_pressedAt).manhattanLength() >= QApplication::startDragDistance();
    if (m_pressed < 0 || (!m_draggedTo && !isFar)) return;
    m_draggedTo = event->pos();
    const bool isOutside = !placeAt(event->pos());
    setCursor(isOutside ? Qt::ForbiddenCursor : Qt::ClosedHandCursor);
    update();
}

void ScreenMap::mouseReleaseEvent(QMouseEvent* event) {
    // Both members are emptied before a signal goes out, so that a receiver that repaints the map
    // does not find a drag that has ended.
    const int series = std::exchange(m_pressed, -1);
    const bool isDragged = std::exchange(m_draggedTo, std::nullopt).has_value();
    unsetCursor();
    update();
    if (series < 0 || !isDragged) return;
    if (const auto place = placeAt(event->pos())) return emit SeriesPlaced(series, *place);
    // A release close beside a screen changes nothing. With screens 14 pixels apart and a reach of
    // 6 on both sides, a strip of 2 pixels between them still takes the series away.
    for (int monitor = 1; monitor <= m_draft.Monitors(); ++monitor)
        if (screenOf(monitor).adjusted(-reach, -reach, reach, reach).contains(event->pos())) return;
    emit SeriesPlaced(series, {});
}

void ScreenMap::dragEnterEvent(QDragEnterEvent* event) {
    if (ThumbDrag::From(event->mimeData())) event->acceptProposedAction();
}

// Takes a series from the editor's thumbnails, which are numbered from 1: "1/0" is the first series.
void ScreenMap::dropEvent(QDropEvent* event) {
    const auto dragged = ThumbDrag::From(event->mimeData());
    const auto place = placeAt(event->position().toPoint());
    // A text that is no number becomes 0 and then -1, which is refused below.
    const int series = dragged ? dragged->ThumbID.section('/', 0, 0).toInt() - 1 : -1;
    if (!place || series < 0 || series >= m_draft.Count()) return;
    event->acceptProposedAction();
    emit SeriesPlaced(series, *place);
}
