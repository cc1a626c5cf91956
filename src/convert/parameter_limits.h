#pragma once

#include <algorithm>

#include "brdf/clear_coat.h"

namespace zel::convert {

// Files may hold any value. These are the nearest ones that conversions can calculate with.

constexpr float kLowestF0 = 0.005f;

/// F0 as a divisor: some files leave it 0.
inline float limitF0(float f0)
{
    return std::max(f0, kLowestF0);
}

/// Conversions know no coat that bends light away from its normal.
inline float limitIor(float ior)
{
    return std::max(1.0f, brdf::getCoatIor(ior));
}

} // namespace zel::convert
