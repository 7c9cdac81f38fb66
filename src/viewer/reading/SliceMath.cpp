#include "viewer/reading/SliceMath.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int fewestSlices = 3;     // of fewer, nothing can be said about the series
constexpr int pairsTried = 3;       // on from the slice, before the one behind it
const double RightAngle = 0.08716;  // cosine of 85 degrees: planes further apart are no neighbours

bool areNeighbours(const FramePlane& a, const FramePlane& b) {
    return a.valid && b.valid && std::abs(NormalOf(a).dot(NormalOf(b))) > RightAngle;
}

}  // namespace

Vec3 NormalOf(const FramePlane& plane) {
    return plane.valid ? plane.row.cross(plane.column).normalized() : Vec3{};
}

SliceStep StepAt(const SlicePlanes& planes, int index) {
    const int count = int(planes.size());
    if (count < fewestSlices || index < 0 || index >= count) return {};
    const auto step = [&](int from) -> std::optional<SliceStep> {
        if (from < 0 || from + 1 >= count) return std::nullopt;
        const FramePlane &here = planes[size_t(from)], &next = planes[size_t(from) + 1];
        if (!areNeighbours(here, next)) return std::nullopt;
        const Vec3 normal = NormalOf(here);
        return SliceStep{(next.position - here.position).dot(normal), normal};
    };
    for (int on = 0; on < pairsTried; ++on)
        if (const auto found = step(index + on)) return *found;
    for (int back = 1; back <= pairsTried; ++back)
        if (const auto found = step(index - back)) return *found;
    return {};
}

double StepRatio(const SliceStep& leading, const SliceStep& following) {
    if (leading.distance == 0 || following.distance == 0) return 1;
    const double ratio = leading.distance / following.distance;
    return leading.normal.dot(following.normal) < -RightAngle ? -ratio : ratio;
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
        // What no longer fits at the very end is a localizer: this slice is the last of the series.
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
