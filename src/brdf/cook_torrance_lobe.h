#pragma once

#include <algorithm>
#include <cmath>

namespace zel::brdf {

// The two factors of a Cook-Torrance lobe, from cosines between the directions, the normal and the half
// vector between them.

/// How many Beckmann facets of slope m face along the half vector. A mirror has none that face another way
/// than its normal, and none of finite density there.
inline float beckmannDistribution(float sin2Half, float cos2Half, float m)
{
    const float spread = m * m * cos2Half;
    return spread > 0.0f ? std::exp(-sin2Half / spread) / (cos2Half * spread) : 0.0f;
}

/// The share of them that the sides of V-shaped grooves neither hide nor shade.
inline float grooveMasking(float cosHalf, float cosLight, float cosView, float cosViewHalf)
{
    return std::min(1.0f, 2.0f * cosHalf * std::min(cosLight, cosView) / std::max(0.0f, cosViewHalf));
}

} // namespace zel::brdf
