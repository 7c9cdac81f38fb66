#pragma once

#include <QRect>
#include <optional>

#include "dicom/Frames.h"
#include "picture/ViewState.h"

/// Width and centre in modality values, or in those of the VOI table that is in use; a width of 0 or
/// below is no window.
struct GreyWindow {
    double width = -1, center = 0;
    bool operator==(const GreyWindow&) const = default;
};

/// The window between the lowest and highest value of the frame, or of an area of it, padding left out.
/// `automatic` leaves out half a percent of the pixels at each end. No window when nothing is left.
GreyWindow ComputedWindow(const PixelFrame& frame, const GreyScale& grey, bool automatic, QRect area = {});

/// The smallest step by which people change a window, which is also its smallest width: 1, or less where the
/// values of the image span few units.
double WindowUnit(const PixelFrame& frame, const GreyScale& grey);

/// The file's own window, or the whole range of a VOI table that is in use; no window when it has none.
GreyWindow FileWindow(const DICOMdata& data, const GreyScale& grey);

/// An image's own window with the reader's change to all windows of its series.
GreyWindow ChangedWindow(const GreyWindow& own, const GreyWindow& change);

/// What a view remembers of windows from one image to the next.
struct WindowMemory {
    GreyWindow last;  ///< the window shown last
    bool lastWasGrey = true;
    int lastBits = 0;
    GreyWindow difference{0, 0};  ///< the user's change to the file's window, for the series below
    QString series;
};

/// The wishes that decide which window an image gets when it appears.
struct WindowWishes {
    bool automatic = false, useLast = false, dynamic = true;
    std::optional<GreyWindow> recordedForImage = {}, recordedForSeries = {};
    /// The recorded change, which is added to an image's own window.
    std::optional<GreyWindow> changeOfSeries = {};
};

/// The window for an image that appears. `grey` says whether its VOI table is in use.
GreyWindow ChooseWindow(const LoadedImage& image, const GreyScale& grey, const WindowMemory& memory,
                        const WindowWishes& wishes);
