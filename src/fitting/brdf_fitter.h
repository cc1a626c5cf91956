#pragma once

#include "fitting/fitting_step.h"

namespace zel::fitting {

/// Runs a chain of steps over the samples of a texel.
class BrdfFitter
{
public:
    /// With `writesStepsFile`, what dump steps write goes to a file that is named after each fit.
    explicit BrdfFitter(const brdf::LambertBasedBrdfModel& model, bool writesStepsFile = false)
        : model_(model), writesStepsFile_(writesStepsFile)
    {
    }

    /// There is a statistic for each step with a name.
    void addStep(std::shared_ptr<FittingStep> step, const std::string& name = {});

    /// `data` holds the start values, and then the result. Answers the last error that a step has told. Dump
    /// lines go to "NAME.steps.txt", or nowhere without a name and when there can't be such a file.
    float fit(const BrdfInputSamples& samples, FittingData& data, const std::wstring& name = {});

    /// Of the last fit.
    const FittingStatistic& statistic() const { return statistic_; }

protected:
    const brdf::LambertBasedBrdfModel& model_;

private:
    bool writesStepsFile_;
    MultiStep steps_;
    std::map<std::shared_ptr<FittingStep>, std::string> stepNames_;
    FittingStatistic statistic_;
};

/// The lobe, then F0, then the colours.
class SimpleSingleBrdfFitter final : public BrdfFitter
{
public:
    explicit SimpleSingleBrdfFitter(const brdf::LambertBasedBrdfModel& model);
};

} // namespace zel::fitting
