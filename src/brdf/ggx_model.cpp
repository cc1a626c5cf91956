#include "brdf/ggx_model.h"

#include "brdf/evaluate_reflectance.h"
#include "brdf/ggx_lobe.h"
#include "brdf/microfacet_model.h"

namespace zel::brdf {
namespace {

template <class Masking, RoughnessLayout layout>
class GGXBrdfModel : public MicrofacetBasedBrdfModel
{
public:
    explicit GGXBrdfModel(const GgxOptions& options)
        : MicrofacetBasedBrdfModel(makeForm(options), layout, 0.4f), compensation_(options.compensation)
    {
    }

    float getSpecularAlbedo(float cosLight, float cosView, const float* lobe, float f0) const override
    {
        if (isEnergyPreserving())
            return evaluateDiffuseShare(compensation_, cosLight, cosView, getAlpha(lobe), f0);
        return sumLobes(lobe, [](const float*) { return 1.0f; });
    }
    MultipleScattering getMultipleScattering(float cosLight, float cosView, const float* lobe) const override
    {
        return evaluateMultipleScattering(compensation_, cosLight, cosView, getAlpha(lobe));
    }

    float evaluateGeometryTerm(const DirectionPair& pair, const float* lobe) const override
    {
        return sumLobes(lobe, [&](const float* one) {
            if constexpr (isRound)
                return 1.0f / inverseGeometryTerm<Masking>(pair, one[0] * one[0]);
            else
                return 1.0f / inverseGeometryTerm<Masking>(pair, one[0], one[1]);
        });
    }
    float evaluateDirectionalTerm(float rotation, const float* lobe, const Vector3& direction) const override;

    /// Whatever the range of the fit.
    void scaleLobeParameters(float* lobe, float factor, uint32_t) const override
    {
        MicrofacetBasedBrdfModel::scaleLobeParameters(lobe, factor, 0);
    }

private:
    static constexpr bool isRound = layout == RoughnessLayout::Isotropic;

    static ModelForm makeForm(const GgxOptions& options)
    {
        ModelForm form;
        form.type = base::SpecularModelType::GGX;
        if (Masking::isHeightCorrelated)
            form.variant = base::SpecularModelVariant::Ross2005;
        form.fresnel = options.fresnel;
        form.isEnergyPreserving = !options.compensation.empty();
        form.hasSheen = options.hasSheen;
        form.numLobes = options.numLobes;
        return form;
    }

    static float getAlpha(const float* lobe) { return isRound ? lobe[0] : std::sqrt(lobe[0] * lobe[1]); }

    /// The sum of value(parameters of one lobe), weighted where there are several.
    template <class Value>
    float sumLobes(const float* lobe, Value value) const
    {
        if (getNumLobes() == 1)
            return value(lobe);
        constexpr int kWeight = isRound ? 1 : 2;
        float sum = 0.0f;
        for (int k = 0; k < getNumLobes(); ++k, lobe += kWeight + 1)
            if (lobe[kWeight] > 0.0f)
                sum += lobe[kWeight] * value(lobe);
        return sum;
    }

    float specularLobe(const DirectionPair& pair, const float* lobe) const override
    {
        if (pair.cosView < kGrazingCosine || pair.cosHalf < kGrazingCosine || pair.cosViewHalf < 0.0f)
            return 0.0f;
        return sumLobes(lobe, [&](const float* one) {
            if constexpr (isRound)
                return isDegenerateGgx(one[0] * one[0]) ? 0.0f
                                                        : evaluateGgxLobe<Masking>(pair, one[0] * one[0]);
            else
                return isDegenerateGgx(one[0], one[1]) ? 0.0f
                                                       : evaluateGgxLobe<Masking>(pair, one[0], one[1]);
        });
    }

    const base::EnergyCompensationVariant compensation_;
};

template <class Masking, RoughnessLayout layout>
float GGXBrdfModel<Masking, layout>::evaluateDirectionalTerm(float rotation, const float* lobe,
                                                             const Vector3& direction) const
{
    if (direction.z >= 1.0f)
        return 0.0f;
    const auto [x, y] = getEquivalentRoughnessXY(lobe);
    float roughness = equivalentRoughnessToAlpha(x);
    if constexpr (!isRound) {
        const TangentCoordinates d =
            makeDirectionPair({0.0f, 0.0f, 1.0f}, rotation, direction, direction).tangent;
        roughness =
            equivalentRoughnessToAlpha(std::hypot(x * d.viewX, y * d.viewY) / std::hypot(d.viewX, d.viewY));
    }
    const float narrow = std::max(0.0f, 0.4f - roughness);
    // 1 at the horizon, where the sine is that of 67.5 degrees.
    return std::pow(std::sin(0.75f * std::acos(direction.z)) * 1.0823922f, 2.0f + 40.0f * narrow * narrow);
}

template <class Masking>
std::unique_ptr<LambertBasedBrdfModel> makeWithMasking(const GgxOptions& options)
{
    return options.isAnisotropic ? makeModel<GGXBrdfModel<Masking, RoughnessLayout::Anisotropic>>(options)
                                 : makeModel<GGXBrdfModel<Masking, RoughnessLayout::Isotropic>>(options);
}

} // namespace

std::unique_ptr<LambertBasedBrdfModel> makeGgxModel(const GgxOptions& options)
{
    return options.isHeightCorrelated ? makeWithMasking<GeometrySmithGGXHeightCorrelated>(options)
                                      : makeWithMasking<GeometrySmithGGX>(options);
}

} // namespace zel::brdf
