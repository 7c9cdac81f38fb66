#include "imageview/tools/ToolGesture.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "imageview/View.h"
#include "picture/measuring/MeasurementDrawing.h"

namespace ToolGesture {

QPoint ImagePoint(const TdView& view, const ToolEvent& event) {
    const QSize size = view.Geometry().storedSize();
    return {std::clamp(int(std::nearbyint(event.image.x())), 0, size.width()),
            std::clamp(int(std::nearbyint(event.image.y())), 0, size.height())};
}

bool IsDrag(QPoint from, QPoint to) {
    const QPoint way = to - from;
    return std::hypot(way.x(), way.y()) >= ShortestDrag;
}

bool HasDensity(const TdView& view) {
    return view.HasImage() && view.State().image->frame->samples == 1;
}

MeasurementEntry NewEntry(const TdView& view, int kind) {
    MeasurementEntry entry;
    entry.sopUid = view.State().sopInstanceUid();
    entry.frame = view.State().frameNumber();
    entry.kind = kind;
    return entry;
}

void Finish(TdView& view, const QList<MeasurementEntry>& entries) {
    if (MeasurementStore* store = view.FMeasureList) {
        store->Undo().beginMacro({});
        for (const MeasurementEntry& entry : entries) store->Add(entry);
        store->Undo().endMacro();
    }
    Finish(view);
}

void Finish(TdView& view) {
    view.update();
    emit view.OndViewMouseUp(&view);
}

void Preview(QPainter& painter, const TdView& view, const MeasurementEntry& entry) {
    painter.save();
    MeasurementDrawing drawing(painter, view.State(), view.Geometry());
    drawing.Draw(entry);
    drawing.DrawTexts();
    painter.restore();
}

void PreviewLine(QPainter& painter, const TdView& view, QPoint from, QPoint to) {
    painter.save();
    const QPoint a = view.Geometry().screenFromImage(from).toPoint();
    const QPoint b = view.Geometry().screenFromImage(to).toPoint();
    const QColor color(251, 207, 161);
    painter.setPen(color);
    TGDIPen pen;
    pen.SetCanvas(&painter);
    pen.DrawLineBordered(a, b, color, dsSolid, Qt::black);
    painter.restore();
}

}  // namespace ToolGesture

std::unique_ptr<Tool> MakeTool(int number) {
    switch (number) {
        case 1:
            return MakeWindowTool();
        case 3:
            return MakeMagnifierTool();
        case 7:
            return MakeZoomPanTool();
        case 13:
            return MakeAnnotationTool();
        case 15:
            return MakeEraseTool();
        case 16:
            return MakeModifyTool();
        case 19:
            return MakeRotateTool();
        case 20:
            return MakePolygonTool();
        case 2:
        case 9:
        case 12:
        case 17:
            return MakeBoxTool(number);
        case 5:
        case 8:
        case 14:
        case 21:
        case 22:
        case 23:
        case 24:
            return MakeLinesTool(number);
        default:
            return nullptr;
    }
}
