#pragma once

#include "dicom/Frames.h"
#include "picture/ViewState.h"

/// The filters of an image, by the numbers under which a presentation state keeps their strengths.
enum class Filter {
    Sharpen = 0,
    Soften = 1,
    EdgeEnhance = 2,
    Blur = 3,
    LowPass = 4,
    HighPass = 5,
    SlightlySoften = 6
};

/// The passes that a filter makes for this strength; 0 changes nothing.
int FilterPasses(Filter filter, int strength);

/// A new frame, `passes` times filtered; the border of one pixel keeps its values. Sign, depth and rescale
/// stay those of the frame. Takes a while on large frames: call it from a worker.
PixelFramePtr ApplyFilter(const PixelFramePtr& frame, Filter filter, int passes = 1);

/// The frame after all recorded filters, in their fixed order. The frame itself when there are none.
PixelFramePtr ApplyFilters(const PixelFramePtr& frame, const FilterStrengths& strengths);

int& StrengthOf(FilterStrengths& strengths, Filter filter);
