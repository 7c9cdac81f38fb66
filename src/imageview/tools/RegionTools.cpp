// Tools that mark an area: regions, shutter, the window from a region.

#include <algorithm>

#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "imageview/tools/ToolGesture.h"
#include "picture/measuring/PolyAnno.h"
#include "picture/measuring/RegionStatistics.h"
#include "picture/pixels/WindowChoice.h"

namespace {

constexpr int windowFromRegion = 2, closeDistance = 8;  // screen pixels

void finishRegion(TdView& view, const MeasurementEntry& region) {
    const MeasurementEntry measured = Measured(region, *view.State().image);
    if (view.FMeasureList) view.FMeasureList->Add(measured);
    emit view.OnROICreate(&view);
    ToolGesture::Finish(view);
}

class BoxTool : public Tool {
public:
    explicit BoxTool(int kind) : kind(kind) {}

    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture || !view.RotationIsQuarterTurn()) return false;
        if (kind != Measurement::Shutter && !ToolGesture::HasDensity(view)) return false;
        pressed = event.screen;
        from = to = ToolGesture::ImagePoint(view, event);
        drawing = true;
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!drawing) return;
        to = ToolGesture::ImagePoint(view, event);
        view.update();
    }

    void release(TdView& view, const ToolEvent& event) override {
        if (!drawing) return;
        drawing = false;
        to = ToolGesture::ImagePoint(view, event);
        view.update();
        const QRect area(QPoint(std::min(from.x(), to.x()), std::min(from.y(), to.y())),
                         QSize(std::abs(from.x() - to.x()), std::abs(from.y() - to.y())));
        if (!ToolGesture::IsDrag(pressed, event.screen) || area.isEmpty()) return;
        if (kind == windowFromRegion) {
            TakeWindow(view, area);
        } else if (kind == Measurement::Shutter) {
            SetShutter(view, area);
        } else {
            MeasurementEntry region = ToolGesture::NewEntry(view, kind);
            region.points = {from, to};
            finishRegion(view, region);
        }
    }

    void cancel(TdView& view) override {
        drawing = false;
        view.update();
    }

    void paint(QPainter& painter, const TdView& view) const override {
        if (!drawing) return;
        // A rectangle stands for what has no figure of its own.
        const bool ellipse = kind == Measurement::Ellipse;
        MeasurementEntry shape =
            ToolGesture::NewEntry(view, ellipse ? Measurement::Ellipse : Measurement::Rectangle);
        shape.points = {from, to};
        ToolGesture::Preview(painter, view, shape);
    }

private:
    static void TakeWindow(TdView& view, const QRect& area) {
        const ViewState& state = view.State();
        const GreyWindow window = ComputedWindow(*state.image->frame, state.grey, false, area);
        if (window.width >= 1) view.SetWindow(window.width, window.center);
        const int before = view.OldTool();
        ToolGesture::Finish(view);
        emit view.OnUpdateTool(before);
    }

    // An image has one drawn shutter.
    void SetShutter(TdView& view, const QRect& area) const {
        if (view.FShutterNotify) {
            view.FShutterNotify(area);
            ToolGesture::Finish(view);
            return;
        }
        if (MeasurementStore* store = view.FMeasureList) {
            MeasurementEntry shutter = ToolGesture::NewEntry(view, kind);
            shutter.points = {from, to};
            QList<MeasurementStore::Id> earlier;
            for (const ViewMarks::Mark& mark : view.Marking().Snapshot()->entries)
                if (mark.entry.kind == Measurement::Shutter) earlier += mark.id;
            store->Undo().beginMacro({});
            store->Remove(earlier);
            store->Add(shutter);
            store->Undo().endMacro();
        }
        ToolGesture::Finish(view);
    }

    const int kind;
    QPoint pressed, from, to;
    bool drawing = false;
};

// Each press sets a corner; the next edge follows the mouse.
class PolygonTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture || !ToolGesture::HasDensity(view)) return false;
        const QPoint corner = ToolGesture::ImagePoint(view, event);
        if (corners.GetPointCount() > 2) {
            const QPointF first = view.Geometry().screenFromImage(corners.getPoint(0)) - event.screen;
            if (std::abs(first.x()) < closeDistance && std::abs(first.y()) < closeDistance) {
                Close(view);
                return true;
            }
        }
        corners.AddPoint(corner.x(), corner.y(), 0);
        pointer = corner;
        view.update();
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!isBusy()) return;
        pointer = ToolGesture::ImagePoint(view, event);
        view.update();
    }

    // Its first press has set a corner already.
    bool doubleClick(TdView& view, const ToolEvent&) override {
        if (!isBusy()) return false;
        Close(view);
        return true;
    }

    void cancel(TdView& view) override {
        corners = {};
        view.update();
    }

    bool isBusy() const override { return corners.GetPointCount() > 0; }

    void paint(QPainter& painter, const TdView& view) const override {
        QList<QPoint> line = corners.Points();
        if (line.isEmpty()) return;
        line += pointer;
        for (int i = 1; i < line.size(); ++i) ToolGesture::PreviewLine(painter, view, line[i - 1], line[i]);
    }

private:
    void Close(TdView& view) {
        MeasurementEntry region = ToolGesture::NewEntry(view, Measurement::Polygon);
        region.points = corners.Points();
        corners = {};
        if (region.points.size() < 3)
            view.update();
        else
            finishRegion(view, region);
    }

    TPolyAnno corners;
    QPoint pointer;
};

}  // namespace

std::unique_ptr<Tool> MakeBoxTool(int kind) {
    return std::make_unique<BoxTool>(kind);
}
std::unique_ptr<Tool> MakePolygonTool() {
    return std::make_unique<PolygonTool>();
}
