#pragma once

#include <QList>
#include <QPointF>

#include "imageview/Tool.h"
#include "picture/measuring/MeasurementEntry.h"
#include "picture/pixels/WindowChoice.h"

class MeasurementKind;

/// Functions that the tools share.
namespace ToolGesture {

inline constexpr int ShortestDrag = 3;  ///< screen pixels; a shorter drag is a click

/// The place of an event, kept inside the image.
QPointF ImagePoint(const TdView& view, const ToolEvent& event);
/// The corner of a pixel that is nearest to the event.
QPoint PixelCorner(const TdView& view, const ToolEvent& event);
bool IsDrag(QPoint from, QPoint to);
/// The window after a drag of the mouse: wider to the right, and brighter downwards, with a lower centre.
/// `unit` is the WindowUnit of the image.
GreyWindow DraggedWindow(const GreyWindow& start, QPoint way, bool inverse, double unit);
/// The factor by which a drag changes the zoom: below 1 when it went down, above 1 when it went up.
double DraggedZoom(int down);
/// The whole notches in a turn of the wheel. `rest` keeps the small turns of touch pads and fine wheels until
/// they make a notch.
int WheelNotches(int turn, int& rest);
/// Whether density can be measured in the view's image.
bool HasDensity(const TdView& view);

/// The kind of measurement that the view's tool of this number makes.
const MeasurementKind& KindOn(const TdView& view, int number);
/// The entries of a gesture on the frame shown.
QList<MeasurementEntry> Made(const TdView& view, const MeasurementKind& kind, const QList<QPointF>& drawn);
/// Adds the entries as one step and tells that the gesture is complete. The tool may be gone afterwards.
void Finish(TdView& view, const QList<MeasurementEntry>& entries);
void Finish(TdView& view);

/// Draws the entry as the finished measurement would look.
void Preview(QPainter& painter, const TdView& view, const MeasurementEntry& entry);
void PreviewLine(QPainter& painter, const TdView& view, QPointF from, QPointF to);

}  // namespace ToolGesture

std::unique_ptr<Tool> MakeWindowTool();
std::unique_ptr<Tool> MakeZoomPanTool();
std::unique_ptr<Tool> MakeMagnifierTool();
std::unique_ptr<Tool> MakeRotateTool();
std::unique_ptr<Tool> MakeEraseTool();
std::unique_ptr<Tool> MakeModifyTool();

// Make the tool for a kind of measurement, by its number. Behind each function is what the user draws.
std::unique_ptr<Tool> MakeLinesTool(int number);       ///< one or two lines, a line and a point, two arms
std::unique_ptr<Tool> MakeAnnotationTool(int number);  ///< a text with an arrow
std::unique_ptr<Tool> MakeBoxTool(int number);         ///< a box; number 2 sets the window from a region
std::unique_ptr<Tool> MakePolygonTool(int number);     ///< a polygon
