// Tools that mark an area: regions, shutter, the window from a region.

#include <algorithm>

#include "imageview/View.h"
#include "imageview/tools/ToolGesture.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/PolyAnno.h"
#include "picture/measuring/RegionStatistics.h"
#include "picture/pixels/WindowChoice.h"

namespace {

constexpr int closeDistance = 8;  // screen pixels

// Computes the region's values, stores it if the view has a list, and tells listeners before the
// gesture ends. OnROICreate is sent only for kinds that count as regions.
void finishRegion(TdView& view, const MeasurementEntry& region) {
    const MeasurementEntry measured = Measured(region, *view.State().image);
    if (view.FMeasureList) view.FMeasureList->Add(measured);
    if (region.IsRegion()) emit view.OnROICreate(&view);
    ToolGesture::Finish(view);
}

// Whether the measurement is possible here, as values of a region need an image with density.
bool canMeasure(const TdView& view, const MeasurementKind& kind) {
    return !kind.facts.isRegion || ToolGesture::HasDensity(view);
}

// Serves three purposes with the same drag: it marks a region, sets a frame, or takes the grey
// window from an area. The kind given at construction decides which, and release branches on it.
// During the drag only the two corners are kept; nothing is stored before the release.
class BoxTool : public Tool {
public:
    // Without a kind the tool sets the window from a region.
    explicit BoxTool(const MeasurementKind* kind)
        : m_kind(kind), m_isFrame(kind && kind->facts.gesture == Gesture::Frame) {}

    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture && !m_isFrame) return false;  // a frame may begin beside the picture
        // Taking a window needs density just as the values of a region do.
        if (m_kind ? !canMeasure(view, *m_kind) : !ToolGesture::HasDensity(view)) return false;
        m_pressed = event.screen;
        m_from = m_to = ToolGesture::PixelCorner(view, event);
        m_drawing = true;
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!m_drawing) return;
        m_to = ToolGesture::PixelCorner(view, event);
        view.update();
    }

    void release(TdView& view, const ToolEvent& event) override {
        if (!m_drawing) return;
        m_drawing = false;
        m_to = ToolGesture::PixelCorner(view, event);
        view.update();
        // Built from a size, not from two corners, because a QRect includes both of its corner
        // pixels: corners at 10 and 14 give the width 4 and cover pixels 10 to 13, whichever way
        // the drag went.
        const QRect area(QPoint(std::min(m_from.x(), m_to.x()), std::min(m_from.y(), m_to.y())),
                         QSize(std::abs(m_from.x() - m_to.x()), std::abs(m_from.y() - m_to.y())));
        // A click makes nothing, nor does a drag along a single row or column edge, whose area has
        // no height or width.
        if (!ToolGesture::IsDrag(m_pressed, event.screen) || area.isEmpty()) return;
        if (!m_kind)
            TakeWindow(view, area);
        else if (m_isFrame)
            SetFrame(view, area);
        else
            for (const MeasurementEntry& region : ToolGesture::Made(view, *m_kind, {m_from, m_to}))
                finishRegion(view, region);
    }

    void cancel(TdView& view) override {
        m_drawing = false;
        view.update();
    }

    void paint(QPainter& painter, const TdView& view) const override {
        if (!m_drawing) return;
        // A frame, and the window from a region, are drawn as a rectangle.
        const MeasurementKind& figure =
            m_kind && !m_isFrame ? *m_kind : *KindOfTool(int(Measurement::Rectangle));
        // The preview is made by the same call as the final region, so its shape matches what the
        // release will make.
        for (const MeasurementEntry& entry : ToolGesture::Made(view, figure, {m_from, m_to}))
            ToolGesture::Preview(painter, view, entry);
    }

