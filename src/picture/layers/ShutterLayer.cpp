#include <QPainter>
#include <QPainterPath>

#include "picture/ViewMarks.h"
#include "picture/layers/MarkLayers.h"

namespace {

class ShutterLayer : public Layer {
public:
    ShutterLayer() : Layer(ViewLayer::Shutters) {}

    void paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
               const QRect&) override {
        if (!state.showShutters || !state.image) return;
        const QTransform toScreen = geometry.imageToScreen();
        QPainterPath whole;
        whole.addRect(QRect(QPoint(0, 0), geometry.clientSize()));
        painter.setRenderHint(QPainter::Antialiasing);
        const int grey = state.data.ShutterGrey;
        for (const QPainterPath& window : Windows(state, geometry))
            painter.fillPath(whole.subtracted(toScreen.map(window)), QColor(grey, grey, grey));
    }

private:
    // What stays visible, in image pixels. Of several shutters only the common part does.
    static std::vector<QPainterPath> Windows(const ViewState& state, const ViewGeometry& geometry) {
        std::vector<QPainterPath> windows;
        const DICOMdata& data = state.data;
        const auto add = [&](QPointF a, QPointF b) {
            windows.emplace_back();
            windows.back().addRect(QRectF(a, b).normalized());
        };
        const auto middleOf = [](QPoint pixel) { return QPointF(pixel) - QPointF(0.5, 0.5); };
        if (data.ShutterShape.contains(QLatin1String("CIRCULAR")) && data.ShutterCircleRadius >= 1 &&
            data.ShutterCircleCenter.x() > 0 && data.ShutterCircleCenter.y() > 0) {
            windows.emplace_back();
            windows.back().addEllipse(middleOf(data.ShutterCircleCenter), data.ShutterCircleRadius,
                                      data.ShutterCircleRadius);
        }
        const QRect& edges = data.ShutterRect;
        if (data.ShutterShape.contains(QLatin1String("RECTANGULAR")) && edges.left() >= 1 &&
            edges.right() >= 1)
            add(edges.topLeft() - QPoint(1, 1), edges.bottomRight());
        if (data.ShutterShape.contains(QLatin1String("POLYGONAL")) && data.ShutterPolygon.size() >= 3) {
            QPolygonF corners;
            for (QPoint corner : data.ShutterPolygon) corners += middleOf(corner);
            windows.emplace_back();
            windows.back().addPolygon(corners);
            windows.back().closeSubpath();
        }
        if (state.marks && geometry.isQuarterTurn())
            for (const ViewMarks::Mark& mark : state.marks->entries)
                if (mark.entry.kind == Measurement::Shutter) add(mark.entry.points[0], mark.entry.points[1]);
        return windows;
    }
};

}  // namespace

std::unique_ptr<Layer> MakeShutterLayer() {
    return std::make_unique<ShutterLayer>();
}
