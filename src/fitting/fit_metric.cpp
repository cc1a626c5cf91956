/*
 * Gives metrics that compare each channel on its own their whole-colour versions, built from the
 * single-channel methods, and keeps the precomputed values of all samples in one buffer.
 */
#include "fitting/fit_metric.h"

#include <algorithm>
#include <numeric>

namespace zel::fitting {

void FitMetric::init(const BrdfInputSamples& samples)
{
    channelOrder_.resize(samples.maxChannels());
    std::iota(channelOrder_.begin(), channelOrder_.end(), 0);
}

void FitMetric::computeResiduals(const MetricSample& sample, const float* color, float* residuals) const
{
    for (size_t c = 0; c < sample.channels.size(); ++c)
        residuals[c] = computeChannelResidual(sample, c, color[c]);
}

void FitMetric::linearMatrix(const MetricSample& sample, float* matrix) const
{
    const size_t numChannels = sample.channels.size();
    // Channels don't mix here, so only the diagonal is filled: with 3 channels, slots 0, 4 and 8.
    std::fill_n(matrix, numChannels * numChannels, 0.0f);
    for (size_t c = 0; c < numChannels; ++c)
        matrix[c * numChannels + c] = linearScale(sample, c);
}

void FitMetric::linearTargets(const MetricSample& sample, float* targets) const
{
    for (size_t c = 0; c < sample.channels.size(); ++c)
        targets[c] = linearTarget(sample, c);
}

MetricSamples::MetricSamples(const FitMetric& metric, const std::vector<BrdfSampleRecord>& samples)
    : precomputed_(samples.size() * metric.precomputeSize())
{
    samples_.reserve(samples.size());
    for (const BrdfSampleRecord& sample : samples) {
        // The buffer has its full size from the start, so these pointers stay valid, even when the
        // whole object is moved. The size of samples_ is the index of the sample being added, so
        // this has to come before push_back.
        float* const precomputed = precomputed_.data() + samples_.size() * metric.precomputeSize();
        metric.precompute(sample.channels, precomputed);
        samples_.push_back({sample.channels, sample.weight, precomputed});
    }
}

} // namespace zel::fitting
