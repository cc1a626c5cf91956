#pragma once

#include "fitting/fitting_step.h"

namespace zel::fitting {

// Steps that know no colours: they fit the brightness of the samples.

/// A step over one model, which belongs to the fitter's owner.
class ModelFittingStep : public FittingStep
{
public:
    explicit ModelFittingStep(const brdf::LambertBasedBrdfModel& model) : model_(model) {}

protected:
    const brdf::LambertBasedBrdfModel& model_;
};

/// The lobe parameters and both scales.
class NonlinearSpecularLobeFitStep final : public ModelFittingStep
{
public:
    using ModelFittingStep::ModelFittingStep;

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;
};

/// Both scales, and F0 where the model has one: the best of a few values.
class LinearCoefficientsFittingStep final : public ModelFittingStep
{
public:
    using ModelFittingStep::ModelFittingStep;

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;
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
