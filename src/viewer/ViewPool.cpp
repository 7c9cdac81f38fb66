/*
 * Owns a fixed set of views, lays them out in one grid per monitor and tracks the active one. A
 * view's number, its index plus one, decides its monitor and its cell. Changes of the grid, the
 * dual mode or the size end in arrangeMonitor, which shows a run of consecutive numbers from
 * m_first and hides the rest. After changes that can hide the active view, another one is made
 * active, so that commands act on a view on the screen.
 */
#include "viewer/ViewPool.h"

#include <QCursor>
#include <QDropEvent>
#include <QPainter>
#include <algorithm>

#include "imageview/View.h"
#include "ui/DialogParts.h"
#include "ui/controls/ThumbDrag.h"

namespace {

constexpr int gap = 2;  // around each view

// Limits each side on its own, so (0, 7) becomes (1, 5). The largest grid has 25 cells, which the
// 26 views of a monitor can fill.
QPoint validGrid(QPoint grid) {
    return {std::clamp(grid.x(), 1, 5), std::clamp(grid.y(), 1, 5)};
}

}  // namespace

ViewPool::ViewPool(QWidget* parent) : QWidget(parent) {
    setObjectName("Background");
    // Qt no longer clears the background, so paintEvent has to fill the whole exposed area,
    // including the gaps between views.
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAcceptDrops(true);
    setFocusPolicy(Qt::ClickFocus);  // keys go to the views, not to a button
    for (int number = 1; number <= Total; ++number) {
        auto* view = new TdView(this);
        view->setObjectName("dView" + QString::number(number));
        view->hide();
        m_views.append(view);
    }
    m_active = m_views.first();
    m_active->SetActive(true);
    m_notice = MakeLabel("dark-page");
    m_notice->setParent(this);
    m_notice->setAlignment(Qt::AlignCenter);
    // The notice lies over the views, and mouse events must still reach them.
    m_notice->setAttribute(Qt::WA_TransparentForMouseEvents);
    m_notice->hide();
}

void ViewPool::SetNotice(const QString& text) {
    m_notice->setText(text);
    m_notice->setVisible(!text.isEmpty());
    m_notice->raise();
}

// A view that is not found has index -1 and so gets 0; the same holds for null.
int ViewPool::NumberOf(const TdView* view) const {
    return int(m_views.indexOf(const_cast<TdView*>(view))) + 1;
}

int ViewPool::MonitorOf(const TdView* view) const {
    return NumberOf(view) > PerMonitor ? 2 : 1;
}

QList<TdView*> ViewPool::ViewsOf(int monitor) const {
    return m_views.mid(monitor == 2 ? PerMonitor : 0, PerMonitor);
}

QList<TdView*> ViewPool::VisibleViews(int monitor) const {
    QList<TdView*> visible;
    // Tests the hidden flag and not isVisible, which would be false for all views until the window
    // itself is shown.
    for (TdView* view : monitor == 0 ? m_views : ViewsOf(monitor))
        if (!view->isHidden()) visible.append(view);
    return visible;
}

void ViewPool::SetActiveView(TdView* view) {
    TdView* tile = nullptr;
    if (view && view->isTileView()) {
        tile = view;
        view = view->ParentView();
    }
    // Null ends here too, as do views that do not belong to the pool.
    if (NumberOf(view) == 0) return;
    for (TdView* other : std::as_const(m_views)) {
        if (other == view) continue;
        other->SetActive(false);
        other->DisableTileViewFrames();
    }
    view->SetActive(true);
    if (!tile && view->GetActiveView() == view) view->ActivateFirstChildView();
    // The frames above are renewed even for the view that is active already; the signal comes only
    // with a real change. It follows the assignment, so receivers find the new view in ActiveView.
    if (m_active == view) return;
    m_active = view;
    emit ActiveViewChanged(view);
}

