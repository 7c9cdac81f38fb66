// What the user does to a view, and what the widget paints itself: it hands events to the active tool and
// paints the layers in order.

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QScrollBar>
#include <cmath>

#include "dicom/SopClassNames.h"
#include "imageview/Cursors.h"
#include "imageview/DocumentPanel.h"
#include "imageview/SelectedImages.h"
#include "imageview/TileGrid.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "ui/Icons.h"
#include "ui/language/Language.h"

namespace {

constexpr int windowTool = 1;
constexpr int borderWidth = 4, selectBoxSize = 15, selectBoxMargin = 4, chainSize = 16;
const QColor ActiveColor(0xEE, 0x7F, 0x00), BoxColor(0xC0, 0xC0, 0xC0), NoticeColor(0xC8, 0xC8, 0xC8);

// Lets the painter count device pixels, also where a scaled view begins between two of them.
void useDevicePixels(QPainter& painter, double ratio) {
    painter.scale(1 / ratio, 1 / ratio);
    const QTransform t = painter.deviceTransform();
    painter.translate(qRound(t.dx()) - t.dx(), qRound(t.dy()) - t.dy());
}

QString noticeFor(const LoadedImage& image) {
    using Problem = LoadedImage::Problem;
    switch (image.problem) {
        case Problem::None:
            return {};
        case Problem::Missing:
            return TNyLocalize::Localize("TdView", "TdView.Missing", "The file does not exist any more.");
        case Problem::NoDicom:
            return TNyLocalize::Localize("TdView", "TdView.NoDicom", "This file is no DICOM file.");
        case Problem::NoPicture:
            return TNyLocalize::Localize("TdView", "TdView.NoPicture",
                                         "This object holds no picture and cannot be shown here:") +
                   "\n" + SOPClassUIDToName(image.data.SopClassUID);
        case Problem::Undecodable:
            if (!image.header) return QStringLiteral("Error reading image.");
            return TNyLocalize::Localize(
                       "TdView", "TdView.Undecodable",
                       "This object is damaged or of an unknown kind and cannot be shown:") +
                   "\n" + SOPClassUIDToName(image.data.SopClassUID);
    }
    return {};
}

}  // namespace

// --- place

QSize TdView::clientSize() const {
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
    ScrollBar->setGeometry(area.right() + 1, 0, bar, height());
    const int line = int(std::ceil(borderWidth / 2 / devicePixelRatioF()));  // the active view's frame
    if (document) document->setGeometry(area.adjusted(line, line, -line, -line));
    if (tiles) tiles->Arrange(area);
    RefreshZoom();
}

void TdView::resizeEvent(QResizeEvent* event) {
    const QPointF before(state.client.width() / 2.0, state.client.height() / 2.0);
    QWidget::resizeEvent(event);
    if (!state.fitInZoom && state.picture && !state.client.isEmpty()) {
        const QSize now = clientSize();
        state.position += QPointF(now.width() / 2.0, now.height() / 2.0) - before;
    }
    layOut();
}

// --- painting

void TdView::paintEvent(QPaintEvent* event) {
    QPainter painter(this);
    useDevicePixels(painter, devicePixelRatioF());
    const QRect whole(QPoint(0, 0), clientSize());
    if (state.client != whole.size()) RefreshZoom();  // the window has come to a screen of another scaling
    painter.fillRect(whole.adjusted(-1, -1, 1, 1),
                     Qt::black);  // the view may end within a pixel of the screen
    if (tiles || (document && !document->isHidden())) {
        paintFrame(painter);
        return;
    }
    const double ratio = devicePixelRatioF();
    const QRect exposed = QRectF(event->rect().x() * ratio, event->rect().y() * ratio,
                                 event->rect().width() * ratio, event->rect().height() * ratio)
                              .toAlignedRect() &
                          whole;
    state.marks = marking->Snapshot();
    state.tool = toolNumber;
    bool toolPainted = false;
    for (const auto& layer : layers) {
        if (!toolPainted && layer->kind == ViewLayer::Texts) {
            if (tool) tool->paint(painter, *this);
            toolPainted = true;
        }
        painter.save();
        layer->paint(painter, state, geometry, exposed);
        painter.restore();
    }
    if (!toolPainted && tool) tool->paint(painter, *this);
    paintNotice(painter);
    paintFrame(painter);
    if (!announced) return;
    QMetaObject::invokeMethod(
        this, [this, shown = *announced] { emit Painted(this, shown); }, Qt::QueuedConnection);
    announced.reset();
}

