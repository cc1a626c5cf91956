#pragma once

#include <algorithm>
#include <limits>
#include <span>

#include "brdf/brdf_model.h"

namespace zel::convert {

/// A coat that refracts widens the highlights of the base below it. To look the same without, the base gets
/// rougher: roughness r below the refractive index n becomes r (1 + (n - 1) slope). The slope is a parabola
/// over the roughness.
struct RoughnessSlopeMapping
{
    float minimum = 1.0f;
    float maximum = 1.0f;
    float quadratic = 0.0f;
    float linear = 0.0f;
    float lower = 0.0f; ///< the roughness with the smallest slope, which may be above the other
    float upper = 0.0f;
};

constexpr RoughnessSlopeMapping makeConstantSlopeMapping(float slope)
{
    return {.minimum = slope, .maximum = slope};
}

/// Through the slopes at two roughnesses and halfway between them, without leaving the range of the outer
/// two.
constexpr RoughnessSlopeMapping makeQuadraticSlopeMapping(const brdf::Bounds& roughness, float slopeAtLower,
                                                          float slopeAtMiddle, float slopeAtUpper)
{
    const float quadratic = -4.0f * (slopeAtMiddle - 0.5f * (slopeAtLower + slopeAtUpper));
    if (slopeAtUpper < slopeAtLower)
        return makeQuadraticSlopeMapping({roughness.upper, roughness.lower}, slopeAtUpper, slopeAtMiddle,
                                         slopeAtLower);
    return {slopeAtLower,    slopeAtUpper,   quadratic, slopeAtUpper - slopeAtLower - quadratic,
            roughness.lower, roughness.upper};
}

inline float evaluateSlopeMapping(const RoughnessSlopeMapping& mapping, float roughness)
{
    const float range = mapping.upper - mapping.lower;
    const float t =
        std::abs(range) <= std::numeric_limits<float>::min() ? 0.5f : (roughness - mapping.lower) / range;
    const float slope = (mapping.quadratic * t + mapping.linear) * t + mapping.minimum;
    return std::clamp(slope, mapping.minimum, mapping.maximum);
}

/// The mapping for a coat with these refractive indices over a base with these lobe parameters: the values of
/// all texels, or of a single one.
RoughnessSlopeMapping fitRoughnessSlopes(const brdf::LambertBasedBrdfModel& model,
                                         std::span<const float> iors, std::span<const float> lobes);

} // namespace zel::convert
