#pragma once

#include <QList>
#include <QPointF>

#include "imageview/Tool.h"
#include "picture/measuring/MeasurementEntry.h"
#include "picture/pixels/WindowChoice.h"

class MeasurementKind;

/// What the tools that measure have in common.
namespace ToolGesture {

inline constexpr int ShortestDrag = 3;  ///< screen pixels; less was a click

/// The place that an event means, kept inside the image.
QPointF ImagePoint(const TdView& view, const ToolEvent& event);
/// The nearest corner of a pixel there.
QPoint PixelCorner(const TdView& view, const ToolEvent& event);
bool IsDrag(QPoint from, QPoint to);
/// What a drag of the mouse makes of a window: to the right wider, downwards brighter, which is a lower
/// centre. `unit` is the WindowUnit of the image.
GreyWindow DraggedWindow(const GreyWindow& start, QPoint way, bool inverse, double unit);
/// The factor by which a drag changes the zoom: below 1 when it went down, above 1 when it went up.
double DraggedZoom(int down);
/// Whether density can be measured in the view's image.
bool HasDensity(const TdView& view);

/// The kind of measurement that the view's tool of this number makes.
const MeasurementKind& KindOn(const TdView& view, int number);
/// The entries of a gesture on the frame shown.
QList<MeasurementEntry> Made(const TdView& view, const MeasurementKind& kind, const QList<QPointF>& drawn);
/// Adds the entries as one step and tells that the gesture is complete. The tool may be gone afterwards.
void Finish(TdView& view, const QList<MeasurementEntry>& entries);
void Finish(TdView& view);

/// Draws what the finished measurement would look like.
void Preview(QPainter& painter, const TdView& view, const MeasurementEntry& entry);
void PreviewLine(QPainter& painter, const TdView& view, QPointF from, QPointF to);

}  // namespace ToolGesture

std::unique_ptr<Tool> MakeWindowTool();
std::unique_ptr<Tool> MakeZoomPanTool();
std::unique_ptr<Tool> MakeMagnifierTool();
std::unique_ptr<Tool> MakeRotateTool();
std::unique_ptr<Tool> MakeEraseTool();
std::unique_ptr<Tool> MakeModifyTool();

// The numbers are those of the kinds that the tool makes, by the gestures of picture/measuring/Kind.h.
std::unique_ptr<Tool> MakeLinesTool(int number);       ///< one line, two, a line and a point, two arms
std::unique_ptr<Tool> MakeAnnotationTool(int number);  ///< text
std::unique_ptr<Tool> MakeBoxTool(int number);  ///< box and frame, and with number 2 the window from a region
std::unique_ptr<Tool> MakePolygonTool(int number);  ///< corners
