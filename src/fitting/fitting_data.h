#pragma once

#include <iosfwd>
#include <string>
#include <vector>

#include "brdf/vector3.h"

namespace zel::fitting {

/// The parameters of steps that know no colours: they use the scales in their place.
struct BrdfInputParameters
{
    float diffuseScale = 0.0f;
    float specularScale = 0.0f;
    std::vector<float> lobe = {};
    std::vector<float> fresnel = {}; ///< F0; empty for models without a Fresnel factor
    float rotation = 0.0f;           ///< of an anisotropic lobe

    const float* fresnelOrNull() const { return fresnel.empty() ? nullptr : fresnel.data(); }
};

/// All parameters of the texel that is fitted. Colours have as many channels as the samples.
struct FittingData : BrdfInputParameters
{
    brdf::Vector3 normal{0.0f, 0.0f, 1.0f};
    std::vector<float> diffuseColor;
    std::vector<float> specularColor;
    std::vector<float> sheenColor; ///< as sheenLobe, empty for models without a sheen
    std::vector<float> sheenLobe;
    float sheenScale = 0.0f;

    // Of a coat above. No step changes it: samples are those that were seen inside.
    brdf::Vector3 clearCoatNormal{0.0f, 0.0f, 1.0f};
    float clearCoatIor = 1.0f;

    float lowestRoughness = 0.0f; ///< that a fit of the lobe may reach
    std::vector<float> auxiliary; ///< for steps of the caller
    float diffuseFactor = 1.0f;   ///< on the diffuse part, wherever the model is evaluated
    float error = 0.0f;           ///< of the last step that has told one

    std::string name;                   ///< of the fit, while its steps are written to a file
    std::ostream* dumpStream = nullptr; ///< where dump steps write to
};

} // namespace zel::fitting
