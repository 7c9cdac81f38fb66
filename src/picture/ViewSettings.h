#pragma once

#include "picture/DicomData.h"
#include "picture/ViewMarks.h"
#include "picture/ViewState.h"

class MeasurementStore;
class SelectedImages;
class TdcmCacheList;
class TprivatePRContainer;

/// What a window sets on its views and what a view hands on to its tiles. Plain members: they take effect
/// with the next image, gesture or repaint. Whatever changes the picture at once has a setter in TdView
/// instead.
struct ViewSettings {
    /// Objects that belong to the window, outlive its views and are shared by them. A view without them
    /// works, but keeps no measurements, no presentation and no selection, and decodes an image each time.
    MeasurementStore* FMeasureList = nullptr;
    TprivatePRContainer* PresState = nullptr;
    SelectedImages* FSelectedImages = nullptr;
    TdcmCacheList* CacheList = nullptr;

    /// Which window the next image gets.
    bool FAutoContrast = false;         ///< calculated from the image's pixels
    bool FUseLastWindowValues = false;  ///< the window shown last
    bool DynWindow = true;              ///< the image's own window, with the user's change to its series
    bool FInverseMouseWindowing = false;

    int FShortZoomFactor = 2;     ///< enlargement by the magnifier tool
    bool FUseScrollZoom = false;  ///< the wheel zooms about the pointer instead of the middle
    bool NoDynamicZoom = false;   ///< a fitted picture keeps its zoom when the view changes its size
    bool FForcePSScaleToFit = true;

    bool FPointToLineMode = false;  ///< the perpendicular tool measures from a point, not between two lines
    bool FShowSelectBox = false;
    bool FCineModeActive = false;

    TScoutLineMode FScoutLineMode = slBoth;
    int FScoutLineThickness = 2;

    TPatientMixInfo PatientMixInfo;
    TextStyle textStyle;
};
