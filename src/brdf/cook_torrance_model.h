#pragma once

#include <memory>

#include "brdf/fittable_model.h"

namespace zel::brdf {

/// `fresnel` is Dielectric, LimitedSchlick or LimitedSchlickNormalized. Anisotropic models hold parameters,
/// but evaluating them throws a std::runtime_error.
std::unique_ptr<FittableBrdfModel> makeCookTorranceModel(bool isAnisotropic, FresnelForm fresnel);

} // namespace zel::brdf
