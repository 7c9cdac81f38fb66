// Tools that change how the picture is shown.

#include <algorithm>
#include <cmath>
#include <utility>

#include "imageview/View.h"
#include "imageview/tools/ToolGesture.h"

namespace {

constexpr double zoomPerPixel = 1.01;
constexpr int largestZoom = 2000;

class WindowTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!view.HasImage()) return false;
        begin(view, event.screen);
        moved = false;
        return true;
    }

    // To the right wider, downwards brighter: a lower centre.
    void move(TdView& view, const ToolEvent& event) override {
        if (begins) begin(view, last);
        const QPoint way = event.screen - start;
        last = event.screen;
        if (!moved && way.isNull()) return;
        moved = true;
        const double step = std::max(1.0, width / 256),
                     down = view.FInverseMouseWindowing ? -way.y() : way.y();
        view.DragWindow(std::max(1.0, width + step * way.x()), center - step * down);
    }

    void release(TdView& view, const ToolEvent&) override {
        keep(view);
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        if (moved) view.DragWindow(width, center);
        moved = false;
    }

    // The next image gets the change, and the drag goes on from there: cine runs while its window is set.
    void leaveImage(TdView& view) override {
        keep(view);
        begins = true;
    }

private:
    void begin(const TdView& view, QPoint at) {
        start = last = at;
        width = view.WindowWidth();
        center = view.WindowCenter();
        begins = false;
    }

    void keep(TdView& view) {
        if (!std::exchange(moved, false)) return;
        view.FUseLastWindowValues = false;
        view.SetWindow(view.WindowWidth(), view.WindowCenter());
    }

    QPoint start, last;
    double width = 1, center = 0;
    bool moved = false, begins = false;
};

class ZoomPanTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!view.HasImage()) return false;
        pressed = last = event.screen;
        moved = false;
        view.SetCursor(pressedCursor);
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        const QPoint step = event.screen - last;
        if (step.isNull()) return;
        if (!moved) before = view.GetPlacement();
        const bool zooms =
            event.modifiers.testFlag(Qt::ShiftModifier) || event.buttons.testFlag(Qt::RightButton);
        if (zooms) {
            // Small steps would be lost in whole percents: they wait for the next move.
            const double percent = view.ImageZoomPct() * std::pow(zoomPerPixel, -step.y());
            if (int(std::nearbyint(percent)) == view.ImageZoomPct() && step.y() != 0) return;
            view.ZoomTo(percent, pressed);
        } else {
            view.MoveTo(view.State().position + step);
        }
        last = event.screen;
        moved = true;
    }

    void release(TdView& view, const ToolEvent&) override {
        view.SetToolCursor();
        leaveImage(view);
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        if (std::exchange(moved, false)) view.SetPlacement(before);
    }

    void leaveImage(TdView& view) override {
        if (std::exchange(moved, false)) view.StorePRDisplayedArea();
    }

private:
    static constexpr int pressedCursor = 8;
    QPoint pressed, last;
    Placement before;
    bool moved = false;
};

// Enlarges the picture while the button is down.
class MagnifierTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!view.HasImage()) return false;
        before = view.GetPlacement();
        active = true;
        move(view, event);
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!active) return;
        const QPointF pointer = event.screen;
        Placement large = before;
        large.fit = false;
        large.zoomPct = std::min(largestZoom, before.zoomPct * view.FShortZoomFactor);
        large.position = pointer + (before.position - pointer) * (double(large.zoomPct) / before.zoomPct);
        view.SetPlacement(large);
    }

    void release(TdView& view, const ToolEvent&) override {
        cancel(view);
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        if (active) view.SetPlacement(before);
        active = false;
    }

private:
    Placement before;
    bool active = false;
};

// Turns the picture until the drawn line stands upright.
class RotateTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!view.HasImage()) return false;
        start = end = event.screen;
        drawing = true;
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        end = event.screen;
        view.update();
    }

    void release(TdView& view, const ToolEvent& event) override {
        drawing = false;
        if (ToolGesture::IsDrag(start, event.screen)) {
            const QPoint way = event.screen - start;
            double direction = std::atan2(way.y(), way.x()) * 180 / M_PI;  // down to the right is positive
            if (direction > 90) direction -= 180;
            if (direction <= -90) direction += 180;
            view.SetImageRotationAngle(view.ImageRotationAngle() + (direction > 0 ? 90 : -90) - direction);
        }
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        drawing = false;
        view.update();
    }

    void paint(QPainter& painter, const TdView& view) const override {
        if (!drawing) return;
        const ViewGeometry& geometry = view.Geometry();
        ToolGesture::PreviewLine(painter, view, geometry.imageFromScreen(start).toPoint(),
                                 geometry.imageFromScreen(end).toPoint());
    }

private:
    QPoint start, end;
    bool drawing = false;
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
