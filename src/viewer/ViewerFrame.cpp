/*
 * Places five widgets by hand instead of using a Qt layout, because bars that are not fixed have
 * to lie above the views. Arrange calculates all places from the window's size, the size hints and
 * the fixed flags, and runs again when one of these changes. A timer looks at the mouse and shows
 * or hides the loose bars. SetParts has to come before SetFixed, which uses the bars without a
 * test.
 */
#include "viewer/ViewerFrame.h"

#include <QApplication>
#include <QCursor>
#include <QListView>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <utility>

#include "ui/Styles.h"

namespace {

constexpr int headerHeight = 32;
constexpr int mouseStep = 60;  // ms between two looks at the mouse
// The first three are distances from the window's edge at which a hidden bar appears. `margin` is
// how far the mouse may leave a visible bar before it goes.
constexpr int sideEdge = 20, bottomEdge = 40, lastPixels = 8, margin = 10;

// Whether the reader may be about to click on something at this point, such as a thumbnail. The tool panel
// then appears only when the mouse is in the last pixels of the window.
bool isWantedByItself(const QPoint& point) {
    QWidget* widget = QApplication::widgetAt(point);
    if (!widget || qobject_cast<QScrollBar*>(widget)) return true;
    // The widget under the mouse is the list's viewport, so the list is its parent. indexAt
    // expects viewport coordinates and is valid only on an item, not on the empty room beside it.
    const auto* list = qobject_cast<QListView*>(widget->parentWidget());
    return list && list->indexAt(widget->mapFromGlobal(point)).isValid();
}

}  // namespace

ViewerFrame::ViewerFrame(QWidget* parent) : QWidget(parent) {
    m_mouseTimer.setInterval(mouseStep);
    connect(&m_mouseTimer, &QTimer::timeout, this, [this] { CheckSideBarsUnderMouse(QCursor::pos()); });
}

void ViewerFrame::SetParts(const Parts& all) {
    m_parts = all;
    for (QWidget* part : {m_parts.header, m_parts.views, m_parts.thumbs, m_parts.side, m_parts.bottom}) {
        part->setParent(this);
        // setParent hides a widget, so each part has to be shown again.
        part->show();
    }
    // Loose bars lie above the views, which would show through without a filled background.
    m_parts.side->setAutoFillBackground(true);
    m_parts.bottom->setAutoFillBackground(true);
    Arrange();
}

void ViewerFrame::SetFixed(bool sideBar, bool bottomBar) {
    m_sideFixed = sideBar;
    m_bottomFixed = bottomBar;
    m_parts.side->setVisible(m_sideFixed);
    m_parts.bottom->setVisible(m_bottomFixed);
    lookAtMouse();
    Arrange();
}

void ViewerFrame::SetDualMonitor(bool on) {
    if (std::exchange(m_dual, on) != on) lookAtMouse();
}

void ViewerFrame::SetThumbsHeight(int height) {
    m_thumbsHeight = height;
    Arrange();
}

void ViewerFrame::Arrange() {
    if (!m_parts.header) return;
    const int header = std::max(headerHeight, m_parts.header->sizeHint().height());
    const int side = m_parts.side->sizeHint().width(), bottom = m_parts.bottom->sizeHint().height();
    // With height 1000, header 32, thumbnails 90 and a fixed tool panel of 60, foot is 940. The
    // thumbnails start at 850 and the views are 817 high, ending before row 849. The panel starts
    // at 941. Rows 849 and 940 stay free for the lines of paintEvent.
    const int foot = height() - (m_bottomFixed ? bottom : 0);
    const int thumbs = std::min(m_thumbsHeight, m_parts.thumbs->maximumHeight());
    const int left = m_sideFixed ? side : 0;

    m_parts.header->setGeometry(0, 0, width(), header);
    m_parts.thumbs->setGeometry(0, foot - thumbs, width(), thumbs);
    m_parts.views->setGeometry(left, header, width() - left, foot - thumbs - 1 - header);
    m_parts.side->setGeometry(0, header, side, m_parts.views->height());
    m_parts.bottom->setGeometry(0, height() - bottom + 1, width(), bottom - 1);
    // Raised above the views, since a loose bar overlaps them.
    m_parts.side->raise();
    m_parts.bottom->raise();
    update();
}

void ViewerFrame::CheckSideBarsUnderMouse(const QPoint& point) {
    // A pressed button means that something is being dragged or drawn, and a bar must not appear
    // in the middle of it.
    if (FSidebarsAreLocked || QGuiApplication::mouseButtons() != Qt::NoButton) return;
    if (QApplication::activePopupWidget()) return;
    const QPoint mouse = mapFromGlobal(point);
    if (!rect().contains(mouse)) return;
    if (!m_bottomFixed) {
        const bool shown = m_parts.bottom->isVisible();
        const int fromBelow = height() - mouse.y();
        // At height 1000, y 970 is 30 from below and calls the panel unless a thumbnail is there;
        // y 995 is 5 and calls it in any case. A visible panel of height 59 stays up to a distance
        // of 69, so it does not flicker at its edge.
        const bool called = fromBelow < lastPixels || (fromBelow < bottomEdge && !isWantedByItself(point));
        const bool wanted = shown ? fromBelow <= m_parts.bottom->height() + margin : called;
        if (wanted != shown) m_parts.bottom->setVisible(wanted);
    }
    // Sent at each look, also for a fixed panel.
    if (m_parts.bottom->isVisible()) emit BottomBarShown();
    if (!m_sideFixed) {
        const int edge = m_parts.side->isVisible() ? m_parts.side->width() + margin : sideEdge;
        m_parts.side->setVisible(mouse.x() < edge && m_parts.side->geometry().top() < mouse.y() &&
                                 mouse.y() < m_parts.side->geometry().bottom());
    }
}

// The timer runs only while a bar follows the mouse, so that the program can sleep.
void ViewerFrame::lookAtMouse() {
    // Two monitors need the timer even when both bars are fixed, because BottomBarShown is sent
    // from it.
    if (isVisible() && (m_dual || !m_sideFixed || !m_bottomFixed))
        m_mouseTimer.start();
    else
        m_mouseTimer.stop();
}

void ViewerFrame::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    Arrange();
}

void ViewerFrame::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    lookAtMouse();
}

void ViewerFrame::hideEvent(QHideEvent* event) {
    QWidget::hideEvent(event);
    m_mouseTimer.stop();
}

// Places the parts anew when one of them needs another size: larger type, a folded panel.
bool ViewerFrame::event(QEvent* event) {
    // A child without a layout around it reports a new size hint to its parent by this event.
    if (event->type() == QEvent::LayoutRequest) Arrange();
    return QWidget::event(event);
}

void ViewerFrame::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), palette().window());
    painter.fillRect(0, m_parts.thumbs ? m_parts.thumbs->y() - 1 : 0, width(), 1,
                     StyleColors::Current().BevelShadow);
    if (m_bottomFixed && m_parts.bottom)
        painter.fillRect(0, m_parts.bottom->y() - 1, width(), 1, StyleColors::Current().BevelShadow);
}
