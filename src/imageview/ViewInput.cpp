// Input and painting of a view: it hands events to the active tool and paints the layers in order.

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QScrollBar>
#include <cmath>

#include "imageview/Cursors.h"
#include "imageview/DocumentPanel.h"
#include "imageview/SelectedImages.h"
#include "imageview/TileGrid.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "picture/MouseTool.h"
#include "picture/NoPicture.h"
#include "picture/layers/OverlayTexts.h"
#include "ui/Icons.h"

namespace {

// In points, added to the overlay font size that layOut computes, so reports keep growing with the
// view.
constexpr int reportTextIsLarger = 5;  // points by which the text of reports is larger than that on pictures
constexpr int borderWidth = 4, selectBoxSize = 15, selectBoxMargin = 4, chainSize = 16;
const QColor ActiveColor(0xEE, 0x7F, 0x00), BoxColor(0xC0, 0xC0, 0xC0), NoticeColor(0xC8, 0xC8, 0xC8);

// Makes the painter count device pixels, beginning at a whole one. In a scaled window a view can begin
// between two of them.
void useDevicePixels(QPainter& painter, double ratio) {
    // This cancels the scaling Qt has put on the painter, so from here one unit is one device
    // pixel and the offset below can be used as it is. An origin at 100.5 rounds to 101, and the
    // painter moves by 0.5.
    painter.scale(1 / ratio, 1 / ratio);
    const QTransform t = painter.deviceTransform();
    painter.translate(qRound(t.dx()) - t.dx(), qRound(t.dy()) - t.dy());
}

}  // namespace

// --- place

QSize TdView::clientSize() const {
    // The result is in device pixels and leaves out the scroll bar. With a width of 816, a bar of
    // 16 and a ratio of 1.5 it is 1200 wide.
    const double ratio = devicePixelRatioF();
    const int bar = ScrollBar->isHidden() ? 0 : ScrollBar->width();
    return {int(std::nearbyint((width() - bar) * ratio)), int(std::nearbyint(height() * ratio))};
}

QPoint TdView::devicePoint(QPointF position) const {
    return (position * devicePixelRatioF()).toPoint();
}

void TdView::layOut() {
    const int bar = ScrollBar->isHidden() ? 0 : ScrollBar->sizeHint().width();
    const QRect area(0, 0, width() - bar, height());
    // QRect::right() is the last column inside, hence the 1: with a width of 300 and a bar of 16
    // the area ends at 283 and the bar begins at 284. This must come before the calls of
    // clientSize(), which read the bar's actual width.
    ScrollBar->setGeometry(area.right() + 1, 0, bar, height());
    const int line = borderWidth / 2;  // width of the active view's frame
    if (m_document) {
        // A child widget covers what its parent paints, so the panel stays clear of the two pixels
        // where paintFrame draws the active frame.
        m_document->setGeometry(area.adjusted(line, line, -line, -line));
        m_document->SetTextSize(GetOverlayFontSize(textStyle, clientSize()) + reportTextIsLarger);
    }
    // The tiles are arranged in device-independent pixels, while m_display below is given device
    // pixels.
    if (m_tiles) m_tiles->Arrange(area);
    m_display.SetClient(clientSize());
    update();
}

void TdView::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    layOut();
}

// --- painting

void TdView::paintEvent(QPaintEvent* event) {
    QPainter painter(this);
    useDevicePixels(painter, devicePixelRatioF());
    const QRect whole(QPoint(0, 0), clientSize());
    if (State().client != whole.size())  // the window has come to a screen of another scaling
        m_display.SetClient(whole.size());
    painter.fillRect(whole.adjusted(-1, -1, 1, 1),
                     Qt::black);  // one pixel more, since the view may end within a pixel of the screen
    // Tiles or a visible document panel take the place of the picture, so only the frame is
    // painted. m_announced is left as it is, and Painted waits until the layers are really
    // painted.
    if (m_tiles || (m_document && !m_document->isHidden())) {
        paintFrame(painter);
        return;
    }
    const double ratio = devicePixelRatioF();
    // The event counts device-independent pixels. toAlignedRect() rounds outwards so that partly
    // touched pixels are painted too: at a ratio of 1.5, x = 5 and width 5 give 7.5 to 15, which
    // becomes 7 to 15.
    const QRect exposed = QRectF(event->rect().x() * ratio, event->rect().y() * ratio,
                                 event->rect().width() * ratio, event->rect().height() * ratio)
                              .toAlignedRect() &
                          whole;
    const ViewState state = paintedState();
    bool toolPainted = false;
    for (const auto& layer : m_layers) {
        // The tool paints just below the first layer of texts, so that its drawing does not cover
        // them. Without such a layer it paints after the loop.
        if (!toolPainted && layer->kind == ViewLayer::Texts) {
            if (m_tool) m_tool->paint(painter, *this);
            toolPainted = true;
        }
        // Keeps the pen, clipping or transformation of one layer from reaching the next.
        painter.save();
        layer->paint(painter, state, Geometry(), exposed);
        painter.restore();
    }
    if (!toolPainted && m_tool) m_tool->paint(painter, *this);
    paintNotice(painter);
    paintFrame(painter);
    if (!m_announced) return;
    // The signal is queued so that its receivers run after painting has ended. The lambda holds
    // its own copy, so the reset below does no harm, and Qt drops the call if the view is deleted
    // first.
    QMetaObject::invokeMethod(
        this, [this, shown = *m_announced] { emit Painted(this, shown); }, Qt::QueuedConnection);
    m_announced.reset();
}

