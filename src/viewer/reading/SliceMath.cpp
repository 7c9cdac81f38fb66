#include "viewer/reading/SliceMath.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr int fewestSlices = 3;     // fewer slices say nothing about the series
constexpr int pairsTried = 3;       // pairs that StepAt tries from its slice on, then as many before it
const double RightAngle = 0.08716;  // cosine of 85 degrees: planes further apart are no neighbours
const double HalfRightAngle = 0.70710;
constexpr double samePlace = 0.01;  // mm

bool areNeighbours(const FramePlane& a, const FramePlane& b) {
    return a.valid && b.valid && std::abs(NormalOf(a).dot(NormalOf(b))) > RightAngle;
}

bool canLead(const LeadingSlice& start, const LeadingSlice& now, const FramePlane& followed) {
    return start.plane.valid && now.plane.valid && followed.valid && AreComparable(start.plane, followed) &&
           AreComparable(now.plane, followed);
}

// The slice nearest to the point, among those whose planes are comparable with `alike`.
std::optional<int> sliceAt(const Vec3& point, const FramePlane& alike, const SlicePlanes& planes, int shown) {
    const double never = std::numeric_limits<double>::infinity();
    std::vector<double> distances;
    for (const FramePlane& plane : planes)
        distances.push_back(plane.valid && AreComparable(plane, alike)
                                ? std::abs((point - plane.position).dot(NormalOf(plane)))
                                : never);
    const auto nearest = std::min_element(distances.begin(), distances.end());
    if (nearest == distances.end() || *nearest == never) return std::nullopt;
    // A series may go through the body several times. Neighbours of the shown slice that are nearer and
    // nearer to the point lead to the slice of the same pass.
    auto own = distances.begin() + std::clamp(shown, 0, int(distances.size()) - 1);
    while (own != distances.begin() && *(own - 1) < *own) --own;
    while (own + 1 != distances.end() && *(own + 1) < *own) ++own;
    return int((*own <= *nearest + samePlace ? own : nearest) - distances.begin());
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

bool AreComparable(const FramePlane& a, const FramePlane& b) {
    return !a.valid || !b.valid || std::abs(NormalOf(a).dot(NormalOf(b))) >= HalfRightAngle;
}

std::optional<int> SliceThatFollows(const LeadingSlice& start, const LeadingSlice& now,
                                    const FramePlane& followed, const SlicePlanes& planes, int shown) {
    if (!canLead(start, now, followed)) return std::nullopt;
    // At `start` the normal through the middle of the leading slice met the followed slice at the distance
    // `way`. At `now` the same distance leads to the point that the new slice has to contain.
    const Vec3 line = NormalOf(start.plane), normal = NormalOf(followed);
    const double way = (followed.position - start.middle).dot(normal) / line.dot(normal);
    return sliceAt(now.middle + line * way, followed, planes, shown);
}

std::optional<int> SliceAsFarOn(const LeadingSlice& start, const LeadingSlice& now,
                                const LeadingSlice& followed, const SlicePlanes& planes, int shown) {
    if (!canLead(start, now, followed.plane)) return std::nullopt;
    const Vec3 line = NormalOf(start.plane), normal = NormalOf(followed.plane);
    const double way = (now.middle - start.middle).dot(line);
    return sliceAt(followed.middle + normal * (line.dot(normal) < 0 ? -way : way), followed.plane, planes,
                   shown);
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
