/*
 * Sums up, over the lights of a sample, what its reflectance is made of before colours are
 * applied. PackedSamples first turns directions and weights into records for the model, using the
 * normal and rotation of the fit. The two functions then add up the weighted diffuse and specular
 * parts of these records, either for the lobe as a whole or for each lobe alone. Both share the
 * same Fresnel rule.
 */
#include "fitting/brdf_terms.h"

#include <stdexcept>
#include <string>

namespace zel::fitting {
namespace {

/// The lobe with its Fresnel factor.
float evaluateFresnelTerm(const brdf::LambertBasedBrdfModel& model, const brdf::DirectionPair& pair,
                          const float* lobe, const float* fresnel)
{
    const float specular = model.evaluateNormalizedSpecularLobe(pair, lobe);
    // Where every channel has its own F0, the factor belongs to the colours.
    if (model.hasColoredFresnel() || !fresnel || fresnel[0] >= 1.0f)
        return specular;
    // Reached only with an F0 below 1 that all channels share. A half vector below the horizon
    // counts as grazing, with a cosine of 0.
    return specular * model.evaluateFresnel(std::max(0.0f, pair.cosViewHalf), 1.0f, fresnel);
}

void checkFinite(float term, const char* name)
{
    if (!std::isfinite(term))
        throw std::runtime_error(std::string("BRDF evaluation returned non-finite ") + name);
}

void checkSign(float term, const char* name)
{
    // NaN is not below zero and would pass here, which is why computeBrdfTerms calls checkFinite
    // first.
    if (term < 0.0f)
        throw std::runtime_error(std::string("BRDF evaluation returned negative ") + name);
}

} // namespace

PackedSamples::PackedSamples(const brdf::LambertBasedBrdfModel& model,
                             const std::vector<BrdfSampleRecord>& samples, const FittingData& data)
{
    // One light per sample is only a first guess; the list grows for samples with more.
    ends_.reserve(samples.size());
    lights_.reserve(samples.size());
    for (const BrdfSampleRecord& sample : samples) {
        for (const auto& [direction, weight] : sample.lights)
            lights_.push_back(
                model.packGeometryRecord(data.normal, data.rotation, weight, direction, sample.view));
        // Each sample ends where the next one starts. Samples with 2, 0 and 3 lights give the ends
        // 2, 2 and 5, so the second one is an empty range.
        ends_.push_back(lights_.size());
    }
}

BrdfTerms computeBrdfTerms(const brdf::LambertBasedBrdfModel& model,
                           std::span<const brdf::GeometryRecord> lights, const FittingData& data)
{
    // The sheen lobe is evaluated for each light below, so a model with sheen needs its parameters
    // before the loop.
    if (model.hasSheen() && data.sheenLobe.empty())
        throw std::runtime_error("Brdf must have sheen lobe.");

    BrdfTerms terms;
    for (const auto& [pair, weight] : lights) {
        const float diffuse = pair.cosLight * brdf::kInversePi * weight;
        const float specular =
            evaluateFresnelTerm(model, pair, data.lobe.data(), data.fresnelOrNull()) * weight;
        const brdf::SheenLobe sheen = model.evaluateSheenLobe(pair, data.sheenLobe.data());
        terms.diffuse += diffuse;
        terms.specular += specular;
        // Subtracted, as this is what the sheen takes away. The shaded terms are therefore
        // normally zero or negative, and below they are checked for being finite but not for their
        // sign.
        terms.shadedDiffuse -= sheen.albedo * diffuse;
        terms.shadedSpecular -= sheen.albedo * specular;
        terms.sheen += sheen.value * weight;
    }
    terms.diffuse *= data.diffuseFactor;

    checkFinite(terms.diffuse, "diffuse term");
    checkFinite(terms.shadedDiffuse, "diffuse term (weighted by sheen directional albedo)");
    checkFinite(terms.specular, "specular term");
    checkFinite(terms.shadedSpecular, "specular term (weighted by sheen directional albedo)");
    checkFinite(terms.sheen, "sheen term");
    checkSign(terms.diffuse, "diffuse term");
    checkSign(terms.specular, "specular term");
    checkSign(terms.sheen, "sheen term");
    return terms;
}

std::vector<float> computeLobeTerms(const brdf::LambertBasedBrdfModel& model,
                                    std::span<const brdf::GeometryRecord> lights, const FittingData& data)
{
    const int numLobes = model.getNumLobes();
    const int stride = model.isAnisotropic() ? 3 : 2; // the roughness, and then the lobe's weight
    // The diffuse term is at 0 and lobe i at 1 + i.
    std::vector<float> terms(1 + numLobes);
    for (const auto& [pair, weight] : lights) {
        terms[0] += pair.cosLight * brdf::kInversePi * weight;
        for (int i = 0; i < numLobes; ++i) {
            // Starts with zeros, so the weights of the other lobes are 0 and only lobe i counts.
            // For the second of two isotropic lobes, the roughness is copied to place 2 and the
            // weight at place 3 becomes 1.
            std::vector<float> single(model.getNumLobeParameters());
            std::copy_n(&data.lobe[i * stride], stride - 1, &single[i * stride]);
            // A single lobe has no weight among its parameters, so there is no place to write one.
            if (numLobes > 1)
                single[i * stride + stride - 1] = 1.0f;
            terms[1 + i] += evaluateFresnelTerm(model, pair, single.data(), data.fresnelOrNull()) * weight;
        }
    }
    terms[0] *= data.diffuseFactor;
    return terms;
}

} // namespace zel::fitting
