#pragma once

#include "picture/ViewMarks.h"
#include "picture/ViewState.h"
#include "picture/measuring/MeasurementStore.h"

/// Mean, lowest, highest value, deviation and area of what a region covers: the stored pixels whose middle
/// lies inside. Flips, turns, zoom, window and filters make no difference. Values are modality values, on
/// colour images 0. Pixels outside a CT's field of view count for the area alone. An entry that is no region
/// comes back unchanged.
MeasurementEntry Measured(MeasurementEntry region, const LoadedImage& image);

/// Gives the marks of an image their values. Copies come without any, and lengths depend on the calibration,
/// which may have changed.
void MeasureNew(ViewMarks& marks, const LoadedImage& image);

/// Whether values are Hounsfield units.
bool CountsHounsfield(const LoadedImage& image);

/// The size of a pixel by which stored areas are counted: the distance of the detector's elements when the
/// image has it, else the header's spacing; 1 x 1 without any.
QPointF FilePixelSpacing(const LoadedImage& image);

/// A pixel's value as people read it: whole numbers, and decimals only where the image's steps are finer
/// than 1.
QString ValueText(double value, const LoadedImage& image);
/// A deviation, with one decimal more than a value.
QString DeviationText(double deviation, const LoadedImage& image);
