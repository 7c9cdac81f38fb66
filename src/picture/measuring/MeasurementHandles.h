#pragma once

#include <optional>

#include "picture/ViewGeometry.h"
#include "picture/ViewMarks.h"
#include "picture/measuring/Kind.h"

struct GrabbedHandle {
    MeasurementStore::Id id = 0;
    int point = MeasurementHandle::Whole;
};
/// The first handle less than 8 desktop pixels from `screen` in both directions. `ratio`: view pixels for
/// each desktop pixel.
std::optional<GrabbedHandle> HitTestHandle(const ViewMarks& marks, const ViewGeometry& geometry,
                                           QPoint screen, double ratio = 1);
