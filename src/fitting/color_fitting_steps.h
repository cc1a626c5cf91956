#pragma once

#include <array>

#include "fitting/brdf_terms.h"
#include "fitting/scalar_fitting_steps.h"

namespace zel::fitting {

// Steps that fit and judge the colours. Lobe and F0 keep their values, so that all terms of the reflectance
// are computed once.

struct ColorFitOptions
{
    /// A part that makes up less than this share of what is seen keeps its colour.
    double relativeTermMinimum = 0.005;
    double viewAngleThreshold = 0.0; ///< leaves out views from this angle to the normal on; 0: none
    bool useIntegralSamples = false; ///< also the samples of brightness
    bool integralConfidence = false; ///< trusts samples less that the fit of the brightness missed
    bool useRansac = false;          ///< looks for samples that agree, and fits to these
    bool fixSpecular = false;
    bool fixDiffuse = false;
    bool keepMeanSpecular = false;
    int minimumEquationFactor = 2;  ///< how many equations there are to be for each unknown
    bool hasSharedSpecular = false; ///< one specular coefficient for all channels
    enum class Solver { LeastSquares, NonNegative, Refinement };
    Solver solver = Solver::NonNegative;
};

/// What the steps for colours share: the terms of each sample, and the errors that follow from them.
class LinearColorFittingStep : public ModelFittingStep
{
public:
    LinearColorFittingStep(const brdf::FittableBrdfModel& model, FitMetric& metric, bool useIntegralSamples,
                           bool integralConfidence)
        : ModelFittingStep(model, metric), useIntegralSamples_(useIntegralSamples),
          integralConfidence_(integralConfidence)
    {
    }

protected:
    /// A list of samples with what the model has to say of each. Valid while the samples are.
    struct SampleTerms
    {
        std::vector<BrdfTerms> terms;
        MetricSamples seen;
    };

    /// Throws std::runtime_error for samples that the metric doesn't know.
    void prepareSampleTerms(const BrdfInputSamples& samples, const FittingData& data);
    /// How far the colours of model and samples are apart: 0 when they agree. `distances`, unless it is null,
    /// gets that of each sample, and infinity for those without weight.
    float computeColorError(const FittingData& data, std::vector<float>* distances);
    /// The same for the samples of brightness.
    float computeIntegralError(const FittingData& data);

    const bool useIntegralSamples_;
    SampleTerms colorTerms_;
    SampleTerms integralTerms_;

private:
    SampleTerms computeSampleTerms(const std::vector<BrdfSampleRecord>& records,
                                   const BrdfInputSamples& samples, const FittingData& data) const;
    float computeChannelError(SampleTerms& samples, size_t channel, const std::array<float, 3>& coefficients,
                              std::vector<float>* distances) const;

    const bool integralConfidence_;
};

/// All colours. They stay as they are where the samples don't tell them.
class ColorFittingStep final : public LinearColorFittingStep
{
public:
    ColorFittingStep(const brdf::FittableBrdfModel& model, FitMetric& metric,
                     const ColorFitOptions& options = {});

private:
    using Subset = std::vector<size_t>; ///< of the colour samples; an empty one stands for all

    void run(const BrdfInputSamples& samples, FittingData& data) override;
    float fitColors(const BrdfInputSamples& samples, FittingData& data, const Subset& subset,
                    std::vector<float>* residuals);
    float fitRansac(const BrdfInputSamples& samples, FittingData& data, const std::vector<float>& residuals,
                    float initialError);
    bool fitColorsLinear(const BrdfInputSamples& samples, FittingData& data, const Subset& subset);
    void refineColors(const BrdfInputSamples& samples, FittingData& data);

    const ColorFitOptions options_;
};

/// Changes nothing: its error is that of the fit.
class ComputeFittingErrorStep final : public LinearColorFittingStep
{
public:
    /// `integralWeight` is the share of the error of the samples of brightness.
    ComputeFittingErrorStep(const brdf::FittableBrdfModel& model, FitMetric& metric,
                            double integralWeight = 0.0)
        : LinearColorFittingStep(model, metric, true, false), integralWeight_(integralWeight)
    {
    }

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;

    const double integralWeight_;
};

} // namespace zel::fitting
