#pragma once

#include <QObject>
#include <QPoint>

class Cursor3D;
class ImageSteps;
class Navigation;
class QMenu;
class QMouseEvent;
class QWheelEvent;
class SliceSync;
class TdView;
class TLupeForm;
class ToolSet;
class ViewPool;

/// Handles the mouse in views, except for their tools: activates views, steps through their images by wheel,
/// drag and scroll bar, opens their menu, couples them, and moves magnifier and 3D cursor.
///
/// The right button opens the menu when it is clicked, and zooms when it is dragged.
class ViewMouse : public QObject {
    Q_OBJECT
public:
    struct Parts {
        ViewPool& views;
        ImageSteps& steps;
        Navigation& navigation;
        ToolSet& tools;
        SliceSync& sync;
        Cursor3D& cursor;
        TLupeForm& magnifier;
        QMenu& contextMenu;
        QMenu& zoomMenu;
    };
    explicit ViewMouse(const Parts& parts);

signals:
    /// Another view, or another tile, may have become active.
    void Activated();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void connectTo(TdView* view);
    void pressed(TdView* part, QMouseEvent* event);
    void moved(TdView* part, QMouseEvent* event);
    void released(TdView* part, QMouseEvent* event);
    void turned(TdView* view, QWheelEvent* event);
    void activate(TdView* part);
    void stack(TdView* view, int y);
    void zoom(TdView* part, QPoint position);
    void openMenu(TdView* view, QPoint position);
    bool leadsMagnifier(Qt::MouseButtons buttons) const;

    const Parts m_parts;
    int m_stackY = 0;  ///< the mouse's height on the screen at the last step
    bool m_stacking = false;
    struct {
        bool down = false, dragged = false;
        QPoint start, last;  ///< points on the screen
    } m_right;
    int m_wheelRest = 0;
};
