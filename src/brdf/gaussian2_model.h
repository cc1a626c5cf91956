#pragma once

#include <memory>

#include "brdf/brdf_model.h"

namespace zel::brdf {

/// Reflects what `original` does, for materials that also carry a texture of Gauss lobes, of `numParameters`
/// channels.
std::unique_ptr<LambertBasedBrdfModel> makeGaussian2Model(std::unique_ptr<LambertBasedBrdfModel> original,
                                                          int numParameters);

} // namespace zel::brdf
