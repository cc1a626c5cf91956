#include "fitting/fitting_cost_function.h"

#include "fitting/brdf_terms.h"

namespace zel::fitting {

FittingCostFunction::FittingCostFunction(const brdf::LambertBasedBrdfModel& model,
                                         const BrdfInputSamples& samples, const FittingData& data)
    : model_(model), records_(packGeometryRecords(model, samples, data))
{
    lightness_.reserve(samples.size());
    for (const BrdfSampleRecord& sample : samples)
        lightness_.push_back(lightness(meanOfChannels(sample.color)));
}

float* FittingCostFunction::evaluateSamples(float diffuse, float specular, const float* lobe,
                                            const float* fresnel, float weight, float* out) const
{
    for (size_t i = 0; i < records_.size(); ++i) {
        const float brightness = model_.evaluateGeometryRecord(diffuse, specular, lobe, fresnel, records_[i]);
        *out++ = weight * (lightness(brightness) - lightness_[i]);
    }
    return out;
}

} // namespace zel::fitting
