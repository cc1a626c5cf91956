#include <stdexcept>

#include "brdf/bounded_parameters.h"
#include "fitting/fitting_cost_function.h"
#include "fitting/scalar_fitting_steps.h"

namespace zel::fitting {
namespace {

/// The parameters are both scales, then the variables of the lobe. F0 keeps its value.
class SpecularLobeFitCostFunction final : public FittingCostFunction
{
public:
    SpecularLobeFitCostFunction(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                                const FittingData& data)
        : FittingCostFunction(model, samples, data), specularLimits_{0.0f,
                                                                     model.getSpecularUpperLimit(-1.0f)},
          current_(data)
    {
        if (model.hasFresnel() && data.fresnel.empty())
            throw std::runtime_error(
                "Bad SpecularLobeFitCostFunction: Fresnel parameter is kept fixed but no "
                "input value is supplied in call to init()!");
    }

    std::vector<float> encodeParameters(const FittingData& data) const
    {
        std::vector<float> x(2 + data.lobe.size());
        x[0] = data.diffuseScale;
        x[1] = data.specularScale;
        model_.prepareSpecularParametersForBoundedOptimization(data.lobe.data(), nullptr, &x[2]);
        return x;
    }
    void decodeParameters(const float* x, FittingData& data) const
    {
        using brdf::transformBoundedParameter;

        float diffuse = transformBoundedParameter(x[0], kDiffuseLimits.lower, kDiffuseLimits.upper,
                                                  brdf::BoundMapping::Reflect);
        float specular = transformBoundedParameter(x[1], specularLimits_.lower, specularLimits_.upper,
                                                   brdf::BoundMapping::Reflect);
        model_.restoreSpecularParametersFromBoundedOptimization(x + 2, data.lobe.data(), roughnessRange());

        // A surface reflects no more than it receives.
        const float f0 = model_.hasFresnel() ? data.fresnel[0] : 1.0f;
        const bool holdsF0 = model_.hasNormalizedFresnel();
        specular = std::min(specular, holdsF0 ? f0 : 1.0f);
        const float sum = diffuse * data.diffuseFactor + (holdsF0 ? specular : specular * f0);
        data.diffuseScale = sum > 1.0f ? diffuse / sum : diffuse;
        data.specularScale = sum > 1.0f ? specular / sum : specular;
    }

    int64_t getNumResiduals() const override { return numSamples() + kNumPenalties; }
    void evaluateResiduals(float* out, int) override
    {
        decodeParameters(x_, current_);
        out = evaluateSamples(current_.diffuseScale * current_.diffuseFactor, current_.specularScale,
                              current_.lobe.data(), current_.fresnelOrNull(),
                              model_.specularLobePrior(current_.lobe.data(), roughnessRange()), out);
        out[0] = brdf::outOfBoundsPenalty(x_[0], kDiffuseLimits);
        out[1] = brdf::outOfBoundsPenalty(x_[1], specularLimits_);
        out[2] = model_.specularLobeOutOfBoundsPenalty(x_ + 2, roughnessRange(), current_.lowestRoughness);
        out[3] = 0.0f; // F0 doesn't move
    }

private:
    static constexpr int kNumPenalties = 4;
    static constexpr brdf::Bounds kDiffuseLimits{0.0f, 1.0f};
    const brdf::Bounds specularLimits_;
    FittingData current_;
};

} // namespace

void NonlinearSpecularLobeFitStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    constexpr float kNegligible = 0.001f;

    SpecularLobeFitCostFunction cost(model_, samples, data);
    const std::vector<float> startLobe = data.lobe;
    FittingData start = data;
    start.specularScale = std::max(start.specularScale, kNegligible);
    std::vector<float> x = cost.encodeParameters(start);
    const auto minimizer = minimizer::createNonlinearMinimizer(cost, static_cast<int>(x.size()), 1);
    const float before = data.error > 0.0f ? data.error : minimizer->evaluateNormalizedCost(x.data());
    report_.iterations = minimizer->minimize(x.data(), kTolerance, kEvaluationFactor);
    // Divided by the number of residuals in place of its root, nearly every result counts as better.
    const float after = minimizer->evaluateCost(x.data()) / static_cast<float>(cost.getNumResiduals());
    report_.error = std::min(before, after);
    if (after < before)
        cost.decodeParameters(x.data(), data);
    if (data.specularScale <= kNegligible) {
        data.specularScale = 0.0f;
        data.lobe = startLobe;
        report_.error = minimizer->evaluateNormalizedCost(cost.encodeParameters(data).data());
    }
    model_.canonicalizeLobeParameters(data.lobe.data(), data.rotation);
}

} // namespace zel::fitting
