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

/// What the mouse does to views as such: it activates them, steps through their images by wheel, drag and
/// scroll bar, opens their menu, couples them, leads magnifier and 3D cursor. The tools of the views work
/// beside it.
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
    /// Another view, or another tile of it, may be the active one.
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
    int m_stackY = 0;  ///< height on the screen of the last step
    bool m_stacking = false;
    struct {
        bool down = false, dragged = false;
        QPoint start, last;  ///< of the screen
    } m_right;
    int m_wheelRest = 0;
};
