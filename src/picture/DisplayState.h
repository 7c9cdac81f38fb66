#pragma once

#include "picture/ViewGeometry.h"
#include "picture/ViewState.h"
#include "picture/pixels/WindowChoice.h"
#include "picture/states/PresentationState.h"

/// The functions that make a state from an image and what is recorded for it. They hold no view: views,
/// prints, movies, exports and `probe` get the same picture from them.

/// What a display remembers from one image to the next, and which window the next image is to get.
struct DisplayMemory {
    WindowMemory windows;
    WindowWishes wishes;
    bool useVoiLut = true;
    bool forceFit = true;     ///< false: a zoom of 100 % stays when the next image has no recorded area
    bool forImage = false;    ///< changes are recorded for single images, not for the series
    QString series;           ///< UID of the previous image's series
    QSize picture;            ///< size of the previous image, after its turn
    TPatientMixInfo patient;  ///< the patient whose study was opened
};

/// The state that shows an image after the one before, with the same switches, texts and size. `picture` is
/// the image after its recorded filters. `recorded` is the working state of its series; null: none. Without a
/// size (`before.client`) the picture is not placed: the state keeps the recorded area until it is painted.
ViewState NextState(const ViewState& before, const LoadedImagePtr& image, const PixelFramePtr& picture,
                    const TdcmPRObj* recorded, DisplayMemory& memory);

/// The name under which a presentation state records values for this image.
PRImage RecordedImage(const LoadedImage& image);

/// Puts the image into the state with the grey scale of its own header, unturned and unfiltered; the window
/// is still to be chosen.
void ShowImage(ViewState& state, const LoadedImagePtr& image, bool useVoiLut);

/// The strengths that a state records for the image, within their limits.
FilterStrengths RecordedFilters(const TdcmPRObj& presentation, const PRImage& image);

/// Takes colour scheme, turn and filters from a state of this system, and puts its window into `wishes`.
void ApplyRecorded(ViewState& state, const TdcmPRObj& presentation, WindowWishes& wishes);

/// Replaces the whole grey scale of the image by that of another maker's state, and turns the picture as that
/// state says.
void ApplyForeign(ViewState& state, const TdcmPRObj& presentation);

/// The geometry for a view or picture of this size, with zoom and position as the state has them. For a view
/// of another size the picture is scaled about its middle.
ViewGeometry GeometryOf(const ViewState& state, QSize client);

/// One pixel for each pixel of the stored frame, turned as the state says.
ViewGeometry PixelGeometryOf(const ViewState& state);

/// The whole picture in the patient's proportions, and large enough for each stored pixel.
ViewGeometry WholeGeometryOf(const ViewState& state);
