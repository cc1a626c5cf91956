#pragma once

#include <memory>

#include "brdf/brdf_model.h"
#include "brdf/brdf_model_info.h"

namespace zel::brdf {

/// The model that a description asks for. Descriptions without a model are refused with a std::runtime_error
/// that names the reason.
std::unique_ptr<LambertBasedBrdfModel> createBrdfModelFromInfo(const BrdfModelInfo& info);

/// The same for all kinds but the two Gaussian ones. Of a Gaussian2 model this is the one that it stands in
/// for.
std::unique_ptr<LambertBasedBrdfModel> createBrdfModel(const BrdfModelInfo& info);

} // namespace zel::brdf
