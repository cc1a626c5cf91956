#pragma once

#include <span>
#include <vector>

#include "fitting/samples.h"

namespace zel::fitting {

/// A sample as a metric sees it.
struct MetricSample
{
    std::span<const float> channels;
    float weight;
    float* precomputed = nullptr; ///< what FitMetric::precompute has written, or null
};

/// Tells how far what a model reflects is from what was seen. Steps compare by the metric that they are
/// given, and don't ask what the channels mean. It belongs to one fit at a time.
///
/// A metric that compares each channel on its own has to say no more than how. In others, a channel may build
/// on those before it in `channelOrder`: there the precomputed values remember what the model shows.
class FitMetric
{
public:
    virtual ~FitMetric() = default;

    /// Throws std::runtime_error for samples whose channels the metric doesn't know.
    virtual void init(const BrdfInputSamples& samples);
    /// Since `init`.
    const std::vector<size_t>& channelOrder() const { return channelOrder_; }

    /// How many floats a sample's precomputed values take.
    virtual size_t precomputeSize() const { return 0; }
    virtual void precompute(std::span<const float> /*channels*/, float* /*precomputed*/) const {}
    /// Tells what the model shows in a channel.
    virtual void updatePrecompute(const MetricSample& /*sample*/, size_t /*channel*/,
                                  float /*reconstruction*/) const
    {
    }

    /// Times the sample's weight: 0 when the model shows what was seen.
    virtual float computeChannelResidual(const MetricSample& sample, size_t channel,
                                         float reconstruction) const = 0;
    /// The same for a whole colour: one residual a channel.
    virtual void computeResiduals(const MetricSample& sample, const float* color, float* residuals) const;

    // For linear least squares: "scale * channel = target", or "matrix * colour = targets", holds for what
    // was seen, and nearly for what lies near it. The square root of the weight is in both sides.

    virtual float linearScale(const MetricSample& sample, size_t channel) const = 0;
    virtual float linearTarget(const MetricSample& sample, size_t channel) const = 0;
    /// A row for each equation, of which there are as many as channels.
    virtual void linearMatrix(const MetricSample& sample, float* matrix) const;
    virtual void linearTargets(const MetricSample& sample, float* targets) const;

protected:
    std::vector<size_t> channelOrder_;
};

/// A list of samples, which outlives this, with the precomputed values of each.
class MetricSamples
{
public:
    MetricSamples() = default;
    MetricSamples(const FitMetric& metric, const std::vector<BrdfSampleRecord>& samples);
    MetricSamples(MetricSamples&&) = default;
    MetricSamples& operator=(MetricSamples&&) = default;

    size_t size() const { return samples_.size(); }
    const MetricSample& operator[](size_t i) const { return samples_[i]; }
    MetricSample& operator[](size_t i) { return samples_[i]; }

private:
    std::vector<MetricSample> samples_;
    std::vector<float> precomputed_;
};

} // namespace zel::fitting
