// Tools that change how the picture is shown.

#include <algorithm>
#include <cmath>
#include <utility>

#include "imageview/View.h"
#include "imageview/tools/ToolGesture.h"

namespace {

// In percent, the limit for the magnifier.
constexpr int largestZoom = 2000;

// Sets the grey window by dragging. Each move computes the window from the values at the start of
// the drag, not from the previous move, so rounding cannot add up. DragWindow shows the changes
// and keep records the result once.
class WindowTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!view.HasImage()) return false;
        begin(view, event.screen);
        m_moved = false;
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        // After a change of image the drag restarts at the previous pointer position, so only the
        // way since then counts. While there is still no image, m_last keeps following the
        // pointer.
        if (m_begins) begin(view, m_last);
        m_last = event.screen;
        if (m_begins) return;
        const QPoint way = event.screen - m_start;
        // A press without movement changes nothing. Once the window has moved, a return to the
        // start point must still be applied, to bring back the first values.
        if (!m_moved && way.isNull()) return;
        m_moved = true;
        const GreyWindow window =
            ToolGesture::DraggedWindow({m_width, m_center}, way, view.FInverseMouseWindowing, m_unit);
        view.Display().DragWindow(window.width, window.center);
    }

    void release(TdView& view, const ToolEvent&) override {
        keep(view);
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        if (m_moved) view.Display().DragWindow(m_width, m_center);
        // Keeps a later release from recording the cancelled drag.
        m_moved = false;
    }

    // Records the change and goes on with the drag in the next image, so that the window can be set while
    // cine runs.
    void leaveImage(TdView& view) override {
        keep(view);
        m_begins = true;
    }

private:
    // Begins a drag at this point. Without a picture it begins later, when the next one is there.
    void begin(const TdView& view, QPoint at) {
        if (!view.HasImage()) return;
        m_start = m_last = at;
        m_width = view.Display().WindowWidth();
        m_center = view.Display().WindowCenter();
        // Reads the frame, so the check for an image must come first.
        m_unit = WindowUnit(*view.State().image->frame, view.State().grey);
        m_begins = false;
    }

    void keep(TdView& view) {
        // Clears the flag while testing it, so a change is recorded once and a plain click leaves
        // the window settings alone.
        if (!std::exchange(m_moved, false)) return;
        view.FUseLastWindowValues = false;
        view.Display().SetWindow(view.Display().WindowWidth(), view.Display().WindowCenter());
    }

    QPoint m_start, m_last;
    double m_width = 1, m_center = 0, m_unit = 1;
    bool m_moved = false, m_begins = false;
};

// Moves the picture, or zooms it with Shift or the right button. Each step counts from the last
// handled point, so the user can change between both during one drag.
class ZoomPanTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!view.HasImage()) return false;
        m_pressed = m_last = event.screen;
        m_moved = false;
        view.SetCursor(pressedCursor);
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        const QPoint step = event.screen - m_last;
        if (step.isNull()) return;
        // Taken before the first change, as the placement to which cancel returns.
        if (!m_moved) m_before = view.Display().GetPlacement();
        const bool zooms =
            event.modifiers.testFlag(Qt::ShiftModifier) || event.buttons.testFlag(Qt::RightButton);
        if (zooms) {
            // The zoom changes by whole percents, so smaller steps wait for the next move.
            const double percent = view.Display().ImageZoomPct() * ToolGesture::DraggedZoom(step.y());
            // Returns without updating m_last, so the way adds up: at 20 percent, one pixel up
            // gives 20.2 and waits, three give 20.6 and zoom to 21. A purely sideways step passes,
            // so it is used up.
            if (int(std::nearbyint(percent)) == view.Display().ImageZoomPct() && step.y() != 0) return;
            view.Display().ZoomTo(percent, m_pressed);
        } else {
            view.Display().MoveTo(view.State().position + step);
        }
        m_last = event.screen;
        m_moved = true;
    }

    void release(TdView& view, const ToolEvent&) override {
        view.SetToolCursor();
        // Stores the displayed area before Finish, after which the tool may be gone.
        leaveImage(view);
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        if (std::exchange(m_moved, false)) view.Display().SetPlacement(m_before);
    }

    void leaveImage(TdView& view) override {
        // Clearing the flag also makes the next move take a new m_before, so a cancel does not
        // bring back the placement of the image that was left.
        if (std::exchange(m_moved, false)) view.Display().StorePRDisplayedArea();
    }

