/*
 * Checks how samples for a fit are collected, converted and weighted. ListedSource plays the part
 * of a data source: fillFromSource asks it by descriptor and sorts the answers into brightnesses
 * and colours. Samples that share a key are linked, so a colour knows the brightness measured with
 * it. Weights are then computed from a record and a context that holds the numbers of point and
 * area samples. The remaining tests cover colour spaces and the comparison of weights.
 */
#include "fitting/samples.h"

#include <cmath>
#include <map>
#include <stdexcept>

#include <gtest/gtest.h>

#include "brdf/directions.h"

namespace zel::fitting {
namespace {

using Descriptor = BrdfSampleDescriptor;

/// Its samples by key.
template <class Real>
struct ListedSource final : BrdfSampleSource<Real>
{
    std::map<BrdfSampleKey, SourceSample<Real>> colors;
    std::map<BrdfSampleKey, SourceSample<Real>> brightnesses;
    color::ColorSpecPointer colorSpace = color::defaultXyzColorSpec();

    const auto& listOf(const Descriptor& descriptor) const
    {
        // The kind of the descriptor picks the list, so one key can have a brightness and a colour
        // at once.
        return descriptor.kind == Descriptor::SingleChannel ? brightnesses : colors;
    }
    bool hasSample(const Descriptor& descriptor) const override
    {
        return listOf(descriptor).contains(descriptor.key);
    }
    std::vector<Real> getValues(const Descriptor& descriptor) const override
    {
        return getSample(descriptor).values;
    }
    color::ColorSpecPointer getColorSpace(const Descriptor&) const override { return colorSpace; }
    SourceSample<Real> getSample(const Descriptor& descriptor) const override
    {
        // Throws for an unknown key, so hasSample has to be asked first.
        return listOf(descriptor).at(descriptor.key);
    }
    // Holds for three of the four descriptors used below, which is why majorityFlag is expected to
    // be true.
    bool testKey(const BrdfSampleKey& key) const override { return key[1] == 1; }
};

/// Two points of a tube that runs along x, above `y`.
template <class Real>
SourceSample<Real> makeTubeSample(Real y, std::vector<Real> values)
{
    // The tube is at height 1 and `y` to the side, so y = 1 puts it at an azimuth of 45 degrees
    // and y = -1 at -45. Two light directions make it an extended light.
    return {.view = {0, 0, 1},
            .lights = {.directions = {{-0.6f, 0, 0.8f}, {0.6f, 0, 0.8f}},
                       .weights = {0.5f, 0.5f},
                       .segment = {{-1, y, 1}, {1, y, 1}},
                       .referenceNormal = {1, 0, 0}},
            .values = std::move(values)};
}

template <class Real>
void expectSamplesFromSource()
{
    ListedSource<Real> source;
    const SourceSample<Real> lamp{.view = {0, 0, 1},
                                  .lights = {.directions = {{0, 0, 1}}, .weights = {1}},
                                  .values = {0.25f},
                                  .scale = 2};
    // The first key has a brightness and a colour, the second a brightness only, the third a
    // colour only. The descriptors name the extended light first, so the order of the result shows
    // that the samples were sorted.
    const BrdfSampleKey keys[] = {{1, 1}, {1, 2}, {0, 1}};
    source.brightnesses = {{keys[0], makeTubeSample<Real>(1, {0.5f})}, {keys[1], lamp}};
    source.colors = {{keys[0], makeTubeSample<Real>(-1, {0.1f, 0.2f, 0.3f})}, {keys[2], lamp}};
    source.colors[keys[2]].values = {0.3f, 0.2f, 0.1f};
    const Descriptor descriptors[] = {{keys[0], {}, Descriptor::Trichromatic, Descriptor::ExtendedLight},
                                      {keys[0], {}, Descriptor::SingleChannel, Descriptor::ExtendedLight},
                                      {keys[1], {}, Descriptor::SingleChannel, Descriptor::PointLight},
                                      {keys[2], {}, Descriptor::Trichromatic, Descriptor::PointLight}};
    BrdfInputSamples samples;
    samples.fillFromSource(source, descriptors, true);
    EXPECT_TRUE(samples.callerFlag());
    EXPECT_TRUE(samples.majorityFlag());

    // Point lights first.
    ASSERT_EQ(samples.brightnesses().size(), 2);
    ASSERT_EQ(samples.colors().size(), 2);
    // The group is the place of the sample's key in keys, so brightness and colour of the tube
    // share group 0 although they are in different lists.
    EXPECT_EQ(samples.brightnesses()[0].group, 1u);
    EXPECT_EQ(samples.colors()[0].group, 2u);
    // Stands for no brightness: the third key has none. The tube's colour below gets the 0.5
    // stored under the same key.
    EXPECT_EQ(samples.colors()[0].scalarValue, -1);
    EXPECT_EQ(samples.colors()[1].group, 0u);
    EXPECT_EQ(samples.colors()[1].scalarValue, 0.5f);
    EXPECT_EQ(samples.colors()[1].channels, (std::vector{0.1f, 0.2f, 0.3f}));
    EXPECT_NEAR(samples.brightnesses()[1].line.azimuth, 45, 1e-3f);
    EXPECT_NEAR(samples.colors()[1].line.azimuth, -45, 1e-3f);
    // There are as many of both, so only the sample's own scale counts.
    EXPECT_FLOAT_EQ(samples.brightnesses()[0].weight, 2);
    EXPECT_FLOAT_EQ(samples.brightnesses()[1].weight, 1);

    // The source is damaged step by step and never repaired. Each new damage has to be reported
    // ahead of the earlier ones, which fixes the order of the checks: lights, then channels, then
    // colour space.
    const auto expectRefusal = [&](const char* reason) {
        try {
            samples.fillFromSource(source, descriptors, false);
            ADD_FAILURE() << reason;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), reason);
        }
    };
    source.colorSpace = nullptr;
    expectRefusal("no proper input colorspace set!");
    source.colors[keys[0]].values.clear();
    expectRefusal("insufficient number of color channels!");
    source.colors[keys[0]].lights = {};
    expectRefusal("insufficient number of light samples!");
}

