#pragma once

#include "brdf/direction_pair.h"
#include "brdf/smith_masking.h"

namespace zel::brdf {

// The lobe of GGX facets, D * G / (4 * cosView): without Fresnel factor, times the cosine of the light.
// Roughness is alpha itself; its square enters the distribution.

/// cos 89.5 degrees. Nothing is reflected towards views this close to the horizon.
inline constexpr float kGrazingCosine = 0.008726535f;

/// Whether a lobe is too narrow for directions in single precision. It then reflects nothing.
constexpr bool isDegenerateGgx(float a2)
{
    return a2 <= 1e-18f;
}
constexpr bool isDegenerateGgx(float alphaX, float alphaY)
{
    return alphaX * alphaY <= 1.1920929e-7f;
}

template <class Masking>
inline float inverseGeometryTerm(const DirectionPair& pair, float a2)
{
    return Masking::inverseGeometryTerm(pair.cosView, pair.cosLight, smithSpread(pair.cosView, a2),
                                        smithSpread(pair.cosLight, a2));
}

template <class Masking>
inline float inverseGeometryTerm(const DirectionPair& pair, float alphaX, float alphaY)
{
    const auto spread = [=](float x, float y) { return alphaX * alphaX * x * x + alphaY * alphaY * y * y; };
    const TangentCoordinates& d = pair.tangent;
    return Masking::inverseGeometryTerm(pair.cosView, pair.cosLight, spread(d.viewX, d.viewY),
                                        spread(d.lightX, d.lightY));
}

template <class Masking>
inline float evaluateGgxLobe(const DirectionPair& pair, float a2)
{
    const float cos2 = std::min(pair.cosHalf * pair.cosHalf, 1.0f);
    const float t = cos2 * a2 + (1.0f - cos2);
    return pair.cosLight * a2 / (kPi * t * t * inverseGeometryTerm<Masking>(pair, a2));
}

template <class Masking>
inline float evaluateGgxLobe(const DirectionPair& pair, float alphaX, float alphaY)
{
    const float x = pair.tangent.halfX / alphaX;
    const float y = pair.tangent.halfY / alphaY;
    const float t = x * x + y * y + pair.cosHalf * pair.cosHalf;
    return pair.cosLight /
           (kPi * alphaX * alphaY * t * t * inverseGeometryTerm<Masking>(pair, alphaX, alphaY));
}

} // namespace zel::brdf
