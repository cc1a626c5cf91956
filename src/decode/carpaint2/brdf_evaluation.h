#pragma once

#include <numbers>

#include "base/image_resampling.h"
#include "decode/carpaint2/car_paint.h"
#include "decode/carpaint2/inner_directions.h"

namespace zel::decode::carpaint2 {

// The grey reflectance of each model, times the cosine of the light.

float evalCpa2CookTorrance(const CarPaintBRDF& paint, const InnerDirections& directions);
float evalCpa2Ggx(const CarPaintBRDF& paint, const InnerDirections& directions);

/// The entries of the colour table between which an angle lies. Each has its value in its middle, and the
/// outermost ones go on to the edges.
inline base::TexelPair entriesAround(float theta, int64_t numEntries)
{
    constexpr float kHalfPi = std::numbers::pi_v<float> / 2.0f;
    const float position = std::clamp(theta / kHalfPi * static_cast<float>(numEntries) - 0.5f, 0.0f,
                                      static_cast<float>(numEntries - 1));
    const auto entry = static_cast<int64_t>(position);
    return {entry, std::min(entry + 1, numEntries - 1), position - static_cast<float>(entry)};
}

/// The paint's colour without its flakes, in the colour table's own channels. Decoders pass their number as a
/// constant where it is a usual one.
template <class Count>
inline void evalCpa2Brdf(const CarPaintBRDF& paint, const InnerDirections& directions, float scale,
                         float* color, Count numChannels)
{
    // First, since the colour then stays in registers.
    const float value = paint.model == CarPaintBRDF::Model::GGX ? evalCpa2Ggx(paint, directions)
                                                                : evalCpa2CookTorrance(paint, directions);
    const float factor = value * directions.transmitted * scale;

    const CarPaintBRDF::ColorTable& table = paint.colorTable;
    blendTexels(table, entriesAround(directions.thetaF, table.width()),
                entriesAround(directions.thetaI, table.height()), 0, color, numChannels);
    for (uint64_t k = 0; k < numChannels; ++k)
        color[k] *= factor;
}

} // namespace zel::decode::carpaint2
