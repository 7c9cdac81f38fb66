#pragma once

#include <optional>
#include <vector>

#include "database/SeriesSource.h"

/// Computes the positions of slices relative to each other and to a point of the patient. Fast enough for
/// every move of the mouse.

using SlicePlanes = std::vector<FramePlane>;

/// The zero vector for a plane that is not valid.
Vec3 NormalOf(const FramePlane& plane);

/// The distance from one slice to the next in the list, in mm along `normal`, the normal of the first.
/// Measured as near to `index` as possible; localizers among the slices are skipped.
struct SliceStep {
    double distance = 0;  ///< 0: unknown, or several images of one place
    Vec3 normal;
};
SliceStep StepAt(const SlicePlanes& planes, int index);

/// By how many images the following series moves when the leading one moves by one. Negative when they are
/// sorted in opposite directions; 1 when one of the steps is unknown.
double StepRatio(const SliceStep& leading, const SliceStep& following);

/// Whether the planes are at most 45 degrees apart, so that their slices can be compared. True when one of
/// them is not known.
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
/// The slice to follow with when the series share no frame of reference: it has gone as many millimetres
/// along its own normal as the leading one since `start`, backwards when the normals are opposite.
std::optional<int> SliceAsFarOn(const LeadingSlice& start, const LeadingSlice& now,
                                const LeadingSlice& followed, const SlicePlanes& planes, int shown);

/// The slice closest to a point of the patient. A localizer at the end of the series does not count.
struct NearestSlice {
    int index = 0;
    double distance = 0;  ///< mm
};
std::optional<NearestSlice> SliceNearestTo(const Vec3& point, const SlicePlanes& planes);
