#include "viewer/reading/SliceMath.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Cosines of the largest angles between neighbours (85 degrees), slices through one spine (60), and
// comparable planes (45).
constexpr double neighbours = 0.08716, oneSpine = 0.49999, comparable = 0.70710;
constexpr double samePlace = 0.01;  // mm

// The cosine of the angle between two planes. 0 when one of them is not known.
double cosine(const FramePlane& a, const FramePlane& b) {
    return std::abs(NormalOf(a).dot(NormalOf(b)));
}

}  // namespace

Vec3 NormalOf(const FramePlane& plane) {
    return plane.valid ? plane.row.cross(plane.column).normalized() : Vec3{};
}

double DistanceOf(const Vec3& point, const FramePlane& plane) {
    return std::abs((point - plane.position).dot(NormalOf(plane)));
}

FramePlane StraightestNear(int image, const SlicePlanes& planes) {
    if (image < 0 || image >= int(planes.size())) return {};
    const FramePlane* straightest = &planes[size_t(image)];
    const Vec3 own = NormalOf(*straightest);
    double most = 0;  // cosine of the angle to an axis of the patient
    for (const FramePlane& plane : planes) {
        const Vec3 normal = NormalOf(plane);
        const double straight = std::max({std::abs(normal.x), std::abs(normal.y), std::abs(normal.z)});
        if (straight <= most || std::abs(normal.dot(own)) < oneSpine) continue;
        most = straight;
        straightest = &plane;
    }
    return *straightest;
}

bool AreComparable(const FramePlane& a, const FramePlane& b) {
    return cosine(a, b) >= comparable;
}

double ReachOf(const SlicePlanes& planes) {
    const int last = int(planes.size()) - 1;
    if (!AreComparable(StraightestNear(0, planes), StraightestNear(last, planes))) return 0;
    return DistanceOf(planes.back().position, planes.front());
}

std::optional<int> SliceAt(const Level& level, const SlicePlanes& planes, int shown) {
    const FramePlane own = StraightestNear(shown, planes);
    if (!AreComparable(level.plane, own)) return std::nullopt;
    std::vector<double> distances;
    for (const FramePlane& plane : planes)
        distances.push_back(cosine(plane, own) >= oneSpine ? DistanceOf(level.middle, plane)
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
    if (!AreComparable(from.plane, to.plane) || !AreComparable(to.plane, level.plane)) return false;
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
        bool counts = !stopped && (last || cosine(plane, planes[size_t(index) + 1]) > neighbours);
        // A slice at the very end that does not fit is a localizer, so this slice is the last of the series.
        if (!counts && !stopped && !last && index >= count - 3) {
            stopped = true;
            counts = true;
        }
        if (!counts) continue;
        const double distance = DistanceOf(point, plane);
        if (!nearest || distance < nearest->distance) nearest = {index, distance};
    }
    return nearest;
}
