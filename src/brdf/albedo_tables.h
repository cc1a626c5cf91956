#pragma once

#include <algorithm>
#include <cmath>

namespace zel::brdf {

// How much light the rough lobes reflect in all, from tools/generate_albedo_tables.cpp. The axes are
// sqrt(alpha), the cosine mu and F0, each from 0 to 1 over its entries.

extern const float kGgxAlbedo[32 * 32];                   ///< [sqrt(alpha)][mu]
extern const float kGgxAverageAlbedo[32];                 ///< [sqrt(alpha)]
extern const float kGgxAverageAlbedoWithFresnel[16 * 16]; ///< [F0][sqrt(alpha)]
extern const float kGgxAlbedoWithFresnel[16 * 16 * 16];   ///< [F0][sqrt(alpha)][mu]
extern const float kSheenAlbedo[16 * 16];                 ///< [roughness][mu]

/// Where an input falls between two entries of an axis.
struct AxisPosition
{
    int lower;
    int upper;
    float weight; ///< of the upper entry

    float mix(float atLower, float atUpper) const { return atLower + weight * (atUpper - atLower); }
};

/// The input is limited to 0 to 1 while it is still a float; NaN counts as 0.
inline AxisPosition axisPosition(float input, int size)
{
    const float scaled = (input > 0.0f ? std::min(input, 1.0f) : 0.0f) * static_cast<float>(size - 1);
    const int lower = static_cast<int>(scaled);
    return {lower, std::min(lower + 1, size - 1), scaled - static_cast<float>(lower)};
}

inline float lookupBilinear(const float* table, int columns, const AxisPosition& x, const AxisPosition& y)
{
    const float* lower = table + x.lower * columns;
    const float* upper = table + x.upper * columns;
    return x.mix(y.mix(lower[y.lower], lower[y.upper]), y.mix(upper[y.lower], upper[y.upper]));
}

/// The share that GGX reflects at `mu` when its facets are perfect mirrors.
inline float lookupTable32x32(float sqrtAlpha, float mu)
{
    return lookupBilinear(kGgxAlbedo, 32, axisPosition(sqrtAlpha, 32), axisPosition(mu, 32));
}

inline float lookupTable32(float sqrtAlpha)
{
    const AxisPosition x = axisPosition(sqrtAlpha, 32);
    return x.mix(kGgxAverageAlbedo[x.lower], kGgxAverageAlbedo[x.upper]);
}

inline float lookupTable16x16(float f0, float sqrtAlpha)
{
    return lookupBilinear(kGgxAverageAlbedoWithFresnel, 16, axisPosition(f0, 16),
                          axisPosition(sqrtAlpha, 16));
}

inline float lookupTable16x16x16(float f0, float sqrtAlpha, float mu)
{
    const AxisPosition x = axisPosition(f0, 16);
    const AxisPosition y = axisPosition(sqrtAlpha, 16);
    const AxisPosition z = axisPosition(mu, 16);
    return x.mix(lookupBilinear(kGgxAlbedoWithFresnel + x.lower * 256, 16, y, z),
                 lookupBilinear(kGgxAlbedoWithFresnel + x.upper * 256, 16, y, z));
}

/// Unlike the tables above, this one goes on beyond its edges with the fraction of the unlimited position.
inline float lookupCharlieSheenAlbedo(float roughness, float mu)
{
    const auto position = [](float input) {
        const float scaled = input * 15.0f;
        const float below = std::floor(scaled);
        const auto limited = [](float index) {
            return index > 0.0f ? static_cast<int>(std::min(index, 15.0f)) : 0;
        };
        return AxisPosition{limited(below), limited(below + 1.0f), scaled - below};
    };
    return lookupBilinear(kSheenAlbedo, 16, position(roughness), position(mu));
}

} // namespace zel::brdf
