#include "fitting/brdf_terms.h"

#include <stdexcept>
#include <string>

namespace zel::fitting {

std::vector<brdf::GeometryRecord> packGeometryRecords(const brdf::LambertBasedBrdfModel& model,
                                                      const BrdfInputSamples& samples,
                                                      const FittingData& data)
{
    std::vector<brdf::GeometryRecord> records;
    records.reserve(samples.size());
    for (const BrdfSampleRecord& sample : samples)
        records.push_back(
            model.packGeometryRecord(data.normal, data.rotation, 1.0f, sample.light, sample.view));
    return records;
}

BrdfTerms computeBrdfTerms(const brdf::LambertBasedBrdfModel& model, const brdf::GeometryRecord& record,
                           const float* lobe, const float* fresnel)
{
    if (model.hasSheen())
        throw std::runtime_error("computeBrdfTerms() cannot be used when there is a sheen lobe!");

    BrdfTerms terms{record.pair.cosLight * brdf::kInversePi,
                    model.evaluateNormalizedSpecularLobe(record.pair, lobe)};
    // Where every channel has its own F0, the factor belongs to the colours.
    if (!model.hasColoredFresnel())
        terms.specular *= model.evaluateFresnel(std::max(0.0f, record.pair.cosViewHalf), 1.0f, fresnel);

    const auto check = [](float term, const char* name) {
        if (!std::isfinite(term) || term < 0.0f)
            throw std::runtime_error(std::string("BRDF evaluation returned ") +
                                     (term < 0.0f ? "negative " : "non-finite ") + name + " term");
    };
    check(terms.diffuse, "diffuse");
    check(terms.specular, "specular");
    return terms;
}

} // namespace zel::fitting
