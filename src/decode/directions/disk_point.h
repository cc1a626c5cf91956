#pragma once

#include <cmath>

#include "brdf/vector3.h"

namespace zel::decode {

/// A direction above the surface as a point of the unit square, where the hemisphere is a disk: straight up
/// lies in its centre, the horizon on its rim, and angles between arcs stay what they are.
struct DiskPoint
{
    float u = 0.5f, v = 0.5f;
    bool operator==(const DiskPoint&) const = default;
};

inline DiskPoint projectToUnitDisk(const brdf::Vector3& direction)
{
    return {direction.x / (direction.z + 1.0f) * 0.5f + 0.5f,
            direction.y / (direction.z + 1.0f) * 0.5f + 0.5f};
}

/// Of the polar angle from the normal and the azimuth, in radians.
inline DiskPoint projectToUnitDisk(float theta, float phi)
{
    const float radius = std::tan(theta * 0.5f) * 0.5f;
    return {std::cos(phi) * radius + 0.5f, std::sin(phi) * radius + 0.5f};
}

} // namespace zel::decode
