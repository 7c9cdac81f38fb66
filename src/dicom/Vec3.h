#pragma once

#include <cmath>

/// A point or direction in patient space, in millimetres. QVector3D holds floats, which are too coarse here.
struct Vec3 {
    double x = 0, y = 0, z = 0;

    bool operator==(const Vec3&) const = default;

    Vec3 operator+(const Vec3& v) const { return {x + v.x, y + v.y, z + v.z}; }
    Vec3 operator-(const Vec3& v) const { return {x - v.x, y - v.y, z - v.z}; }
    Vec3 operator-() const { return {-x, -y, -z}; }
    Vec3 operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
    Vec3 operator/(double divisor) const { return {x / divisor, y / divisor, z / divisor}; }

    double dot(const Vec3& v) const { return x * v.x + y * v.y + z * v.z; }
    Vec3 cross(const Vec3& v) const { return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x}; }
    double length() const { return std::sqrt(dot(*this)); }

    /// The zero vector stays zero.
    Vec3 normalized() const {
        const double n = length();
        return n > 0 ? *this / n : Vec3{};
    }
};

inline Vec3 operator*(double factor, const Vec3& v) {
    return v * factor;
}
