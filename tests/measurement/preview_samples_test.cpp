/*
 * Checks which samples a measurement offers as its preview, and in what order. A table pairs an
 * optional preview geometry of the device with a list of samples and the indices expected back.
 * The loop builds a measurement from each row and compares the result with the samples at those
 * indices.
 */
#include <gtest/gtest.h>

#include "measurement/measurement.h"

namespace zel::measurement {
namespace {

using nodes::MeasurementCondition;

TEST(PreviewSamplesTest, TheBestSamplesShowTheMaterial)
{
    const auto makeGeometry = [](std::wstring name, double view, bool isImage, bool isLit = true) {
        Geometry geometry{.emitter = SingleDirection{makeDirection(45, 0)},
                          .pickup = makeDirection(view, 0),
                          .aperture = makeRectangularAperture(4, 4),
                          .name = std::move(name)};
        if (isImage)
            geometry.grid = {2, 2};
        if (isLit)
            geometry.illumination = MeasurementCondition(MeasurementCondition::Daylight);
        return std::make_shared<const Geometry>(geometry);
    };
    const auto spot = makeGeometry(L"spot", 0, false), image = makeGeometry(L"image", 0, true),
               otherImage = makeGeometry(L"other", 20, true), unlit = makeGeometry(L"unlit", 0, true, false);
    const SampleColorSpec sensor = color::SampledSpectrum{}, spectrum = std::vector<float>{500},
                          rgb = base::kIdentityMatrix3;
    struct Taken
    {
        GeometryPointer geometry;
        // A reference, so the colour specifications declared above must outlive the table.
        const SampleColorSpec& colorSpec;
    };
    const struct
    {
        const char* name;
        GeometryPointer preview;
        std::vector<Taken> samples;
        // Indices into samples. The first case expects 2 and 3: they share the first image
        // geometry and aren't sensor data, whereas 4 is sensor data and 5 belongs to another
        // image.
        std::vector<size_t> chosen;
    } cases[] = {
        {"images in colour first",
         nullptr,
         {{spot, sensor},
          {spot, spectrum},
          {image, spectrum},
          {image, rgb},
          {image, sensor},
          {otherImage, rgb}},
         {2, 3}},
        {"no colours", nullptr, {{spot, sensor}, {image, sensor}, {spot, sensor}}, {0, 2}},
        {"the instrument's choice, whatever its colours",
         spot,
         {{image, rgb}, {spot, sensor}, {spot, rgb}},
         {1, 2}},
        {"the same name", makeGeometry(L"SPOT", 60, false), {{image, rgb}, {spot, rgb}}, {1}},
        {"a choice that nobody measured", otherImage, {{spot, rgb}, {image, rgb}}, {1}},
        {"no illumination", nullptr, {{spot, rgb}, {unlit, rgb}, {unlit, rgb}}, {1}},
        {"no samples", nullptr, {}, {}},
    };
    // Further rules show in the rows: a preview geometry is found by its name regardless of case,
    // even with another pickup angle. If no sample has it, the usual choice applies. Without
    // illumination one sample is returned, although two share the geometry.
    for (const auto& [name, preview, samples, chosen] : cases) {
        Measurement measurement{
            .name = {},
            .device = std::make_shared<DeviceDescription>(
                DeviceDescription{.kind = DeviceDescription::Kind::MultiAngle, .previewGeometry = preview})};
        for (const auto& [geometry, colorSpec] : samples)
            measurement.samples.push_back(std::make_shared<Sample>(
                Sample{.kind = {}, .geometry = geometry, .colorSpec = colorSpec, .values = {}}));
        std::vector<SamplePointer> expected;
        for (size_t i : chosen)
            expected.push_back(measurement.samples[i]);
        // Shared pointers compare by address, so the very same sample objects must come back, in
        // this order.
        EXPECT_EQ(measurement.getPreviewSamples(), expected) << name;
    }
}

} // namespace
} // namespace zel::measurement
