/*
 * Supplies the mouse pointers of the views by slot number. SlotOfTool translates a tool into a
 * slot; Of then applies a replacement, returns a system pointer for some slots and draws the
 * others from icons. Drawn pointers are kept in a table by slot and size, so a change through
 * SetSize leads to new drawings without clearing anything.
 */
#include "imageview/Cursors.h"

#include <QGuiApplication>
#include <QHash>
#include <QPainter>
#include <QPixmap>

#include "picture/MouseTool.h"
#include "picture/measuring/Kind.h"
#include "ui/Icons.h"

namespace {

int edge = 48;
QHash<int, int> replaced;
QHash<std::pair<int, int>, QCursor> made;  // pointers by slot and edge

QString iconOf(int slot) {
    switch (slot) {
        case Cursors::Magnifier:
            return "magnifier";
        case Cursors::Window:
            return "window";
        case Cursors::Zoom:
            return "zoom-in";
        case Cursors::Erase:
            return "erase";
        case Cursors::Pan:
        case Cursors::PanPressed:
            return "zoom-pan";
        case Cursors::Stack:
            return "stack";
        case Cursors::Modify:
            return "modify";
        case Cursors::MagnifierWindow:
            return "search";
        default:
            return {};
    }
}

// Draws an icon in white with a dark edge, so that it is seen on every image.
QCursor drawn(const QString& icon, bool pressed) {
    const double ratio = qGuiApp->devicePixelRatio();
    // With the edge 48 the icon is 24 wide and the picture 26, which leaves one pixel on each side
    // for the dark edge; the hot spot is at 13, the centre.
    const int size = edge / 2;
    QPixmap picture(QSize(size + 2, size + 2) * ratio);
    picture.setDevicePixelRatio(ratio);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    const QPixmap dark = NyIconPixmap(icon, size, QColor(0, 0, 0, 200), ratio);
    // One pixel to the left, right, top and bottom of the icon that is drawn last at (1, 1).
    for (const QPoint& offset : {QPoint(0, 1), QPoint(2, 1), QPoint(1, 0), QPoint(1, 2)})
        painter.drawPixmap(offset, dark);
    painter.drawPixmap(
        QPoint(1, 1),
        NyIconPixmap(icon, size, pressed ? QColor(0xEE, 0x7F, 0x00) : QColor(Qt::white), ratio));
    painter.end();
    return QCursor(picture, size / 2 + 1, size / 2 + 1);
}

}  // namespace

QCursor Cursors::Of(int slot) {
    // Looked up once, not as a chain: if 2 is replaced by 3 and 3 by 4, slot 2 shows the own
    // picture of 3.
    const int shown = replaced.value(slot, slot);
    if (shown == UpDown) return Qt::SizeVerCursor;
    if (shown == Cross) return Qt::CrossCursor;
    if (shown == Text) return Qt::IBeamCursor;
    const QString icon = iconOf(shown);
    // Arrow and unknown numbers have no icon.
    if (icon.isEmpty()) return Qt::ArrowCursor;
    auto cursor = made.find({shown, edge});
    if (cursor == made.end()) cursor = made.insert({shown, edge}, drawn(icon, shown == PanPressed));
    return *cursor;
}

int Cursors::SlotOfTool(int tool) {
    switch (tool) {
        case MouseTool::Stack:
            return Stack;
        case MouseTool::Window:
            return Window;
        case MouseTool::Magnifier:
            return Magnifier;
        case MouseTool::Text:
            return Text;
        case MouseTool::ZoomPan:
            return Pan;
        case MouseTool::Erase:
            return Erase;
        case MouseTool::Modify:
            return Modify;
        case MouseTool::WindowFromRegion:
        case MouseTool::Rotate:
            return Cross;
        default: {
            // Measuring tools are recognised by their kind; a tool without a kind, or whose kind
            // has no gesture, gets the arrow.
            const MeasurementKind* kind = KindOfTool(tool);
            return kind && kind->facts.gesture != Gesture::None ? Cross : Arrow;
        }
    }
}

void Cursors::SetSize(int pixels) {
    edge = pixels == 32 || pixels == 64 ? pixels : 48;
}

void Cursors::Replace(int slot, int with) {
    if (slot == with)
        replaced.remove(slot);
    else
        replaced.insert(slot, with);
}
