#pragma once

#include "brdf/brdf_model_info.h"
#include "brdf/fittable_model.h"

namespace zel::fitting {

// Reflectance models by number, as fits ask for them.

/// An isotropic GGX lobe whose specular colour holds F0, and one whose colour doesn't.
inline constexpr int32_t kNormalizedGgxPreset = 47;
inline constexpr int32_t kGgxPreset = 45;

/// Throws std::runtime_error "invalid BRDF model" for other numbers than 0 to 54 and 59 to 70. Some name
/// models that don't exist: only Cook-Torrance and GGX lobes have a Fresnel factor.
brdf::BrdfModelInfo brdfModelInfoFromPreset(int32_t id);
std::unique_ptr<brdf::FittableBrdfModel> makeModelFromPreset(int32_t id);

} // namespace zel::fitting
