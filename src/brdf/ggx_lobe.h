#pragma once

#include "brdf/direction_pair.h"
#include "brdf/smith_masking.h"

namespace zel::brdf {

// The lobes of GGX facets, D * G / (4 * cosView): without Fresnel factor, times the cosine of the light.
// Roughness is alpha itself; its square enters the distribution. A lobe too narrow for directions in single
// precision reflects nothing.

/// cos 89.5 degrees. Nothing is reflected towards views this close to the horizon.
inline constexpr float kGrazingCosine = 0.008726535f;

/// One parameter, alpha.
template <class Masking>
struct IsotropicGgxLobe
{
    static constexpr bool isHeightCorrelated = Masking::isHeightCorrelated;
    static constexpr int numRoughnesses = 1;

    static float getMeanAlpha(const float* alpha) { return alpha[0]; }

    static float inverseGeometryTerm(const DirectionPair& pair, const float* alpha)
    {
        const float a2 = alpha[0] * alpha[0];
        return Masking::inverseGeometryTerm(pair.cosView, pair.cosLight, smithSpread(pair.cosView, a2),
                                            smithSpread(pair.cosLight, a2));
    }

    static float evaluate(const DirectionPair& pair, const float* alpha)
    {
        const float a2 = alpha[0] * alpha[0];
        if (a2 <= 1e-18f)
            return 0.0f;
        // From the half vector as long as it comes, so that nothing waits for its normalisation.
        const float along = pair.cosLight + pair.cosView;
        const Vector3 across = pair.light + pair.view - along * pair.normal;
        const float t = along * along * a2 + dotVector3(across, across);
        const float length2 = pair.halfLength2;
        return pair.cosLight * a2 * length2 * length2 / (kPi * t * t * inverseGeometryTerm(pair, alpha));
    }
};

/// Two parameters, alpha along each tangent axis.
template <class Masking>
struct AnisotropicGgxLobe
{
    static constexpr bool isHeightCorrelated = Masking::isHeightCorrelated;
    static constexpr int numRoughnesses = 2;

    /// Their signs don't count, as in the lobe.
    static float getMeanAlpha(const float* alpha) { return std::sqrt(std::abs(alpha[0] * alpha[1])); }

    static float inverseGeometryTerm(const DirectionPair& pair, const float* alpha)
    {
        const auto spread = [alpha](float x, float y) {
            return alpha[0] * alpha[0] * x * x + alpha[1] * alpha[1] * y * y;
        };
        const TangentCoordinates& d = pair.tangent;
        return Masking::inverseGeometryTerm(pair.cosView, pair.cosLight, spread(d.viewX, d.viewY),
                                            spread(d.lightX, d.lightY));
    }

    static float evaluate(const DirectionPair& pair, const float* alpha)
    {
        const float a2 = alpha[0] * alpha[1];
        if (a2 <= 1.1920929e-7f)
            return 0.0f;
        const float x = pair.tangent.halfX / alpha[0];
        const float y = pair.tangent.halfY / alpha[1];
        const float t = x * x + y * y + pair.cosHalf * pair.cosHalf;
        return pair.cosLight / (kPi * a2 * t * t * inverseGeometryTerm(pair, alpha));
    }
};

} // namespace zel::brdf
