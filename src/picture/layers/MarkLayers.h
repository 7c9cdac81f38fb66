#pragma once

#include <QPainterPath>
#include <memory>
#include <vector>

#include "picture/DicomData.h"
#include "picture/Layer.h"

/// The layers above the picture and its overlay plane, each in a source of its own. From below to above:

/// Black outside the shutters of the image, and of the shutter tool.
std::unique_ptr<Layer> MakeShutterLayer();
/// What each of an image's own shutters leaves visible, in image pixels. Only the common part is shown.
std::vector<QPainterPath> ShutterWindows(const DICOMdata& image);
/// Frames of calibrated ultrasound regions, and all measurements with their values.
std::unique_ptr<Layer> MakeMeasurementLayer();
/// Scout lines or 3D cursor of the image that the user works in.
std::unique_ptr<Layer> MakeScoutLayer();
/// Corner texts, orientation letters, notes, warnings and the ruler.
std::unique_ptr<Layer> MakeTextLayer();
/// The note of the text layer that says where lengths come from; nothing while none is shown. For pictures
/// that have measurements but no texts. It is at the right edge: a view of a capture has its own notes at the
/// left.
void PaintCalibrationNote(QPainter& painter, const ViewState& state, const ViewGeometry& geometry);
