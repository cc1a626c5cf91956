#pragma once

#include <array>

#include "decode/carpaint2/car_paint.h"
#include "decode/carpaint2/inner_directions.h"

namespace zel::decode::carpaint2 {

/// The texels of up to four patches that show at a place of the surface.
struct FlakeTexels
{
    struct Share
    {
        const base::half* values;
        float weight;
    };
    std::array<Share, 4> shares;
    size_t count = 0;
};
/// The position is in units of a patch and counts from the patches' own origin.
FlakeTexels findFlakeTexels(const CarPaintFlakeData& flakes, const InnerDirections& directions, float u,
                            float v);

/// What the flakes add to the paint, in their own channels. Decoders pass their number as a constant where it
/// is a usual one.
template <class Count>
inline void evalFlakeBtf(const CarPaintFlakeData& flakes, const InnerDirections& directions, float u, float v,
                         float* color, Count numChannels)
{
    const FlakeTexels texels = findFlakeTexels(flakes, directions, u, v);
    for (uint64_t k = 0; k < numChannels; ++k)
        color[k] = 0.0f;
    for (size_t i = 0; i < texels.count; ++i)
        for (uint64_t k = 0; k < numChannels; ++k)
            color[k] += texels.shares[i].weight * texels.shares[i].values[k];
}

} // namespace zel::decode::carpaint2
