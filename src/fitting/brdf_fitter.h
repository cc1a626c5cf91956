#pragma once

#include "fitting/fit_metric.h"
#include "fitting/fitting_step.h"

namespace zel::fitting {

/// Runs a chain of steps over the samples of a texel.
class BrdfFitter
{
public:
    /// With `writesStepsFile`, what dump steps write goes to a file that is named after each fit.
    explicit BrdfFitter(bool writesStepsFile = false) : writesStepsFile_(writesStepsFile) {}

    /// There is a statistic for each step with a name.
    void addStep(std::shared_ptr<FittingStep> step, const std::string& name = {});

    /// What steps hold, and how many tasks they may run at once, from the next fit on.
    void setSharedData(std::shared_ptr<const BrdfInputParameters> parameters)
    {
        sharedData_ = std::move(parameters);
    }
    void setConcurrency(int numTasks) { concurrency_ = numTasks; }

    /// `data` holds the start values, and then the result. Answers the last error that a step has told. Dump
    /// lines go to "NAME.steps.txt", or nowhere without a name and when there can't be such a file.
    float fit(const BrdfInputSamples& samples, FittingData& data, const std::wstring& name = {});

    /// Of the last fit.
    const FittingStatistic& statistic() const { return statistic_; }

private:
    bool writesStepsFile_;
    std::shared_ptr<const BrdfInputParameters> sharedData_;
    int concurrency_ = 1;
    MultiStep steps_;
    std::map<std::shared_ptr<FittingStep>, std::string> stepNames_;
    FittingStatistic statistic_;
};

/// The lobe, then F0, then the colours. Model and metric belong to the caller.
class SimpleSingleBrdfFitter final : public BrdfFitter
{
public:
    SimpleSingleBrdfFitter(const brdf::FittableBrdfModel& model, FitMetric& metric);

    /// The steps that fit parameters, by their names. Null for those that the model doesn't need.
    const std::map<std::string, std::shared_ptr<FittingStep>>& namedSteps() const { return namedSteps_; }

private:
    std::map<std::string, std::shared_ptr<FittingStep>> namedSteps_;
};

} // namespace zel::fitting
