#pragma once

#include <iosfwd>
#include <optional>
#include <string>
#include <vector>

#include "brdf/vector3.h"
#include "fitting/delta_e_metric.h"

namespace zel::fitting {

/// The parameters of the texel that is fitted. Steps that know no colours use the scales in their place.
struct FittingData
{
    brdf::Vector3 normal{0.0f, 0.0f, 1.0f};
    float rotation = 0.0f; ///< of an anisotropic lobe
    Xyz diffuseColor{};
    Xyz specularColor{};
    Xyz sheenColor{};
    float diffuseScale = 0.0f;
    float specularScale = 0.0f;
    float sheenScale = 0.0f;
    std::vector<float> lobe;
    std::vector<float> fresnel; ///< F0; empty for models without a Fresnel factor
    std::vector<float> sheenLobe;

    float lowestRoughness = 0.0f; ///< that a fit of the lobe may reach
    float diffuseFactor = 1.0f;   ///< on the diffuse part, wherever the model is evaluated
    float error = 0.0f;           ///< of the last step that has told one

    std::ostream* dumpStream = nullptr; ///< where dump steps write to

    const float* fresnelOrNull() const { return fresnel.empty() ? nullptr : fresnel.data(); }
};

} // namespace zel::fitting
