/*
 * Fits the scales, the lobe and F0 together with a nonlinear minimizer. The step encodes the
 * current values into one flat vector, lets the minimizer change it freely, and decodes the result
 * into the fitting data only when the error has dropped. The cost function decodes each trial
 * vector into its own working copy, which also supplies the values that aren't fitted. Encoding,
 * decoding and the penalties share one layout of the vector and have to change together.
 */
#include <stdexcept>

#include "brdf/bounded_parameters.h"
#include "fitting/fitting_cost_function.h"
#include "fitting/scalar_fitting_steps.h"

namespace zel::fitting {
namespace {

/// The parameters are the scales, then the variables of the lobe and of F0, as far as the options want them.
/// What isn't fitted keeps its value.
class SpecularLobeFitCostFunction final : public FittingCostFunction
{
public:
    SpecularLobeFitCostFunction(const brdf::FittableBrdfModel& model, const FitMetric& metric,
                                const BrdfInputSamples& samples, const FittingData& data,
                                const SpecularLobeFitOptions& options)
        : FittingCostFunction(model, metric, samples, data),
          options_(options), specularLimits_{0.0f, model.getSpecularUpperLimit(-1.0f)}, current_(data)
    {
        // Even a fixed F0 is needed: decodeParameters reads the first one to limit the scales.
        if (model.hasFresnel() && data.fresnel.empty())
            throw std::runtime_error(
                "Bad SpecularLobeFitCostFunction: Fresnel parameter is kept fixed but no "
                "input value is supplied in call to init()!");
    }

    std::vector<float> encodeParameters(const FittingData& data) const
    {
        // With two scales, one lobe variable and one F0 the vector is {diffuse, specular, lobe,
        // F0}. With a single scale both writes go to x[0], so the specular one has to come second.
        std::vector<float> x(numScales() + numLobeVariables() + (fitsFresnel() ? data.fresnel.size() : 0));
        x[0] = data.diffuseScale;
        x[numScales() - 1] = data.specularScale;
        model_.prepareSpecularParametersForBoundedOptimization(options_.fitLobe ? data.lobe.data() : nullptr,
                                                               fitsFresnel() ? data.fresnel.data() : nullptr,
                                                               x.data() + numScales());
        return x;
    }
    void decodeParameters(const float* x, FittingData& data) const
    {
        // The minimizer knows no limits, so a scale that has left its range is mapped back into it
        // here.
        const auto limit = [](float scale, const brdf::Bounds& limits) {
            return brdf::transformBoundedParameter(scale, limits.lower, limits.upper,
                                                   brdf::BoundMapping::Reflect);
        };
        const float diffuse = options_.singleScale ? 0.0f : limit(x[0], kDiffuseLimits);
        float specular = limit(x[numScales() - 1], specularLimits_);
        // This comes before the limits on the scales, which depend on the F0 that is restored
        // here.
        model_.restoreParametersFromBoundedOptimization(
            x + numScales(), options_.fitLobe ? data.lobe.data() : nullptr,
            fitsFresnel() ? data.fresnel.data() : nullptr, roughnessRange());

        // A surface reflects no more than it receives.
        const float f0 = model_.hasFresnel() ? data.fresnel[0] : 1.0f;
        const bool holdsF0 = model_.hasNormalizedFresnel();
        if (options_.clampSpecularToFresnel)
            specular = std::min(specular, holdsF0 ? f0 : 1.0f);
        // Both scales shrink by the same factor, which keeps their ratio. With a diffuse factor of
        // 1, scales of 0.8 and 0.8 and a separate F0 of 0.5, the sum is 0.8 + 0.4 = 1.2 and both
        // become 0.667.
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
        // The penalties take the raw variables in x_, since the decoded ones are back inside their
        // limits and would no longer show how far the minimizer has strayed. They follow the
        // residuals of the samples, and a part that isn't fitted writes 0, so that the number of
        // residuals stays the same.
        const float* const lobe = x_ + numScales();
        out[0] = options_.singleScale ? 0.0f : brdf::outOfBoundsPenalty(x_[0], kDiffuseLimits);
        out[1] = brdf::outOfBoundsPenalty(x_[numScales() - 1], specularLimits_);
        out[2] = options_.fitLobe
                     ? model_.specularLobeOutOfBoundsPenalty(lobe, roughnessRange(), current_.lowestRoughness)
                     : 0.0f;
        out[3] = fitsFresnel() ? model_.fresnelOutOfBoundsPenalty(lobe[numLobeVariables()]) : 0.0f;
    }

private:
    int numScales() const { return options_.singleScale ? 1 : 2; }
    int numLobeVariables() const { return options_.fitLobe ? model_.getNumLobeParameters() : 0; }
    bool fitsFresnel() const { return options_.fitFresnel && model_.hasFresnel(); }

    // Has to match the entries that evaluateResiduals writes after the samples.
    static constexpr int kNumPenalties = 4;
    static constexpr brdf::Bounds kDiffuseLimits{0.0f, 1.0f};
    const SpecularLobeFitOptions options_;
    const brdf::Bounds specularLimits_;
    FittingData current_;
};

} // namespace

void NonlinearSpecularLobeFitStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    constexpr float kNegligible = 0.001f;

    SpecularLobeFitCostFunction cost(model_, metric_, samples, data, options_);
    const std::vector<float> startLobe = data.lobe;
    FittingData start = data;
    // Below a specular scale of 0 the lobe has no effect on the samples, and the minimizer would
    // find no direction to change it in.
    start.specularScale = std::max(start.specularScale, kNegligible);
    std::vector<float> x = cost.encodeParameters(start);
    const auto minimizer = minimizer::createNonlinearMinimizer(cost, static_cast<int>(x.size()), 1);
    // An error that an earlier step has left is reused; only without one are the start values
    // evaluated.
    const float before = data.error > 0.0f ? data.error : minimizer->evaluateNormalizedCost(x.data());
    report_.iterations = minimizer->minimize(x.data(), kTolerance, kEvaluationFactor);
    // Divided by the number of residuals in place of its root, nearly every result counts as better.
    const float after = minimizer->evaluateCost(x.data()) / static_cast<float>(cost.getNumResiduals());
    report_.error = std::min(before, after);
    hasImproved_ = after < before;
    if (hasImproved_)
        cost.decodeParameters(x.data(), data);
    // A lobe that reflects next to nothing was shaped by next to nothing, so the one from before
    // the run returns. The values are then no longer those that were measured, hence the new
    // error.
    if (data.specularScale <= kNegligible) {
        data.specularScale = 0.0f;
        data.lobe = startLobe;
        report_.error = minimizer->evaluateNormalizedCost(cost.encodeParameters(data).data());
    }
    model_.canonicalizeLobeParameters(data.lobe.data(), data.rotation);
}

} // namespace zel::fitting