ViewState TdView::paintedState() const {
    // The layers get a copy of the display's state, completed with what the view itself holds.
    // Snapshot() can also write newly measured values into the store.
    ViewState state = State();
    state.marks = m_marking->Snapshot();
    state.tool = m_toolNumber;
    state.selectBox = FShowSelectBox;
    state.synchronized = m_synchronized;
    return state;
}

void TdView::SetEmptyText(const QString& text) {
    m_emptyText = text;
    update();
}

void TdView::paintNotice(QPainter& painter) const {
    // An image explains itself through WhyNoPicture. Without an image the empty text appears only
    // if no file is assigned; a file whose image is absent gets no notice.
    const QString text = State().image          ? WhyNoPicture(*State().image)
                         : m_key.file.isEmpty() ? m_emptyText
                                                : QString();
    if (text.isEmpty()) return;
    painter.save();
    QFont font = painter.font();
    font.setPixelSize(int(std::nearbyint(14 * devicePixelRatioF())));
    painter.setFont(font);
    painter.setPen(NoticeColor);
    painter.drawText(QRect(QPoint(0, 0), State().client).adjusted(16, 16, -16, -16),
                     Qt::AlignCenter | Qt::TextWordWrap, text);
    painter.restore();
}

// The place of the select box, in device-independent pixels, so that the box grows with the rest of the
// window.
QRect TdView::selectBoxRect() const {
    // With a client width of 1200 at a ratio of 1.5 the right edge is 800, so the box begins at x
    // = 781 and y = 4.
    const double right = State().client.width() / devicePixelRatioF();
    return {int(right) - selectBoxSize - selectBoxMargin, selectBoxMargin, selectBoxSize, selectBoxSize};
}

bool TdView::isInSelectBox(QPoint screen) const {
    // The conditions are those under which paintFrame draws the box, so a click counts only where
    // a box can be seen. Keep both in step.
    return FShowSelectBox && State().image && !m_tiles &&
           selectBoxRect().contains((QPointF(screen) / devicePixelRatioF()).toPoint());
}

