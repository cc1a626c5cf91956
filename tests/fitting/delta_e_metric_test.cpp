/*
 * Checks the metric that measures colour differences in CIE Lab, from the cube root up to the
 * errors it throws. A MetricSample carries the seen channels, a weight and a pointer to a buffer
 * that precompute fills. Comparing channel by channel needs an order: Y goes first through
 * updatePrecompute, because a* and b* depend on it as well as on X or Z. Residuals scale with the
 * weight, the linear equations with its square root.
 */
#include "fitting/delta_e_metric.h"

#include <functional>

#include <gtest/gtest.h>

namespace zel::fitting {
namespace {

constexpr Xyz kWhite{1, 1, 1};

TEST(DeltaEMetric, CubeRootsAreExactAtAnySize)
{
    // The cubes run from 1e-36 to 1e36, which still fits the normal range of a float.
    for (const float root : {1e-12f, 0.007f, 0.5f, 1.0f, 3.0f, 1e12f})
        EXPECT_FLOAT_EQ(cubeRoot(root * root * root), root);
}

TEST(DeltaEMetric, LabIsThatOfTheCie)
{
    // For the cube roots 1, 1/2 and 3/4, L* = 116 / 2 - 16 = 42, a* = 500 * (1 - 1/2) = 250 and b*
    // = 200 * (1/2 - 3/4) = -50. A colour equal to its white gives 100, 0, 0, whatever that white
    // is.
    const struct
    {
        Xyz color, white, lab;
    } cases[] = {
        {kWhite, kWhite, {100, 0, 0}},
        {{0.3f, 0.5f, 0.4f}, {0.3f, 0.5f, 0.4f}, {100, 0, 0}},
        // The cubes of 1, 1 / 2 and 3 / 4.
        {{1, 0.125f, 0.421875f}, kWhite, {42, 250, -50}},
        // (841 / 108) t + 4 / 29 for dark colours: 903.3 t in all.
        {{0, 0.001f, 0}, kWhite, {0.9033f, -3.8935f, 1.5574f}},
    };
    for (const auto& [color, white, lab] : cases)
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(xyzToLab(color, white)[i], lab[i], 1e-3f) << lab[0] << " " << i;
}

/// A sample with the precomputed values that the metric wants.
struct SeenColor
{
    SeenColor(const DeltaEMetric& metric, std::vector<float> color, float weight)
        : channels(std::move(color)),
          precomputed(metric.precomputeSize()), sample{channels, weight, precomputed.data()}
    {
        // Fills the buffer that sample already points to. The buffer got its final size in the
        // initializer list and must not be resized afterwards.
        metric.precompute(channels, precomputed.data());
    }

