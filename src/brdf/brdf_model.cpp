/*
 * Implements methods of LambertBasedBrdfModel on top of its lobe and Fresnel queries and of
 * records that join a direction pair with a weight. Batches over directions go pair by pair
 * through evaluateGeometryRecord to evaluateReflectance, while the texel methods yield separate
 * terms of one record. The last methods give channel counts and rewrite anisotropy textures for
 * the target system that takes them in another form.
 */
#include "brdf/evaluate_reflectance.h"

#include <cfloat>

namespace zel::brdf {

using base::RepresentationParameter;

float LambertBasedBrdfModel::evaluateGeometryRecord(float diffuse, float specular, const float* lobe,
                                                    const float* fresnel, const GeometryRecord& record) const
{
    // The texel only points to the arguments, which live until the call returns. One channel is
    // evaluated, so single floats serve as the colours.
    TexelParameters texel;
    texel.diffuse = &diffuse;
    texel.specular = &specular;
    texel.lobe = lobe;
    texel.fresnel = fresnel;
    float out;
    evaluateReflectance(*this, record.pair, texel, &out, 1);
    return out * record.weight;
}

void LambertBasedBrdfModel::evaluateBatch(const Vector3& normal, float rotation, float diffuse,
                                          float specular, const float* lobe, const float* fresnel,
                                          const Vector3* lights, const Vector3* views, float* out,
                                          uint64_t numPairs) const
{
    for (uint64_t i = 0; i < numPairs; ++i)
        out[i] = evaluateGeometryRecord(diffuse, specular, lobe, fresnel,
                                        packGeometryRecord(normal, rotation, 1.0f, lights[i], views[i]));
}

void LambertBasedBrdfModel::evaluateLobeTermBatch(float cosine, const float* specular, const float* fresnel,
                                                  float* __restrict out, uint64_t numChannels) const
{
    // The weight is made from the cosine and the Fresnel parameters alone, so all channels share
    // it. `out` is __restrict and must not overlap the inputs.
    const FresnelWeight weight = getFresnelWeight(cosine, fresnel);
    for (uint64_t c = 0; c < numChannels; ++c)
        out[c] = weight(specular[c]);
}

float LambertBasedBrdfModel::getStrongestF0(const float* specular, uint64_t numChannels,
                                            const float* fresnel) const
{
    // Without Fresnel parameters F0 counts as 1. With coloured Fresnel, 0.5 and a strongest
    // channel of 0.8 give 0.4.
    const float f0 = fresnel ? fresnel[0] : 1.0f;
    return hasColoredFresnel() ? f0 * strongestChannel(specular, numChannels) : f0;
}

TexelRecordTerms LambertBasedBrdfModel::evaluateTexelRecord(const float* lobe,
                                                            const GeometryRecord& record) const
{
    const DirectionPair& pair = record.pair;
    // The diffuse and lobe terms carry the record's weight; the Fresnel weight doesn't, and is 0
    // for a model without Fresnel.
    return {pair.cosLight * kInversePi * record.weight,
            evaluateNormalizedSpecularLobe(pair, lobe) * record.weight,
            hasFresnel() ? schlickWeight(std::max(0.0f, pair.cosViewHalf)) : 0.0f};
}

void LambertBasedBrdfModel::evaluateTexelLobes(const GeometryRecord& record, const float* lobes, float* out,
                                               uint64_t numTexels) const
{
    // The lobe parameters of successive texels follow each other without gaps.
    for (uint64_t i = 0; i < numTexels; ++i)
        out[i] =
            evaluateNormalizedSpecularLobe(record.pair, lobes + i * getNumLobeParameters()) * record.weight;
}

int LambertBasedBrdfModel::getParameterChannelCount(RepresentationParameter parameter) const
{
    switch (parameter) {
    case RepresentationParameter::SpecularLobes:
        return getNumLobeParameters();
    case RepresentationParameter::SpecularFresnel:
        return getNumFresnelParameters();
    case RepresentationParameter::SheenLobes:
        return getNumSheenParameters();
    case RepresentationParameter::GaussianLobes:
        return getNumGaussParameters();
    default:
        return static_cast<int>(base::parameterChannelCount(parameter));
    }
}

bool LambertBasedBrdfModel::needsParameterConversion(base::TargetSystem system,
                                                     RepresentationParameter parameter) const
{
    return system == base::TargetSystem::PackedGlsl && isAnisotropic() &&
           (parameter == RepresentationParameter::SpecularLobes ||
            parameter == RepresentationParameter::AnisotropicRotation);
}

bool LambertBasedBrdfModel::convertParameterTexture(
    base::TargetSystem system, RepresentationParameter parameter, base::Texture<float>& output,
    const base::ImageExtents& extents, const base::Texture<float>* source, const base::Texture<float>*) const
{
    // The qualified name keeps to this class's test even where a derived class has its own. Past
    // it only lobes and rotations remain.
    if (!LambertBasedBrdfModel::needsParameterConversion(system, parameter))
        return false;
    const uint64_t numChannels = parameter == RepresentationParameter::AnisotropicRotation ? 1 : 2;
    const base::ImageExtents expected{extents.width, extents.height, extents.depth, numChannels};
    // A source of another size is refused before `output` is touched.
    if (source && source->extents() != expected)
        return false;

    output.setSize(extents.width, extents.height, extents.depth, 2);
    static constexpr float kNoRotation[] = {0.0f};
    static constexpr float kNoLobe[] = {base::kDefaultLobeParameter, base::kDefaultLobeParameter};
    const float* in = source                                                      ? source->data()
                      : parameter == RepresentationParameter::AnisotropicRotation ? kNoRotation
                                                                                  : kNoLobe;
    // With no source the step is 0, so every texel reads the same default.
    const uint64_t step = source ? numChannels : 0;
    for (float* out = output.data(); out != output.dataEnd(); out += 2, in += step) {
        if (parameter == RepresentationParameter::AnisotropicRotation) {
            // Doubling the angle gives rotations half a turn apart the same pair: 0 and pi both
            // become 1 and 0.
            out[0] = std::cos(2.0f * in[0]);
            out[1] = std::sin(2.0f * in[0]);
            continue;
        }
        const float mean = std::sqrt(std::max(in[0] * in[1], 0.0f));
        // Lobe parameters 0.4 and 0.1 have the mean 0.2 and the anisotropy 1 - 0.1 / 0.2 = 0.5. A
        // mean too small to divide by gives 1.
        const float anisotropy = mean > FLT_MIN ? std::max(1.0f - std::min(in[0], in[1]) / mean, 0.0f) : 1.0f;
        out[0] = mean;
        // The sign tells which parameter is the smaller: negative for the second, so 0.4 and 0.1
        // end as 0.2 and -0.5.
        out[1] = in[1] < in[0] ? -anisotropy : anisotropy;
    }
    return true;
}

} // namespace zel::brdf
