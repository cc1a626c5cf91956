#pragma once

#include "decode/carpaint2/car_paint.h"
#include "decode/carpaint2/inner_directions.h"

namespace zel::decode::carpaint2 {

/// What the flakes add to the paint, in their own channels. The position is in units of a patch and counts
/// from the patches' own origin.
void evalFlakeBtf(const CarPaintFlakeData& flakes, const InnerDirections& directions, float u, float v,
                  float* color);

} // namespace zel::decode::carpaint2
