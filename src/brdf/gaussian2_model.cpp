/*
 * Lets a model answer under the type Gaussian2 while its own lobe mathematics stays in charge. The
 * factory hands the original over to a wrapper, which changes type, variant and sheen in a copy of
 * the original's form and forwards the lobe, roughness, gloss and fitting calls with their
 * arguments untouched. Lobe pointers therefore keep the original's layout and hold no Gauss lobes.
 * The channel count of those comes from the number given at construction.
 */
#include "brdf/gaussian2_model.h"

#include "brdf/evaluate_reflectance.h"

namespace zel::brdf {
namespace {

/// The original model's answers under the name "Gaussian2", without its sheen.
class Gaussian2BrdfModelWrapper : public FittableBrdfModel
{
public:
    // `original` must not be null, as its form is read at once. That read comes before the move
    // into original_, because base classes are initialised before members.
    Gaussian2BrdfModelWrapper(std::unique_ptr<FittableBrdfModel> original, int numParameters)
        : FittableBrdfModel(makeForm(original->form())), original_(std::move(original)),
          numParameters_(numParameters)
    {
    }

    int getParameterChannelCount(base::RepresentationParameter parameter) const override
    {
        // With numParameters 40 the answer for GaussianLobes is 40, without asking the original.
        // It decides for the other parameters.
        return parameter == base::RepresentationParameter::GaussianLobes
                   ? numParameters_
                   : original_->getParameterChannelCount(parameter);
    }

    float getLobeNormalization(const float* lobe) const override
    {
        return original_->getLobeNormalization(lobe);
    }
    float getSpecularAlbedo(float cosLight, float cosView, const float* lobe, float f0) const override
    {
        return original_->getSpecularAlbedo(cosLight, cosView, lobe, f0);
    }
    MultipleScattering getMultipleScattering(float cosLight, float cosView, const float* lobe) const override
    {
        return original_->getMultipleScattering(cosLight, cosView, lobe);
    }
    // A virtual function added to the base class needs such a forward too, or the wrapper would
    // answer with the base's version instead of the original's.
    float evaluateGeometryTerm(const DirectionPair& pair, const float* lobe) const override
    {
        return original_->evaluateGeometryTerm(pair, lobe);
    }
    float evaluateDirectionalTerm(float rotation, const float* lobe, const Vector3& direction) const override
    {
        return original_->evaluateDirectionalTerm(rotation, lobe, direction);
    }

    float getEquivalentRoughness(const float* lobe) const override
    {
        return original_->getEquivalentRoughness(lobe);
    }
    float equivalentRoughnessToAlpha(float roughness) const override
    {
        return original_->equivalentRoughnessToAlpha(roughness);
    }
    std::pair<float, float> getEquivalentRoughnessXY(const float* lobe) const override
    {
        return original_->getEquivalentRoughnessXY(lobe);
    }
    void getDefaultLobeParameters(float* lobe) const override { original_->getDefaultLobeParameters(lobe); }
    void scaleLobeParameters(float* lobe, float factor, uint32_t range) const override
    {
        original_->scaleLobeParameters(lobe, factor, range);
    }
    float glossToRoughness(float gloss) const override { return original_->glossToRoughness(gloss); }
    float roughnessToGloss(float roughness) const override { return original_->roughnessToGloss(roughness); }
    float getMaxGloss(uint32_t range) const override { return original_->getMaxGloss(range); }
    float getMinGloss(uint32_t range) const override { return original_->getMinGloss(range); }

    // This and its counterpart below must go to the same model, since the variables have a meaning
    // only in the parametrisation that wrote them.
    void prepareSpecularParametersForBoundedOptimization(const float* lobe, const float* fresnel,
                                                         float* variables) const override
    {
        original_->prepareSpecularParametersForBoundedOptimization(lobe, fresnel, variables);
    }
    void restoreParametersFromBoundedOptimization(const float* variables, float* lobe, float* fresnel,
                                                  uint32_t range) const override
    {
        original_->restoreParametersFromBoundedOptimization(variables, lobe, fresnel, range);
    }
    float getInitialFresnel(int mode) const override { return original_->getInitialFresnel(mode); }
    float fresnelToBoundedParameter(float f0) const override
    {
        return original_->fresnelToBoundedParameter(f0);
    }
    float fresnelFromBoundedParameter(float variable) const override
    {
        return original_->fresnelFromBoundedParameter(variable);
    }

private:
    // Works on a copy, so the original's form stays as it is. Fields that aren't assigned here,
    // such as the Fresnel form and the number of lobes, carry over.
    static ModelForm makeForm(ModelForm form)
    {
        form.type = base::SpecularModelType::Gaussian2;
        form.variant = {};
        form.hasSheen = false;
        return form;
    }

    // Enters the original by evaluateSpecularLobe, so whatever that function does around the lobe
    // happens for the original as well.
    float specularLobe(const DirectionPair& pair, const float* lobe) const override
    {
        return original_->evaluateSpecularLobe(pair, lobe);
    }

    // The wrapper is the sole owner, and the pointer can't be replaced during its lifetime.
    const std::unique_ptr<FittableBrdfModel> original_;
    const int numParameters_;
};

} // namespace

std::unique_ptr<FittableBrdfModel> makeGaussian2Model(std::unique_ptr<FittableBrdfModel> original,
                                                      int numParameters)
{
    return makeModel<Gaussian2BrdfModelWrapper>(std::move(original), numParameters);
}

} // namespace zel::brdf
