#pragma once

#include "brdf/fittable_model.h"

namespace zel::brdf {

/// The parameters of one lobe. Where a model has several lobes, each ends with its weight. The numbers are
/// the positions of the second roughness.
enum class RoughnessLayout {
    Isotropic = 0,   ///< alpha
    Anisotropic = 1, ///< alpha x, alpha y
    Covariance = 2,  ///< sigma x, covariance, sigma y
};

enum class LobeParameterKind { Roughness, Covariance, Weight };
LobeParameterKind getLobeParameterKind(const ModelForm& form, int parameter);

/// What the models of rough surfaces share: roughnesses as lobe parameters, and one Fresnel parameter. A
/// family adds its lobe.
class MicrofacetBasedBrdfModel : public FittableBrdfModel
{
public:
    float getEquivalentRoughness(const float* lobe) const override;
    float equivalentRoughnessToAlpha(float roughness) const override { return roughness * 0.70710677f; }
    std::pair<float, float> getEquivalentRoughnessXY(const float* lobe) const override;

    void getDefaultLobeParameters(float* lobe) const override
    {
        initSpecularLobeParameters(lobe, 0.5f, 1.0f);
    }
    void initSpecularLobeParameters(float* lobe, float gloss, float aspect) const override;
    void scaleLobeParameters(float* lobe, float factor, uint32_t range) const override;
    float glossToRoughness(float gloss) const override
    {
        return brdf::glossToRoughness(gloss, getRoughnessRange(0));
    }
    float roughnessToGloss(float roughness) const override
    {
        return brdf::roughnessToGloss(roughness, getRoughnessRange(0));
    }
    float getMaxGloss(uint32_t range) const override
    {
        return roughnessToGloss(getRoughnessRange(range).lower);
    }
    float getMinGloss(uint32_t range) const override
    {
        return roughnessToGloss(getRoughnessRange(range).upper);
    }
    void canonicalizeLobeParameters(float* lobe, float& rotation) const override;

    void prepareSpecularParametersForBoundedOptimization(const float* lobe, const float* fresnel,
                                                         float* variables) const override;
    void restoreSpecularParametersFromBoundedOptimization(const float* variables, float* lobe,
                                                          uint32_t range) const override;
    void restoreParametersFromBoundedOptimization(const float* variables, float* lobe, float* fresnel,
                                                  uint32_t range) const override;
    float specularLobePrior(const float* lobe, uint32_t range) const override;
    float specularLobeOutOfBoundsPenalty(const float* variables, uint32_t range,
                                         float lowest = 0.0f) const override;

    float getInitialFresnel(int mode) const override;
    void setFresnelUpperLimit(float f0) override;
    float fresnelToBoundedParameter(float f0) const override { return fresnelToVariable(f0); }
    float fresnelFromBoundedParameter(float variable) const override;
    float fresnelOutOfBoundsPenalty(float variable) const override
    {
        return outOfBoundsPenalty(variable, fresnelVariable_);
    }
    float getSpecularUpperLimit(float) const override { return 1.0f; }

protected:
    /// `form` gets its numbers of parameters and its anisotropy from the layout. The prior of a fit rises for
    /// roughnesses above `steepFrom`.
    MicrofacetBasedBrdfModel(ModelForm form, RoughnessLayout layout, float steepFrom,
                             const Bounds& f0Limits = {0.015f, 1.0f});

    /// The same lobes with their axes exchanged, and the rotation turned by a quarter to make up for it.
    void swapAxes(float* lobe, float& rotation) const;
    virtual Bounds getRoughnessRange(uint32_t range) const { return kRoughnessRanges[range]; }
    const Bounds& getFresnelLimits() const { return f0Limits_; }

private:
    /// One lobe's parameters. Both roughnesses of an isotropic lobe are alpha, and an only lobe weighs 1.
    struct LobeValues
    {
        float x;
        float y;
        float weight;
    };
    LobeValues readLobe(const float* lobe, int index) const;
    void writeLobe(float* lobe, int index, const LobeValues& values) const;
    void updateFresnelParameterBounds();

    const RoughnessLayout layout_;
    const float steepFrom_;
    Bounds f0Limits_;
    Bounds fresnelVariable_;
};

} // namespace zel::brdf
