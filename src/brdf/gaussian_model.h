#pragma once

#include <memory>

#include "brdf/brdf_model_info.h"
#include "brdf/fittable_model.h"

namespace zel::brdf {

/// A sum of Gauss lobes around the mirrored view. The model's lobe parameters are `numParameters` values: for
/// every angle of the view a block with all lobes, each of them (x, y) of its centre beside the mirror
/// direction, angular width and weight, and what else the file holds of it.
std::unique_ptr<FittableBrdfModel> makeGaussianModel(const BrdfModelInfo& info, int numParameters);

} // namespace zel::brdf
