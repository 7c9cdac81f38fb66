#pragma once

#include <QList>
#include <QPointF>
#include <optional>

#include "picture/ViewGeometry.h"
#include "picture/ViewMarks.h"

/// A place where a measurement can be grabbed.
struct MeasurementHandle {
    static constexpr int Whole = -1;

    int point = Whole;  ///< place in the entry's points; Whole: the entry moves as it is
    QPointF image;      ///< where the handle stands, in image pixels
};

/// In order of drawing.
QList<MeasurementHandle> HandlesOf(const MeasurementEntry& entry);

struct GrabbedHandle {
    MeasurementStore::Id id = 0;
    int point = MeasurementHandle::Whole;
};
/// The first handle less than 8 screen pixels away in both directions.
std::optional<GrabbedHandle> HitTestHandle(const ViewMarks& marks, const ViewGeometry& geometry,
                                           QPoint screen);
