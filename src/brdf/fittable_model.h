#pragma once

#include <limits>
#include <memory>
#include <utility>

#include "brdf/brdf_model.h"

namespace zel::brdf {

/// A model whose parameters can be fitted. Evaluating one takes nothing of this: a new family may do without.
class FittableBrdfModel : public LambertBasedBrdfModel
{
public:
    // Lobe parameters. `range` is the number of a roughness range in bounded_parameters.h.

    virtual float getEquivalentRoughness(const float* lobe) const = 0;
    virtual float equivalentRoughnessToAlpha(float roughness) const = 0;
    virtual std::pair<float, float> getEquivalentRoughnessXY(const float* lobe) const;
    virtual float getLobeWidth(const float* lobe) const { return getEquivalentRoughness(lobe); }
    float getMeanRoughness(const float* lobe) const { return getEquivalentRoughness(lobe) * 0.70710677f; }

    virtual void getDefaultLobeParameters(float* lobe) const = 0;
    virtual void initSpecularLobeParameters(float* lobe, float gloss, float aspect) const;
    virtual void scaleLobeParameters(float* lobe, float factor, uint32_t range) const = 0;
    virtual float glossToRoughness(float gloss) const = 0;
    virtual float roughnessToGloss(float roughness) const = 0;
    virtual float getMaxGloss(uint32_t range) const = 0;
    virtual float getMinGloss(uint32_t range) const = 0;
    /// Puts the smaller roughness first and turns the rotation with it; nearly equal ones become one.
    virtual void canonicalizeLobeParameters(float* /*lobe*/, float& /*rotation*/) const {}

    // Fitting. An optimizer's vector holds the lobe's variables and then those of the Fresnel factor; a group
    // whose parameters are null is left out.

    virtual void prepareSpecularParametersForBoundedOptimization(const float* lobe, const float* fresnel,
                                                                 float* variables) const;
    virtual void restoreSpecularParametersFromBoundedOptimization(const float* variables, float* lobe,
                                                                  uint32_t range) const;
    virtual void restoreParametersFromBoundedOptimization(const float* variables, float* lobe, float* fresnel,
                                                          uint32_t range) const = 0;
    /// A factor from 1 on for the residuals of a fit.
    virtual float specularLobePrior(const float* /*lobe*/, uint32_t /*range*/) const { return 1.0f; }
    /// `lowest` raises the range's lower roughness.
    virtual float specularLobeOutOfBoundsPenalty(const float* /*variables*/, uint32_t /*range*/,
                                                 float /*lowest*/ = 0.0f) const
    {
        return 0.0f;
    }

    virtual float getInitialFresnel(int /*mode*/) const { return 1.0f; }
    virtual void setFresnelValue(float /*f0*/) {}
    virtual void setFresnelUpperLimit(float /*f0*/) {}
    virtual float fresnelToBoundedParameter(float f0) const { return f0; }
    virtual float fresnelFromBoundedParameter(float variable) const { return variable; }
    virtual float fresnelOutOfBoundsPenalty(float /*variable*/) const { return 0.0f; }
    /// The largest specular coefficient that a fit may use.
    virtual float getSpecularUpperLimit(float /*f0*/) const
    {
        return hasNormalizedFresnel() ? 1.0f : std::numeric_limits<float>::infinity();
    }

    // Sheen has one parameter, its roughness.

    float getMinSheenRoughness() const { return hasSheen() ? kSheenRoughness.lower : -1.0f; }
    float getMaxSheenRoughness() const { return hasSheen() ? kSheenRoughness.upper : -1.0f; }
    void initSheenLobeParameters(float* sheen, float roughness = 0.1f) const;
    void prepareSheenLobeParametersForBoundedOptimization(const float* sheen, float* variables) const;
    void restoreSheenLobeParametersFromBoundedOptimization(const float* variables, float* sheen) const;
    float sheenLobePrior(const float* sheen) const;
    float sheenLobeOutOfBoundsPenalty(const float* variables, float lowest = 0.0f) const;

protected:
    using LambertBasedBrdfModel::LambertBasedBrdfModel;
};

/// Throws std::runtime_error for a model that can only be evaluated.
std::unique_ptr<FittableBrdfModel> asFittable(std::unique_ptr<LambertBasedBrdfModel> model);

} // namespace zel::brdf