TEST(BrdfInputSamples, ComeFromSourcesOfEitherPrecision)
{
    expectSamplesFromSource<float>();
    expectSamplesFromSource<double>();
}

TEST(BrdfInputSamples, KeepAllChannelsWithoutAColourSpace)
{
    ListedSource<float> source;
    const SourceSample<float> spectrum{.view = {0, 0, 1},
                                       .lights = {.directions = {{0, 0, 1}}, .weights = {1}},
                                       .values = {0.1f, 0.2f, 0.3f, 0.4f}};
    const BrdfSampleKey keys[] = {{0, 0}, {0, 1}};
    source.colors = {{keys[0], spectrum}, {keys[1], spectrum}};
    std::vector<Descriptor> descriptors;
    for (const BrdfSampleKey& key : keys)
        descriptors.push_back({key, {}, Descriptor::MultiChannel, Descriptor::PointLight});

    // With the default colour space, four channels are passed over without an exception.
    BrdfInputSamples trichromatic;
    trichromatic.fillFromSource(source, descriptors, false);
    EXPECT_TRUE(trichromatic.colors().empty());
    // No colour space, so the channels are kept as they come. The last argument weights them for
    // the brightness: 0.5 * 0.3 + 0.5 * 0.4 = 0.35.
    BrdfInputSamples samples({}, std::nullopt, {0, 0, 0.5f, 0.5f});
    samples.fillFromSource(source, descriptors, false);
    ASSERT_EQ(samples.colors().size(), 2);
    EXPECT_EQ(samples.colors()[1].channels, spectrum.values);
    EXPECT_EQ(samples.maxChannels(), 4);
    EXPECT_FLOAT_EQ(samples.toScalar(spectrum.values), 0.35f);

    // Three channels next to four: without a colour space, the samples of one set need the same
    // number.
    source.colors[keys[1]].values.pop_back();
    EXPECT_THROW(samples.fillFromSource(source, descriptors, false), std::runtime_error);
    const BrdfSampleTuples different = {{{0, 0, 1}, {0, 0, 1}, {1, 1, 1}}, {{0, 0, 1}, {0, 0, 1}, {1, 1}}};
    EXPECT_THROW(samples.buildSpectralTuples(different), std::runtime_error);
    EXPECT_TRUE(samples.brightnesses().empty());
}

