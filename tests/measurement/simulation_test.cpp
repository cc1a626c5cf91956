/*
 * Simulates measurements of an ideal white material whose results can be worked out by hand. A
 * small decoder supplies the material, makeDevice wraps the geometries, and the simulation turns
 * both into a measurement with one sample per geometry. The tests check the brightness under
 * different lights, the orientation and colours of images, and the progress reports with
 * cancellation. A recording listener serves the last of these and also triggers the cancelling.
 */
#include "measurement/simulation.h"

#include <numbers>

#include <gtest/gtest.h>

namespace zel::measurement {
namespace {

/// Perfectly white. Shows its left half in red and its upper half in green.
class WhiteDecoder : public decode::CPUDecoder
{
public:
    WhiteDecoder(base::TextureOrigin origin, const nodes::SizeMM& size)
    {
        setup({1, 1}, size, color::defaultSrgbColorSpec(), origin);
    }

    // The view direction is ignored, which makes the material matt. The third channel doesn't
    // depend on the position, so tests of brightness alone can read it anywhere.
    void eval(const decode::TexelPosition& position, const brdf::Vector3& light, const brdf::Vector3&,
              float* color, float*) const override
    {
        // A white matt surface reflects 1 / pi, times the cosine of the light's angle. Light from
        // straight above thus gives 1 / pi, and multiplying by pi gives 1.
        const float white = light.z / std::numbers::pi_v<float>;
        // Where v starts depends on the origin: at the top for TopLeft, otherwise at the bottom.
        // With BottomLeft, v = 0.25 makes the two sides differ, so the point is in the lower half.
        const bool isUpper =
            (position.v < 0.5f) == (getTargetTextureOrigin() == base::TextureOrigin::TopLeft);
        color[0] = position.u < 0.5f ? white : 0;
        color[1] = isUpper ? white : 0;
        color[2] = white;
    }
    bool canDecode(const container::ZelRepresentationNode&) const override { return true; }
};

class Listener : public base::ProgressListener
{
public:
    std::vector<std::wstring> texts;
    std::vector<double> fractions;
    // The default is never reached in practice, so such a listener doesn't cancel.
    size_t numFractionsWanted = SIZE_MAX;

