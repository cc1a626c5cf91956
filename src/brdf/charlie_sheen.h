#pragma once

#include <cstdint>

#include "brdf/bounded_parameters.h"

namespace zel::brdf {

// The lobe of cloth: fibres that stand up and catch light at grazing angles. Its one parameter is a
// roughness.

inline constexpr Bounds kSheenRoughness{0.07f, 1.0f};

struct SheenLobe
{
    float value = 0.0f;  ///< times the cosine of the light
    float albedo = 0.0f; ///< the share that a white sheen takes from the layers below
};

/// For the cosines of light, view and half vector with the normal.
SheenLobe evaluateCharlieSheen(float cosLight, float cosView, float cosHalf, float roughness);

/// Smith's Lambda of the lobe, for the cosine of a direction.
float charlieSheenLambda(float cosine, float roughness);

/// What a sheen of this colour leaves to the layers below.
inline float getSheenAlbedoScaling(const float* color, uint64_t numChannels, float albedo)
{
    float strongest = 0.0f;
    for (uint64_t c = 0; c < numChannels; ++c)
        strongest = std::max(strongest, color[c]);
    return 1.0f - std::min(strongest, 1.0f) * albedo;
}

} // namespace zel::brdf
