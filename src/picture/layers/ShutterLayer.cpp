/*
 * Covers what the shutters hide. The windows of the file's shutters and those drawn in the view
 * are gathered in image pixels, mapped to the screen one by one, and everything outside each is
 * filled. The common part of all windows is therefore what stays visible, without ever being
 * computed. Without a window nothing is painted.
 */
#include <QPainter>
#include <QPainterPath>

#include "picture/ViewMarks.h"
#include "picture/layers/MarkLayers.h"
#include "picture/measuring/Measurement.h"

namespace {

QPainterPath rectangle(QPointF a, QPointF b) {
    QPainterPath window;
    window.addRect(QRectF(a, b).normalized());
    return window;
}

class ShutterLayer : public Layer {
public:
    ShutterLayer() : Layer(ViewLayer::Shutters) {}

    void paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
               const QRect&) override {
        if (!state.image) return;
        const QTransform toScreen = geometry.imageToScreen();
        QPainterPath whole;
        whole.addRect(QRect(QPoint(0, 0), geometry.clientSize()));
        painter.setRenderHint(QPainter::Antialiasing);
        // One grey serves all shutters, including those drawn in the view.
        const int grey = state.data.ShutterGrey;
        for (const QPainterPath& window : Windows(state))
            painter.fillPath(whole.subtracted(toScreen.map(window)), QColor(grey, grey, grey));
    }

private:
    // What each shutter leaves visible, in image pixels. Of several only the common part stays visible.
    // `showShutters` is for the file's own shutters, not for those that the reader has drawn.
    static std::vector<QPainterPath> Windows(const ViewState& state) {
        std::vector<QPainterPath> windows;
        if (state.showShutters) windows = ShutterWindows(state.data);
        if (state.marks)
            for (const ViewMarks::Mark& mark : state.marks->entries)
                if (mark.entry.kind == Measurement::Shutter)
                    windows.push_back(rectangle(mark.entry.points[0], mark.entry.points[1]));
        return windows;
    }
};

}  // namespace

std::vector<QPainterPath> ShutterWindows(const DICOMdata& data) {
    std::vector<QPainterPath> windows;
    // Shutter pixels are counted from 1, while image coordinates start at 0 on the outer edge. The
    // middle of pixel 1 is thus at 0.5.
    const auto middleOf = [](QPoint pixel) { return QPointF(pixel) - QPointF(0.5, 0.5); };
    // The shape may name several shutters at once, so each is looked for separately and adds its
    // own window.
    if (data.ShutterShape.contains(QLatin1String("CIRCULAR")) && data.ShutterCircleRadius >= 1 &&
        data.ShutterCircleCenter.x() > 0 && data.ShutterCircleCenter.y() > 0)
        windows.emplace_back().addEllipse(middleOf(data.ShutterCircleCenter), data.ShutterCircleRadius,
                                          data.ShutterCircleRadius);
    const QRect& edges = data.ShutterRect;
    // Only the upper left corner moves by one: columns 1 to 10 reach from coordinate 0 to 10,
    // which includes both end columns in full.
    if (data.ShutterShape.contains(QLatin1String("RECTANGULAR")) && edges.left() >= 1 && edges.right() >= 1)
        windows.push_back(rectangle(edges.topLeft() - QPoint(1, 1), edges.bottomRight()));
    // Fewer than three corners enclose no area, and such a window would hide the whole picture.
    if (data.ShutterShape.contains(QLatin1String("POLYGONAL")) && data.ShutterPolygon.size() >= 3) {
        QPolygonF corners;
        for (QPoint corner : data.ShutterPolygon) corners += middleOf(corner);
        windows.emplace_back().addPolygon(corners);
        windows.back().closeSubpath();
    }
    return windows;
}

std::unique_ptr<Layer> MakeShutterLayer() {
    return std::make_unique<ShutterLayer>();
}
