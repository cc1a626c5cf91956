#pragma once

#include <cmath>
#include <numbers>

#include <Eigen/Core>

#include "brdf/vector3.h"

namespace zel::measurement {

/// A unit vector that points away from the sample, with z along its normal. Angles are in degrees wherever
/// nothing else is said, and lengths in millimetres.
using Direction = Eigen::Vector3d;

// What reflectance models take.
inline brdf::Vector3 toVector3(const Direction& direction)
{
    const Eigen::Vector3f v = direction.cast<float>();
    return {v.x(), v.y(), v.z()};
}

constexpr double toRadians(double degrees)
{
    return degrees * (std::numbers::pi / 180);
}
constexpr double toDegrees(double radians)
{
    return radians * (180 / std::numbers::pi);
}

/// Straight up for the polar angle 0; towards x for the azimuth 0.
inline Direction makeDirection(double polarAngle, double azimuth)
{
    const double theta = toRadians(polarAngle), phi = toRadians(azimuth);
    return {std::sin(theta) * std::cos(phi), std::sin(theta) * std::sin(phi), std::cos(theta)};
}

/// The angle to the normal. It stays exact near 0, where the arc cosine of z loses half of its digits.
inline double getPolarAngle(const Direction& direction)
{
    return toDegrees(std::atan2(std::hypot(direction.x(), direction.y()), direction.z()));
}

/// The direction into which a smooth sample reflects light from there.
inline Direction mirrorAboutNormal(const Direction& direction)
{
    return {-direction.x(), -direction.y(), direction.z()};
}

} // namespace zel::measurement
