#include "decode/svbrdf/svbrdf_evaluation.h"

#include <algorithm>
#include <cmath>

#include "brdf/fresnel.h"

namespace zel::decode {

using brdf::Vector3;

namespace {

/// Calls `evaluate` with the texel at the position. It lies on the stack up to 64 channels and more.
template <class Evaluate>
inline void withTexel(const SampledSvbrdf& surface, const TexelPosition& position, const Evaluate& evaluate)
{
    constexpr uint32_t kMaxOnStack = 512;
    const uint32_t size = surface.plan.layout().size;
    if (position.prefetched) {
        evaluate(position.prefetched);
    } else if (size <= kMaxOnStack) {
        float texel[kMaxOnStack];
        surface.plan.sample(position.u, position.v, texel);
        evaluate(texel);
    } else {
        std::vector<float> texel(size);
        surface.plan.sample(position.u, position.v, texel.data());
        evaluate(texel.data());
    }
}

Vector3 vectorAt(const float* texel, uint32_t place)
{
    return {texel[place], texel[place + 1], texel[place + 2]};
}

/// The share that a specular layer leaves to the light that passes through, for models whose Fresnel factor
/// has no colour. It is 1 along the normal, where the transmission colour says it all.
float transmittedShare(const brdf::LambertBasedBrdfModel& model, float cosine, float transmitted,
                       float specular, const float* fresnel)
{
    const float f0 = fresnel[0];
    const float reflected = model.evaluateFresnel(cosine, 1.0f, fresnel);
    if (model.hasNormalizedFresnel()) {
        const float amount = std::min(std::max(0.0f, std::min(specular, f0)), 1.0f - transmitted);
        return (1.0f - amount * reflected) / (1.0f - amount);
    }
    // White leaves nothing to reflect, whatever F0 is. It may be 0.
    const float limit = transmitted < 1.0f ? (1.0f - transmitted) / f0 : 0.0f;
    const float amount = std::min(std::clamp(specular, 0.0f, 1.0f), limit);
    return (1.0f - amount * reflected) / (1.0f - amount * f0);
}

/// Takes from the transmission colour what the base layer reflects.
void applyBaseTransmittance(const SampledSvbrdf& surface, const float* texel, const Vector3& light,
                            float* color)
{
    const brdf::LambertBasedBrdfModel& model = *surface.svbrdf->model();
    const TexelLayout& layout = surface.plan.layout();
    const uint32_t numChannels = layout.numChannels;
    const float* specular = texel + layout.specular;
    const float* fresnel = texel + layout.fresnel;
    const float cosine = std::abs(dotVector3(vectorAt(texel, TexelLayout::kNormal), light));
    if (!model.hasFresnel())
        return;
    if (model.hasColoredFresnel()) {
        const brdf::FresnelWeight weight = model.getFresnelWeight(cosine, fresnel);
        for (uint32_t c = 0; c < numChannels; ++c)
            color[c] *= std::max(0.0f, 1.0f - texel[TexelLayout::kSpecularAmount] * weight(specular[c]));
        return;
    }
    const float transmitted = std::min(1.0f, *std::max_element(color, color + numChannels));
    if (transmitted <= 1.1920929e-07f)
        return;
    const float share = transmittedShare(model, cosine, transmitted,
                                         *std::max_element(specular, specular + numChannels), fresnel);
    for (uint32_t c = 0; c < numChannels; ++c)
        color[c] *= share;
}

} // namespace

size_t getSvbrdfTexelPrefetchSize(const SampledSvbrdf& surface)
{
    return surface.plan.layout().size * sizeof(float);
}

void prefetchSvbrdfTexel(const SampledSvbrdf& surface, const TexelPosition& position, float* texel)
{
    surface.plan.sample(position.u, position.v, texel);
}

void evalSvbrdf(const SampledSvbrdf& surface, const TexelPosition& position, Vector3 light, Vector3 view,
                float* color, float* alpha)
{
    withTexel(surface, position, [&](const float* texel) {
        const TexelLayout& layout = surface.plan.layout();
        const uint32_t numChannels = layout.numChannels;

        // The coat reflects light by the outer directions. The base layer is lit and seen by those below the
        // coat.
        float reflected = 0.0f;
        float transmitted = 1.0f;
        if (surface.hasClearcoat) {
            const Vector3 normal = vectorAt(texel, TexelLayout::kCoatNormal);
            const float ior = texel[TexelLayout::kCoatIor];
            if (layout.hasCoatRoughness)
                reflected = surface.svbrdf->coatReflection().evaluate(
                    normal, ior, texel[layout.coatRoughness], light, view);
            transmitted = surface.svbrdf->coatTransmission().evaluate(normal, ior, light, view);
        }

        const brdf::TexelParameters parameters{
            .normal = vectorAt(texel, TexelLayout::kNormal),
            .rotation = texel[TexelLayout::kRotation],
            .diffuse = texel + layout.diffuse,
            .specular = texel + layout.specular,
            .lobe = texel + TexelLayout::kLobe,
            .fresnel = texel + layout.fresnel,
            .specularAmount = texel[TexelLayout::kSpecularAmount],
            .sheenColor = layout.hasSheen ? texel + layout.sheenColor : nullptr,
            .sheenLobe = layout.hasSheen ? texel + layout.sheenLobe : nullptr,
        };
        surface.svbrdf->model()->evaluateBrdfTermsBatch(parameters, light, view, color, numChannels);

        if (surface.hasClearcoat && layout.hasCoatColor) {
            transmitted *= 1.0f + texel[TexelLayout::kInternalReflection];
            const float* coat = texel + layout.coatColor;
            for (uint32_t c = 0; c < numChannels; ++c)
                color[c] *= coat[c] * coat[c];
        }
        if (surface.hasClearcoat)
            for (uint32_t c = 0; c < numChannels; ++c)
                color[c] = transmitted * color[c] + reflected;
        if (alpha)
            *alpha = texel[TexelLayout::kAlpha];
    });
}

void evalSvbrdfDiracTransmission(const SampledSvbrdf& surface, const TexelPosition& position,
                                 const Vector3& light, float* color)
{
    withTexel(surface, position, [&](const float* texel) {
        const TexelLayout& layout = surface.plan.layout();
        std::copy_n(texel + layout.transmission, layout.numChannels, color);
        applyBaseTransmittance(surface, texel, light, color);
        if (!surface.hasClearcoat)
            return;
        const float transmitted = surface.svbrdf->coatTransmission().evaluateDirection(
            vectorAt(texel, TexelLayout::kCoatNormal), texel[TexelLayout::kCoatIor], light);
        for (uint32_t c = 0; c < layout.numChannels; ++c)
            color[c] *= transmitted * (layout.hasCoatColor ? texel[layout.coatColor + c] : 1.0f);
    });
}

void evalSvbrdfDiracReflection(const SampledSvbrdf& surface, const TexelPosition& position,
                               const Vector3& light, float* color, Vector3& mirrored)
{
    mirrored = {};
    const uint32_t numChannels = surface.plan.layout().numChannels;
    if (!surface.hasMirrorCoat) {
        std::fill_n(color, numChannels, 0.0f);
        return;
    }
    withTexel(surface, position, [&](const float* texel) {
        const Vector3 normal = vectorAt(texel, TexelLayout::kCoatNormal);
        mirrored = brdf::reflectDirection(light, normal);
        // Files also say 0 for a coat that isn't there.
        const float ior = texel[TexelLayout::kCoatIor] == 0.0f ? 1.0f : texel[TexelLayout::kCoatIor];
        const float reflected = brdf::fresnelTermFull(dotVector3(normal, light), 1.0f, ior);
        std::fill_n(color, numChannels, std::clamp(reflected, 0.0f, 1.0f));
    });
}

} // namespace zel::decode
