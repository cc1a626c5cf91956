#pragma once

#include <memory>

#include "brdf/fittable_model.h"

namespace zel::brdf {

struct GgxOptions
{
    bool isAnisotropic = false;
    bool isHeightCorrelated = false; ///< the variant "Ross2005"
    FresnelForm fresnel = FresnelForm::Schlick;
    base::EnergyCompensationVariant compensation{}; ///< empty for models that don't preserve energy
    int numLobes = 1; ///< more than one lobe goes without compensation and sheen
    bool hasSheen = false;
};

std::unique_ptr<FittableBrdfModel> makeGgxModel(const GgxOptions& options);

} // namespace zel::brdf
