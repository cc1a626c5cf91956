#pragma once

#include <algorithm>

namespace zel::convert {

// Files may hold any value. These are the nearest ones that conversions can calculate with.

constexpr float kLowestF0 = 0.005f;

/// F0 as a divisor: some files leave it 0.
inline float limitF0(float f0)
{
    return std::max(f0, kLowestF0);
}

/// An index that a coat can have. Files also say 0 for a coat that bends no light, and a damaged texel must
/// not spoil the mean of all.
inline float limitIor(float ior)
{
    constexpr float kHighest = 10.0f; // nothing bends visible light more than half as much
    return ior > 1.0f && ior <= kHighest ? ior : 1.0f;
}

} // namespace zel::convert
