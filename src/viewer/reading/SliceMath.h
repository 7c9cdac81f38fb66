#pragma once

#include <optional>
#include <vector>

#include "database/SeriesSource.h"

/// Computes the positions of slices relative to each other and to a point of the patient. Fast enough for
/// every move of the mouse.

using SlicePlanes = std::vector<FramePlane>;

/// The zero vector for a plane that is not valid.
Vec3 NormalOf(const FramePlane& plane);

/// Whether the planes are at most 45 degrees apart, so that their slices can be compared. True when one of
/// them is not known.
bool AreComparable(const FramePlane& a, const FramePlane& b);

/// A slice and its middle in the patient. Series at one level show the slices nearest to this point.
struct Level {
    FramePlane plane;
    Vec3 middle;
};
/// The slice at the level. `shown`: the slice that is shown now. In a series that goes through the body
/// several times, the result is in the same pass. Nothing when the planes of `shown` and of the level are not
/// comparable.
std::optional<int> SliceAt(const Level& level, const SlicePlanes& planes, int shown);
/// Moves the level of another frame of reference as far, and in the same direction, as `to` lies from `from`.
/// False, and nothing changes, when the planes are not comparable.
bool GoAlong(Level& level, const Level& from, const Level& to);

/// The slice closest to a point of the patient. A localizer at the end of the series does not count.
struct NearestSlice {
    int index = 0;
    double distance = 0;  ///< mm
};
std::optional<NearestSlice> SliceNearestTo(const Vec3& point, const SlicePlanes& planes);
