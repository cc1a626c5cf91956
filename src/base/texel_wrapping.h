#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace zel::base {

/// Where a texture coordinate falls within one period, from 0 to 1. Hosts pass anything: NaN, infinity and
/// what is too large to have a fraction count as 0. No coordinate reaches an integer cast unless it fits.
inline double wrapTextureCoordinate(double coordinate)
{
    if (!(std::abs(coordinate) < 0x1p52))
        return 0.0;
    const double fraction = coordinate - static_cast<double>(static_cast<int64_t>(coordinate));
    return fraction < 0.0 ? fraction + 1.0 : fraction;
}

/// The texel at a wrapped coordinate of a texture with at least one.
inline uint64_t texelAt(double wrapped, int64_t size)
{
    return std::min(static_cast<int64_t>(wrapped * static_cast<double>(size)), size - 1);
}

} // namespace zel::base
