#pragma once

#include "brdf/bounded_parameters.h"

namespace zel::brdf {

// The lobe of cloth, whose fibres stand up and catch light at grazing angles. Its one parameter is a
// roughness.

inline constexpr Bounds kSheenRoughness{0.07f, 1.0f};

struct SheenLobe
{
    float value = 0.0f;  ///< times the cosine of the light
    float albedo = 0.0f; ///< the share that a white sheen takes from the layers below
};

/// For the cosines of light, view and half vector with the normal.
SheenLobe evaluateCharlieSheen(float cosLight, float cosView, float cosHalf, float roughness);

} // namespace zel::brdf