void TdView::paintFrame(QPainter& painter) const {
    const double ratio = devicePixelRatioF();
    painter.save();
    // Undoes useDevicePixels for this method, so the sizes below are device-independent.
    painter.scale(ratio, ratio);
    if (FShowSelectBox && State().image && !m_tiles) {
        const QRect box = selectBoxRect();
        const bool selected = FSelectedImages && FSelectedImages->Contains(m_key);
        painter.setPen(BoxColor);
        painter.setBrush(selected ? QBrush(Qt::red) : QBrush(Qt::NoBrush));
        // A pen one pixel wide draws one pixel beyond the width and height of a rectangle, so it
        // is made smaller to fill just the 15 by 15 box.
        painter.drawRect(box.adjusted(0, 0, -1, -1));
        if (selected) {
            painter.setRenderHint(QPainter::Antialiasing);
            painter.setPen(QPen(Qt::white, 2));
            const QPoint corner = box.topLeft();
            // Counted from the corner, the tick runs from (2, 7) down to (7, 12) and up to (12,
            // 2).
            const QPoint foot = corner + QPoint(selectBoxSize / 2, selectBoxSize - 3);
            painter.drawLine(corner + QPoint(2, selectBoxSize - 8), foot);
            painter.drawLine(foot, corner + QPoint(selectBoxSize - 3, 2));
            painter.setRenderHint(QPainter::Antialiasing, false);
        }
    }
    if (m_synchronized && State().image && !m_tiles) {
        // At a width of 800 the chain covers 763 to 779, two pixels left of the select box at 781.
        // Without the box it moves right and ends at 796.
        const int right =
            int(State().client.width() / ratio) - (FShowSelectBox ? selectBoxSize + 6 : selectBoxMargin);
        painter.drawPixmap(right - chainSize, selectBoxMargin,
                           NyIconPixmap("sync", chainSize, ActiveColor, ratio));
    }
    if (m_active) {  // two pixels of line, two pixels of space
        const QRectF border(QPointF(0, 0), QSizeF(State().client) / ratio);
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(ActiveColor, borderWidth / 2, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
        // The pen is two pixels wide and centred on the rectangle, so an inset of 1 puts the line
        // on the outermost two pixels.
        painter.drawRect(border.adjusted(1, 1, -1, -1));
    }
    painter.restore();
}

void TdView::SetActive(bool on) {
    if (m_active == on) return;
    m_active = on;
    m_display.SetActive(on);
    update();
}

void TdView::SetShowSelectBox(bool show) {
    FShowSelectBox = show;
    update();
}

void TdView::SetSynchronize(bool on) {
    for (TdView* tile : Tiles()) tile->SetSynchronize(on);
    m_synchronized = on;
    update();
}

void TdView::zoomStep(int percent) {
    for (TdView* tile : Tiles()) tile->zoomStep(percent);
    const QPointF middle(State().client.width() / 2.0, State().client.height() / 2.0);
    // The pointer counts only while it is over this view, since m_pointer keeps its last place
    // after the mouse has left. Both points are in device pixels.
    m_display.StepZoom(percent, FUseScrollZoom && underMouse() ? QPointF(m_pointer) : middle);
}

// --- mouse

ToolEvent TdView::toolEvent(const QMouseEvent& event) const {
    ToolEvent result;
    result.screen = devicePoint(event.position());
    // Half a pixel is added to take the centre of the device pixel: (10, 20) is converted as
    // (10.5, 20.5).
    result.image = Geometry().imageFromScreen(QPointF(result.screen) + QPointF(0.5, 0.5));
    result.inPicture = Geometry().pixelAt(result.screen).has_value();
    result.button = event.button();
    result.buttons = event.buttons();
    result.modifiers = event.modifiers();
    return result;
}

void TdView::followPointer(const ToolEvent& event) {
    m_pointer = event.screen;
    const QPoint pixel =
        HasImage() ? Geometry().pixelAt(event.screen).value_or(QPoint(-1, -1)) : QPoint(-1, -1);
    // In an enlarged picture many mouse moves stay on one image pixel; they end here without a
    // repaint. (-1, -1) stands for no pixel.
    if (pixel == QPoint(State().data.ScrPosX, State().data.ScrPosY)) return;
    m_display.SetPointed(pixel);
    if (State().showTexts && !State().printPreview) update();
}

bool TdView::startsGesture(const QMouseEvent& event, const ToolEvent& place) const {
    return HasImage() && !(event.modifiers() & Qt::ControlModifier) && !isInSelectBox(place.screen);
}

void TdView::mousePressEvent(QMouseEvent* event) {
    const ToolEvent place = toolEvent(*event);
    followPointer(place);
    // Kept for mouseDoubleClickEvent, which compares it with the newest entry, so it must be read
    // before a tool gets the press.
    m_figureBefore = FMeasureList ? FMeasureList->Newest() : 0;
    emit OnMouseDown(this, event);
    if (event->button() == Qt::LeftButton && isInSelectBox(place.screen)) {
        clickSelectBox(event->modifiers());
        return;
    }
    // While a gesture runs, pressing another button only moves it on and cannot start a second
    // one.
    if (m_gesture || !startsGesture(*event, place)) {
        if (m_gesture) m_gesture->move(*this, place);
        return;
    }
    if (event->button() == Qt::MiddleButton) {
        if (!m_middleTool) m_middleTool = MakeTool(MouseTool::Window);
        // m_gesture only borrows a tool owned by m_middleTool or m_tool. It must be cleared before
        // that tool is replaced, as Set_DCMtool does.
        if (m_middleTool && m_middleTool->press(*this, place)) m_gesture = m_middleTool.get();
    } else if (event->button() == Qt::LeftButton && m_tool && m_tool->press(*this, place)) {
        m_gesture = m_tool.get();
    }
    lockSidebars();
}

void TdView::lockSidebars() {
    // A tool can stay busy between clicks without a gesture, and the sidebars remain locked then
    // as well. The signal goes out only when this state changes.
    const bool busy = m_gesture || (m_tool && m_tool->isBusy());
    if (busy == m_sidebarsLocked) return;
    m_sidebarsLocked = busy;
    emit OnLockSidebars(busy);
}

void TdView::mouseMoveEvent(QMouseEvent* event) {
    const ToolEvent place = toolEvent(*event);
    followPointer(place);
    if (!m_gesture) SetToolCursor();  // the pointer may have come to the select box or left it
    if (m_gesture)
        m_gesture->move(*this, place);
    else if (m_tool && m_tool->isBusy())
        m_tool->move(*this, place);
    emit OnMouseMove(this, event);
}

void TdView::mouseReleaseEvent(QMouseEvent* event) {
    const ToolEvent place = toolEvent(*event);
    // A gesture ends only with the button that began it, and the borrowed pointer tells which one
    // that was.
    const Qt::MouseButton begun =
        m_gesture && m_gesture == m_middleTool.get() ? Qt::MiddleButton : Qt::LeftButton;
    if (m_gesture && event->button() == begun) {
        ::Tool* ended = m_gesture;
        // Cleared before release(), because a dialog opened there handles events, and those must
        // not find the ended gesture.
        m_gesture = nullptr;
        const QPointer<TdView> guard(this);  // the view can be deleted while a dialog of the tool is open
        ended->release(*this, place);
        if (!guard) return;
    }
    lockSidebars();
    emit OnMouseUp(this, event);
}

void TdView::mouseDoubleClickEvent(QMouseEvent* event) {
    const ToolEvent place = toolEvent(*event);
    if (event->button() != Qt::LeftButton || isInSelectBox(place.screen)) {
        // Qt sends the second press of a double click as this event alone. Passing it on as a
        // press lets two quick clicks on the select box count as two.
        mousePressEvent(event);
        return;
    }
    if (m_tool && HasImage() && m_tool->doubleClick(*this, place)) return lockSidebars();
    // When the first click has finished a measurement, the second one does nothing more.
    if (FMeasureList && FMeasureList->Newest() != m_figureBefore) return;
    emit OnDblClick(this);
}

void TdView::wheelEvent(QWheelEvent* event) {
    // Set before the signal, so that a receiver calling zoomStep zooms at the place of the wheel
    // event.
    m_pointer = devicePoint(event->position());
    emit OnMouseWheel(this, event);
    event->accept();
}

void TdView::enterEvent(QEnterEvent* event) {
    QWidget::enterEvent(event);
    emit OnMouseEnter(this);
}

void TdView::leaveEvent(QEvent* event) {
    QWidget::leaveEvent(event);
    m_display.SetPointed({-1, -1});
    update();
    emit OnMouseLeave(this);
}

void TdView::clickSelectBox(Qt::KeyboardModifiers modifiers) {
    const bool range = modifiers & Qt::ShiftModifier;
    if (FSelectedImages && FSelectedImages->Contains(m_key))
        emit OnDeselectImage(this, range);
    else
        emit OnSelectImage(this, range);
    update();
}

// --- tools

void TdView::SetCursor(int slot) {
    // A tool's pointer would hide the tick in the select box.
    const bool isArrow = m_key.file.isEmpty() || isInSelectBox(m_pointer);
    const QCursor cursor = Cursors::Of(isArrow ? int(Cursors::Arrow) : slot);
    // SetToolCursor runs at each mouse move without a gesture, so an equal cursor is not set
    // again.
    if (cursor != QWidget::cursor()) setCursor(cursor);
}

void TdView::SetToolCursor() {
    SetCursor(m_marking->Cursor3D() ? int(Cursors::Cross) : Cursors::SlotOfTool(m_toolNumber));
}

void TdView::CancelTool() {
    for (TdView* tile : Tiles()) tile->CancelTool();
    if (m_gesture) m_gesture->cancel(*this);
    m_gesture = nullptr;
    // When the gesture was m_tool itself, this is its second cancel(), which a tool must therefore
    // bear.
    if (m_tool) m_tool->cancel(*this);
    lockSidebars();
    update();
}

void TdView::Set_DCMtool(int number) {
    if (number != m_toolNumber) m_oldTool = m_toolNumber;
    // Choosing the current tool again keeps the tool and what it is doing; only the cursor and the
    // tiles are brought up to date.
    if (number != m_toolNumber || !m_tool) {
        if (m_tool) m_tool->cancel(*this);
        m_gesture = nullptr;
        m_toolNumber = number;
        m_tool = MakeTool(number);
        lockSidebars();
    }
    SetToolCursor();
    for (TdView* tile : Tiles()) {
        // The settings come before the tool number, so a tile already has them when its tool is
        // made.
        tile->FPointToLineMode = FPointToLineMode;
        tile->FShortZoomFactor = FShortZoomFactor;
        tile->FUseScrollZoom = FUseScrollZoom;
        tile->Set_DCMtool(number);
    }
    update();
}
