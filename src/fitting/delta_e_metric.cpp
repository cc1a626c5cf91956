/*
 * Measures in CIELAB how far a model's colour is from a seen one, both as residuals and as
 * equations for linear least squares. Taken one channel at a time, Y has to come first:
 * updatePrecompute turns the model's Y into values in the sample's buffer, and the residuals and
 * targets of X and Z build on them. Whole colours need no such order, since their three channels
 * are at hand together. Lightnesses and slopes of the sample come from the buffer if it has one,
 * and are computed anew otherwise.
 */
#include "fitting/delta_e_metric.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <string>

namespace zel::fitting {
namespace {

enum Channel : size_t { X, Y, Z };

// a* = 500 / 116 (L(X) - L(Y)), b* = 200 / 116 (L(Y) - L(Z))
constexpr float kRedGreen = 4.3103447f;
constexpr float kYellowBlue = 1.7241379f;

// Where the precomputed values lie.
constexpr size_t kLightness = 0; // of each channel
// Lightness and slope take three floats each, so channel c lies at c and at 3 + c. The slope of Z
// is in slot 5, just before the flag.
constexpr size_t kSlope = 3;
constexpr size_t kHasModel = 6; // whether the model's Y is known, from which the others follow
constexpr size_t kModelLightness = 7;
constexpr size_t kTargetX = 8; // with which a* stays what was seen
constexpr size_t kTargetZ = 9;
constexpr size_t kPrecomputeSize = 10;

bool isBrightness(const MetricSample& sample, size_t channel)
{
    // A single channel has the number 0, which would otherwise be taken for X and ask for the
    // model's Y.
    return channel == Y || sample.channels.size() == 1;
}

float lightnessOf(const MetricSample& sample, size_t channel)
{
    return sample.precomputed ? sample.precomputed[kLightness + channel]
                              : lightness(sample.channels[channel]);
}

float slopeOf(const MetricSample& sample, size_t channel)
{
    return sample.precomputed ? sample.precomputed[kSlope + channel]
                              : lightnessSlope(sample.channels[channel]);
}

/// A precomputed value of X or Z that follows from the model's Y.
float getFromModel(const MetricSample& sample, size_t channel, size_t value, const char* asker)
{
    if (channel > Z)
        throw std::runtime_error("invalid channel index");
    if (!sample.precomputed)
        throw std::runtime_error(std::string(asker) + ": must supply precompute data for " +
                                 (channel == X ? "X" : "Z") + " channel!");
    // The flag only tells that some Y was given since precompute. When the model's Y changes,
    // updatePrecompute has to run again before X or Z is asked for, as an old value isn't noticed
    // here.
    if (sample.precomputed[kHasModel] == 0.0f)
        throw std::runtime_error(std::string(asker) + ": must supply reconstruction of Y channel first!");
    return sample.precomputed[value];
}

void checkThreeChannels(const MetricSample& sample, const char* message)
{
    if (sample.channels.size() != 3)
        throw std::runtime_error(message);
}

} // namespace

Xyz xyzToLab(const Xyz& color, const Xyz& white)
{
    const auto f = [](float t) {
        // The straight piece meets the cube root at the threshold, where both give about 0.2069.
        // It also keeps 0 and negative values from cubeRoot, which needs positive ones. Black
        // gives 0.13793 three times, hence 0 for L*, a* and b*.
        return t > 0.008856452f ? cubeRoot(t) : static_cast<float>(7.787037037037 * t) + 0.13793103f;
    };
    const float x = f(color[X] / white[X]), y = f(color[Y] / white[Y]), z = f(color[Z] / white[Z]);
    return {116.0f * y - 16.0f, 500.0f * (x - y), 200.0f * (y - z)};
}

void DeltaEMetric::init(const BrdfInputSamples& samples)
{
    // Checked before the base class sets the order, so refused samples leave the old one in place.
    if (!samples.colors().empty() && (samples.maxChannels() != 3 || !samples.hasDefaultColorSpace()))
        throw std::runtime_error("The delta-E metric expects trichromatic BRDF samples to be given in " +
                                 color::defaultXyzColorSpec()->name());
    FitMetric::init(samples);
    // Turns 0, 1, 2 into 1, 0, 2, since X and Z build on the model's Y. A single channel has
    // nothing to swap.
    if (channelOrder_.size() > 1)
        std::swap(channelOrder_[0], channelOrder_[1]); // Y comes first
}

size_t DeltaEMetric::precomputeSize() const
{
    return kPrecomputeSize;
}

void DeltaEMetric::precompute(std::span<const float> channels, float* precomputed) const
{
    // This clears the flag too, so X and Z are refused until updatePrecompute has been given a Y.
    std::fill_n(precomputed, kPrecomputeSize, 0.0f);
    // A fourth channel would write its lightness over the slope of X.
    for (size_t c = 0; c < std::min<size_t>(channels.size(), 3); ++c) {
        precomputed[kLightness + c] = lightness(channels[c]);
        precomputed[kSlope + c] = lightnessSlope(channels[c]);
    }
}

void DeltaEMetric::updatePrecompute(const MetricSample& sample, size_t channel, float reconstruction) const
{
    if (!sample.precomputed || !isBrightness(sample, channel))
        return;
    // How far Y's lightness moves along the line that linearScale uses. Added to X and Z, it keeps
    // their distance from Y. With X and Y both seen at 0.5, the lightness is 76.07 and the slope
    // 152.14. A model's Y of 0.4 then moves it by -15.21, so X aims at 60.86, which is 0.4 on that
    // line: X still equals Y.
    const float difference = (reconstruction - sample.channels[channel]) * slopeOf(sample, channel);
    sample.precomputed[kHasModel] = 1.0f;
    sample.precomputed[kTargetX] = sample.precomputed[kLightness + X] + difference;
    sample.precomputed[kTargetZ] = sample.precomputed[kLightness + Z] + difference;
    sample.precomputed[kModelLightness] = lightness(reconstruction);
}

float DeltaEMetric::computeChannelResidual(const MetricSample& sample, size_t channel,
                                           float reconstruction) const
{
    const float model = lightness(reconstruction);
    if (isBrightness(sample, channel))
        return sample.weight * (model - lightnessOf(sample, channel));
    const float modelY = getFromModel(sample, channel, kModelLightness, "DeltaEMetric");
    // Compares the distances from Y, not the lightnesses themselves. With 60 and 50 seen for X and
    // Y, and 70 and 55 in the model, this is 15 - 10 = 5, or about 21.6 in a*. A model's Y of 60
    // would give 0.
    const float difference = (model - modelY) - (lightnessOf(sample, channel) - lightnessOf(sample, Y));
    // b* falls as Z gets lighter, hence the minus.
    return sample.weight * (channel == X ? kRedGreen : -kYellowBlue) * difference;
}

void DeltaEMetric::computeResiduals(const MetricSample& sample, const float* color, float* residuals) const
{
    constexpr Xyz kWhite{1.0f / 3.0f, 1.0f / 3.0f, 1.0f / 3.0f};

    checkThreeChannels(sample, "Invalid number of channels!");
    const Xyz model = xyzToLab({color[X], color[Y], color[Z]}, kWhite);
    const Xyz seen = xyzToLab({sample.channels[X], sample.channels[Y], sample.channels[Z]}, kWhite);
    for (int i = 0; i < 3; ++i)
        residuals[i] = sample.weight * (model[i] - seen[i]);
}

float DeltaEMetric::linearScale(const MetricSample& sample, size_t channel) const
{
    // For channel 3, the slot of the slope would be that of the flag.
    if (channel >= sample.channels.size())
        throw std::runtime_error("invalid channel index");
    // The slope belongs to the seen value, so scale times channel is its exact lightness there and
    // an estimate elsewhere.
    return std::sqrt(sample.weight) * slopeOf(sample, channel);
}

float DeltaEMetric::linearTarget(const MetricSample& sample, size_t channel) const
{
    // X and Z aim at the shifted lightnesses, so updatePrecompute must have had the model's Y
    // before, or getFromModel throws.
    const float target = isBrightness(sample, channel)
                             ? lightnessOf(sample, channel)
                             : getFromModel(sample, channel, channel == X ? kTargetX : kTargetZ,
                                            "DeltaELinearApproximationMetric");
    return std::sqrt(sample.weight) * target;
}

void DeltaEMetric::linearMatrix(const MetricSample& sample, float* matrix) const
{
    checkThreeChannels(sample, "Wrong number of channels!");
    const float x = linearScale(sample, X), y = linearScale(sample, Y), z = linearScale(sample, Z);
    // Row by row. Times a colour, the first row gives kRedGreen * (x * X - y * Y), which at the
    // seen colour is targets[0], because slope times value is the lightness. The model's Y isn't
    // asked for, as all three channels are solved together.
    const float rows[] = {kRedGreen * x,
                          -kRedGreen * y,
                          0.0f, //
                          0.0f,
                          y,
                          0.0f, //
                          0.0f,
                          kYellowBlue * y,
                          -kYellowBlue * z};
    std::ranges::copy(rows, matrix);
}

void DeltaEMetric::linearTargets(const MetricSample& sample, float* targets) const
{
    checkThreeChannels(sample, "Wrong number of channels!");
    const float x = lightnessOf(sample, X), y = lightnessOf(sample, Y), z = lightnessOf(sample, Z);
    const float scale = std::sqrt(sample.weight);
    // The rows of linearMatrix have this same order; changing it in one place alone would pair
    // equations with the wrong targets.
    targets[0] = scale * kRedGreen * (x - y);
    targets[1] = scale * y;
    targets[2] = scale * kYellowBlue * (y - z);
}

} // namespace zel::fitting
