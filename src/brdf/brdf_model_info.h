#pragma once

#include <cstdint>
#include <vector>

#include "base/model_enumerations.h"

namespace zel::brdf {

/// What a file tells of its reflectance model: all that the factory needs to make it.
struct BrdfModelInfo
{
    base::SpecularModelType model{};
    base::SpecularModelVariant variant{};
    bool isNormalized = true;
    bool isAnisotropic = false;
    base::AnisotropyVariant anisotropyVariant{};
    bool hasFresnel = false;
    base::FresnelVariant fresnelVariant{};
    int32_t numLobes = 1;

    bool hasEnergyCompensation = false;
    base::EnergyCompensationVariant specularCompensation{};
    base::EnergyCompensationVariant diffuseCompensation{};

    bool hasSheen = false;
    base::SheenModelType sheenType{};
    base::SheenModelVariant sheenVariant{};

    base::SpecularModelType originalModel{}; ///< the kind that a Gaussian2 model stands in for
    int32_t numGaussLobes = 0;
    int32_t numGaussParams = 0; ///< of each lobe
    std::vector<float> gaussThetaAngles{};
    std::vector<float> integralThetaAngles{};

    /// Whether both describe the same model: what a description doesn't use is not compared.
    bool operator==(const BrdfModelInfo& other) const;
};

/// The variant of the specular part, or of the diffuse one where the specular part has none. A warning is
/// logged when they differ.
base::EnergyCompensationVariant getEnergyCompensationVariant(const BrdfModelInfo& info);

} // namespace zel::brdf
