#pragma once

#include <cmath>

#include "fitting/fit_metric.h"
#include "fitting/fitting_color_space.h"

namespace zel::fitting {

/// CIELAB of a colour next to a white.
Xyz xyzToLab(const Xyz& color, const Xyz& white);

/// L* of a brightness, next to a white of 1.
inline float lightness(float y)
{
    return y > 0.008856f ? 116.0f * std::cbrt(y) - 16.0f : 903.292f * y;
}
/// The slope of the line from the origin to the lightness: lightness(y) = lightnessSlope(y) * y.
inline float lightnessSlope(float y)
{
    return y > 0.008856f ? lightness(y) / y : 903.292f;
}

/// Compares colours as the eye sees them, in CIELAB: Y by its lightness, then X and Z by a* and b*, for which
/// the lightness of the model's Y has to be known. A single channel is a brightness.
class DeltaEMetric final : public FitMetric
{
public:
    /// Other colours than those in XYZ with the white point E are refused.
    void init(const BrdfInputSamples& samples) override;

    size_t precomputeSize() const override;
    void precompute(std::span<const float> channels, float* precomputed) const override;
    void updatePrecompute(const MetricSample& sample, size_t channel, float reconstruction) const override;

    float computeChannelResidual(const MetricSample& sample, size_t channel,
                                 float reconstruction) const override;
    /// L*, a* and b*, next to a white of (1/3, 1/3, 1/3).
    void computeResiduals(const MetricSample& sample, const float* color, float* residuals) const override;

    float linearScale(const MetricSample& sample, size_t channel) const override;
    float linearTarget(const MetricSample& sample, size_t channel) const override;
    /// a*, L* and b*.
    void linearMatrix(const MetricSample& sample, float* matrix) const override;
    void linearTargets(const MetricSample& sample, float* targets) const override;
};

} // namespace zel::fitting