private:
    static constexpr int pressedCursor = 8;
    QPoint m_pressed, m_last;
    Placement m_before;
    bool m_moved = false;
};

// Enlarges the picture while the button is down.
class MagnifierTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!view.HasImage()) return false;
        m_before = view.Display().GetPlacement();
        // Must be set before the call of move, which otherwise returns at once. That call enlarges
        // the picture without waiting for the pointer to move.
        m_active = true;
        move(view, event);
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!m_active) return;
        const QPointF pointer = event.screen;
        // Starts from the original placement each time, so the enlargement does not grow with
        // every move.
        Placement large = m_before;
        large.fit = false;
        large.zoomPct = std::min(largestZoom, m_before.zoomPct * view.FShortZoomFactor);
        // Keeps the image point under the pointer in place. With the pointer at 400, the position
        // at 100 and a zoom from 100 to 300, the new position is 400 - 300 * 3 = -500. The ratio
        // uses the limited zoom: 800 to 2000 gives 2.5, whatever the factor.
        large.position = pointer + (m_before.position - pointer) * (double(large.zoomPct) / m_before.zoomPct);
        view.Display().SetPlacement(large);
    }

    void release(TdView& view, const ToolEvent&) override {
        // The enlargement is temporary, so a release restores the placement just as a cancel does.
        cancel(view);
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        if (m_active) view.Display().SetPlacement(m_before);
        m_active = false;
    }

private:
    Placement m_before;
    bool m_active = false;
};

// Turns the picture until the drawn line is vertical.
class RotateTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!view.HasImage()) return false;
        m_start = m_end = event.screen;
        m_drawing = true;
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        m_end = event.screen;
        view.update();
    }

    void release(TdView& view, const ToolEvent& event) override {
        // After a cancel, or for a mere click, the picture is not turned, but the gesture still
        // ends.
        if (std::exchange(m_drawing, false) && ToolGesture::IsDrag(m_start, event.screen)) {
            const QPoint way = event.screen - m_start;
            double direction = std::atan2(way.y(), way.x()) * 180 / M_PI;  // down to the right is positive
            // Folds the direction into the range above -90 up to 90, so it does not matter from
            // which end the line was drawn: 100 becomes -80.
            if (direction > 90) direction -= 180;
            if (direction <= -90) direction += 180;
            // Turns the short way to the vertical: a direction of 80 adds 10 to the angle, and -80
            // subtracts 10. A level line, with direction 0, subtracts 90.
            view.Display().SetImageRotationAngle(view.Display().ImageRotationAngle() +
                                                 (direction > 0 ? 90 : -90) - direction);
        }
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        m_drawing = false;
        view.update();
    }

    void paint(QPainter& painter, const TdView& view) const override {
        if (!m_drawing) return;
        const ViewGeometry& geometry = view.Geometry();
        // PreviewLine expects image points, so the screen points are converted back first.
        ToolGesture::PreviewLine(painter, view, geometry.imageFromScreen(m_start),
                                 geometry.imageFromScreen(m_end));
    }

private:
    QPoint m_start, m_end;
    bool m_drawing = false;
};

}  // namespace

std::unique_ptr<Tool> MakeWindowTool() {
    return std::make_unique<WindowTool>();
}
std::unique_ptr<Tool> MakeZoomPanTool() {
    return std::make_unique<ZoomPanTool>();
}
std::unique_ptr<Tool> MakeMagnifierTool() {
    return std::make_unique<MagnifierTool>();
}
std::unique_ptr<Tool> MakeRotateTool() {
    return std::make_unique<RotateTool>();
}
