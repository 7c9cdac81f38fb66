#pragma once

#include "dicom/Frames.h"

/// Saves a frame as a picture file of its own size: as it looks when it is opened, without texts in its
/// corners. Any thread. Throws Error.
void SaveWholePicture(const FrameKey& frame, const QString& fileName);
