/*
 * Builds fittable Ward BRDF models from two compile-time choices: a variant that supplies the
 * shape term, and a slope type that fixes how roughness is laid out. The factory maps the runtime
 * layout to a slope type, and the model forwards evaluation and normalisation to the lobe type
 * that both choices form. Texture conversion goes its own way for the covariance layout alone:
 * values along the ellipse's axes are computed first, then offered to the base class for packing.
 */
#include "brdf/ward_model.h"

#include "brdf/evaluate_reflectance.h"

namespace zel::brdf {
namespace {

template <class Variant, class Slope>
class WardBasedBrdfModel : public MicrofacetBasedBrdfModel
{
public:
    explicit WardBasedBrdfModel(FresnelForm fresnel)
        : MicrofacetBasedBrdfModel({.type = base::SpecularModelType::Ward, .variant = {}, .fresnel = fresnel},
                                   Slope::layout, 0.5f)
    {
    }

    float getLobeNormalization(const float* lobe) const override { return Lobe::getNormalization(lobe); }
    float evaluateGeometryTerm(const DirectionPair& pair, const float*) const override
    {
        // The pair must have a cosLight other than 0, since it is the divisor here.
        return Variant::shape(pair) / pair.cosLight;
    }

    float getLobeWidth(const float* lobe) const override
    {
        // An anisotropic lobe is first reduced to one mean roughness, and that is turned into an
        // angle.
        return isAnisotropic() ? squaredRoughnessAngle(getMeanRoughness(lobe)) : getEquivalentRoughness(lobe);
    }
    void getDefaultLobeParameters(float* lobe) const override
    {
        std::fill_n(lobe, getNumLobeParameters(), 0.35f);
        // The middle value is a covariance, not a roughness. With both roughnesses at 0.35,
        // wardCovarianceMatrix limits it to (0.35 - 0.35) * 0.35 = 0, so 0 is the one value that
        // it leaves as it is.
        if (Slope::layout == RoughnessLayout::Covariance)
            lobe[1] = 0.0f;
    }

    bool needsParameterConversion(base::TargetSystem system,
                                  base::RepresentationParameter parameter) const override
    {
        // Covariances need converting for each target system, so `system` matters to the other
        // layouts only.
        return Slope::layout == RoughnessLayout::Covariance
                   ? parameter == base::RepresentationParameter::SpecularLobes ||
                         parameter == base::RepresentationParameter::AnisotropicRotation
                   : MicrofacetBasedBrdfModel::needsParameterConversion(system, parameter);
    }
    bool convertParameterTexture(base::TargetSystem system, base::RepresentationParameter parameter,
                                 base::Texture<float>& output, const base::ImageExtents& extents,
                                 const base::Texture<float>* source,
                                 const base::Texture<float>* lobes) const override
    {
        if (Slope::layout != RoughnessLayout::Covariance)
            return MicrofacetBasedBrdfModel::convertParameterTexture(system, parameter, output, extents,
                                                                     source, lobes);
        // The intermediate result keeps `output` untouched when the parameter or the textures are
        // refused.
        base::Texture<float> ofAxes;
        if (!convertWardCovarianceTexture(parameter, ofAxes, extents, source, lobes))
            return false;
        // Packed textures hold them as those of any anisotropic model.
        if (!MicrofacetBasedBrdfModel::convertParameterTexture(system, parameter, output, extents, &ofAxes,
                                                               nullptr))
            output = std::move(ofAxes);
        // A base class that declines is no failure: `output` then holds the unpacked values of the
        // axes.
        return true;
    }

private:
    using Lobe = WardLobe<Variant, Slope>;

    float specularLobe(const DirectionPair& pair, const float* lobe) const override
    {
        return Lobe::evaluate(pair, lobe);
    }
};

} // namespace

template <class Variant>
std::unique_ptr<FittableBrdfModel> makeWardModel(RoughnessLayout layout, FresnelForm fresnel)
{
    switch (layout) {
    case RoughnessLayout::Isotropic:
        // Leaves the switch for the return below it, which also serves a value outside the
        // enumeration.
        break;
    case RoughnessLayout::Anisotropic:
        return makeModel<WardBasedBrdfModel<Variant, AnisotropicWardSlope>>(fresnel);
    case RoughnessLayout::Covariance:
        return makeModel<WardBasedBrdfModel<Variant, CovarianceWardSlope>>(fresnel);
    }
    return makeModel<WardBasedBrdfModel<Variant, IsotropicWardSlope>>(fresnel);
}

// The template's body is visible in this file only, so a further variant needs its own
// instantiation here or its callers won't link.
template std::unique_ptr<FittableBrdfModel> makeWardModel<Ward92>(RoughnessLayout, FresnelForm);
template std::unique_ptr<FittableBrdfModel> makeWardModel<WardDuer06>(RoughnessLayout, FresnelForm);
template std::unique_ptr<FittableBrdfModel> makeWardModel<WardVRay>(RoughnessLayout, FresnelForm);
template std::unique_ptr<FittableBrdfModel> makeWardModel<WardBalanced10>(RoughnessLayout, FresnelForm);

} // namespace zel::brdf