private:
    static void TakeWindow(TdView& view, const QRect& area) {
        const ViewState& state = view.State();
        const GreyWindow window = ComputedWindow(*state.image->frame, state.grey, false, area);
        // An area without countable pixels can give a window without width; the view then keeps
        // the one it has.
        if (window.width > 0) view.Display().SetWindow(window.width, window.center);
        // Read before Finish, so that the tool sent to listeners is the one known before the
        // gesture ended.
        const int before = view.OldTool();
        ToolGesture::Finish(view);
        emit view.OnUpdateTool(before);
    }

    void SetFrame(TdView& view, const QRect& area) const {
        // If a receiver is set, it gets the area in pixels and no entry is made here. Otherwise
        // the entries go to Finish directly, without the statistics and the signal of
        // finishRegion.
        if (view.FShutterNotify) {
            view.FShutterNotify(area);
            ToolGesture::Finish(view);
            return;
        }
        ToolGesture::Finish(view, ToolGesture::Made(view, *m_kind, {m_from, m_to}));
    }

    // Null means that the tool takes the window from a region. The kind is not owned by the tool.
    const MeasurementKind* m_kind;
    const bool m_isFrame;
    QPoint m_pressed, m_from, m_to;
    bool m_drawing = false;
};

// Draws a polygon. Each press sets a corner; the next edge follows the mouse.
class PolygonTool : public Tool {
public:
    explicit PolygonTool(const MeasurementKind& kind) : m_kind(kind) {}

    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture || !canMeasure(view, m_kind)) return false;
        const QPoint corner = ToolGesture::PixelCorner(view, event);
        // From three corners on, a press near the first one closes the polygon and adds no corner.
        // The distance is taken on the screen, so it does not depend on the zoom: 5 across and 7
        // down closes, 8 across does not.
        if (m_corners.GetPointCount() > 2) {
            const QPointF first = view.Geometry().screenFromImage(m_corners.getPoint(0)) - event.screen;
            if (std::abs(first.x()) < closeDistance && std::abs(first.y()) < closeDistance) {
                Close(view);
                return true;
            }
        }
        m_corners.AddPoint(corner.x(), corner.y(), 0);
        // Without this the next edge would run to the old mouse position until the mouse moves.
        m_pointer = corner;
        view.update();
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!isBusy()) return;
        m_pointer = ToolGesture::PixelCorner(view, event);
        view.update();
    }

    // Ends the polygon, whose last corner was set by the first press of the double click.
    bool doubleClick(TdView& view, const ToolEvent&) override {
        if (!isBusy()) return false;
        Close(view);
        return true;
    }

    void cancel(TdView& view) override {
        m_corners = {};
        view.update();
    }

    // The corners alone tell whether a polygon is being drawn, so clearing them also ends the
    // drawing.
    bool isBusy() const override { return m_corners.GetPointCount() > 0; }

    void paint(QPainter& painter, const TdView& view) const override {
        QList<QPoint> line = m_corners.Points();
        if (line.isEmpty()) return;
        // The mouse position counts as one more point: three corners give two fixed edges and one
        // that follows the mouse. The gap back to the first corner stays open.
        line += m_pointer;
        for (int i = 1; i < line.size(); ++i) ToolGesture::PreviewLine(painter, view, line[i - 1], line[i]);
    }

private:
    void Close(TdView& view) {
        const QList<QPointF> corners(m_corners.Points().begin(), m_corners.Points().end());
        // Cleared before the regions are finished, so that the tool is already idle when listeners
        // are told. Fewer than three corners are dropped without a region.
        m_corners = {};
        if (corners.size() < 3)
            view.update();
        else
            for (const MeasurementEntry& region : ToolGesture::Made(view, m_kind, corners))
                finishRegion(view, region);
    }

    const MeasurementKind& m_kind;
    TPolyAnno m_corners;
    QPoint m_pointer;
};

}  // namespace

// A number for which KindOfTool gives null makes the tool that sets the window.
std::unique_ptr<Tool> MakeBoxTool(int number) {
    return std::make_unique<BoxTool>(KindOfTool(number));
}
// Here the number must have a kind, since the pointer is dereferenced; the tool keeps a reference
// to it, so the kind must outlive the tool.
std::unique_ptr<Tool> MakePolygonTool(int number) {
    return std::make_unique<PolygonTool>(*KindOfTool(number));
}
