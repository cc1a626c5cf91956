#include <cmath>
#include <limits>
#include <tuple>

#include "brdf/bounded_parameters.h"
#include "fitting/brdf_terms.h"
#include "fitting/fitting_cost_function.h"
#include "fitting/fitting_steps.h"
#include "minimizer/linear_minimizer.h"

namespace zel::fitting {
namespace {

/// The only parameter is the variable of F0.
class FresnelFitCostFunction final : public FittingCostFunction
{
public:
    FresnelFitCostFunction(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                           const FittingData& data)
        : FittingCostFunction(model, samples, data), data_(data)
    {
    }

    int64_t getNumResiduals() const override { return numSamples(); }
    void evaluateResiduals(float* out, int) override
    {
        const float f0 = model_.fresnelFromBoundedParameter(x_[0]);
        // A colour that holds F0 shouldn't exceed it.
        const float excess =
            model_.hasNormalizedFresnel() ? std::max(data_.specularScale / f0 - 1.0f, 0.0f) : 0.0f;
        evaluateSamples(data_.diffuseScale, data_.specularScale, data_.lobe.data(), &f0,
                        data_.lobe[0] * (1.0f + excess), out);
    }

private:
    const FittingData& data_;
};

struct Scales
{
    float diffuse;
    float specular;
    float squaredError;
};

Scales solveCoefficients(const brdf::LambertBasedBrdfModel& model,
                         const std::vector<brdf::GeometryRecord>& records, const BrdfInputSamples& samples,
                         const float* lobe, float f0, minimizer::LinearMinimizer& minimizer)
{
    std::vector<BrdfTerms> terms;
    terms.reserve(records.size());
    minimizer.reset();
    for (size_t i = 0; i < records.size(); ++i) {
        terms.push_back(computeBrdfTerms(model, records[i], lobe, &f0));
        const float equation[] = {terms[i].diffuse, terms[i].specular};
        minimizer.addEquation(equation, meanOfChannels(samples[i].color));
    }
    float x[2];
    minimizer.solve(x);

    Scales scales{std::clamp(x[0], 0.0f, 1.0f), std::clamp(x[1], 0.0f, model.getSpecularUpperLimit(f0)),
                  0.0f};
    for (size_t i = 0; i < records.size(); ++i) {
        const float error = scales.diffuse * terms[i].diffuse + scales.specular * terms[i].specular -
                            meanOfChannels(samples[i].color);
        scales.squaredError += error * error;
    }
    return scales;
}

} // namespace

void fitLinearCoefficients(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                           FittingData& data)
{
    constexpr int kNumCandidates = 4;
    constexpr float kNegligible = 1e-7f;

    if (samples.size() < 2)
        return;
    const auto records = packGeometryRecords(model, samples, data);
    const auto minimizer =
        minimizer::createLinearMinimizer(static_cast<int64_t>(samples.size()), 2, true, false);
    // Solutions with a diffuse and a specular part come first, whatever their error.
    const auto rank = [](const Scales& scales) {
        return std::tuple(scales.diffuse <= kNegligible, scales.specular <= kNegligible, scales.squaredError);
    };
    Scales best{0.0f, 0.0f, std::numeric_limits<float>::infinity()};
    for (int i = 0; i < kNumCandidates; ++i) {
        // Evenly spaced where equal steps change the reflectance equally much: from 0.19 to 0.02.
        const float f0 = brdf::fresnelFromVariable(std::lerp(5.0f, 0.8f * brdf::fresnelToVariable(0.015f),
                                                             static_cast<float>(i) / (kNumCandidates - 1)));
        const Scales candidate = solveCoefficients(model, records, samples, data.lobe.data(), f0, *minimizer);
        if (rank(candidate) < rank(best)) {
            best = candidate;
            data.fresnel[0] = f0;
        }
    }
    data.diffuseScale = best.diffuse;
    data.specularScale = best.specular;
}

void fitFresnel(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples, FittingData& data)
{
    FresnelFitCostFunction cost(model, samples, data);
    float variable = model.fresnelToBoundedParameter(data.fresnel[0]);
    minimizer::createNonlinearMinimizer(cost, 1, 1)->minimize(&variable, kTolerance, kEvaluationFactor);
    data.fresnel[0] = model.fresnelFromBoundedParameter(variable);
}

} // namespace zel::fitting
