#pragma once

#include <bit>
#include <cstdint>

#include "fitting/fit_metric.h"
#include "fitting/fitting_color_space.h"

namespace zel::fitting {

/// CIELAB of a colour next to a white.
Xyz xyzToLab(const Xyz& color, const Xyz& white);

/// Of positive numbers, correctly rounded. Fits would spend a quarter of their time on std::cbrt.
inline float cubeRoot(float x)
{
    // A third of the exponent is right to 5 %. Each step of Halley's method triples the digits.
    double root = std::bit_cast<float>(std::bit_cast<uint32_t>(x) / 3 + 0x2a5119f2);
    for (int i = 0; i < 2; ++i) {
        const double cube = root * root * root;
        root *= (cube + 2.0 * x) / (2.0 * cube + x);
    }
    return static_cast<float>(root);
}

/// L* of a brightness, next to a white of 1.
inline float lightness(float y)
{
    return y > 0.008856f ? 116.0f * cubeRoot(y) - 16.0f : 903.292f * y;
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
