#pragma once

#include <QList>
#include <QPoint>
#include <QWidget>

class QLabel;
class TdView;
struct ThumbDrag;

/// The 52 views of the window: numbers 1 to 26 on the first monitor, 27 to 52 on the second. The only place
/// that makes, places and hides views. They are made once and live as long as the pool, so connecting to them
/// once is enough; Reset gives them back their first state.
///
/// On one monitor the whole area belongs to monitor 1; over two monitors each has its half, with a grid of
/// its own.
class ViewPool : public QWidget {
    Q_OBJECT
public:
    static constexpr int PerMonitor = 26, Total = 2 * PerMonitor;

    explicit ViewPool(QWidget* parent = nullptr);

    const QList<TdView*>& Views() const { return m_views; }
    TdView* View(int number) const { return m_views.value(number - 1); }  ///< null outside 1 to 52
    int NumberOf(const TdView* view) const;   ///< 0 for a view outside the pool, such as a tile
    int MonitorOf(const TdView* view) const;  ///< 1 or 2
    QList<TdView*> ViewsOf(int monitor) const;
    /// The visible views of the monitor, in reading order. 0 means both monitors.
    QList<TdView*> VisibleViews(int monitor = 0) const;

    /// The view with the frame, on which tools, keys and commands act. Never null, but it may be empty.
    TdView* ActiveView() const { return m_active; }
    /// Makes a view active, and with it the tab of its study. When `view` is a tile, the view around it
    /// becomes active.
    void SetActiveView(TdView* view);

    /// Columns and rows of a monitor's grid.
    QPoint Grid(int monitor) const { return monitor == 2 ? m_grids[1] : m_grids[0]; }
    /// Sets the grid, with 1 to 5 columns and rows. A grid with a single view shows the active view.
    void SetGrid(int monitor, QPoint columnsAndRows);
    /// The grid before the last change.
    QPoint LastGrid(int monitor) const { return monitor == 2 ? m_lastGrids[1] : m_lastGrids[0]; }
    void SetLastGrid(int monitor, QPoint columnsAndRows);

    bool DualMonitor() const { return m_dual; }
    void SetDualMonitor(bool on);
    /// The monitor that the mouse is on; 1 unless the window covers two monitors.
    int CurrentMonitor() const;
    QRect MonitorArea(int monitor) const;

    /// Shows a line of text in the middle of the empty views; an empty text removes it.
    void SetNotice(const QString& text);
    void ClearMonitorViews(int monitor);  ///< empties the views, the grid stays
    /// Empties every view, removes tiles and makes view 1 active.
    void Reset();

signals:
    void ActiveViewChanged(TdView* view);
    void GridChanged(int monitor);
    /// A thumbnail was dropped on a view.
    void SeriesDropped(TdView* view, const ThumbDrag& series);

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    int middle() const;
    void arrange();
    void arrangeMonitor(int monitor);

    QList<TdView*> m_views;
    TdView* m_active = nullptr;
    QLabel* m_notice;
    QPoint m_grids[2] = {{1, 1}, {1, 1}};
    QPoint m_lastGrids[2] = {{1, 1}, {1, 1}};
    int m_first[2] = {1, PerMonitor + 1};  ///< number of the first visible view on each monitor
    bool m_dual = false;
};
