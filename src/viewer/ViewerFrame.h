#pragma once

#include <QTimer>
#include <QWidget>

/// Places the bars around the views. A fixed tool panel or side bar takes its room from the views. One that
/// is not fixed is hidden, and comes above the views when the mouse reaches its edge of the window.
class ViewerFrame : public QWidget {
    Q_OBJECT
public:
    struct Parts {
        QWidget *header, *side, *views, *thumbs, *bottom;
    };

    explicit ViewerFrame(QWidget* parent = nullptr);
    /// The parts become children of the frame.
    void SetParts(const Parts& all);

    void SetFixed(bool sideBar, bool bottomBar);
    /// When the window spans two monitors, the tool panel is on the one with the mouse, also when it is
    /// fixed.
    void SetDualMonitor(bool on);
    /// While `locked` is true, no bar is shown or hidden: a thumbnail is being dragged, or a tool is in use.
    void SetSidebarsAreLocked(bool locked) { FSidebarsAreLocked = locked; }
    void SetThumbsHeight(int height);
    void Arrange();
    /// Shows and hides the bars that are not fixed. Called regularly with the position of the mouse on the
    /// screen.
    void CheckSideBarsUnderMouse(const QPoint& point);

signals:
    /// Sent regularly while the tool panel is visible.
    void BottomBarShown();

protected:
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void lookAtMouse();

    Parts m_parts{};
    QTimer m_mouseTimer;
    bool m_sideFixed = true, m_bottomFixed = true, m_dual = false;
    bool FSidebarsAreLocked = false;
    int m_thumbsHeight = 90;
};
