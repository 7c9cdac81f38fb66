#pragma once

#include <optional>
#include <vector>

#include "database/SeriesSource.h"

/// Where slices of a series lie to each other and to a point of the patient. Pure arithmetic, so that it can
/// be asked at every move of the mouse.

using SlicePlanes = std::vector<FramePlane>;

/// The zero vector for a plane that is not valid.
Vec3 NormalOf(const FramePlane& plane);

/// The way from one slice to the next one of the list, in mm along `normal`, the normal of the first.
/// Measured as near to `index` as possible, past localizers among the slices.
struct SliceStep {
    double distance = 0;  ///< 0: unknown, or several images of one place
    Vec3 normal;
};
SliceStep StepAt(const SlicePlanes& planes, int index);

/// How many images one series goes on while another one goes on by one. Negative for a series that is sorted
/// the other way; 1 when one of the steps is unknown.
double StepRatio(const SliceStep& leading, const SliceStep& following);

/// Whether their slices say something about each other: planes more than 45 degrees apart do not. True when
/// one of them is not known.
bool AreComparable(const FramePlane& a, const FramePlane& b);

/// The slice of a series that follows another one of the same frame of reference. The leading series has gone
/// from the slice `start` to `now`. The answer lies to `now` as `followed` lay to `start`: one level stays
/// one level, also between groups of slices that are tilted differently. In a series that goes through the
/// body several times, it is in the same pass as the slice `shown`. Nothing for planes that are not
/// comparable.
struct LeadingSlice {
    FramePlane plane;
    Vec3 middle;
};
std::optional<int> SliceThatFollows(const LeadingSlice& start, const LeadingSlice& now,
                                    const FramePlane& followed, const SlicePlanes& planes, int shown);
/// The same for series that share no frame of reference: the other one goes as many millimetres along its own
/// normal as the leading one has gone since `start`, backwards when they look in opposite directions.
std::optional<int> SliceAsFarOn(const LeadingSlice& start, const LeadingSlice& now,
                                const LeadingSlice& followed, const SlicePlanes& planes, int shown);

/// The slice that lies closest to a point of the patient. A localizer at the end of the series does not
/// count.
struct NearestSlice {
    int index = 0;
    double distance = 0;  ///< mm
};
std::optional<NearestSlice> SliceNearestTo(const Vec3& point, const SlicePlanes& planes);
