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
    explicit BoxTool(int kind) : m_kind(kind) {}

    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture || !view.Geometry().isQuarterTurn()) return false;
        if (m_kind != Measurement::Shutter && !ToolGesture::HasDensity(view)) return false;
        m_pressed = event.screen;
        m_from = m_to = ToolGesture::ImagePoint(view, event);
        m_drawing = true;
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!m_drawing) return;
        m_to = ToolGesture::ImagePoint(view, event);
        view.update();
    }

    void release(TdView& view, const ToolEvent& event) override {
        if (!m_drawing) return;
        m_drawing = false;
        m_to = ToolGesture::ImagePoint(view, event);
        view.update();
        const QRect area(QPoint(std::min(m_from.x(), m_to.x()), std::min(m_from.y(), m_to.y())),
                         QSize(std::abs(m_from.x() - m_to.x()), std::abs(m_from.y() - m_to.y())));
        if (!ToolGesture::IsDrag(m_pressed, event.screen) || area.isEmpty()) return;
        if (m_kind == windowFromRegion) {
            TakeWindow(view, area);
        } else if (m_kind == Measurement::Shutter) {
            SetShutter(view, area);
        } else {
            MeasurementEntry region = ToolGesture::NewEntry(view, m_kind);
            region.points = {m_from, m_to};
            finishRegion(view, region);
        }
    }

    void cancel(TdView& view) override {
        m_drawing = false;
        view.update();
    }

    void paint(QPainter& painter, const TdView& view) const override {
        if (!m_drawing) return;
        // A rectangle stands for what has no figure of its own.
        const bool ellipse = m_kind == Measurement::Ellipse;
        MeasurementEntry shape =
            ToolGesture::NewEntry(view, ellipse ? Measurement::Ellipse : Measurement::Rectangle);
        shape.points = {m_from, m_to};
        ToolGesture::Preview(painter, view, shape);
    }

private:
    static void TakeWindow(TdView& view, const QRect& area) {
        const ViewState& state = view.State();
        const GreyWindow window = ComputedWindow(*state.image->frame, state.grey, false, area);
        if (window.width >= 1) view.Display().SetWindow(window.width, window.center);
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
            MeasurementEntry shutter = ToolGesture::NewEntry(view, m_kind);
            shutter.points = {m_from, m_to};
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

    const int m_kind;
    QPoint m_pressed, m_from, m_to;
    bool m_drawing = false;
};

// Each press sets a corner; the next edge follows the mouse.
class PolygonTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture || !ToolGesture::HasDensity(view)) return false;
        const QPoint corner = ToolGesture::ImagePoint(view, event);
        if (m_corners.GetPointCount() > 2) {
            const QPointF first = view.Geometry().screenFromImage(m_corners.getPoint(0)) - event.screen;
            if (std::abs(first.x()) < closeDistance && std::abs(first.y()) < closeDistance) {
                Close(view);
                return true;
            }
        }
        m_corners.AddPoint(corner.x(), corner.y(), 0);
        m_pointer = corner;
        view.update();
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!isBusy()) return;
        m_pointer = ToolGesture::ImagePoint(view, event);
        view.update();
    }

    // Its first press has set a corner already.
    bool doubleClick(TdView& view, const ToolEvent&) override {
        if (!isBusy()) return false;
        Close(view);
        return true;
    }

    void cancel(TdView& view) override {
        m_corners = {};
        view.update();
    }

    bool isBusy() const override { return m_corners.GetPointCount() > 0; }

    void paint(QPainter& painter, const TdView& view) const override {
        QList<QPoint> line = m_corners.Points();
        if (line.isEmpty()) return;
        line += m_pointer;
        for (int i = 1; i < line.size(); ++i) ToolGesture::PreviewLine(painter, view, line[i - 1], line[i]);
    }

private:
    void Close(TdView& view) {
        MeasurementEntry region = ToolGesture::NewEntry(view, Measurement::Polygon);
        region.points = m_corners.Points();
        m_corners = {};
        if (region.points.size() < 3)
            view.update();
        else
            finishRegion(view, region);
    }

    TPolyAnno m_corners;
    QPoint m_pointer;
};

}  // namespace

std::unique_ptr<Tool> MakeBoxTool(int kind) {
    return std::make_unique<BoxTool>(kind);
}
std::unique_ptr<Tool> MakePolygonTool() {
    return std::make_unique<PolygonTool>();
}
