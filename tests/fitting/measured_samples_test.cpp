/*
 * Checks how a measurement becomes the sample tuples that fits use. Three samples go in, two with
 * a single light direction and one with ideal diffuse light, and each has its own colour
 * specification. The directed ones come out in order, converted to the XYZ of fits.
 */
#include <gtest/gtest.h>

#include "fitting/measured_samples.h"

namespace zel::fitting {
namespace {

using measurement::Geometry;
using measurement::Sample;

measurement::SamplePointer makeSample(measurement::SampleSource emitter,
                                      const measurement::SampleColorSpec& spec, std::vector<float> values)
{
    auto image = std::make_shared<base::Image<float>>();
    image->setSizeAndCopy({1, 1, 1, values.size()}, values.data());
    return std::make_shared<Sample>(Sample{
        .kind = Sample::Kind::Reflectance,
        .geometry = std::make_shared<Geometry>(Geometry{
            .emitter = emitter, .pickup = {0, 0.6, 0.8}, .aperture = measurement::makeDiscAperture(4)}),
        .colorSpec = spec,
        .values = image});
}

TEST(MeasuredSamples, ComeInTheColoursOfFits)
{
    // The direction and the pickup in makeSample have length 1, as 0.36 + 0.64 = 1.
    const measurement::SingleDirection lamp{{0.6, 0, 0.8}};
    const measurement::Measurement measurement{
        .name = L"",
        .device = nullptr,
        .samples = {makeSample(lamp, base::Matrix3{2, 0, 0, 0, 2, 0, 0, 0, 2}, {0.1f, 0.2f, 0.3f}),
                    makeSample(measurement::IdealDiffuseIllumination{}, base::kIdentityMatrix3, {1, 1, 1}),
                    // An even spectrum is white.
                    makeSample(lamp, std::vector<float>{400, 500, 600, 700}, {0.5f, 0.5f, 0.5f, 0.5f})}};
    const BrdfSampleTuples samples = convertSamplesToFittingColorSpace(measurement);
    // The diffusely lit sample is left out, since a tuple needs one light direction.
    ASSERT_EQ(samples.size(), 2);
    // The matrix doubles 0.1, 0.2 and 0.3; the even spectrum of 0.5 becomes 0.5 in each channel.
    const Xyz expected[] = {{0.2f, 0.4f, 0.6f}, {0.5f, 0.5f, 0.5f}};
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(samples[i].light.x, 0.6f);
        EXPECT_EQ(samples[i].view.y, 0.6f);
        for (int c = 0; c < 3; ++c)
            EXPECT_NEAR(samples[i].color[c], expected[i][c], 0.01f) << i;
    }
}

} // namespace
} // namespace zel::fitting
