#pragma once

#include <cstdint>

#include <Imath/half.h>

namespace zel::base {

using half = Imath::half;

/// Exact, the payload of NaN included. Source and destination are separate, or the halves are those at the
/// end of the destination's own memory (`halvesAtEnd`): no half is overwritten before it is read.
void convertHalfToFloat(const half* source, float* destination, uint64_t count);

/// To the nearest half, ties to even; NaN stays NaN. Source and destination are separate, or the halves begin
/// where the floats begin.
void convertFloatToHalf(const float* source, half* destination, uint64_t count);

/// Where `count` halves have to lie in a block of `count` floats to be widened within it.
inline half* halvesAtEnd(float* floats, uint64_t count)
{
    return reinterpret_cast<half*>(floats + count) - count;
}

} // namespace zel::base
