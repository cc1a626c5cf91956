/*
 * Splits the Phong models in two: a base class that handles parameters as plain numbers, and a
 * template that adds the formulas of one lobe type. The template passes the lobe's constants to
 * the base and turns stored parameters into exponents before calling the lobe's static functions.
 * A new lobe type therefore needs only those constants and functions.
 */
#pragma once

#include "brdf/fittable_model.h"
#include "brdf/phong_lobe.h"

namespace zel::brdf {

/// What Phong and Blinn-Phong models share: their lobe parameters are exponents, or the logarithms of
/// exponents.
class PhongBasedBrdfModel : public FittableBrdfModel
{
public:
    /// The lobe with its normalisation.
    float evaluatePhongLobe(const DirectionPair& pair, const float* lobe) const
    {
        return evaluateNormalizedSpecularLobe(pair, lobe);
    }

    float getEquivalentRoughness(const float* lobe) const override;
    float equivalentRoughnessToAlpha(float roughness) const override;
    std::pair<float, float> getEquivalentRoughnessXY(const float* lobe) const override;

    void getDefaultLobeParameters(float* lobe) const override;
    void scaleLobeParameters(float* lobe, float factor, uint32_t range) const override;
    float glossToRoughness(float gloss) const override;
    float roughnessToGloss(float roughness) const override;
    // Both limits match the range to which roughnessToGloss clamps.
    float getMaxGloss(uint32_t) const override { return 1.0f; }
    float getMinGloss(uint32_t) const override { return 0.0f; }

    void restoreParametersFromBoundedOptimization(const float* variables, float* lobe, float* fresnel,
                                                  uint32_t range) const override;

protected:
    // The number of exponents is also the number of lobe parameters, and more than one makes the
    // model anisotropic.
    PhongBasedBrdfModel(base::SpecularModelType type, int numExponents, bool isLogarithmic);

private:
    // Has to agree with the lobe's own constant, which getExponents uses; the template's
    // constructor sees to that.
    const bool isLogarithmic_;
};

/// `Lobe` is one of phong_lobe.h.
template <class Lobe>
class PhongBrdfModel : public PhongBasedBrdfModel
{
public:
    PhongBrdfModel() : PhongBasedBrdfModel(Lobe::type, Lobe::numExponents, Lobe::isLogarithmic) {}

    float getLobeNormalization(const float* lobe) const override
    {
        return Lobe::getNormalization(getExponents(lobe));
    }

private:
    float specularLobe(const DirectionPair& pair, const float* lobe) const override
    {
        return Lobe::evaluate(pair, getExponents(lobe));
    }

    // The one place where the template decodes parameters, so normalisation and shape use the same
    // exponents. A stored 4 means 16 for a logarithmic lobe and 4 for any other.
    static PhongExponents getExponents(const float* lobe)
    {
        const auto exponent = [](float p) { return Lobe::isLogarithmic ? std::exp2(p) : p; };
        const float u = exponent(lobe[0]);
        // lobe[1] is read only if the lobe has two exponents, as the array may end after the
        // first.
        return {u, Lobe::numExponents > 1 ? exponent(lobe[1]) : u};
    }
};

} // namespace zel::brdf
