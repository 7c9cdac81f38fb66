/*
 * Turns mouse and wheel events into the values the tools work with, ends their gestures and picks
 * the tool for a number. A measuring tool clamps its points to the image, lets its kind turn them
 * into entries, and may preview an entry before handing the list to Finish. The window, zoom and
 * wheel helpers keep no state of their own: start values and rests belong to the caller.
 */
#include "imageview/tools/ToolGesture.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "picture/MouseTool.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementDrawing.h"

namespace ToolGesture {

QPointF ImagePoint(const TdView& view, const ToolEvent& event) {
    const QSizeF size = view.Geometry().storedSize();
    return {std::clamp(event.image.x(), 0.0, size.width()), std::clamp(event.image.y(), 0.0, size.height())};
}

// The far edge counts as a corner, so x can equal the image width. Halves round to the even
// number: 2.5 gives 2, 3.5 gives 4.
QPoint PixelCorner(const TdView& view, const ToolEvent& event) {
    const QPointF point = ImagePoint(view, event);
    return {int(std::nearbyint(point.x())), int(std::nearbyint(point.y()))};
}

bool IsDrag(QPoint from, QPoint to) {
    const QPoint way = to - from;
    return std::hypot(way.x(), way.y()) >= ShortestDrag;
}

GreyWindow DraggedWindow(const GreyWindow& start, QPoint way, bool inverse, double unit) {
    // Wide windows change faster: a width of 512 with unit 1 gives a step of 2, so 10 pixels right
    // make it 532. The width stays at least one unit.
    const double step = std::max(unit, start.width / 256);
    return {std::max(unit, start.width + step * way.x()),
            start.center - step * (inverse ? -way.y() : way.y())};
}

double DraggedZoom(int down) {
    // Factors multiply, so a drag split into several moves gives the same product: 10 pixels up
    // make about 1.105.
    return std::pow(1.01, -down);
}

int WheelNotches(int turn, int& rest) {
    constexpr int notch = 120;
    // A turn in the other direction drops the rest, so that it acts at once. Otherwise a rest of
    // 100 and a turn of 50 give one notch and leave 30.
    if ((turn > 0) != (rest > 0)) rest = 0;
    rest += turn;
    const int notches = rest / notch;
    rest -= notches * notch;
    return notches;
}

bool HasDensity(const TdView& view) {
    return view.HasImage() && view.DicomData().HasGreyValues();
}

const MeasurementKind& KindOn(const TdView& view, int number) {
    // The number must belong to a measurement, since KindOfTool can return null.
    return *KindOfTool(number, view.FPointToLineMode);
}

QList<MeasurementEntry> Made(const TdView& view, const MeasurementKind& kind, const QList<QPointF>& drawn) {
    MeasurementEntry entry;
    entry.sopUid = view.State().sopInstanceUid();
    entry.frame = view.State().frameNumber();
    entry.kind = kind.facts.number;
    return kind.Made(entry, drawn, view.Marking().Scale());
}

void Finish(TdView& view, const QList<MeasurementEntry>& entries) {
    // Without a list the entries are dropped, but the gesture still completes.
    if (view.FMeasureList) view.FMeasureList->Add(entries);
    Finish(view);
}

void Finish(TdView& view) {
    view.update();
    // Must stay last, because a receiver may replace the tool that called.
    emit view.OndViewMouseUp(&view);
}

void Preview(QPainter& painter, const TdView& view, const MeasurementEntry& entry) {
    painter.save();
    MeasurementDrawing drawing(painter, view.State(), view.Geometry());
    drawing.Draw(entry);
    drawing.DrawTexts();
    painter.restore();
}

void PreviewLine(QPainter& painter, const TdView& view, QPointF from, QPointF to) {
    painter.save();
    // The pen draws the middle of the pixel that it is given.
    const QPointF a = view.Geometry().screenFromImage(from) - QPointF(0.5, 0.5);
    const QPointF b = view.Geometry().screenFromImage(to) - QPointF(0.5, 0.5);
    const QColor color(251, 207, 161);
    painter.setPen(color);
    TGDIPen pen;
    pen.SetCanvas(&painter);
    pen.DrawLineBordered(a.x(), a.y(), b.x(), b.y(), color, dsSolid, Qt::black);
    painter.restore();
}

}  // namespace ToolGesture

std::unique_ptr<Tool> MakeTool(int number) {
    switch (number) {
        case MouseTool::Window:
            return MakeWindowTool();
        case MouseTool::WindowFromRegion:
            return MakeBoxTool(number);
        case MouseTool::Magnifier:
            return MakeMagnifierTool();
        case MouseTool::ZoomPan:
            return MakeZoomPanTool();
        case MouseTool::Erase:
            return MakeEraseTool();
        case MouseTool::Modify:
            return MakeModifyTool();
        case MouseTool::Rotate:
            return MakeRotateTool();
    }
    const MeasurementKind* kind = KindOfTool(number);
    // A number without a kind counts as Gesture::None and ends in nullptr, which the caller must
    // expect.
    switch (kind ? kind->facts.gesture : Gesture::None) {
        case Gesture::OneLine:
        case Gesture::TwoLines:
        case Gesture::LineAndPoint:
        case Gesture::TwoArms:
            return MakeLinesTool(number);
        case Gesture::Box:
        case Gesture::Frame:
            return MakeBoxTool(number);
        case Gesture::Corners:
            return MakePolygonTool(number);
        case Gesture::Text:
            return MakeAnnotationTool(number);
        case Gesture::None:
            break;
    }
    return nullptr;
}
