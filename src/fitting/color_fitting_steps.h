#pragma once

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
    LinearColorFittingStep(const brdf::LambertBasedBrdfModel& model, bool useIntegralSamples,
                           bool integralConfidence)
        : ModelFittingStep(model), useIntegralSamples_(useIntegralSamples),
          integralConfidence_(integralConfidence)
    {
    }

protected:
    struct SampleTerms
    {
        BrdfTerms terms;
        float weight;

        bool isActive() const { return weight > 1e-5f; }
    };

    /// Throws std::runtime_error for samples whose colours the metric doesn't know.
    void prepareSampleTerms(const BrdfInputSamples& samples, const FittingData& data);
    /// How far the colours of model and samples are apart: 0 when they agree. `residuals` may be null;
    /// samples without weight keep theirs.
    float computeColorError(const BrdfInputSamples& samples, const FittingData& data,
                            std::vector<float>* residuals) const;
    /// The same for the samples of brightness.
    float computeIntegralError(const BrdfInputSamples& samples, const FittingData& data) const;

    const bool useIntegralSamples_;
    std::vector<SampleTerms> colorTerms_;
    std::vector<SampleTerms> integralTerms_;

private:
    std::vector<SampleTerms> computeSampleTerms(const std::vector<BrdfSampleRecord>& samples,
                                                const FittingData& data) const;

    const bool integralConfidence_;
};

/// All colours. They stay as they are where the samples don't tell them.
class ColorFittingStep final : public LinearColorFittingStep
{
public:
    explicit ColorFittingStep(const brdf::LambertBasedBrdfModel& model, const ColorFitOptions& options = {});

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
    explicit ComputeFittingErrorStep(const brdf::LambertBasedBrdfModel& model, double integralWeight = 0.0)
        : LinearColorFittingStep(model, true, false), integralWeight_(integralWeight)
    {
    }

private:
    void run(const BrdfInputSamples& samples, FittingData& data) override;

    const double integralWeight_;
};

} // namespace zel::fitting
