#pragma once

#include <QImage>

#include "dicom/Frames.h"

/// Small picture of an image, at most 200 x 200 when it is made here. Takes the ".bmp" beside the image,
/// otherwise renders one and keeps it there, or in the user's temporary folder when that place is read-only
/// or the file is not named "*.dcm". Only what was rendered without error is kept. Reads files: call it from
/// a worker. Null when the image cannot be shown.
QImage Thumbnail(const FrameKey& key);
