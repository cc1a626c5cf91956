#pragma once

#include "fitting/fit_metric.h"
#include "fitting/fitting_step.h"

namespace zel::fitting {

// Steps that know no colours: they fit the brightness of the samples.

/// A step over one model and one metric, which belong to the fitter's owner.
class ModelFittingStep : public FittingStep
{
public:
    ModelFittingStep(const brdf::FittableBrdfModel& model, FitMetric& metric) : model_(model), metric_(metric)
    {
    }

protected:
    const brdf::FittableBrdfModel& model_;
    FitMetric& metric_;
};

struct SpecularLobeFitOptions
{
    bool fitLobe = true;
    bool fitFresnel = false;
    bool singleScale = false; ///< there is no diffuse part
    /// A specular colour that holds F0 never exceeds it, and no other one 1.
    bool clampSpecularToFresnel = true;
};

/// The lobe parameters and both scales.
class NonlinearSpecularLobeFitStep final : public ModelFittingStep
{
public:
    NonlinearSpecularLobeFitStep(const brdf::FittableBrdfModel& model, FitMetric& metric,
                                 const SpecularLobeFitOptions& options = {})
        : ModelFittingStep(model, metric), options_(options)
    {
    }

    /// For iterations around the step: whether its last run has improved nothing.
    bool breakIteration() const { return !hasImproved_; }

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;

    const SpecularLobeFitOptions options_;
    bool hasImproved_ = false;
};

/// Both scales, and F0 where the model has one: the best of a few values. By plain squares, without a metric.
class LinearCoefficientsFittingStep final : public FittingStep
{
public:
    explicit LinearCoefficientsFittingStep(const brdf::FittableBrdfModel& model) : model_(model) {}

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;

    const brdf::FittableBrdfModel& model_;
};

/// F0 alone, starting from where it is.
class FresnelFittingStep final : public ModelFittingStep
{
public:
    using ModelFittingStep::ModelFittingStep;

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;
};

} // namespace zel::fitting
