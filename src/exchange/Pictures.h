#pragma once

#include "dicom/Frames.h"

/// Saves a frame as a JPEG file in its full size, as a view first shows it, but without the texts in the
/// corners. Any thread. Throws Error.
void SaveWholePicture(const FrameKey& frame, const QString& fileName);
