/*
 * Evaluates a Cook-Torrance lobe of Beckmann facets and supplies the starting values, limits and
 * roughness conversions for fitting it. The lobe leaves out the Fresnel factor, which the shared
 * evaluation multiplies in afterwards. The factory at the end wraps the class in EvaluatedModel,
 * so that this evaluation is compiled for it directly. A user's Fresnel value counts only if
 * setFresnelValue runs before getInitialFresnel is asked for mode 1.
 */
#include "brdf/cook_torrance_model.h"

#include <iostream>
#include <stdexcept>

#include "brdf/cook_torrance_lobe.h"
#include "brdf/evaluate_reflectance.h"
#include "brdf/ggx_lobe.h"
#include "brdf/microfacet_model.h"

namespace zel::brdf {
namespace {

/// Beckmann facets in V-shaped grooves. The one lobe parameter is their slope m.
float evaluateBeckmannLobe(const DirectionPair& pair, float m)
{
    // The result is divided by cosView, so grazing views have to leave before that. A slope up to
    // 1e-9 counts as a mirror and gives no lobe.
    if (pair.cosView < kGrazingCosine || pair.cosHalf < kGrazingCosine || m * m <= 1e-18f)
        return 0.0f;
    const float facets = beckmannDistribution(squaredHalfSine(pair), pair.cosHalf * pair.cosHalf, m);
    const float visible = grooveMasking(pair.cosHalf, pair.cosLight, pair.cosView, pair.cosViewHalf);
    // Pi in place of the usual 4: stored parameters were fitted against it.
    return visible * facets / (kPi * pair.cosView);
}

class CookTorranceBrdfModel : public MicrofacetBasedBrdfModel
{
public:
    // The last argument bounds the Fresnel parameter: a refractive index from 1 to 5 for
    // Dielectric, otherwise an F0 from 0.015 to 1. A refusal text doesn't stop construction;
    // specularLobe throws it later.
    CookTorranceBrdfModel(bool isAnisotropic, FresnelForm fresnel)
        : MicrofacetBasedBrdfModel(
              {.type = base::SpecularModelType::CookTorrance,
               .variant = {},
               .fresnel = fresnel,
               .refusal = isAnisotropic ? "Anisotropic CookTorrance not implemented yet!" : nullptr},
              isAnisotropic ? RoughnessLayout::Anisotropic : RoughnessLayout::Isotropic, 0.0f,
              fresnel == FresnelForm::Dielectric ? Bounds{1.0f, 5.0f} : Bounds{0.015f, 1.0f})
    {
    }

    float getEquivalentRoughness(const float* lobe) const override
    {
        return squaredRoughnessAngle(isAnisotropic() ? 0.5f * (lobe[0] + lobe[1]) : lobe[0]);
    }
    float equivalentRoughnessToAlpha(float roughness) const override
    {
        // Roughness is taken as a squared angle: 0.25 stands for 0.5 radians and gives sin(0.5)^2,
        // about 0.23. Negative input counts as 0, which keeps the root real.
        const float sine = std::sin(std::sqrt(std::max(0.0f, roughness)));
        return sine * sine;
    }
    std::pair<float, float> getEquivalentRoughnessXY(const float* lobe) const override
    {
        // An isotropic lobe has one slope, so index 1 must not be read for it.
        return {squaredRoughnessAngle(lobe[0]), squaredRoughnessAngle(lobe[isAnisotropic() ? 1 : 0])};
    }

    void initSpecularLobeParameters(float* lobe, float gloss, float aspect) const override
    {
        // Gloss 0 starts at slope 0.65 and gloss 1 at 0.05.
        const float m = 0.65f - 0.6f * gloss;
        // The two slopes have mean m and ratio aspect: m = 0.35 and aspect = 3 give 0.175 and
        // 0.525.
        lobe[0] = isAnisotropic() ? 2.0f * m / (aspect + 1.0f) : m;
        if (isAnisotropic())
            lobe[1] = aspect * lobe[0];
    }
    /// Nearly equal slopes stay two.
    void canonicalizeLobeParameters(float* lobe, float& rotation) const override
    {
        if (isAnisotropic() && lobe[0] > lobe[1])
            swapAxes(lobe, rotation);
    }
    float specularLobePrior(const float*, uint32_t) const override { return 1.0f; }
    float specularLobeOutOfBoundsPenalty(const float*, uint32_t, float) const override { return 0.0f; }

    float getInitialFresnel(int mode) const override;
    void setFresnelValue(float f0) override;
    void setFresnelUpperLimit(float) override {}
    float getSpecularUpperLimit(float f0) const override
    {
        // Without normalization the colour is multiplied by F0, so it may reach 1 / F0 before the
        // product passes 1: 25 for F0 = 0.04. An F0 of 0 or less falls back on the lower limit to
        // avoid dividing by it.
        return hasNormalizedFresnel() ? 1.0f : 1.0f / (f0 > 0.0f ? f0 : getFresnelLimits().lower);
    }

private:
    Bounds getRoughnessRange(uint32_t) const override { return {0.001f, 0.7f}; }

    float specularLobe(const DirectionPair& pair, const float* lobe) const override
    {
        if (form().refusal)
            throw std::runtime_error(form().refusal);
        return evaluateBeckmannLobe(pair, lobe[0]);
    }

    float userFresnel_ = -1.0f; ///< unset below 0
};

float CookTorranceBrdfModel::getInitialFresnel(int mode) const
{
    // Limits start above 0, so a stored value is positive and can't be mistaken for the unset -1.
    if (mode == 1 && userFresnel_ > 0.0f)
        return userFresnel_;
    if (mode == 2 && hasNormalizedFresnel())
        return 1.0f;
    // An index of 1.4 reflects (0.4 / 2.4)^2, about 0.028, along the normal, so both starts
    // describe nearly the same surface.
    return form().fresnel == FresnelForm::Dielectric ? 1.4f : 0.03f;
}

void CookTorranceBrdfModel::setFresnelValue(float f0)
{
    const Bounds& limits = getFresnelLimits();
    userFresnel_ = limits.limit(f0);
    // Only a value that the limits changed is reported: an F0 of 0.01 is stored as 0.015 with a
    // warning.
    if (userFresnel_ != f0)
        std::cout << "Warning: Initial user F0 value clamped to [" << limits.lower << "," << limits.upper
                  << "].\n";
}

} // namespace

std::unique_ptr<FittableBrdfModel> makeCookTorranceModel(bool isAnisotropic, FresnelForm fresnel)
{
    return makeModel<CookTorranceBrdfModel>(isAnisotropic, fresnel);
}

} // namespace zel::brdf
