#pragma once

#include "imageview/SelectedImages.h"
#include "picture/measuring/MeasurementStore.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/states/PrivatePRContainer.h"

/// The data that all views of the viewer share: the reader's work on the open studies, and the pictures in
/// memory. One object lives as long as the window and outlives its views; opening studies empties it.
struct ReadingData {
    MeasurementStore measurements;
    TprivatePRContainer presentations;  ///< one state for each series
    SelectedImages selected;
    TdcmCacheList cache;
    bool autoContrast = false;  ///< the reader's choice; views of the next study begin with it, too
};
