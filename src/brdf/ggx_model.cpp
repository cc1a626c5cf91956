/*
 * Makes GGX models from one class template, whose lobe type fixes masking and number of
 * roughnesses at compile time. makeGgxModel picks the instance that the options ask for. Specular
 * value, geometry term and uncompensated albedo then go through sumLobes, which knows the layout
 * of several lobes, while the compensated albedo and multiple scattering are looked up by mean
 * alpha.
 */
#include "brdf/ggx_model.h"

#include "brdf/evaluate_reflectance.h"
#include "brdf/ggx_lobe.h"
#include "brdf/microfacet_model.h"

namespace zel::brdf {
namespace {

// A single lobe is just its roughnesses. With several, each is followed by its weight, so two
// isotropic lobes are alpha, weight, alpha, weight.
template <class Lobe>
class GGXBrdfModel : public MicrofacetBasedBrdfModel
{
public:
    explicit GGXBrdfModel(const GgxOptions& options)
        : MicrofacetBasedBrdfModel(makeForm(options),
                                   isRound ? RoughnessLayout::Isotropic : RoughnessLayout::Anisotropic, 0.4f),
          compensation_(options.compensation)
    {
    }

    // Without compensation a single lobe counts as 1, and several as the sum of their positive
    // weights: 0.7 and 0.2 give 0.9.
    float getSpecularAlbedo(float cosLight, float cosView, const float* lobe, float f0) const override
    {
        return isEnergyPreserving()
                   ? evaluateDiffuseShare(compensation_, cosLight, cosView, Lobe::getMeanAlpha(lobe), f0)
                   : sumLobes(lobe, [](const float*) { return 1.0f; });
    }
    MultipleScattering getMultipleScattering(float cosLight, float cosView, const float* lobe) const override
    {
        return evaluateMultipleScattering(compensation_, cosLight, cosView, Lobe::getMeanAlpha(lobe));
    }

    /// Compiled for this lobe alone, the loop vectorises.
    void evaluateTexelLobes(const GeometryRecord& record, const float* __restrict lobes,
                            float* __restrict out, uint64_t numTexels) const override
    {
        // The loop below steps by the roughnesses alone and would take the weights of several
        // lobes for roughnesses.
        if (getNumLobes() > 1)
            return MicrofacetBasedBrdfModel::evaluateTexelLobes(record, lobes, out, numTexels);
        // A local copy, which writes through `out` can't change, so its values can stay in
        // registers.
        const GeometryRecord own = record;
        // These conditions depend on the geometry alone and are tested once for all texels. The
        // negated comparison also sends a NaN cosine to the zeros.
        if (!(own.pair.cosLight > 0.0f) || !isReflected(own.pair))
            std::fill_n(out, numTexels, 0.0f);
        else
            for (uint64_t i = 0; i < numTexels; ++i)
                out[i] = own.weight * Lobe::evaluate(own.pair, lobes + i * Lobe::numRoughnesses);
    }

    float evaluateGeometryTerm(const DirectionPair& pair, const float* lobe) const override
    {
        return sumLobes(lobe, [&](const float* one) { return 1.0f / Lobe::inverseGeometryTerm(pair, one); });
    }
    float evaluateDirectionalTerm(float rotation, const float* lobe, const Vector3& direction) const override;

    /// Whatever the range of the fit.
    void scaleLobeParameters(float* lobe, float factor, uint32_t) const override
    {
        MicrofacetBasedBrdfModel::scaleLobeParameters(lobe, factor, 0);
    }

private:
    static constexpr bool isRound = Lobe::numRoughnesses == 1;

    static ModelForm makeForm(const GgxOptions& options)
    {
        ModelForm form;
        form.type = base::SpecularModelType::GGX;
        if (Lobe::isHeightCorrelated)
            form.variant = base::SpecularModelVariant::Ross2005;
        form.fresnel = options.fresnel;
        // Naming a compensation variant is what switches energy preservation on; there is no
        // separate option.
        form.isEnergyPreserving = !options.compensation.empty();
        form.hasSheen = options.hasSheen;
        form.numLobes = options.numLobes;
        return form;
    }

