#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "fitting/color_fitting_steps.h"

namespace zel::fitting {

namespace {

Xyz reconstructColor(const BrdfTerms& terms, const FittingData& data)
{
    Xyz color;
    for (int c = 0; c < 3; ++c)
        color[c] = terms.reconstruct(data.diffuseColor[c], data.specularColor[c], data.sheenColor[c]);
    return color;
}

float getBrightness(const BrdfSampleRecord& sample)
{
    const std::vector<float>& channels = sample.channels;
    return channels.size() == 3 ? meanOfChannels({channels[0], channels[1], channels[2]}) : channels.front();
}

/// The root of the sum, over the number: not the root of the mean.
float normalize(float squaredSum, size_t count)
{
    return count == 0 ? 0.0f : std::sqrt(squaredSum) / static_cast<float>(count);
}

} // namespace

void LinearColorFittingStep::prepareSampleTerms(const BrdfInputSamples& samples, const FittingData& data)
{
    const color::ColorSpecPointer& expected = color::defaultXyzColorSpec();
    if (!samples.colors().empty() && !samples.colorSpec()->isApprox(*expected))
        throw std::runtime_error("The delta-E metric expects trichromatic BRDF samples to be given in " +
                                 expected->name());
    colorTerms_ = computeSampleTerms(samples.colors(), data);
    integralTerms_ =
        useIntegralSamples_ ? computeSampleTerms(samples.brightnesses(), data) : std::vector<SampleTerms>();
}

std::vector<LinearColorFittingStep::SampleTerms>
LinearColorFittingStep::computeSampleTerms(const std::vector<BrdfSampleRecord>& samples,
                                           const FittingData& data) const
{
    const PackedSamples directions(model_, samples, data);
    std::vector<SampleTerms> result;
    result.reserve(samples.size());
    for (size_t i = 0; i < samples.size(); ++i) {
        SampleTerms& sample =
            result.emplace_back(computeBrdfTerms(model_, directions[i], data), samples[i].weight);
        if (!integralConfidence_)
            continue;
        const float seen = getBrightness(samples[i]);
        const float fitted = sample.terms.reconstruct(data.diffuseScale, data.specularScale, data.sheenScale);
        const float relativeError = std::abs(seen - fitted) / (std::abs(seen) + 0.01f);
        sample.weight *= std::clamp(1.5f - 3.0f * relativeError, 0.001f, 1.0f);
    }
    return result;
}

float LinearColorFittingStep::computeColorError(const BrdfInputSamples& samples, const FittingData& data,
                                                std::vector<float>* residuals) const
{
    float sum = 0.0f;
    size_t count = 0;
    for (size_t i = 0; i < colorTerms_.size(); ++i) {
        const auto& [terms, weight] = colorTerms_[i];
        if (!colorTerms_[i].isActive())
            continue;
        const Xyz actual = toOpponentColor(reconstructColor(terms, data));
        const std::vector<float>& stored = samples.colors()[i].channels;
        const Xyz expected = toOpponentColor({stored[0], stored[1], stored[2]});
        float distance = 0.0f;
        for (int c = 0; c < 3; ++c) {
            const float difference = weight * (actual[c] - expected[c]);
            sum += difference * difference;
            distance += std::abs(difference);
        }
        if (residuals)
            (*residuals)[i] = distance / 3.0f;
        ++count;
    }
    return normalize(sum, count);
}

float LinearColorFittingStep::computeIntegralError(const BrdfInputSamples& samples,
                                                   const FittingData& data) const
{
    float sum = 0.0f;
    size_t count = 0;
    for (size_t i = 0; i < integralTerms_.size(); ++i) {
        const auto& [terms, weight] = integralTerms_[i];
        if (!integralTerms_[i].isActive())
            continue;
        const float actual = terms.reconstruct(data.diffuseScale, data.specularScale, data.sheenScale);
        const float difference =
            weight * (lightness(actual) - lightness(samples.brightnesses()[i].channels.front()));
        sum += difference * difference;
        ++count;
    }
    return normalize(sum, count);
}

void ComputeFittingErrorStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    prepareSampleTerms(samples, data);
    const float colorError = computeColorError(samples, data, nullptr);
    const float integralError = computeIntegralError(samples, data);
    report_.namedValues.clear();
    report_.namedValues["RMSE color samples"].add(colorError);
    report_.namedValues["RMSE integral samples"].add(integralError);
    report_.error =
        static_cast<float>((1.0 - integralWeight_) * colorError + integralWeight_ * integralError);
}

} // namespace zel::fitting
