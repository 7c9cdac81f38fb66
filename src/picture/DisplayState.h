#pragma once

#include "picture/ViewGeometry.h"
#include "picture/ViewState.h"
#include "picture/pixels/WindowChoice.h"
#include "picture/states/PresentationState.h"

/// The functions that make a state from an image and what is recorded for it. They hold no view: views,
/// prints, movies, exports and `probe` get the same picture from them.

/// What is remembered from one image to the next, and the wishes for the next one.
struct DisplayMemory {
    WindowMemory windows;
    WindowWishes wishes;
    bool useVoiLut = true;
    bool forceFit = true;     ///< an image without a recorded zoom is fitted also after one at 100 %
    bool forImage = false;    ///< changes are recorded for single images, not for the series
    QString series;           ///< of the image before
    QSize picture;            ///< of the image before, turned
    TPatientMixInfo patient;  ///< whose study was opened
};

/// The state in which an image takes the place of the one before, whose switches, texts and size stay.
/// `picture` is the image after its recorded filters. `recorded` is the working state of its series; null:
/// none. With an empty size
/// (`before.client`) nothing is placed: the recorded area is kept for whoever paints it.
ViewState NextState(const ViewState& before, const LoadedImagePtr& image, const PixelFramePtr& picture,
                    const TdcmPRObj* recorded, DisplayMemory& memory);

/// The name under which a presentation state records values for this image.
PRImage RecordedImage(const LoadedImage& image);

/// Puts the image into the state with the grey scale of its own header, unturned and unfiltered; the window
/// is still to be chosen.
void ShowImage(ViewState& state, const LoadedImagePtr& image, bool useVoiLut);

/// The strengths that a state records for the image, within their limits.
FilterStrengths RecordedFilters(const TdcmPRObj& presentation, const PRImage& image);

/// Takes colour scheme, turn and filter strengths from a state of this system; the window goes into the
/// wishes.
void ApplyRecorded(ViewState& state, const TdcmPRObj& presentation, WindowWishes& wishes);

/// Replaces the whole grey scale of the image by that of another maker's state, and turns the picture as it
/// says.
void ApplyForeign(ViewState& state, const TdcmPRObj& presentation);

/// The geometry for a view or picture of this size, with zoom and position as the state has them. A state of
/// a view of another size is enlarged or made smaller, the middle stays.
ViewGeometry GeometryOf(const ViewState& state, QSize client);

/// One pixel for each pixel of the stored frame, turned as the state says.
ViewGeometry PixelGeometryOf(const ViewState& state);

/// The whole picture in the patient's proportions, and large enough for each stored pixel.
ViewGeometry WholeGeometryOf(const ViewState& state);
