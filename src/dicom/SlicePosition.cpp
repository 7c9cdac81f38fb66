/*
 * Projects the position onto the plane's normal and lets the normal's strongest component decide
 * the sign.
 */
#include "dicom/SlicePosition.h"

#include <algorithm>
#include <array>

double SlicePositionOf(const Vec3& row, const Vec3& column, const Vec3& position) {
    const Vec3 normal = row.cross(column);
    // With normal (1, 0, 0) the strongest is -1, so x = 30 gives -30.
    const std::array<double, 3> along{-normal.x, normal.y, normal.z};
    const double strongest = *std::max_element(along.begin(), along.end(),
                                               [](double a, double b) { return std::abs(a) < std::abs(b); });
    return strongest < 0 ? -normal.dot(position) : normal.dot(position);
}
