/*
 * Small vector arithmetic on pairs of doubles.
 */
#pragma once

#include <array>
#include <cmath>

namespace zel::decode {

using PlanePoint = std::array<double, 2>;

constexpr PlanePoint operator-(const PlanePoint& a, const PlanePoint& b)
{
    return {a[0] - b[0], a[1] - b[1]};
}

// Positive if `b` is counterclockwise from `a`: (1, 0) and (0, 1) give 1.
constexpr double crossProduct(const PlanePoint& a, const PlanePoint& b)
{
    return a[0] * b[1] - a[1] * b[0];
}

inline double lengthOf(const PlanePoint& a)
{
    return std::sqrt(a[0] * a[0] + a[1] * a[1]);
}

} // namespace zel::decode