    void log(const std::wstring& text) override { texts.push_back(text); }
    // Cancels as soon as enough fractions have arrived; with 0 wanted, it does so before the first
    // one.
    bool isCancelled() const override { return fractions.size() >= numFractionsWanted; }
    void progress(double fraction) override { fractions.push_back(fraction); }
    void statusFormat(const base::basic_format<wchar_t>&) override {}
    void statusText(const std::wstring&) override {}
    base::ConcurrencySettings getConcurrency() const override { return {}; }
};

// Keeps the order of the geometries, on which the tests rely when they match samples to geometries
// by index.
DevicePointer makeDevice(std::vector<Geometry> geometries)
{
    DeviceDescription device{.kind = DeviceDescription::Kind::MultiAngle};
    for (Geometry& geometry : geometries)
        device.geometries.push_back(std::make_shared<Geometry>(std::move(geometry)));
    return std::make_shared<DeviceDescription>(std::move(device));
}

constexpr nodes::SizeMM kSize{30, 20};
const base::Progress kSilent(nullptr);

TEST(SimulationTest, WhiteHasTheReflectanceFactorOneUnderAnyLight)
{
    // The size can stay empty because the test reads the third channel, which is the same
    // everywhere.
    const WhiteDecoder decoder(base::TextureOrigin::TopLeft, {});
    const Direction up = makeDirection(0, 0);
    std::vector<Geometry> geometries;
    for (const SampleSource& light : std::initializer_list<SampleSource>{
             SingleDirection{makeDirection(60, 20)}, IdealAnnularIllumination{45}, IdealDiffuseIllumination{},
             IdealDiffuseIllumination{.excludedCone = {{makeDirection(8, 180), 10}}}})
        geometries.push_back({.emitter = light, .pickup = up, .aperture = makeDiscAperture(4)});
    const DevicePointer device = makeDevice(std::move(geometries));

    const auto measurement = CPUDecoderMeasurementSimulation{decoder}.simulate(device, kSilent);
    ASSERT_TRUE(measurement);
    EXPECT_EQ(measurement->name, L"simulated measurement");
    EXPECT_EQ(measurement->device, device);
    ASSERT_EQ(measurement->samples.size(), 4u);
    for (size_t i = 0; i < 4; ++i) {
        const Sample& sample = *measurement->samples[i];
        EXPECT_EQ(sample.geometry, device->geometries[i]);
        // Under the lamp at 60 degrees the value is 0.5 / pi = 0.159 and the scale pi / 0.5 =
        // 6.283, and their product is 1.
        EXPECT_NEAR(sample.getValue(0, 0)[2] * sample.getReflectanceFactorScale(), 1, 1e-5) << i;
    }
}

TEST(SimulationTest, ImagesStandUprightAndComeInTheWantedColors)
{
    // The light comes from straight above, so no cosine enters and the value times pi is the
    // reflectance factor.
    const DevicePointer device = makeDevice({{.emitter = SingleDirection{makeDirection(0, 0)},
                                              .pickup = makeDirection(45, 0),
                                              .aperture = makeRectangularAperture(kSize.width, kSize.height),
                                              .name = L"scan",
                                              .grid = {.columns = 3, .rows = 2}}});
    const auto toXyz =
        color::getTrichromaticConversionMatrix(*color::defaultSrgbColorSpec(), *color::defaultXyzColorSpec());
    // Both origins must give the same image, with row 0 at the top.
    for (const auto origin : {base::TextureOrigin::TopLeft, base::TextureOrigin::BottomLeft}) {
        const WhiteDecoder decoder(origin, kSize);
        const auto simulate = [&](color::ColorSpecPointer colorSpec) {
            return CPUDecoderMeasurementSimulation{decoder, 1000, std::move(colorSpec)}.simulate(device,
                                                                                                 kSilent);
        };
        // Without a colour specification the values stay in the decoder's own, here sRGB.
        const auto own = simulate(nullptr), inXyz = simulate(color::defaultXyzColorSpec());
        for (uint64_t row = 0; row < 2; ++row)
            for (uint64_t column = 0; column < 3; ++column) {
                // Three columns share 30 mm. The red half ends at 15 mm, so it covers the first
                // column, half of the second and nothing of the third: 1, 0.5 and 0. The green
                // half ends exactly between the two rows.
                const std::array expected{1 - 0.5f * static_cast<float>(column), row == 0 ? 1.0f : 0.0f,
                                          1.0f};
                const std::array expectedXyz = base::multiplyVector3(expected, toXyz);
                for (int channel = 0; channel < 3; ++channel) {
                    const auto factor = [&](const Measurement& measurement) {
                        return measurement.samples[0]->getValue(row, column)[channel] *
                               std::numbers::pi_v<float>;
                    };
                    // The middle column shows half of both sides, to five standard deviations.
                    EXPECT_NEAR(factor(*own), expected[channel], 0.08f);
                    EXPECT_NEAR(factor(*inXyz), expectedXyz[channel], 0.08f);
                }
            }
    }
}

TEST(SimulationTest, ListenersHearOfEachPixelAndMayCancel)
{
    const WhiteDecoder decoder(base::TextureOrigin::TopLeft, kSize);
    const CPUDecoderMeasurementSimulation simulation{decoder};
    const Geometry scan{.emitter = IdealDiffuseIllumination{},
                        .pickup = makeDirection(8, 0),
                        .aperture = makeRectangularAperture(10, 10),
                        .name = L"scan",
                        .grid = {.columns = 3, .rows = 2}};
    // Two geometries of 3 x 2 pixels make 12 pixels, hence the first fraction of 1/12: progress
    // runs over the whole device and doesn't restart with each geometry.
    const DevicePointer device = makeDevice({scan, scan});
    Listener listener;
    EXPECT_TRUE(simulation.simulate(device, base::Progress(&listener)));
    EXPECT_EQ(listener.texts, std::vector<std::wstring>(2, L"Simulating 3 x 2 geometry scan"));
    // Equal neighbours count as sorted, so a fraction may be reported twice.
    EXPECT_TRUE(std::ranges::is_sorted(listener.fractions));
    EXPECT_DOUBLE_EQ(listener.fractions.at(0), 1.0 / 12);
    EXPECT_DOUBLE_EQ(listener.fractions.back(), 1);

    for (const size_t numFractions : {0, 3, 14}) { // at once, between two pixels and at the very end
        Listener impatient;
        impatient.numFractionsWanted = numFractions;
        EXPECT_FALSE(simulation.simulate(device, base::Progress(&impatient)));
        // The exact number shows that nothing more is reported once the listener has cancelled.
        // Even a cancellation at the last report discards the measurement.
        EXPECT_EQ(impatient.fractions.size(), numFractions);
    }
    // A device without geometries yields an empty measurement, not a null pointer.
    EXPECT_TRUE(simulation.simulate(makeDevice({}), kSilent)->samples.empty());
    // The extra parentheses keep the macro from splitting its argument at the comma within the
    // braces.
    EXPECT_THROW((CPUDecoderMeasurementSimulation{decoder, 0}.simulate(device, kSilent)),
                 std::invalid_argument);
}

} // namespace
} // namespace zel::measurement
