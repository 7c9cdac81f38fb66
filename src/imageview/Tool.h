#pragma once

#include <QPoint>
#include <QPointF>
#include <Qt>
#include <memory>

class QPainter;
class TdView;

/// A mouse event with its place in the image.
struct ToolEvent {
    QPoint screen;  ///< device pixels of the view
    QPointF image;  ///< pixels of the stored frame, also outside of it
    bool inPicture = false;
    Qt::MouseButton button = Qt::NoButton;  ///< the button pressed or released
    Qt::MouseButtons buttons;               ///< all buttons that are down
    Qt::KeyboardModifiers modifiers;
};

/// A mouse tool of a view. The view makes a new one when its tool number changes, and offers it every event;
/// what the tool does not use, the view handles itself. All operations run in the UI thread.
class Tool {
public:
    virtual ~Tool() = default;

    /// The left button went down. True: the tool has begun a gesture and gets the moves and the release.
    virtual bool press(TdView& view, const ToolEvent& event) = 0;
    /// Also called without a gesture, for tools that follow the pointer between two presses.
    virtual void move(TdView&, const ToolEvent&) {}
    virtual void release(TdView&, const ToolEvent&) {}
    /// The second press of a double click, which is never given to press(). True when the tool has used it.
    virtual bool doubleClick(TdView&, const ToolEvent&) { return false; }
    /// Called when another tool is chosen, or for Escape. An unfinished gesture leaves no trace.
    virtual void cancel(TdView&) {}
    /// Called before another image replaces the shown one. An unfinished measurement is dropped. A change to
    /// the display is kept, and its drag goes on.
    virtual void leaveImage(TdView& view) { cancel(view); }
    /// Whether a gesture is unfinished and waits for further presses.
    virtual bool isBusy() const { return false; }

    /// Paints the line being drawn, above all layers but the texts. In device pixels of the view.
    virtual void paint(QPainter&, const TdView&) const {}
};

/// Null for a number that is no tool of the view itself, such as 0, which the viewer handles.
std::unique_ptr<Tool> MakeTool(int number);
