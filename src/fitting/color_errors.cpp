/*
 * Measures how far the model's colours lie from the samples. prepareSampleTerms evaluates the
 * reflectance once for each sample, and the error methods then only combine the stored terms with
 * the current colours, which makes them cheap to call again after the colours change. They read
 * colorTerms_ and integralTerms_, so the preparation has to come first, and again once lobe, F0 or
 * samples change.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>

#include "fitting/color_fitting_steps.h"

namespace zel::fitting {

void LinearColorFittingStep::prepareSampleTerms(const BrdfInputSamples& samples, const FittingData& data)
{
    metric_.init(samples);
    // Without colour samples any size passes. Otherwise a colour needs exactly maxChannels()
    // entries, because the error loops index it by channel without a check.
    const auto fits = [&](const std::vector<float>& color) {
        return samples.colors().empty() || color.size() == samples.maxChannels();
    };
    if (!fits(data.diffuseColor) || !fits(data.specularColor) ||
        (model_.hasSheen() && !fits(data.sheenColor)))
        throw std::runtime_error("the colours of a fit need as many channels as its samples");
    colorTerms_ = computeSampleTerms(samples.colors(), samples, data);
    integralTerms_ =
        useIntegralSamples_ ? computeSampleTerms(samples.brightnesses(), samples, data) : SampleTerms();
}

LinearColorFittingStep::SampleTerms
LinearColorFittingStep::computeSampleTerms(const std::vector<BrdfSampleRecord>& records,
                                           const BrdfInputSamples& samples, const FittingData& data) const
{
    const PackedSamples directions(model_, records, data);
    SampleTerms result{{}, {metric_, records}};
    result.terms.reserve(records.size());
    for (size_t i = 0; i < records.size(); ++i) {
        const BrdfTerms& terms = result.terms.emplace_back(computeBrdfTerms(model_, directions[i], data));
        if (!integralConfidence_)
            continue;
        // A relative miss of up to a sixth keeps the full weight, which then falls linearly: 0.3
        // gives 1.5 - 0.9 = 0.6, and from about 0.5 on only 0.001 remains. The added 0.01 keeps
        // black samples from a division by zero.
        const float seen = samples.toScalar(records[i].channels);
        const float fitted = terms.reconstruct(data.diffuseScale, data.specularScale, data.sheenScale);
        const float relativeError = std::abs(seen - fitted) / (std::abs(seen) + 0.01f);
        result.seen[i].weight *= std::clamp(1.5f - 3.0f * relativeError, 0.001f, 1.0f);
    }
    return result;
}

// Four residuals of 0.2 give sqrt(0.16) / 4 = 0.1. A list that is empty or has no weight gives 0.
float LinearColorFittingStep::computeChannelError(SampleTerms& samples, size_t channel,
                                                  const std::array<float, 3>& coefficients,
                                                  std::vector<float>* distances) const
{
    constexpr float kLeastWeight = 1e-5f;

    const auto [diffuse, specular, sheen] = coefficients;
    float sum = 0.0f;
    size_t count = 0;
    for (size_t i = 0; i < samples.terms.size(); ++i) {
        const MetricSample& seen = samples.seen[i];
        float distance = std::numeric_limits<float>::infinity();
        if (seen.weight > kLeastWeight) {
            const float reconstruction = samples.terms[i].reconstruct(diffuse, specular, sheen);
            // The metric takes in the reconstruction before it is asked for the residual, and
            // computeColorError visits the channels in the metric's own order. Keep both orders.
            metric_.updatePrecompute(seen, channel, reconstruction);
            distance = std::abs(metric_.computeChannelResidual(seen, channel, reconstruction));
            sum += distance * distance;
            ++count;
        }
        // Summed over the channels, this becomes the sample's mean absolute residual.
        if (distances)
            (*distances)[i] += distance / static_cast<float>(seen.channels.size());
    }
    // The root of the sum, over the number: not the root of the mean.
    return count == 0 ? 0.0f : std::sqrt(sum) / static_cast<float>(count);
}

float LinearColorFittingStep::computeColorError(const FittingData& data, std::vector<float>* distances)
{
    if (distances)
        distances->assign(colorTerms_.terms.size(), 0.0f);
    float squaredError = 0.0f;
    for (const size_t channel : metric_.channelOrder()) {
        const float sheen = model_.hasSheen() ? data.sheenColor[channel] : 0.0f;
        const float error =
            computeChannelError(colorTerms_, channel,
                                {data.diffuseColor[channel], data.specularColor[channel], sheen}, distances);
        squaredError += error * error;
    }
    return std::sqrt(squaredError);
}

float LinearColorFittingStep::computeIntegralError(const FittingData& data)
{
    // The scales stand in for the colours here, and channel 0 holds the brightness. Without
    // integral samples the list is empty and the error 0.
    return computeChannelError(integralTerms_, 0, {data.diffuseScale, data.specularScale, data.sheenScale},
                               nullptr);
}

void ComputeFittingErrorStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    prepareSampleTerms(samples, data);
    const float colorError = computeColorError(data, nullptr);
    const float integralError = computeIntegralError(data);
    report_.namedValues.clear();
    report_.namedValues["RMSE color samples"].add(colorError);
    report_.namedValues["RMSE integral samples"].add(integralError);
    // With a weight of 0.25, errors of 0.04 and 0.08 give 0.03 + 0.02 = 0.05.
    report_.error =
        static_cast<float>((1.0 - integralWeight_) * colorError + integralWeight_ * integralError);
}

} // namespace zel::fitting
