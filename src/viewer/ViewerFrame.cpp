#include "viewer/ViewerFrame.h"

#include <QApplication>
#include <QCursor>
#include <QListView>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>

#include "ui/Styles.h"

namespace {

constexpr int headerHeight = 32;
constexpr int mouseStep = 60;  // ms between two looks at the mouse
constexpr int sideEdge = 20, bottomEdge = 40, lastPixels = 8, margin = 10;

// A bar must not come over what the reader is about to click. The last pixels of the window always call it.
bool isWantedByItself(const QPoint& point) {
    QWidget* widget = QApplication::widgetAt(point);
    if (!widget || qobject_cast<QScrollBar*>(widget)) return true;
    const auto* list = qobject_cast<QListView*>(widget->parentWidget());
    return list && list->indexAt(widget->mapFromGlobal(point)).isValid();
}

}  // namespace

ViewerFrame::ViewerFrame(QWidget* parent) : QWidget(parent) {
    mouseTimer.setInterval(mouseStep);
    connect(&mouseTimer, &QTimer::timeout, this, [this] { CheckSideBarsUnderMouse(QCursor::pos()); });
}

void ViewerFrame::SetParts(const Parts& all) {
    parts = all;
    for (QWidget* part : {parts.header, parts.views, parts.thumbs, parts.side, parts.bottom}) {
        part->setParent(this);
        part->show();
    }
    parts.side->setAutoFillBackground(true);
    parts.bottom->setAutoFillBackground(true);
    Arrange();
}

void ViewerFrame::SetFixed(bool sideBar, bool bottomBar) {
    sideFixed = sideBar;
    bottomFixed = bottomBar;
    parts.side->setVisible(sideFixed);
    parts.bottom->setVisible(bottomFixed);
    Arrange();
}

void ViewerFrame::SetThumbsHeight(int height) {
    thumbsHeight = height;
    Arrange();
}

void ViewerFrame::Arrange() {
    if (!parts.header) return;
    const int header = std::max(headerHeight, parts.header->sizeHint().height());
    const int side = parts.side->sizeHint().width(), bottom = parts.bottom->sizeHint().height();
    const int foot = height() - (bottomFixed ? bottom : 0);
    const int thumbs = std::min(thumbsHeight, parts.thumbs->maximumHeight());
    const int left = sideFixed ? side : 0;

    parts.header->setGeometry(0, 0, width(), header);
    parts.thumbs->setGeometry(0, foot - thumbs, width(), thumbs);
    parts.views->setGeometry(left, header, width() - left, foot - thumbs - 1 - header);
    const int room = foot - thumbs - 1 - header, bar = std::min(parts.side->sizeHint().height(), room);
    parts.side->setGeometry(0, header + (room - bar) / 2, side, bar);
    parts.bottom->setGeometry(0, height() - bottom + 1, width(), bottom - 1);
    parts.side->raise();
    parts.bottom->raise();
    update();
}

void ViewerFrame::CheckSideBarsUnderMouse(const QPoint& point) {
    if (FSidebarsAreLocked || QGuiApplication::mouseButtons() != Qt::NoButton) return;
    if (QApplication::activePopupWidget()) return;
    const QPoint mouse = mapFromGlobal(point);
    if (!rect().contains(mouse)) return;
    if (!bottomFixed) {
        const bool shown = parts.bottom->isVisible();
        const int fromBelow = height() - mouse.y();
        const bool called = fromBelow < lastPixels || (fromBelow < bottomEdge && !isWantedByItself(point));
        const bool wanted = shown ? fromBelow <= parts.bottom->height() + margin : called;
        if (wanted != shown) parts.bottom->setVisible(wanted);
    }
    if (parts.bottom->isVisible()) emit BottomBarShown();
    if (!sideFixed) {
        const int edge = parts.side->isVisible() ? parts.side->width() + margin : sideEdge;
        parts.side->setVisible(mouse.x() < edge && parts.side->geometry().top() < mouse.y() &&
                               mouse.y() < parts.side->geometry().bottom());
    }
}

void ViewerFrame::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    Arrange();
}

void ViewerFrame::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    mouseTimer.start();
}

void ViewerFrame::hideEvent(QHideEvent* event) {
    QWidget::hideEvent(event);
    mouseTimer.stop();
}

// A part has another size hint: larger type, a folded panel.
bool ViewerFrame::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) Arrange();
    return QWidget::event(event);
}

void ViewerFrame::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), palette().window());
    painter.fillRect(0, parts.thumbs ? parts.thumbs->y() - 1 : 0, width(), 1,
                     StyleColors::Current().BevelShadow);
    if (bottomFixed && parts.bottom)
        painter.fillRect(0, parts.bottom->y() - 1, width(), 1, StyleColors::Current().BevelShadow);
}