TEST(FittingColorSpace, LeadsToTheColoursOfFitsAndBack)
{
    const FittingColorSpace srgb{color::defaultSrgbColorSpec()};
    EXPECT_TRUE(FittingColorSpace().isDefault());
    EXPECT_FALSE(srgb.isDefault());
    // In both spaces, white is (1, 1, 1).
    for (const auto& matrix : {srgb.forwardMatrix(), srgb.backwardMatrix()})
        for (const float channel : base::multiplyVector3({1, 1, 1}, matrix.value()))
            EXPECT_NEAR(channel, 1, 1e-5f);
    // One matrix has to undo the other, so their product is the identity.
    const base::Matrix3 both = base::multiplyMatrix3(*srgb.forwardMatrix(), *srgb.backwardMatrix());
    for (int i = 0; i < 9; ++i)
        EXPECT_NEAR(both[i], base::kIdentityMatrix3[i], 1e-5f) << i;

    const std::vector<float> wavelengths{400, 500, 600, 700};
    // A spectrum of four wavelengths has a transform with four inputs, but no 3 x 3 matrix.
    // Callers have to check forwardMatrix before they use it.
    const FittingColorSpace spectra{color::makeSpectralColorSpec(wavelengths, "spectral")};
    EXPECT_EQ(spectra.forwardTransform()->getNumInputChannels(), 4);
    EXPECT_FALSE(spectra.forwardMatrix());
    EXPECT_THROW(getTrichromaticTransformMatrix(*spectra.colorSpec, *srgb.colorSpec), std::runtime_error);
}

