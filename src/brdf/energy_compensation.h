#pragma once

#include <algorithm>

#include "base/model_enumerations.h"

namespace zel::brdf {

// A microfacet lobe counts only light that leaves after its first reflection. Energy-preserving models add
// the rest, and give the diffuse part what the whole lobe lets through. Roughness is alpha, for anisotropic
// lobes the root of the product.

/// The light that leaves a rough surface after further reflections, times the cosine of the light.
struct MultipleScattering
{
    float lobe = 0.0f; ///< for facets that are perfect mirrors
    float averageAlbedo = 1.0f;

    float operator()(float f0, float specularAmount) const
    {
        const float fresnel = std::min(1.0f, (0.952381f * f0 + 0.047619f) * specularAmount);
        const float kept = 1.0f - fresnel * (1.0f - averageAlbedo);
        const float reflected = lobe * fresnel * fresnel * averageAlbedo / kept;
        return kept < 1e-5f ? 0.0f : reflected;
    }
};

MultipleScattering evaluateMultipleScattering(base::EnergyCompensationVariant variant, float cosLight,
                                              float cosView, float alpha);

/// The factor for the diffuse part below the lobe.
float evaluateDiffuseShare(base::EnergyCompensationVariant variant, float cosLight, float cosView,
                           float alpha, float f0);

} // namespace zel::brdf
