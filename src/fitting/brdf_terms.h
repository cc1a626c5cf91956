#pragma once

#include <span>

#include "brdf/brdf_model.h"
#include "fitting/fitting_data.h"
#include "fitting/sample_records.h"

namespace zel::fitting {

/// The directions of samples, ready for the model: one record for each light of each sample.
class PackedSamples
{
public:
    PackedSamples(const brdf::LambertBasedBrdfModel& model, const std::vector<BrdfSampleRecord>& samples,
                  const FittingData& data);

    size_t size() const { return ends_.size(); }
    std::span<const brdf::GeometryRecord> operator[](size_t sample) const
    {
        const size_t first = sample == 0 ? 0 : ends_[sample - 1];
        return {lights_.data() + first, ends_[sample] - first};
    }

private:
    std::vector<brdf::GeometryRecord> lights_;
    std::vector<size_t> ends_;
};

/// What a sample's reflectance is made of. It is linear in each of the colours, but for what a sheen takes
/// from the layers below.
struct BrdfTerms
{
    float diffuse = 0.0f;
    float specular = 0.0f;
    // With a sheen only.
    float shadedDiffuse = 0.0f;
    float shadedSpecular = 0.0f;
    float sheen = 0.0f;

    float reconstruct(float diffuseColor, float specularColor, float sheenColor) const
    {
        return diffuseColor * (diffuse + sheenColor * shadedDiffuse) +
               specularColor * (specular + sheenColor * shadedSpecular) + sheenColor * sheen;
    }
};

/// Throws std::runtime_error for terms that are negative or not finite.
BrdfTerms computeBrdfTerms(const brdf::LambertBasedBrdfModel& model,
                           std::span<const brdf::GeometryRecord> lights, const FittingData& data);

/// The diffuse term, and the specular one of each lobe with a weight of 1.
std::vector<float> computeLobeTerms(const brdf::LambertBasedBrdfModel& model,
                                    std::span<const brdf::GeometryRecord> lights, const FittingData& data);

} // namespace zel::fitting
