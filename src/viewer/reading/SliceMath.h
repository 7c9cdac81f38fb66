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
struct SliceStep {
    double distance = 0;  ///< 0: unknown, or several images of one place
    Vec3 normal;
};
/// The step between two slices, as near to `index` as possible. Localizers among the slices are skipped.
SliceStep StepAt(const SlicePlanes& planes, int index);

/// By how many images the following series moves when the leading one moves by one. Negative when they are
/// sorted in opposite directions; 1 when one of the steps is unknown.
double StepRatio(const SliceStep& leading, const SliceStep& following);

/// Whether the planes are at most 45 degrees apart, so that their slices can be compared. True when one of
/// them is not known.
bool AreComparable(const FramePlane& a, const FramePlane& b);

/// A slice of the leading series, which other series follow, and the middle of the slice in the patient.
struct LeadingSlice {
    FramePlane plane;
    Vec3 middle;
};
/// Finds the slice for a series that follows another one of the same frame of reference, when the leading
/// series has gone from the slice `start` to `now`. Series at one level stay at one level, also between
/// groups of slices that are tilted differently. `followed`: the slice that the following series had at
/// `start`. `shown`: the slice that it shows now; in a series that goes through the body several times, the
/// result is in the same pass. Nothing for planes that are not comparable.
std::optional<int> SliceThatFollows(const LeadingSlice& start, const LeadingSlice& now,
                                    const FramePlane& followed, const SlicePlanes& planes, int shown);
/// Like SliceThatFollows, but for series without a common frame of reference. The slice is as many
/// millimetres from `followed` along its own normal as `now` is from `start`, backwards when the normals are
/// opposite.
std::optional<int> SliceAsFarOn(const LeadingSlice& start, const LeadingSlice& now,
                                const LeadingSlice& followed, const SlicePlanes& planes, int shown);

/// The slice closest to a point of the patient. A localizer at the end of the series does not count.
struct NearestSlice {
    int index = 0;
    double distance = 0;  ///< mm
};
std::optional<NearestSlice> SliceNearestTo(const Vec3& point, const SlicePlanes& planes);
