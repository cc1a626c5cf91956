#pragma once

#include <memory>

#include "brdf/brdf_model.h"

namespace zel::brdf {

// The one evaluation of all models. What doesn't depend on the channel is computed once; then a plain loop
// runs over the channels. For a final class every call to the model is direct, and once all is inlined, only
// those parts of the direction pair are computed that the lobe uses. That halves the time.

template <class Model>
void addMultipleScattering(const Model& model, float cosLight, float cosView, const TexelParameters& texel,
                           float* __restrict out, uint64_t numChannels)
{
    const MultipleScattering scattering = model.getMultipleScattering(cosLight, cosView, texel.lobe);
    const float f0 = texel.fresnel ? texel.fresnel[0] : 1.0f;
    if (model.hasColoredFresnel()) {
        for (uint64_t c = 0; c < numChannels; ++c)
            out[c] += lightOrNone(scattering(f0 * texel.specular[c], texel.specularAmount));
    } else {
        const float added = lightOrNone(scattering(f0, texel.specularAmount));
        for (uint64_t c = 0; c < numChannels; ++c)
            out[c] += added;
    }
}

/// The sheen lies on top: it dims what is below and adds its own light.
inline void evaluateSheenTerm(const SheenLobe& sheen, const float* color, float* __restrict out,
                              uint64_t numChannels)
{
    const float left = lightOrNone(getSheenAlbedoScaling(color, numChannels, sheen.albedo));
    const float added = lightOrNone(sheen.value);
    for (uint64_t c = 0; c < numChannels; ++c)
        out[c] = left * out[c] + added * color[c];
}

template <class Model>
[[gnu::always_inline]] inline void evaluateReflectance(const Model& model, const DirectionPair& pair,
                                                       const TexelParameters& texel, float* __restrict out,
                                                       uint64_t numChannels)
{
    if (!(pair.cosLight > 0.0f)) {
        std::fill_n(out, numChannels, 0.0f);
        return;
    }
    float diffuse = pair.cosLight * kInversePi;
    float lobe = model.evaluateNormalizedSpecularLobe(pair, texel.lobe);
    FresnelWeight fresnel{0.0f, 1.0f};
    if (model.hasFresnel()) {
        fresnel = model.getFresnelWeight(std::max(0.0f, pair.cosViewHalf), texel.fresnel);
        lobe *= texel.specularAmount;
        const float left = model.getModelEnergyScale(pair.cosLight, std::max(0.0f, pair.cosView),
                                                     texel.specular, numChannels, texel.lobe, texel.fresnel);
        diffuse *= lightOrNone(texel.specularAmount * left + (1.0f - texel.specularAmount));
    }
    const float offset = lightOrNone(lobe * fresnel.offset);
    const float scale = lightOrNone(lobe * fresnel.scale);
    for (uint64_t c = 0; c < numChannels; ++c)
        out[c] = diffuse * texel.diffuse[c] + offset + scale * texel.specular[c];

    if (model.isEnergyPreserving())
        addMultipleScattering(model, pair.cosLight, std::max(0.0f, pair.cosView), texel, out, numChannels);
    if (model.hasSheen() && texel.sheenColor && texel.sheenLobe)
        evaluateSheenTerm(model.evaluateSheenLobe(pair, texel.sheenLobe), texel.sheenColor, out, numChannels);
}

/// Turns a family's class into one that can be made: a final one with its own compiled evaluation.
template <class Family>
class EvaluatedModel final : public Family
{
public:
    using Family::Family;

    void evaluateBrdfTermsBatch(const TexelParameters& texel, const Vector3& light, const Vector3& view,
                                float* out, uint64_t numChannels) const override
    {
        // Most materials have one round lobe over a diffuse part, and three channels. Once the compiler knows
        // that, half of the evaluation falls away.
        const ModelForm& form = this->form();
        if (numChannels == 3 && form.numLobes == 1 && !form.isAnisotropic && !form.isEnergyPreserving &&
            !form.hasSheen)
            evaluatePair(texel, light, view, out, 3);
        else
            evaluateAny(texel, light, view, out, numChannels);
    }

    void getSpecularAlbedos(float cosLight, float cosView, const float* lobes, uint64_t lobeStride,
                            const float* f0, float* albedos, uint64_t numTexels) const override
    {
        for (uint64_t i = 0; i < numTexels; ++i)
            albedos[i] = Family::getSpecularAlbedo(cosLight, cosView, lobes + i * lobeStride, f0[i]);
    }

private:
    [[gnu::always_inline]] void evaluatePair(const TexelParameters& texel, const Vector3& light,
                                             const Vector3& view, float* out, uint64_t numChannels) const
    {
        evaluateReflectance(*this, this->makeDirectionPair(texel.normal, texel.rotation, light, view), texel,
                            out, numChannels);
    }
    [[gnu::noinline]] void evaluateAny(const TexelParameters& texel, const Vector3& light,
                                       const Vector3& view, float* out, uint64_t numChannels) const
    {
        evaluatePair(texel, light, view, out, numChannels);
    }
};

template <class Family, class... Arguments>
std::unique_ptr<EvaluatedModel<Family>> makeModel(Arguments&&... arguments)
{
    return std::make_unique<EvaluatedModel<Family>>(std::forward<Arguments>(arguments)...);
}

} // namespace zel::brdf
