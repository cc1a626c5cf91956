/*
 * Evaluates a sampled SVBRDF at one texel for given directions, in three separate parts: scattered
 * reflection, light that passes straight through, and the mirror reflection of a smooth coat. Each
 * entry point has the sampling plan hand it a texel and reads the parameters from there by part.
 * The scattered part evaluates the base layer and, under a coat, attenuates the result and adds
 * the coat's own rough reflection. A mirror direction cannot be met by a pair of directions, so a
 * smooth coat's reflection comes only from evalSvbrdfDiracReflection().
 */
#include "decode/svbrdf/svbrdf_evaluation.h"

#include <algorithm>
#include <cmath>

#include "brdf/clear_coat.h"
#include "brdf/fresnel.h"

namespace zel::decode {

using brdf::Vector3;

namespace {

/// The share that a specular layer leaves to the light that passes through, for models whose Fresnel factor
/// has no colour. It is 1 along the normal, where the transmission colour says it all.
float transmittedShare(const brdf::LambertBasedBrdfModel& model, float cosine, float transmitted,
                       float specular, const float* fresnel)
{
    const float f0 = fresnel[0];
    const float reflected = model.evaluateFresnel(cosine, 1.0f, fresnel);
    if (model.hasNormalizedFresnel()) {
        // The cap keeps the divisor at or above `transmitted`, which the caller has tested to be
        // above zero. With specular and F0 at 0.04, transmitted at 0.9 and a normalized factor of
        // 5, the share is 0.8 / 0.96, about 0.83.
        const float amount = std::min(std::max(0.0f, std::min(specular, f0)), 1.0f - transmitted);
        return (1.0f - amount * reflected) / (1.0f - amount);
    }
    // White leaves nothing to reflect, whatever F0 is. It may be 0.
    const float limit = transmitted < 1.0f ? (1.0f - transmitted) / f0 : 0.0f;
    // Here amount * f0 stays within 1 - transmitted, which again bounds the divisor from below.
    // With transmitted 0.98, F0 0.04 and specular 1, the limit is 0.5, and full reflection leaves
    // 0.5 / 0.98, about 0.51. For an F0 of 0 the limit is infinite and the clamped specular value
    // decides.
    const float amount = std::min(std::clamp(specular, 0.0f, 1.0f), limit);
    return (1.0f - amount * reflected) / (1.0f - amount * f0);
}

/// Takes from the transmission colour what the base layer reflects.
template <class Texel>
void applyBaseTransmittance(const SampledSvbrdf& surface, const Texel& texel, const Vector3& light,
                            float* color)
{
    const brdf::LambertBasedBrdfModel& model = surface.model;
    const uint64_t numChannels = surface.numChannels;
    const float* specular = texel[TexelPart::Specular];
    const float* fresnel = texel[TexelPart::Fresnel];
    // The absolute value gives light from either side of the surface the same treatment.
    const float cosine = std::abs(dotVector3(texel.normal(), light));
    if (!model.hasFresnel())
        return;
    // A coloured factor weighs each channel by itself, so the reduction can shift the hue. The
    // branch below uses one share for all channels.
    if (model.hasColoredFresnel()) {
        const brdf::FresnelWeight weight = model.getFresnelWeight(cosine, fresnel);
        const float amount = *texel[TexelPart::SpecularAmount];
        for (uint64_t c = 0; c < numChannels; ++c)
            color[c] *= std::max(0.0f, 1.0f - amount * weight(specular[c]));
        return;
    }
    // The brightest channel stands for the whole colour. Capping it at 1 keeps 1 - transmitted
    // from going negative in transmittedShare().
    const float transmitted = std::min(1.0f, *std::max_element(color, color + numChannels));
    // Nearly black stays as it is, since the share would be divided by something that may be just
    // as small.
    if (transmitted <= 1.1920929e-07f)
        return;
    const float share = brdf::lightOrNone(transmittedShare(
        model, cosine, transmitted, *std::max_element(specular, specular + numChannels), fresnel));
    for (uint64_t c = 0; c < numChannels; ++c)
        color[c] *= share;
}

template <class Texel>
inline void evaluateBase(const SampledSvbrdf& surface, const Texel& texel, const Vector3& light,
                         const Vector3& view, float* color)
{
    const bool hasSheen = surface.model.hasSheen();
    const brdf::TexelParameters parameters{
        .normal = texel.normal(),
        .rotation = *texel[TexelPart::Rotation],
        .diffuse = texel[TexelPart::Diffuse],
        .specular = texel[TexelPart::Specular],
        .lobe = texel[TexelPart::Lobe],
        .fresnel = texel[TexelPart::Fresnel],
        .specularAmount = *texel[TexelPart::SpecularAmount],
        .sheenColor = hasSheen ? texel[TexelPart::SheenColor] : nullptr,
        .sheenLobe = hasSheen ? texel[TexelPart::SheenLobe] : nullptr,
    };
    surface.model.evaluateBrdfTermsBatch(parameters, light, view, color, surface.numChannels);
}

/// The coat reflects light by the outer directions. The base layer is lit and seen by those below the coat.
template <class Texel>
[[gnu::noinline]] void evaluateCoated(const SampledSvbrdf& surface, const Texel& texel, Vector3 light,
                                      Vector3 view, float* color)
{
    const TexelPrefetchLayout& layout = surface.plan.layout();
    const Vector3 normal = texel.coatNormal();
    const float ior = *texel[TexelPart::CoatIor];
    float reflected = 0.0f;
    // Without roughness in the layout, the coat adds nothing here.
    if (layout.has(TexelPart::CoatRoughness))
        reflected = surface.svbrdf->coatReflection().evaluate(normal, ior, *texel[TexelPart::CoatRoughness],
                                                              light, view);
    // Has to follow the coat's reflection, which needs the outer directions, and precede
    // evaluateBase(), which takes the directions as they are after this call. Both are by-value
    // copies, so the caller's stay unchanged.
    float transmitted = surface.svbrdf->coatTransmission().evaluate(normal, ior, light, view);

    evaluateBase(surface, texel, light, view, color);
    if (layout.has(TexelPart::CoatColor)) {
        // Light thrown back onto the base raises the transmission: 0.8 with an amount of 0.25
        // becomes 1.0.
        transmitted = brdf::lightOrNone(transmitted * (1.0f + *texel[TexelPart::InternalReflection]));
        const float* coat = texel[TexelPart::CoatColor];
        // Squared because light crosses the coat on its way in and again on its way out: a coat
        // colour of 0.5 leaves 0.25.
        for (uint64_t c = 0; c < surface.numChannels; ++c)
            color[c] *= coat[c] * coat[c];
    }
    for (uint64_t c = 0; c < surface.numChannels; ++c)
        color[c] = transmitted * color[c] + reflected;
}

} // namespace

void evalSvbrdf(const SampledSvbrdf& surface, const TexelPosition& position, const Vector3& light,
                const Vector3& view, float* color, float* alpha)
{
    surface.plan.withTexel(position, [&, color, alpha](const auto& texel) {
        if (surface.hasClearcoat)
            evaluateCoated(surface, texel, light, view, color);
        else
            evaluateBase(surface, texel, light, view, color);
        if (alpha)
            *alpha = texel.alpha();
    });
}

void evalSvbrdfDiracTransmission(const SampledSvbrdf& surface, const TexelPosition& position,
                                 const Vector3& light, float* color)
{
    surface.plan.withTexel(position, [&](const auto& texel) {
        std::copy_n(texel[TexelPart::Transmission], surface.numChannels, color);
        // Must come before the coat's factors, because the share is derived from the brightest
        // value in `color`, which has to be the bare transmission colour.
        applyBaseTransmittance(surface, texel, light, color);
        if (!surface.hasClearcoat)
            return;
        const float transmitted = surface.svbrdf->coatTransmission().evaluateDirection(
            texel.coatNormal(), *texel[TexelPart::CoatIor], light);
        const bool hasCoatColor = surface.plan.layout().has(TexelPart::CoatColor);
        // The coat colour counts once here, not squared, as this light crosses the coat a single
        // time.
        for (uint64_t c = 0; c < surface.numChannels; ++c)
            color[c] *= transmitted * (hasCoatColor ? texel[TexelPart::CoatColor][c] : 1.0f);
    });
}

void evalSvbrdfDiracReflection(const SampledSvbrdf& surface, const TexelPosition& position,
                               const Vector3& light, float* color, Vector3& mirrored)
{
    // Both outputs are set before the early return, so callers can use them without a mirror coat.
    mirrored = {};
    std::fill_n(color, surface.numChannels, 0.0f);
    if (!surface.hasMirrorCoat)
        return;
    surface.plan.withTexel(position, [&](const auto& texel) {
        const brdf::MirroredLight reflected =
            brdf::mirrorInSmoothCoat(texel.coatNormal(), *texel[TexelPart::CoatIor], light);
        mirrored = reflected.direction;
        std::fill_n(color, surface.numChannels, reflected.share);
    });
}

} // namespace zel::decode