void TdView::paintNotice(QPainter& painter) const {
    const QString text = state.image ? noticeFor(*state.image) : QString();
    if (text.isEmpty()) return;
    painter.save();
    QFont font = painter.font();
    font.setPixelSize(int(std::nearbyint(14 * devicePixelRatioF())));
    painter.setFont(font);
    painter.setPen(NoticeColor);
    painter.drawText(QRect(QPoint(0, 0), state.client).adjusted(16, 16, -16, -16),
                     Qt::AlignCenter | Qt::TextWordWrap, text);
    painter.restore();
}

QRect TdView::selectBoxRect() const {
    return {state.client.width() - selectBoxSize - selectBoxMargin, selectBoxMargin, selectBoxSize,
            selectBoxSize};
}

bool TdView::isInSelectBox(QPoint screen) const {
    return state.selectBox && state.image && !tiles && selectBoxRect().contains(screen);
}

void TdView::paintFrame(QPainter& painter) const {
    painter.save();
    if (state.selectBox && state.image && !tiles) {
        const QRect box = selectBoxRect();
        const bool selected = FSelectedImages && FSelectedImages->Contains(key);
        painter.setPen(BoxColor);
        painter.setBrush(selected ? QBrush(Qt::red) : QBrush(Qt::NoBrush));
        painter.drawRect(box.adjusted(0, 0, -1, -1));
        if (selected) {
            painter.setRenderHint(QPainter::Antialiasing);
            painter.setPen(QPen(Qt::white, 2));
            const QPoint corner = box.topLeft();
            const QPoint foot = corner + QPoint(selectBoxSize / 2, selectBoxSize - 3);
            painter.drawLine(corner + QPoint(2, selectBoxSize - 8), foot);
            painter.drawLine(foot, corner + QPoint(selectBoxSize - 3, 2));
            painter.setRenderHint(QPainter::Antialiasing, false);
        }
    }
    if (state.synchronized && state.image && !tiles) {
        const int right = state.client.width() - (state.selectBox ? selectBoxSize + 6 : selectBoxMargin);
        painter.drawPixmap(right - chainSize, selectBoxMargin, NyIconPixmap("sync", chainSize, ActiveColor));
    }
    if (active) {  // two pixels of line, two of air
        const QRect border = QRect(QPoint(0, 0), state.client);
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(ActiveColor, borderWidth / 2, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
        painter.drawRect(border.adjusted(1, 1, -1, -1));
    }
    painter.restore();
}

void TdView::SetActive(bool on) {
    if (active == on) return;
    active = on;
    update();
}

void TdView::SetShowSelectBox(bool show) {
    FShowSelectBox = show;
    state.selectBox = show;
    update();
}

void TdView::SetSynchronize(bool on) {
    for (TdView* tile : Tiles()) tile->SetSynchronize(on);
    state.synchronized = on;
    update();
}

// --- mouse

ToolEvent TdView::toolEvent(const QMouseEvent& event) const {
    ToolEvent result;
    result.screen = devicePoint(event.position());
    result.image = geometry.imageFromScreen(QPointF(result.screen) + QPointF(0.5, 0.5));
    result.inPicture = geometry.pixelAt(result.screen).has_value();
    result.button = event.button();
    result.buttons = event.buttons();
    result.modifiers = event.modifiers();
    return result;
}

void TdView::followPointer(const ToolEvent& event) {
    pointer = event.screen;
    const QPoint pixel =
        HasImage() ? geometry.pixelAt(event.screen).value_or(QPoint(-1, -1)) : QPoint(-1, -1);
    if (pixel == QPoint(state.data.ScrPosX, state.data.ScrPosY)) return;
    state.data.ScrPosX = pixel.x();
    state.data.ScrPosY = pixel.y();
    if (state.showTexts && !state.printPreview) update();
}

bool TdView::startsGesture(const QMouseEvent& event, const ToolEvent& place) const {
    return HasImage() && !(event.modifiers() & Qt::ControlModifier) && !isInSelectBox(place.screen);
}

void TdView::mousePressEvent(QMouseEvent* event) {
    const ToolEvent place = toolEvent(*event);
    followPointer(place);
    emit OnMouseDown(this, event);
    if (event->button() == Qt::LeftButton && isInSelectBox(place.screen)) {
        clickSelectBox(event->modifiers());
        return;
    }
    if (gesture || !startsGesture(*event, place)) {
        if (gesture) gesture->move(*this, place);
        return;
    }
    if (event->button() == Qt::MiddleButton) {
        if (!middleTool) middleTool = MakeTool(windowTool);
        if (middleTool && middleTool->press(*this, place)) gesture = middleTool.get();
    } else if (event->button() == Qt::LeftButton && tool && tool->press(*this, place)) {
        gesture = tool.get();
    }
    lockSidebars();
}

void TdView::lockSidebars() {
    const bool busy = gesture || (tool && tool->isBusy());
    if (busy == sidebarsLocked) return;
    sidebarsLocked = busy;
    emit OnLockSidebars(busy);
}

void TdView::mouseMoveEvent(QMouseEvent* event) {
    const ToolEvent place = toolEvent(*event);
    followPointer(place);
    if (gesture)
        gesture->move(*this, place);
    else if (tool && tool->isBusy())
        tool->move(*this, place);
    emit OnMouseMove(this, event);
}

void TdView::mouseReleaseEvent(QMouseEvent* event) {
    const ToolEvent place = toolEvent(*event);
    const Qt::MouseButton begun = gesture && gesture == middleTool.get() ? Qt::MiddleButton : Qt::LeftButton;
    if (gesture && event->button() == begun) {
        ::Tool* ended = gesture;
        gesture = nullptr;
        const QPointer<TdView> guard(this);  // a dialog of the tool lets other things happen
        ended->release(*this, place);
        if (!guard) return;
    }
    lockSidebars();
    emit OnMouseUp(this, event);
}

void TdView::mouseDoubleClickEvent(QMouseEvent* event) {
    const ToolEvent place = toolEvent(*event);
    if (event->button() != Qt::LeftButton || isInSelectBox(place.screen)) {
        mousePressEvent(event);
        return;
    }
    if (tool && HasImage() && tool->doubleClick(*this, place)) return lockSidebars();
    emit OnDblClick(this);
}

void TdView::wheelEvent(QWheelEvent* event) {
    pointer = devicePoint(event->position());
    emit OnMouseWheel(this, event);
    event->accept();
}

void TdView::enterEvent(QEnterEvent* event) {
    QWidget::enterEvent(event);
    emit OnMouseEnter(this);
}

void TdView::leaveEvent(QEvent* event) {
    QWidget::leaveEvent(event);
    state.data.ScrPosX = state.data.ScrPosY = -1;
    update();
    emit OnMouseLeave(this);
}

void TdView::clickSelectBox(Qt::KeyboardModifiers modifiers) {
    const bool range = modifiers & Qt::ShiftModifier;
    if (FSelectedImages && FSelectedImages->Contains(key))
        emit OnDeselectImage(this, range);
    else
        emit OnSelectImage(this, range);
    update();
}

// --- tools

void TdView::SetCursor(int slot) {
    if (const QCursor cursor = Cursors::Of(key.file.isEmpty() ? int(Cursors::Arrow) : slot);
        cursor != QWidget::cursor())
        setCursor(cursor);
}

void TdView::SetToolCursor() {
    SetCursor(marking->Cursor3D() ? int(Cursors::Cross) : Cursors::SlotOfTool(toolNumber));
}

void TdView::CancelTool() {
    for (TdView* tile : Tiles()) tile->CancelTool();
    if (gesture) gesture->cancel(*this);
    gesture = nullptr;
    if (tool) tool->cancel(*this);
    lockSidebars();
    update();
}

void TdView::Set_DCMtool(int number) {
    if (number != toolNumber) oldTool = toolNumber;
    if (number != toolNumber || !tool) {
        if (tool) tool->cancel(*this);
        gesture = nullptr;
        toolNumber = number;
        tool = MakeTool(number);
        lockSidebars();
    }
    SetToolCursor();
    for (TdView* tile : Tiles()) {
        tile->FPointToLineMode = FPointToLineMode;
        tile->Set_DCMtool(number);
    }
    update();
}
