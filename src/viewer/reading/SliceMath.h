#pragma once

#include <optional>
#include <vector>

#include "database/SeriesSource.h"

/// Computes the positions of slices relative to each other and to a point of the patient. Fast enough for
/// every move of the mouse.

using SlicePlanes = std::vector<FramePlane>;

/// The zero vector for a plane that is not valid.
Vec3 NormalOf(const FramePlane& plane);
/// In mm.
double DistanceOf(const Vec3& point, const FramePlane& plane);

/// The slice by which a series is compared with others where it shows `image`. The slices through the discs
/// of a bent spine can be tilted by more than 45 degrees against each other. So this is the straightest of
/// those at most 60 degrees from `image`: its normal is closest to an axis of the patient. Not valid when the
/// plane of `image` is not known.
FramePlane StraightestNear(int image, const SlicePlanes& planes);
/// Whether the slices of two series can be compared, since their straightest ones are at most 45 degrees
/// apart. False when one of them is not known.
bool AreComparable(const FramePlane& a, const FramePlane& b);
/// How far a series goes through the body, in mm. 0 without positions, for slices of one place, and for a
/// localizer in several planes.
double ReachOf(const SlicePlanes& planes);

/// The middle of a slice in the patient, and the straightest slice near it. Series at one level show the
/// slices nearest to this point.
struct Level {
    FramePlane plane;
    Vec3 middle;
};
/// The slice at the level. `shown`: the slice that is shown now. In a series that goes through the body
/// several times, the result is in the same pass. Nothing when the series is not comparable with the level.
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
