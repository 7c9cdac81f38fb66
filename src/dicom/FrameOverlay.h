#pragma once

#include "codec/FrameLayout.h"
#include "dicom/DcmHdrObj.h"

/// The overlay of group 6000 over one frame (counted from 0): a byte for each pixel of the image, 0 or 255.
/// Empty when there is none. `stored` are the frame's pixels, whose unused bits can hold the overlay.
QByteArray ReadOverlay(const TdcmHdrObj& header, const FrameLayout& layout, const QByteArray& stored,
                       int frame);
/// Whether an overlay is stored in unused bits of the pixel words.
bool HasOverlayInPixels(const TdcmHdrObj& header);