    // Both the view and the half vector must be clear of the horizon: a view with cosView = 0.005
    // is rejected whatever the light.
    static bool isReflected(const DirectionPair& pair)
    {
        // cosHalf = (cosLight + cosView) / (2 * cosViewHalf), without the division.
        return !(pair.cosView < kGrazingCosine ||
                 pair.cosLight + pair.cosView < 2.0f * kGrazingCosine * pair.cosViewHalf);
    }

    float specularLobe(const DirectionPair& pair, const float* lobe) const override
    {
        if (!isReflected(pair))
            return 0.0f;
        return sumLobes(lobe, [&](const float* one) { return Lobe::evaluate(pair, one); });
    }

    /// The sum of value(parameters of one lobe), weighted where there are several.
    template <class Value>
    float sumLobes(const float* lobe, Value value) const
    {
        // A single lobe has no weight behind it, so reading one would go past its parameters.
        if (getNumLobes() == 1)
            return value(lobe);
        constexpr int kWeight = Lobe::numRoughnesses;
        float sum = 0.0f;
        // Lobes with a weight of zero, below zero or NaN are left out without being evaluated.
        for (int k = 0; k < getNumLobes(); ++k, lobe += kWeight + 1)
            if (lobe[kWeight] > 0.0f)
                sum += lobe[kWeight] * value(lobe);
        return sum;
    }

    const base::EnergyCompensationVariant compensation_;
};

template <class Lobe>
float GGXBrdfModel<Lobe>::evaluateDirectionalTerm(float rotation, const float* lobe,
                                                  const Vector3& direction) const
{
    // Along the normal the sine is 0, and the anisotropic branch would divide by it.
    if (direction.z >= 1.0f)
        return 0.0f;
    const auto [x, y] = getEquivalentRoughnessXY(lobe);
    float roughness = equivalentRoughnessToAlpha(x);
    if constexpr (!isRound) {
        // The direction stands in for both view and light, just to get its coordinates in the
        // rotated tangent frame. Divided by the sine they are a unit vector, which weights the two
        // roughnesses: along the first axis x alone remains.
        const TangentCoordinates d =
            makeDirectionPair({0.0f, 0.0f, 1.0f}, rotation, direction, direction).tangent;
        const float sine = std::sqrt(1.0f - direction.z * direction.z);
        roughness = equivalentRoughnessToAlpha(std::hypot(x * d.viewX, y * d.viewY) / sine);
    }
    // Narrow lobes get a steeper rise towards the horizon. A roughness of 0.1 gives narrow = 0.3
    // and an exponent of 5.6; from 0.4 on the exponent is 2.
    const float narrow = std::max(0.0f, 0.4f - roughness);
    // 1 at the horizon, where the sine is that of 67.5 degrees.
    return std::pow(std::sin(0.75f * std::acos(direction.z)) * 1.0823922f, 2.0f + 40.0f * narrow * narrow);
}

template <class Masking>
std::unique_ptr<FittableBrdfModel> makeWithMasking(const GgxOptions& options)
{
    if (options.isAnisotropic)
        return makeModel<GGXBrdfModel<AnisotropicGgxLobe<Masking>>>(options);
    return makeModel<GGXBrdfModel<IsotropicGgxLobe<Masking>>>(options);
}

} // namespace

// Turns the two run-time choices into template arguments, masking here and the number of
// roughnesses in makeWithMasking.
std::unique_ptr<FittableBrdfModel> makeGgxModel(const GgxOptions& options)
{
    return options.isHeightCorrelated ? makeWithMasking<GeometrySmithGGXHeightCorrelated>(options)
                                      : makeWithMasking<GeometrySmithGGX>(options);
}

} // namespace zel::brdf