    // Declared before sample, since members are initialized in this order and sample refers to
    // both. A copied SeenColor would still point into the buffer of the original.
    std::vector<float> channels, precomputed;
    MetricSample sample;
};

TEST(DeltaEMetric, ChannelsAddUpToTheDifferenceInLab)
{
    const DeltaEMetric metric;
    const SeenColor seen(metric, {0.3f, 0.2f, 0.1f}, 4);
    const Xyz model{0.35f, 0.25f, 0.08f};
    const Xyz before = xyzToLab({0.3f, 0.2f, 0.1f}, kWhite);
    const Xyz after = xyzToLab(model, kWhite);

    // Stores the model's Y in the sample's buffer. The residuals for X and Z throw without it.
    metric.updatePrecompute(seen.sample, 1, model[1]);
    const size_t channels[] = {1, 0, 2}; // which tell L*, a* and b*
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(metric.computeChannelResidual(seen.sample, channels[i], model[channels[i]]),
                    4 * (after[i] - before[i]), 1e-3f);
    // Whole colours are seen next to a white of 1 / 3, which makes all differences larger by its cube root.
    float residuals[3];
    // The three channels arrive together here, so no Y has to be stored beforehand.
    metric.computeResiduals(seen.sample, model.data(), residuals);
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(residuals[i], 4 * std::cbrt(3.0f) * (after[i] - before[i]), 1e-3f);
    // A model that went astray isn't the caller's mistake.
    metric.updatePrecompute(seen.sample, 1, NAN);
    // A stored NaN counts as a Y that was supplied: the result is NaN, not the exception for a
    // missing Y.
    EXPECT_TRUE(std::isnan(metric.computeChannelResidual(seen.sample, 0, model[0])));
}

TEST(DeltaEMetric, LinearEquationsHoldForWhatWasSeen)
{
    const DeltaEMetric metric;
    // The second colour has Y = 0.004 and Z = 0, which lie on the straight part of the Lab curve
    // near black, so both branches are covered.
    for (const std::vector<float>& color : {std::vector{0.3f, 0.2f, 0.1f}, std::vector{0.3f, 0.004f, 0.0f}}) {
        const SeenColor seen(metric, color, 4);
        // The equations for whole colours have to work with the precomputed buffer and without it.
        for (const MetricSample& sample : {seen.sample, MetricSample{seen.channels, 4}}) {
            float matrix[9], targets[3];
            metric.linearMatrix(sample, matrix);
            metric.linearTargets(sample, targets);
            for (int row = 0; row < 3; ++row)
                EXPECT_NEAR(matrix[3 * row] * color[0] + matrix[3 * row + 1] * color[1] +
                                matrix[3 * row + 2] * color[2],
                            targets[row], 1e-3f)
                    << row;
            // Row 1 stands for the lightness: its target is L* times the square root of the
            // weight, and that root is 2.
            EXPECT_NEAR(targets[1], 2 * xyzToLab({color[0], color[1], color[2]}, kWhite)[0], 1e-3f);
        }
        // One channel after the other, X and Z follow the lightness of the model's Y.
        for (const float change : {0.0f, 0.001f}) {
            // A change of 0 checks the plain equation. With 0.001 more in Y, the targets for X and
            // Z have to rise by what the Y equation gains, which keeps a* and b* as they were.
            metric.updatePrecompute(seen.sample, 1, color[1] + change);
            const float brighter = change * metric.linearScale(seen.sample, 1);
            for (const size_t channel : {0, 2})
                EXPECT_NEAR(metric.linearTarget(seen.sample, channel),
                            metric.linearScale(seen.sample, channel) * color[channel] + brighter, 1e-3f);
        }
    }
}

TEST(DeltaEMetric, RefusesWhatItCannotCompare)
{
    DeltaEMetric metric;
    // No Y is stored for this sample in the whole test, which is what the cases about a missing
    // reconstruction need. The spectrum differs by its fourth channel, and bare has no buffer.
    const SeenColor seen(metric, {0.3f, 0.2f, 0.1f}, 1);
    const SeenColor spectrum(metric, {0.3f, 0.2f, 0.1f, 0.2f}, 1);
    const MetricSample bare{seen.channels, 1};
    const auto initWith = [&](std::vector<float> color, std::optional<FittingColorSpace> space) {
        BrdfInputSamples samples({}, std::move(space));
        samples.buildSpectralTuples({{{0, 0, 1}, {0, 0, 1}, std::move(color)}});
        metric.init(samples);
    };
    float values[16];
    const struct
    {
        std::function<void()> call;
        const char* reason;
    } cases[] = {
        {[&] { metric.computeChannelResidual(bare, 0, 1); },
         "DeltaEMetric: must supply precompute data for X channel!"},
        {[&] { metric.computeChannelResidual(seen.sample, 2, 1); },
         "DeltaEMetric: must supply reconstruction of Y channel first!"},
        {[&] { metric.linearTarget(bare, 2); },
         "DeltaELinearApproximationMetric: must supply precompute data for Z channel!"},
        {[&] { metric.linearTarget(seen.sample, 0); },
         "DeltaELinearApproximationMetric: must supply reconstruction of Y channel first!"},
        {[&] { metric.computeChannelResidual(seen.sample, 3, 1); }, "invalid channel index"},
        {[&] { metric.linearScale(seen.sample, 3); }, "invalid channel index"},
        {[&] { metric.computeResiduals(spectrum.sample, values, values); }, "Invalid number of channels!"},
        {[&] { metric.linearMatrix(spectrum.sample, values); }, "Wrong number of channels!"},
        {[&] {
             initWith({1, 1, 1, 1}, FittingColorSpace());
         },
         "The delta-E metric expects trichromatic BRDF samples to be given in XYZ,E"},
        {[&] {
             initWith({1, 1, 1}, FittingColorSpace{color::defaultSrgbColorSpec()});
         },
         "The delta-E metric expects trichromatic BRDF samples to be given in XYZ,E"},
        {[&] {
             // The empty braces mean samples without a colour space, not the default one.
             initWith({1, 1, 1}, {});
         },
         "The delta-E metric expects trichromatic BRDF samples to be given in XYZ,E"},
    };
    for (const auto& [call, reason] : cases)
        try {
            call();
            // Reached only when the call did not throw.
            ADD_FAILURE() << reason;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), reason);
        }
    // Three channels in the default space are accepted. The order that results puts Y first, as
    // the residuals for X and Z require.
    initWith({1, 1, 1}, FittingColorSpace());
    EXPECT_EQ(metric.channelOrder(), (std::vector<size_t>{1, 0, 2}));
}

} // namespace
} // namespace zel::fitting
