#include "viewer/reading/SliceMath.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

const double RightAngle = 0.08716;  // cosine of 85 degrees: planes further apart are no neighbours
const double HalfRightAngle = 0.70710;
constexpr double samePlace = 0.01;  // mm

bool areNeighbours(const FramePlane& a, const FramePlane& b) {
    return a.valid && b.valid && std::abs(NormalOf(a).dot(NormalOf(b))) > RightAngle;
}

}  // namespace

Vec3 NormalOf(const FramePlane& plane) {
    return plane.valid ? plane.row.cross(plane.column).normalized() : Vec3{};
}

bool AreComparable(const FramePlane& a, const FramePlane& b) {
    return !a.valid || !b.valid || std::abs(NormalOf(a).dot(NormalOf(b))) >= HalfRightAngle;
}

std::optional<int> SliceAt(const Level& level, const SlicePlanes& planes, int shown) {
    const FramePlane own = shown >= 0 && shown < int(planes.size()) ? planes[size_t(shown)] : FramePlane();
    if (!level.plane.valid || !own.valid || !AreComparable(level.plane, own)) return std::nullopt;
    std::vector<double> distances;
    for (const FramePlane& plane : planes)
        distances.push_back(plane.valid && AreComparable(plane, own)
                                ? std::abs((level.middle - plane.position).dot(NormalOf(plane)))
                                : std::numeric_limits<double>::infinity());
    const auto nearest = std::min_element(distances.begin(), distances.end());
    // A series may go through the body several times. Neighbours of the shown slice that are nearer and
    // nearer to the level lead to the slice of the same pass.
    auto same = distances.begin() + shown;
    while (same != distances.begin() && *(same - 1) < *same - samePlace) --same;
    while (same + 1 != distances.end() && *(same + 1) < *same - samePlace) ++same;
    return int((*same <= *nearest + samePlace ? same : nearest) - distances.begin());
}

bool GoAlong(Level& level, const Level& from, const Level& to) {
    if (!from.plane.valid || !AreComparable(from.plane, to.plane) || !AreComparable(to.plane, level.plane))
        return false;
    level.middle = level.middle + to.middle - from.middle;
    return true;
}

std::optional<NearestSlice> SliceNearestTo(const Vec3& point, const SlicePlanes& planes) {
    std::optional<NearestSlice> nearest;
    const int count = int(planes.size());
    bool stopped = false;
    for (int index = 0; index < count; ++index) {
        const FramePlane& plane = planes[size_t(index)];
        if (!plane.valid) continue;
        const bool last = index == count - 1;
        bool counts = !stopped && (last || areNeighbours(plane, planes[size_t(index) + 1]));
        // A slice at the very end that does not fit is a localizer, so this slice is the last of the series.
        if (!counts && !stopped && !last && index >= count - 3) {
            stopped = true;
            counts = true;
        }
        if (!counts) continue;
        const double distance = std::abs((point - plane.position).dot(NormalOf(plane)));
        if (!nearest || distance < nearest->distance) nearest = {index, distance};
    }
    return nearest;
}