void ViewPool::SetGrid(int monitor, QPoint columnsAndRows) {
    const int index = monitor == 2 ? 1 : 0;
    const QPoint grid = validGrid(columnsAndRows);
    // Setting the same grid again must not overwrite the earlier one with the current one.
    if (grid != m_grids[index]) m_lastGrids[index] = m_grids[index];
    m_grids[index] = grid;
    const int lowest = index * PerMonitor + 1;
    const bool single = grid == QPoint(1, 1);
    // With view 7 active, a 1 by 1 grid on its monitor starts at 7 and shows just that view. Other
    // grids start at 1 or 27, so 3 by 2 on the first monitor shows 1 to 6.
    m_first[index] = single && MonitorOf(m_active) == index + 1 ? NumberOf(m_active) : lowest;
    arrangeMonitor(index + 1);
    // Going from 2 by 2 to 2 by 1 hides view 4. If it was active, the first view shown on monitor
    // 1 takes over, also when the change was on monitor 2.
    if (m_active->isHidden()) SetActiveView(View(m_first[0]));
    emit GridChanged(index + 1);
}

void ViewPool::SetLastGrid(int monitor, QPoint columnsAndRows) {
    m_lastGrids[monitor == 2 ? 1 : 0] = validGrid(columnsAndRows);
}

void ViewPool::SetDualMonitor(bool on) {
    if (m_dual == on) return;
    m_dual = on;
    arrange();
    if (m_active->isHidden()) SetActiveView(View(m_first[0]));
}

int ViewPool::CurrentMonitor() const {
    return m_dual && mapFromGlobal(QCursor::pos()).x() > middle() ? 2 : 1;
}

// Where the second monitor begins: at the middle of the window, not of the views.
int ViewPool::middle() const {
    // In a window 2000 wide with the pool starting at 300, the middle is at 700 in the pool's
    // coordinates. The limits keep both halves from getting a negative width.
    return std::clamp(window()->width() / 2 - mapTo(window(), QPoint()).x(), 0, width());
}

QRect ViewPool::MonitorArea(int monitor) const {
    if (!m_dual) return monitor == 2 ? QRect() : rect();
    return monitor == 2 ? QRect(middle(), 0, width() - middle(), height()) : QRect(0, 0, middle(), height());
}

void ViewPool::arrange() {
    arrangeMonitor(1);
    arrangeMonitor(2);
    m_notice->setGeometry(MonitorArea(1));
}

void ViewPool::arrangeMonitor(int monitor) {
    const QRect area = MonitorArea(monitor);
    const QPoint grid = Grid(monitor);
    const int from = m_first[monitor - 1];
    // Without dual mode the range of monitor 2 ends before it begins, so all its views are hidden.
    const int to = monitor == 2 && !m_dual ? from - 1 : from + grid.x() * grid.y() - 1;
    // Whole pixels only: 1000 wide with three columns gives 333 each, and the pixel left over
    // stays background.
    const QSize cell(area.width() / grid.x(), area.height() / grid.y());
    for (TdView* view : ViewsOf(monitor)) {
        const int number = NumberOf(view);
        if (number < from || number > to) {
            view->hide();
            continue;
        }
        const int place = number - from;
        // Cells fill row by row: with three columns, place 4 is column 1, row 1, both counted from
        // 0.
        const QPoint corner(place % grid.x() * cell.width(), place / grid.x() * cell.height());
        view->setGeometry(QRect(area.topLeft() + corner, cell).adjusted(gap, gap, -gap, -gap));
        view->show();
    }
}

void ViewPool::ClearMonitorViews(int monitor) {
    for (TdView* view : ViewsOf(monitor)) view->SetFilename({});
}

// The grids and the dual mode stay as they are. ActiveViewChanged is sent only if another view was
// active before.
void ViewPool::Reset() {
    ClearMonitorViews(1);
    ClearMonitorViews(2);
    SetActiveView(m_views.first());
}

void ViewPool::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    arrange();
}

void ViewPool::dragEnterEvent(QDragEnterEvent* event) {
    if (ThumbDrag::From(event->mimeData())) event->acceptProposedAction();
}

void ViewPool::dropEvent(QDropEvent* event) {
    const std::optional<ThumbDrag> series = ThumbDrag::From(event->mimeData());
    if (!series) return;
    // Only views on the screen can take the series. A drop into the gap between them is not
    // accepted and sends no signal.
    for (TdView* view : VisibleViews())
        if (view->QWidget::geometry().contains(event->position().toPoint())) {
            event->acceptProposedAction();
            emit SeriesDropped(view, *series);
            return;
        }
}

void ViewPool::paintEvent(QPaintEvent* event) {
    QPainter(this).fillRect(event->rect(), palette().window());
}
