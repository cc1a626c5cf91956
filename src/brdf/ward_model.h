#pragma once

#include <memory>

#include "brdf/ward_lobe.h"

namespace zel::brdf {

/// `Variant` is one of Ward92, WardDuer06, WardVRay and WardBalanced10; `fresnel` None, Schlick or
/// SchlickNormalized.
template <class Variant>
std::unique_ptr<FittableBrdfModel> makeWardModel(RoughnessLayout layout, FresnelForm fresnel);

} // namespace zel::brdf
