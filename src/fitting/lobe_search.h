#pragma once

#include "brdf/fittable_model.h"
#include "fitting/fit_metric.h"
#include "fitting/fitting_data.h"

namespace zel::fitting {

/// Of all roughnesses and a few F0, the lobe with which an isotropic model comes closest to the brightness of
/// the samples, with both scales. It needs no start values, and dark materials no less than bright ones find
/// theirs. The model's specular colour holds F0, and each sample has one light.
FittingData searchLobe(const brdf::FittableBrdfModel& model, const FitMetric& metric,
                       const std::vector<BrdfSampleRecord>& samples);

} // namespace zel::fitting
