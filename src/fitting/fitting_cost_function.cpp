#include "fitting/fitting_cost_function.h"

namespace zel::fitting {

FittingCostFunction::FittingCostFunction(const brdf::LambertBasedBrdfModel& model,
                                         const BrdfInputSamples& samples, const FittingData& data)
    : model_(model), directions_(model, samples.brightnesses(), data),
      roughnessRange_(samples.majorityFlag() ? 1 : 0)
{
    targets_.reserve(samples.brightnesses().size());
    for (const BrdfSampleRecord& sample : samples.brightnesses())
        targets_.push_back({lightness(sample.channels.front()), sample.weight});
}

float* FittingCostFunction::evaluateSamples(float diffuse, float specular, const float* lobe,
                                            const float* fresnel, float weight, float* out) const
{
    for (size_t i = 0; i < targets_.size(); ++i) {
        float brightness = 0.0f;
        for (const brdf::GeometryRecord& light : directions_[i])
            brightness += model_.evaluateGeometryRecord(diffuse, specular, lobe, fresnel, light);
        *out++ = weight * targets_[i].weight * (lightness(brightness) - targets_[i].lightness);
    }
    return out;
}

} // namespace zel::fitting
