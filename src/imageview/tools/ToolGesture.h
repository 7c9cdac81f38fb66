#pragma once

#include <QList>
#include <QPoint>

#include "imageview/Tool.h"
#include "picture/measuring/MeasurementStore.h"

/// What the tools that measure have in common.
namespace ToolGesture {

inline constexpr int ShortestDrag = 3;  ///< screen pixels; less was a click

/// The nearest corner of a pixel, kept inside the image.
QPoint ImagePoint(const TdView& view, const ToolEvent& event);
bool IsDrag(QPoint from, QPoint to);
/// Density can be measured: the image has one sample for each pixel.
bool HasDensity(const TdView& view);

/// An empty entry for the frame shown.
MeasurementEntry NewEntry(const TdView& view, int kind);
/// Adds the entries as one step and tells that the gesture is complete. The tool may be gone afterwards.
void Finish(TdView& view, const QList<MeasurementEntry>& entries);
void Finish(TdView& view);

/// Draws what the finished measurement would look like.
void Preview(QPainter& painter, const TdView& view, const MeasurementEntry& entry);
void PreviewLine(QPainter& painter, const TdView& view, QPoint from, QPoint to);

}  // namespace ToolGesture

std::unique_ptr<Tool> MakeWindowTool();
std::unique_ptr<Tool> MakeZoomPanTool();
std::unique_ptr<Tool> MakeMagnifierTool();
std::unique_ptr<Tool> MakeRotateTool();
/// Distance, angles, ratio, perpendicular and Norberg angle.
std::unique_ptr<Tool> MakeLinesTool(int kind);
std::unique_ptr<Tool> MakeAnnotationTool();
/// Regions, shutter and the window from a region.
std::unique_ptr<Tool> MakeBoxTool(int kind);
std::unique_ptr<Tool> MakePolygonTool();
std::unique_ptr<Tool> MakeEraseTool();
std::unique_ptr<Tool> MakeModifyTool();
