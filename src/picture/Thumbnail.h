#pragma once

#include <QImage>

#include "dicom/Frames.h"
#include "picture/ViewState.h"

/// Small picture of an image, at most 200 x 200 when it is made here. Takes the ".bmp" beside the image,
/// otherwise renders one and keeps it there, or in the user's temporary folder when that place is read-only
/// or the file is not named "*.dcm". Only what was rendered without error is kept. Reads files: call it from
/// a worker. Null when the image cannot be shown.
QImage Thumbnail(const FrameKey& key);

/// The two steps of Thumbnail, for callers that have read the image already. The first is null when none is
/// kept. The second makes and keeps one, without anything that a reader has changed in a view.
QImage KeptThumbnail(const FrameKey& key);
QImage MakeThumbnail(const FrameKey& key, const LoadedImagePtr& image);
