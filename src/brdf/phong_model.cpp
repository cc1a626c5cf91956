/*
 * Implements what Phong and Blinn-Phong models do with their parameters, which are either
 * exponents or their base-2 logarithms. Gloss runs linearly along the logarithm from 0 to 14 in
 * both cases, whereas the equivalent roughness is a quarter turn in radians divided by the
 * parameter as stored.
 */
#include "brdf/phong_model.h"

namespace zel::brdf {
namespace {

constexpr float kHalfPi = 0.5f * kPi;
constexpr float kMaxLogExponent = 14.0f;

ModelForm makeForm(base::SpecularModelType type, int numExponents)
{
    ModelForm form;
    form.type = type;
    form.isAnisotropic = numExponents > 1;
    form.numLobeParameters = numExponents;
    return form;
}

} // namespace

PhongBasedBrdfModel::PhongBasedBrdfModel(base::SpecularModelType type, int numExponents, bool isLogarithmic)
    : FittableBrdfModel(makeForm(type, numExponents)), isLogarithmic_(isLogarithmic)
{
}

float PhongBasedBrdfModel::getEquivalentRoughness(const float* lobe) const
{
    // The mean is taken before dividing, so this isn't the mean of the XY pair: 2 and 6 give 0.39,
    // while the pair is 0.79 and 0.26.
    return kHalfPi / (isAnisotropic() ? 0.5f * (lobe[0] + lobe[1]) : lobe[0]);
}

float PhongBasedBrdfModel::equivalentRoughnessToAlpha(float roughness) const
{
    // The inverse of getEquivalentRoughness for one exponent: it returns the stored parameter.
    return kHalfPi / roughness;
}

std::pair<float, float> PhongBasedBrdfModel::getEquivalentRoughnessXY(const float* lobe) const
{
    return {kHalfPi / lobe[0], kHalfPi / lobe[isAnisotropic() ? 1 : 0]};
}

void PhongBasedBrdfModel::getDefaultLobeParameters(float* lobe) const
{
    const float logarithm = getModelType() == base::SpecularModelType::Phong ? 2.0f : 4.0f;
    // The exponent is 4 for Phong and 16 otherwise.
    std::fill_n(lobe, getNumLobeParameters(), isLogarithmic_ ? logarithm : std::exp2(logarithm));
}

void PhongBasedBrdfModel::scaleLobeParameters(float* lobe, float factor, uint32_t) const
{
    // Logarithms are scaled as such: 4 times 1.5 is 6, which takes the exponent from 16 to 64.
    for (int i = 0; i < getNumLobeParameters(); ++i)
        lobe[i] *= factor;
}

float PhongBasedBrdfModel::glossToRoughness(float gloss) const
{
    // A gloss of 0.5 gives the logarithm 7, an exponent of 128.
    const float logarithm = kMaxLogExponent * std::clamp(gloss, 0.0f, 1.0f);
    return isLogarithmic_ ? logarithm : std::exp2(logarithm);
}

float PhongBasedBrdfModel::roughnessToGloss(float roughness) const
{
    const float logarithm = isLogarithmic_ ? roughness : std::log2(roughness);
    // Exponents below 1 have negative logarithms and end up at gloss 0.
    return std::clamp(logarithm / kMaxLogExponent, 0.0f, 1.0f);
}

void PhongBasedBrdfModel::restoreParametersFromBoundedOptimization(const float* variables, float* lobe,
                                                                   float*, uint32_t) const
{
    constexpr Bounds kPositive{0.0f, std::numeric_limits<float>::infinity()};
    // The variables are the parameters themselves, limited only from below. A null lobe skips the
    // loop, and Fresnel is left untouched.
    for (int i = 0; lobe && i < getNumLobeParameters(); ++i)
        lobe[i] = kPositive.limit(variables[i]);
}

} // namespace zel::brdf
