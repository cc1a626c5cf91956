#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace zel::brdf {

// What optimizers need to know of model parameters: the ranges they stay in, the variables in which a fit
// moves, priors that prefer plausible values, and the price of leaving a range.

struct Bounds
{
    float lower;
    float upper;

    /// NaN passes through, infinities go to the bounds.
    float limit(float value) const { return std::clamp(value, lower, upper); }
    float width() const { return upper - lower; }
};

/// How transformBoundedParameter brings a free variable into its bounds. The numbers are the modes of
/// callers.
enum class BoundMapping { Limit = 0, Reflect = 2, Smooth = 3, Quadratic = 4, Periodic = 5 };

/// Maps a free variable into [lower, upper], where a bound may be infinite. Quadratic needs finite bounds and
/// throws std::runtime_error "Not implemented!" otherwise.
float transformBoundedParameter(float x, float lower, float upper, BoundMapping mapping);

/// 0 inside the bounds. Outside it rises steeply, up to a distance of twice the range; so an empty range
/// costs nothing.
inline float outOfBoundsPenalty(float x, const Bounds& bounds)
{
    const float distance = std::max(bounds.lower - x, x - bounds.upper);
    if (!(distance > 0.0f))
        return 0.0f;
    return std::expm1(std::min(distance, std::clamp(2.0f * bounds.width(), 0.0f, 3.0f))) * 10000.0f;
}

// Roughness. Fits pick one of three ranges by number.

inline constexpr Bounds kRoughnessRanges[] = {{0.003f, 0.6f}, {0.095f, 0.35f}, {0.003f, 0.6f}};

/// Fits move in 0.1 / roughness, in which equal steps change a lobe equally much.
inline float roughnessToVariable(float roughness)
{
    return 0.1f / roughness;
}
constexpr Bounds variableBounds(const Bounds& roughness)
{
    return {0.1f / roughness.upper, 0.1f / roughness.lower};
}
inline float roughnessFromVariable(float x, const Bounds& roughness)
{
    return 0.1f / variableBounds(roughness).limit(x);
}

/// `lowest` raises the lower end of the range.
inline float roughnessVariablePenalty(float x, const Bounds& roughness, float lowest)
{
    return outOfBoundsPenalty(x, variableBounds({std::max(roughness.lower, lowest), roughness.upper}));
}

/// Gloss runs from 0, the roughest, to 1, the smoothest of the range.
inline float glossToRoughness(float gloss, const Bounds& roughness)
{
    const float g = std::clamp(gloss, 0.0f, 1.0f);
    return (1.0f - g) * roughness.upper + g * roughness.lower;
}
inline float roughnessToGloss(float value, const Bounds& roughness)
{
    return std::clamp((value - roughness.upper) / (roughness.lower - roughness.upper), 0.0f, 1.0f);
}

/// The square of the angle whose squared sine is the roughness, a measure of how wide a lobe looks.
inline float squaredRoughnessAngle(float roughness)
{
    const float angle = std::asin(std::sqrt(std::clamp(roughness, 0.0f, 1.0f)));
    return angle * angle;
}

/// Grows for lobes that are anisotropic, very smooth, or rougher than `steepFrom`.
inline float roughnessPrior(float x, float y, const Bounds& range, float steepFrom)
{
    const auto square = [](float v) { return v * v; };
    const auto rough = [&](float v) { return v > steepFrom ? square(10.0f * (v - steepFrom)) : 0.0f; };
    const float low = std::min(x, y);
    const float high = std::max(x, y);
    return 0.01f * std::max(0.99f * high - low, 0.0f) / (0.99f * range.upper - range.lower) +
           0.001f * (range.upper - low) / range.width() + 0.01f * square(std::max(high / low - 6.0f, 0.0f)) +
           0.25f * (rough(low) + rough(high));
}

// Fresnel: fits move in p, where F0 = 1 at p = 0 and smaller F0 lie further out.

inline float fresnelToVariable(float f0)
{
    return std::pow(1.0108784f / (f0 + 0.010878444f), 1.1111112f) - 1.0f;
}
inline float fresnelFromVariable(float p)
{
    return 1.0108784f / std::pow(1.0f + p, 0.9f) - 0.010878444f;
}

} // namespace zel::brdf
