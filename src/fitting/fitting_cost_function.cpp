/*
 * Turns model parameters into one weighted residual for each brightness sample. Directions and
 * seen values are built from the same list, so index i means the same sample in both.
 */
#include "fitting/fitting_cost_function.h"

namespace zel::fitting {

FittingCostFunction::FittingCostFunction(const brdf::FittableBrdfModel& model, const FitMetric& metric,
                                         const BrdfInputSamples& samples, const FittingData& data)
    : model_(model), metric_(metric), directions_(model, samples.brightnesses(), data),
      seen_(metric, samples.brightnesses()), roughnessRange_(samples.majorityFlag() ? 1 : 0)
{
}

// First fills `out` with the sums over each sample's lights, then replaces these by residuals. It
// needs room for a float per sample; the answer lets a next call write on behind.
float* FittingCostFunction::evaluateSamples(float diffuse, float specular, const float* lobe,
                                            const float* fresnel, float weight, float* out) const
{
    for (size_t i = 0; i < seen_.size(); ++i) {
        out[i] = 0.0f;
        for (const brdf::GeometryRecord& light : directions_[i])
            out[i] += model_.evaluateGeometryRecord(diffuse, specular, lobe, fresnel, light);
    }
    // In the loop above, model and metric would wait for each other.
    for (size_t i = 0; i < seen_.size(); ++i)
        out[i] = weight * metric_.computeChannelResidual(seen_[i], 0, out[i]);
    return out + seen_.size();
}

} // namespace zel::fitting
