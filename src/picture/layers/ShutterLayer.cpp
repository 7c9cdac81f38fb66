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
        for (const QPainterPath& window : Windows(state, geometry))
            painter.fillPath(whole.subtracted(toScreen.map(window)), Qt::black);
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
        if (data.ShutterShape.contains(QLatin1String("CIRCULAR")) && data.ShutterCircleRadius >= 1 &&
            data.ShutterCircleCenter.x() > 0 && data.ShutterCircleCenter.y() > 0) {
            windows.emplace_back();
            windows.back().addEllipse(QPointF(data.ShutterCircleCenter), data.ShutterCircleRadius,
                                      data.ShutterCircleRadius);
        }
        const QRect& edges = data.ShutterRect;
        if (data.ShutterShape.contains(QLatin1String("RECTANGULAR")) && edges.left() >= 1 &&
            edges.right() >= 1)
            add(edges.topLeft(), edges.bottomRight());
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