TEST(BrdfSampleWeights, CountSamplesByTheirLightAndView)
{
    // More than one light makes an area sample. A scalar of -1 means that no brightness was
    // measured with it.
    const auto makeSample = [](float viewAngle, size_t numLights, std::vector<float> values, float scalar) {
        return BrdfSampleRecord{.view = brdf::direction(viewAngle),
                                .lights = std::vector(numLights, LightSample{{0, 0, 1}}),
                                .channels = std::move(values),
                                .scalarValue = scalar,
                                .line = {{-1, 0, 1}, {2, 0, 0}}};
    };
    const auto lamp = [&](float value) { return makeSample(0, 1, {value}, -1); };
    const auto color = [&](float scalar) { return makeSample(0, 1, {1, 1, 1}, scalar); };
    // The numbers are those of point and area samples: four and none here, one and three in the
    // mixed context.
    const WeightingContext onlyPoints{4, 0};
    const WeightingContext mixed{1, 3, 2.0f};
    // The square root of the total over the number of each kind: sqrt(4 / 1) = 2 and sqrt(4 / 3) =
    // 1.155. Scaled to add up to 2, they give weights of about 1.27 and 0.73, so the rarer kind
    // counts more.
    const double point = 2, area = std::sqrt(4.0 / 3.0);
    // The cut-off does nothing among point samples alone, nor when its first setting is 0. The
    // threshold of 0.785 is about 45 degrees in radians, which parts the views at 30 and 60; its
    // flag swaps the sides. For a view at 80 and light from 0, the direction halfway is at 40,
    // beyond the limit of 20.
    const struct
    {
        BrdfSampleWeight weight;
        BrdfSampleRecord sample;
        WeightingContext context;
        double expected;
    } cases[] = {
        {BrdfSampleWeightPointVsAreaLight(), lamp(1), onlyPoints, 1},
        {BrdfSampleWeightPointVsAreaLight(), lamp(1), mixed, 2 * point / (point + area)},
        {BrdfSampleWeightPointVsAreaLight(), makeSample(0, 2, {1}, -1), mixed, 2 * area / (point + area)},
        {BrdfSampleWeightPointLightCutOff{0.5f, 0}, lamp(0.7f), onlyPoints, 1},
        {BrdfSampleWeightPointLightCutOff{0.5f, 0}, lamp(0.7f), mixed, 0},
        {BrdfSampleWeightPointLightCutOff{0, 0}, color(9), mixed, 1},
        {BrdfSampleWeightPointLightCutOff{0.5f, 0}, color(0.7f), mixed, 0},
        {BrdfSampleWeightPointLightCutOff{0.5f, 0.5f}, color(0.9f), mixed, 1}, // no brighter than the tube
        {BrdfSampleWeightPointLightCutOff{0.5f, 0.5f}, color(1.1f), mixed, 0},
        {BrdfSampleWeightThresholdViewAngle{0.785f}, makeSample(30, 1, {1}, -1), onlyPoints, 1},
        {BrdfSampleWeightThresholdViewAngle{0.785f}, makeSample(60, 1, {1}, -1), onlyPoints, 0},
        {BrdfSampleWeightThresholdViewAngle{0.785f, true}, makeSample(60, 1, {1}, -1), onlyPoints, 1},
        {BrdfSampleWeightLLS(20), makeSample(10, 2, {1}, -1), mixed, 1}, // 5 degrees from the normal
        {BrdfSampleWeightLLS(20), makeSample(80, 2, {1}, -1), mixed, 0},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(c.weight(c.sample, c.context), c.expected, 1e-6) << &c - cases;
    // Rounded up beyond 1, the view along the normal has no arc cosine.
    BrdfSampleRecord steep = lamp(1);
    steep.view.z = std::nextafter(1.0f, 2.0f);
    // An arc cosine of more than 1 would be NaN and fail the comparison with the threshold; the
    // view still has to count as steep.
    EXPECT_EQ(BrdfSampleWeightThresholdViewAngle{0.785f}(steep, onlyPoints), 1);
}

TEST(BrdfSampleWeights, AreEqualWithTheSameSettingsOfTheSameKind)
{
    const BrdfSampleWeight weights[] = {
        BrdfSampleWeightPointVsAreaLight(),
        BrdfSampleWeightPointLightCutOff{0.5f, 0},
        BrdfSampleWeightPointLightCutOff{0.5f, 1},
        BrdfSampleWeightThresholdViewAngle{0.5f},
        BrdfSampleWeightThresholdViewAngle{0.5f, true},
        BrdfSampleWeightLLS(20),
        BrdfSampleWeightLLS(21),
    };
    // Compares with a copy, so equality has to come from kind and settings and not from the
    // address. Each entry differs from the others in kind or in one setting.
    for (const BrdfSampleWeight& a : weights)
        for (const BrdfSampleWeight& b : weights)
            EXPECT_EQ(areEqual(a, BrdfSampleWeight(b)), &a == &b) << &a - weights << " and " << &b - weights;

    // What only its author knows may have changed since.
    float factor = 2;
    // Captures factor by reference, so the same function gives a new result after the loop changes
    // it. Setting an equal-looking scheme again must therefore compute the weights anew and not
    // skip the work.
    const BrdfSampleWeight own = [&](const BrdfSampleRecord&, const WeightingContext&) { return factor; };
    BrdfInputSamples samples;
    samples.buildSpectralTuples({{{0, 0, 1}, {0, 0, 1}, {1}}});
    for (factor = 2; factor < 5; ++factor) {
        samples.setWeightingScheme({own});
        EXPECT_EQ(samples.brightnesses()[0].weight, factor);
    }
}

} // namespace
} // namespace zel::fitting
