#pragma once

#include <QImage>
#include <QRect>
#include <memory>

#include "dicom/Frames.h"
#include "picture/ViewGeometry.h"
#include "picture/pixels/GreyTable.h"

/// Stored values scaled to the screen, before they are mapped to colours. They fit every grey-scale window.
struct ScaledPixels {
    QRect place;  ///< on the screen, device pixels
    int samples = 1, bitsAllocated = 8;
    QByteArray bytes;  ///< samples in the form that PixelFrame has
};
using ScaledPixelsPtr = std::shared_ptr<const ScaledPixels>;

/// Turns a frame into the picture of a view in two steps: scaling the stored values of the visible part, and
/// mapping them to colours. Flips, turns and the pixels' proportion come from the geometry, so that the
/// picture stands exactly where points are mapped to. At 100 % each stored value appears unchanged.
class TdcmImgObj {
public:
    /// `background` is the stored value beside a picture that is turned by a free angle.
    explicit TdcmImgObj(PixelFramePtr frame, int background = 0);

    /// The scaled pixels for the part of `client` that the picture covers. Null when it covers none.
    ScaledPixelsPtr GetInterpolatedBuffer(const ViewGeometry& geometry, const QRect& client);

    static QImage CachedBufferToBitmap(const ScaledPixels& pixels, const GreyTable& table);
    /// Paints the pixels into a page (RGB32, or Grayscale8 for grey tables), at their own place.
    static void PaintPixels(const ScaledPixels& pixels, const GreyTable& table, QImage& page);

    const PixelFramePtr& frame() const { return m_frame; }

private:
    const PixelFrame& source(int reduction);

    PixelFramePtr m_frame;
    int m_background;
    PixelFramePtr m_reduced;  ///< a smaller copy for small zooms
    int m_reduction = 1;
};

/// A smaller frame: each pixel is the mean of a square with sides of `size` pixels. Squares in the last
/// column and row may have fewer.
PixelFramePtr ReducedFrame(const PixelFrame& frame, int size);

/// The stored value of black, also for MONOCHROME1. It fills the space beside a turned picture.
int BackgroundValue(const PixelFrame& frame, int monochrome);
