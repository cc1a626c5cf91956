#pragma once

#include <functional>
#include <memory>

#include "brdf/fittable_model.h"
#include "fitting/fitting_data.h"
#include "fitting/fitting_statistic.h"
#include "fitting/samples.h"

namespace zel::fitting {

/// A part of a fit. It improves some parameters and keeps the others.
class FittingStep
{
public:
    virtual ~FittingStep() = default;

    /// Answers how far model and samples are apart, or 0 where the step doesn't ask that.
    float execute(const BrdfInputSamples& samples, FittingData& data);

    /// Values for the parameters that the step doesn't fit, in place of those of the data. They belong to the
    /// fitter; null for none.
    virtual void setSharedData(const BrdfInputParameters* parameters) { sharedData_ = parameters; }
    /// How many tasks the step may run at once.
    virtual void setConcurrency(int numTasks) { concurrency_ = numTasks; }
    /// For callers that look for certain steps of a chain.
    void mark() { isMarked_ = true; }
    virtual bool isMarked() const { return isMarked_; }

    /// How the last run went.
    struct Report
    {
        double elapsedSeconds = 0.0;
        float error = 0.0f;
        uint32_t iterations = 0;
        uint32_t runCount = 0; ///< of all runs
        NamedValues namedValues;
    };
    const Report& report() const { return report_; }

protected:
    virtual void run(const BrdfInputSamples& samples, FittingData& data) = 0;

    int concurrency() const { return concurrency_; }
    /// The parameters that the step doesn't fit.
    const BrdfInputParameters& getFixedParameters(const FittingData& data) const
    {
        return sharedData_ ? *sharedData_ : data;
    }

    Report report_;
    BrdfSampleWeightingScheme weights_; ///< for this step alone, beside those of the samples

private:
    const BrdfInputParameters* sharedData_ = nullptr;
    int concurrency_ = 1;
    bool isMarked_ = false;
};

/// Runs other steps, one after the other, and hands on to them what it is told.
class MultiStep final : public FittingStep
{
public:
    void addStep(std::shared_ptr<FittingStep> step) { steps_.push_back(std::move(step)); }

    void setSharedData(const BrdfInputParameters* parameters) override;
    void setConcurrency(int numTasks) override;
    /// Whether any of the steps is.
    bool isMarked() const override;

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;

    std::vector<std::shared_ptr<FittingStep>> steps_;
};

class LambdaBasedFittingStep final : public FittingStep
{
public:
    using Function = std::function<void(const BrdfInputSamples&, FittingData&)>;
    explicit LambdaBasedFittingStep(Function function) : function_(std::move(function)) {}

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override { function_(samples, data); }

    Function function_;
};

/// Gives each colour the brightness that the steps before have found, and keeps its hue.
class AdjustColorByIntegralStep final : public FittingStep
{
private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;
};

/// Writes a line with all parameters, and with what the model reflects for each sample, to the data's stream.
class StreamDumpStep final : public FittingStep
{
public:
    StreamDumpStep(std::string label, const brdf::FittableBrdfModel& model)
        : label_(std::move(label)), model_(model)
    {
    }

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;

    std::string label_;
    const brdf::FittableBrdfModel& model_;
};

} // namespace zel::fitting
