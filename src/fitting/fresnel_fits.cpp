/*
 * Fits F0 alone, or F0 together with the diffuse and specular scales, while the lobe keeps its
 * shape. The linear step solves both scales by weighted least squares for up to four values of F0
 * and keeps the solution that ranks first. The nonlinear step moves F0 continuously from its
 * present value with the scales held, so it depends on the scales already in the data. Both write
 * into the FittingData they are given and leave iterations and error in report_.
 */
#include <cmath>
#include <limits>
#include <tuple>

#include "brdf/bounded_parameters.h"
#include "fitting/fitting_cost_function.h"
#include "fitting/scalar_fitting_steps.h"
#include "minimizer/linear_minimizer.h"

namespace zel::fitting {
namespace {

/// The only parameter is the variable of F0.
class FresnelFitCostFunction final : public FittingCostFunction
{
public:
    FresnelFitCostFunction(const brdf::FittableBrdfModel& model, const FitMetric& metric,
                           const BrdfInputSamples& samples, const FittingData& data)
        : FittingCostFunction(model, metric, samples, data), data_(data)
    {
    }

    int64_t getNumResiduals() const override { return numSamples(); }
    void evaluateResiduals(float* out, int) override
    {
        // For a normalized model, a specular scale of 0.06 with an F0 of 0.04 is an excess of 0.5,
        // and the first lobe parameter goes into the last argument 1.5 times as large. An F0 of
        // 0.06 or more gives no excess.
        const float f0 = model_.fresnelFromBoundedParameter(x_[0]);
        // A colour that holds F0 shouldn't exceed it.
        const float excess =
            model_.hasNormalizedFresnel() ? std::max(data_.specularScale / f0 - 1.0f, 0.0f) : 0.0f;
        evaluateSamples(data_.diffuseScale * data_.diffuseFactor, data_.specularScale, data_.lobe.data(), &f0,
                        data_.lobe[0] * (1.0f + excess), out);
    }

private:
    // Only a reference: the data must outlive the cost function, as the local copy in
    // FresnelFittingStep::run() does.
    const FittingData& data_;
};

struct Scales
{
    float diffuse;
    float specular;
    float squaredError;
};

/// For the F0 of `data`, if it has one.
Scales solveCoefficients(const brdf::FittableBrdfModel& model, const PackedSamples& directions,
                         const std::vector<BrdfSampleRecord>& samples, const FittingData& data,
                         minimizer::LinearMinimizer& minimizer)
{
    std::vector<BrdfTerms> terms;
    terms.reserve(samples.size());
    // The candidates share one minimizer, so the equations of the one before have to go first.
    minimizer.reset();
    for (size_t i = 0; i < samples.size(); ++i) {
        terms.push_back(computeBrdfTerms(model, directions[i], data));
        // Both sides take the root of the weight, as least squares squares the residual: a weight
        // of 4 doubles the equation and so counts four times.
        const float weight = std::sqrt(samples[i].weight);
        const float equation[] = {terms[i].diffuse * weight, terms[i].specular * weight};
        minimizer.addEquation(equation, samples[i].channels.front() * weight);
    }
    float x[2];
    minimizer.solve(x);
    const float f0 = data.fresnel.empty() ? -1.0f : data.fresnel[0];

    // Each scale is clamped alone, without solving again for the other. The error is summed from
    // the clamped scales, so that the ranking sees what the limits cost.
    Scales scales{std::clamp(x[0], 0.0f, 1.0f), std::clamp(x[1], 0.0f, model.getSpecularUpperLimit(f0)),
                  0.0f};
    for (size_t i = 0; i < samples.size(); ++i) {
        const float error =
            terms[i].reconstruct(scales.diffuse, scales.specular, 0.0f) - samples[i].channels.front();
        scales.squaredError += samples[i].weight * error * error;
    }
    return scales;
}

} // namespace

void LinearCoefficientsFittingStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    constexpr float kNegligible = 1e-7f;

    const std::vector<BrdfSampleRecord>& brightnesses = samples.brightnesses();
    if (brightnesses.size() < 2)
        return;
    const PackedSamples directions(model_, brightnesses, data);
    const auto minimizer =
        minimizer::createLinearMinimizer(static_cast<int64_t>(brightnesses.size()), 2, true, false);
    // Solutions with a diffuse and a specular part come first, whatever their error.
    const auto rank = [](const Scales& scales) {
        // false sorts before true: a solution with both parts beats one with only a diffuse part,
        // which beats one with only a specular part. The error decides among equals.
        return std::tuple(scales.diffuse <= kNegligible, scales.specular <= kNegligible, scales.squaredError);
    };
    Scales best{0.0f, 0.0f, std::numeric_limits<float>::infinity()};
    FittingData candidate = data;
    const int numCandidates = model_.hasFresnel() && !data.fresnel.empty() ? 4 : 1;
    for (int i = 0; i < numCandidates; ++i) {
        // Evenly spaced where equal steps change the reflectance equally much: from 0.19 to 0.02.
        if (numCandidates > 1)
            candidate.fresnel[0] = brdf::fresnelFromVariable(std::lerp(
                5.0f, 0.8f * brdf::fresnelToVariable(0.015f), static_cast<float>(i) / (numCandidates - 1)));
        const Scales scales = solveCoefficients(model_, directions, brightnesses, candidate, *minimizer);
        ++report_.iterations;
        if (rank(scales) < rank(best)) {
            best = scales;
            data.fresnel = candidate.fresnel;
        }
    }
    data.diffuseScale = best.diffuse;
    data.specularScale = best.specular;
    data.sheenScale = 0.0f;
    report_.error = std::sqrt(best.squaredError) / static_cast<float>(brightnesses.size());
}

void FresnelFittingStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    // Assigning through the base reference replaces only the BrdfInputParameters part of the copy.
    // F0 starts from data itself, which must hold one.
    FittingData held = data;
    static_cast<BrdfInputParameters&>(held) = getFixedParameters(data);
    FresnelFitCostFunction cost(model_, metric_, samples, held);
    float variable = model_.fresnelToBoundedParameter(data.fresnel[0]);
    const auto minimizer = minimizer::createNonlinearMinimizer(cost, 1, 1);
    report_.iterations = minimizer->minimize(&variable, kTolerance, kEvaluationFactor);
    if (cost.getNumResiduals() > 0)
        report_.error = minimizer->evaluateNormalizedCost(&variable);
    data.fresnel[0] = model_.fresnelFromBoundedParameter(variable);
}

} // namespace zel::fitting
