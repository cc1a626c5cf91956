#pragma once

#include <cmath>

namespace zel::brdf {

// Smith's masking and shadowing G for GGX facets: the share of them that both directions see. Lobes need
// G / (4 * cosView * cosLight), whose inverse comes without any division. It takes each direction's cosine
// and spread: a2 * sin^2, a2 being the squared roughness along the direction. For anisotropic lobes the
// spread follows from the direction's tangent coordinates.

constexpr float smithSpread(float cosine, float a2)
{
    return a2 * (1.0f - cosine * cosine);
}

/// Either direction on its own.
struct GeometrySmithGGX
{
    static constexpr bool isHeightCorrelated = false;

    static float inverseGeometryTerm(float cosView, float cosLight, float spreadView, float spreadLight)
    {
        return (cosView + std::sqrt(cosView * cosView + spreadView)) *
               (cosLight + std::sqrt(cosLight * cosLight + spreadLight));
    }
    static float evalSeparable(float cosView, float cosLight, float a2View, float a2Light)
    {
        return 4.0f * cosView * cosLight /
               inverseGeometryTerm(cosView, cosLight, smithSpread(cosView, a2View),
                                   smithSpread(cosLight, a2Light));
    }
};

/// Facets deep in the surface are hidden from both directions at once.
struct GeometrySmithGGXHeightCorrelated
{
    static constexpr bool isHeightCorrelated = true;

    static float inverseGeometryTerm(float cosView, float cosLight, float spreadView, float spreadLight)
    {
        return 2.0f * (cosLight * std::sqrt(cosView * cosView + spreadView) +
                       cosView * std::sqrt(cosLight * cosLight + spreadLight));
    }
};

} // namespace zel::brdf
