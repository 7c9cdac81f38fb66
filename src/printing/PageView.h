#pragma once

#include <QWidget>
#include <memory>
#include <vector>

#include "picture/MouseTool.h"
#include "printing/PagePainter.h"

/// Shows a page as it will be printed, as large as possible. The mouse changes its images as in the viewer,
/// drags them to other places, or chooses images to remove. The pages belong to the window.
class PageView : public QWidget {
    Q_OBJECT
public:
    enum Tool {
        Arrange = MouseTool::Stack,
        Window = MouseTool::Window,
        Zoom = MouseTool::ZoomPan,
        Remove = MouseTool::Erase
    };

    explicit PageView(PrintPages& pages, QWidget* parent = nullptr);
    ~PageView() override;

    /// Shows the page with its present images. Images that were shown already are not read again.
    void ShowPage(int page);
    void SetTool(Tool tool);
    Tool CurrentTool() const { return m_tool; }
    void SetInverseWindowing(bool inverse) { m_inverseWindowing = inverse; }

    bool IsLoading() const;
    /// Whether every image of the page has a size in millimetres. False until all are read.
    bool HasSizes() const;
    /// The page and one of its images, as places in this widget.
    QRect PaperPlace() const { return OnWidget(Paper()); }
    QRect Place(int number) const;

signals:
    void Loaded();
    void PageTurned(int step);
    void Dropped(int from, int to);  ///< an image was dragged; both are numbers of entries
    void RemoveWanted(int entry);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    struct Shown {
        PrintPages::Place place;
        QString name;  ///< name of the image
        std::shared_ptr<const PageTile> tile;
        TilePainter painter;
    };
    QRect Paper() const;  ///< device pixels
    QRect OnWidget(const QRect& devicePixels) const;
    PageFrame Frame() const;
    int ShownAt(QPointF position) const;  ///< number of the image at this position; -1 between the images
    void Read(Shown& shown);
    void DragWindow(QPoint way);
    void DragPart(QPoint step, bool zooms);
    void ShowCursor(QPointF position);

    PrintPages& m_pages;
    int m_page = 0, m_generation = 0;
    std::vector<std::unique_ptr<Shown>> m_shown;
    Tool m_tool = Zoom;
    bool m_inverseWindowing = false;

    int m_pressed = -1;                         ///< the image that the gesture began on
    Tool m_gesture = Zoom;                      ///< the middle button sets the window, whatever the tool is
    Qt::MouseButton m_button = Qt::LeftButton;  ///< the button that began the gesture, and ends it
    QPoint m_start, m_last;                     ///< device pixels
    GreyWindow m_window;                        ///< the image's window before the gesture
    double m_windowUnit = 1;
    int m_target = -1;  ///< where a dragged image would go
    int m_wheelRest = 0;
};
