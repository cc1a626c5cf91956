#pragma once

#include "brdf/brdf_model.h"
#include "fitting/fitting_data.h"
#include "fitting/samples.h"

namespace zel::fitting {

// The steps of a fit, in their order. Each improves the parameters that it names and keeps the others.

/// The lobe parameters and both scales, from the brightness of the samples.
void fitSpecularLobe(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                     FittingData& data);
/// F0 and both scales: the best of a few values of F0.
void fitLinearCoefficients(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                           FittingData& data);
/// F0 alone, starting from where it is.
void fitFresnel(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples, FittingData& data);
/// Both colours. They stay as they are where the samples don't tell them.
void fitColors(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples, FittingData& data);

/// How far the colours of model and samples are apart: 0 when they agree.
float computeFittingError(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                          const FittingData& data);

/// All steps. `data` holds the start values, and then the result.
float fitSingleBrdf(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                    FittingData& data);

} // namespace zel::fitting
