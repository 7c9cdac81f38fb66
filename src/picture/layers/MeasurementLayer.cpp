/*
 * Paints the measurements of a view in a fixed order: the frames of ultrasound regions first, then
 * the shape of each entry in the marks, and the texts at the end. One MeasurementDrawing serves
 * all entries of a single paint. The layer keeps nothing between two paints, so all that it shows
 * comes from the state and geometry handed in.
 */
#include <QPainter>

#include "picture/MouseTool.h"
#include "picture/ViewMarks.h"
#include "picture/layers/MarkLayers.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementDrawing.h"

namespace {

const QColor RegionColor(251, 207, 161);

class MeasurementLayer : public Layer {
public:
    MeasurementLayer() : Layer(ViewLayer::Drawings) {}

    void paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
               const QRect&) override {
        if (!state.image || !state.picture) return;
        DrawUltrasoundRegions(painter, state, geometry);
        if (!state.marks || state.marks->entries.isEmpty()) return;
        const QList<ViewMarks::Mark>& marks = state.marks->entries;
        const bool handles = state.tool == MouseTool::Erase || state.tool == MouseTool::Modify;
        MeasurementDrawing drawing(painter, state, geometry);
        for (int i = 0; i < marks.size(); ++i) {
            // The line that a calibration was made from has the Id right before that of the calibration.
            const bool calibrates = marks[i].entry.kind == Measurement::Distance && i + 1 < marks.size() &&
                                    marks[i + 1].entry.kind == Measurement::Calibration &&
                                    marks[i + 1].id == marks[i].id + 1;
            // The eraser's active entry gets its own look even if a calibration was made from it,
            // since Marked is tested before Calibrating.
            const bool marked = state.tool == MouseTool::Erase && marks[i].id == state.marks->active;
            const auto look = marked       ? MeasurementDrawing::Marked
                              : calibrates ? MeasurementDrawing::Calibrating
                                           : MeasurementDrawing::Plain;
            drawing.Draw(marks[i].entry, look);
            if (handles) drawing.DrawHandles(marks[i].entry, look);
        }
        drawing.DrawTexts();
    }

private:
    // Draws the frames of the ultrasound regions in which lengths are known, while a tool measures.
    static void DrawUltrasoundRegions(QPainter& painter, const ViewState& state,
                                      const ViewGeometry& geometry) {
        // Tool numbers are compared with those of the measurement kinds, so the two enumerations
        // must stay in step. Every number from Angle upwards counts as measuring; below it only
        // Distance does.
        const bool measures =
            state.tool == int(Measurement::Distance) || state.tool >= int(Measurement::Angle);
        if (!state.data.HasUSRegion || !measures) return;
        painter.setPen(QPen(RegionColor, painter.device()->devicePixelRatioF()));
        painter.setBrush(Qt::NoBrush);
        // Mapped as a polygon and not as a rectangle, so that the frame turns with the image.
        for (const TUSRegion& region : state.data.USRegion)
            painter.drawPolygon(geometry.imageToScreen().map(QPolygonF(QRectF(region.RegionRect))));
    }
};

}  // namespace

std::unique_ptr<Layer> MakeMeasurementLayer() {
    return std::make_unique<MeasurementLayer>();
}
