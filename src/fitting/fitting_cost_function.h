#pragma once

#include "brdf/fittable_model.h"
#include "fitting/brdf_terms.h"
#include "fitting/fit_metric.h"
#include "minimizer/nonlinear_minimizer.h"

namespace zel::fitting {

inline constexpr float kTolerance = 1e-12f;
inline constexpr int kEvaluationFactor = 5000;

/// What the nonlinear fits share: they compare the brightness of model and samples.
class FittingCostFunction : public minimizer::NonlinearCostFunction
{
public:
    void setParameters(const float* x) final { x_ = x; }

protected:
    FittingCostFunction(const brdf::FittableBrdfModel& model, const FitMetric& metric,
                        const BrdfInputSamples& samples, const FittingData& data);

    /// Writes one residual a sample, times `weight`, and answers the place behind them.
    float* evaluateSamples(float diffuse, float specular, const float* lobe, const float* fresnel,
                           float weight, float* out) const;
    int64_t numSamples() const { return static_cast<int64_t>(directions_.size()); }
    /// The number of the roughness range that the samples ask for.
    uint32_t roughnessRange() const { return roughnessRange_; }

    const brdf::FittableBrdfModel& model_;
    const float* x_ = nullptr;

private:
    const FitMetric& metric_;
    PackedSamples directions_;
    MetricSamples seen_;
    uint32_t roughnessRange_;
};

} // namespace zel::fitting
