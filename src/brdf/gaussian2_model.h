#pragma once

#include <memory>

#include "brdf/fittable_model.h"

namespace zel::brdf {

/// Reflects what `original` does, for materials that also carry a texture of Gauss lobes, of `numParameters`
/// channels.
std::unique_ptr<FittableBrdfModel> makeGaussian2Model(std::unique_ptr<FittableBrdfModel> original,
                                                      int numParameters);

} // namespace zel::brdf
