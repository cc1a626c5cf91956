/*
 * Tests how light directions and aperture points are sampled, by comparing weighted averages over
 * many samples with values known from geometry. Directions must have unit length and weights that
 * add up to one. Points must stay within the aperture and spread evenly over it. Reflectance
 * scales, aperture names and the comparison of apertures are checked alongside.
 */
#include <numeric>

#include <gtest/gtest.h>

#include "measurement/aperture.h"
#include "measurement/emitter.h"

namespace zel::measurement {
namespace {

// The statistical tolerances below depend on this number: a quarter of the samples would double
// the noise.
constexpr size_t kCount = 20000;

TEST(SamplingTest, DirectionsFollowTheLight)
{
    // The 10 degrees are the full opening of the cone, so directions within 5 degrees of its axis
    // are missing. That takes away 0.0038 of the hemisphere, near its top, and lowers the mean z
    // from 0.5 to 0.498.
    const IdealDiffuseIllumination trapped{.excludedCone = {{makeDirection(8, 180), 10}}};
    const struct
    {
        const char* name;
        SampleSource source;
        // A single direction needs one sample, however many are asked for.
        size_t count;
        double meanZ; ///< 1/2 for a hemisphere of uniform light
        // Empty where the light is at or below the horizon: its cosine is zero or negative, and
        // asking for the scale must throw.
        std::optional<float> scale;
    } cases[] = {
        {"lamp", SingleDirection{makeDirection(45, 30)}, 1, std::sqrt(0.5), 4.442883f}, // pi / cos 45
        {"ring", IdealAnnularIllumination{45}, kCount, std::sqrt(0.5), 4.442883f},
        {"sphere", IdealDiffuseIllumination{}, kCount, 0.5, 1.0f},
        {"trapped sphere", trapped, kCount, 0.498, 1.0f},
        {"lamp below", SingleDirection{makeDirection(120, 0)}, 1, -0.5, {}},
        {"ring on the horizon", IdealAnnularIllumination{90}, kCount, 0, {}},
    };
    for (const auto& [name, source, count, meanZ, scale] : cases) {
        SCOPED_TRACE(name);
        const auto samples = sampleDirections(source, kCount);
        ASSERT_EQ(samples.size(), count);
        double weights = 0;
        Direction mean = Direction::Zero();
        for (const auto& [direction, weight] : samples) {
            weights += weight;
            mean += weight * direction;
            EXPECT_NEAR(direction.norm(), 1, 1e-12);
        }
        EXPECT_NEAR(weights, 1, 1e-9);
        // For the full sphere z is spread evenly from 0 to 1 with a deviation of 0.289, and 0.289
        // / sqrt(20000) is about 0.002.
        EXPECT_NEAR(mean.z(), meanZ, 0.01); // five standard deviations
        if (scale)
            EXPECT_FLOAT_EQ(reflectanceFactorScale(source), *scale);
        else
            EXPECT_THROW(reflectanceFactorScale(source), std::runtime_error);
    }
    EXPECT_TRUE(sampleDirections(IdealDiffuseIllumination{}, 0).empty());
    for (const auto& sample : sampleDirections(trapped, kCount))
        EXPECT_LE(sample.direction.dot(makeDirection(8, 180)), std::cos(toRadians(5)));
}

TEST(SamplingTest, TrapsThatSwallowTheSphereEndTheSearch)
{
    // An opening of 360 degrees excludes every direction, yet the call has to return.
    const IdealDiffuseIllumination dark{.excludedCone = {{makeDirection(0, 0), 360}}};
    for (const auto& sample : sampleDirections(dark, 10))
        EXPECT_LT(sample.direction.z(), 0.05); // the edge of the hemisphere
}

TEST(SamplingTest, PointsCoverTheAperture)
{
    // The rectangle is centred at x = 5, so its corner at (0, 0) lies at x = 5 - 10 / 2 = 0 and y
    // = 0 - 20 / 2 = -10.
    const Aperture disc = makeDiscAperture(6), rectangle = makeRectangularAperture(10, 20, {5, 0});
    EXPECT_EQ(disc.name, L"6.0 mm");
    EXPECT_EQ(rectangle.name, L"10.0 x 20.0 mm");
    EXPECT_DOUBLE_EQ(rectangle.getDiameter(), std::sqrt(500));
    EXPECT_EQ(rectangle.pointAt(0, 0).x, 0);
    EXPECT_EQ(rectangle.pointAt(0, 0).y, -10);
    EXPECT_EQ(disc.pointAt(1, 0.5).x, 3);

    const struct
    {
        const Aperture& aperture;
        double meanSquare; ///< of the distance from the centre: r^2 / 2, or (w^2 + h^2) / 12
    } cases[] = {{disc, 4.5}, {rectangle, 500.0 / 12}};
    for (const auto& [aperture, meanSquare] : cases) {
        double sum = 0;
        for (const PointSample& point : aperture.samplePoints(kCount)) {
            const auto [x, y] = aperture.pointAt(point.u, point.v);
            const double distance = std::hypot(x - aperture.center.x, y - aperture.center.y);
            EXPECT_LE(distance, aperture.getDiameter() / 2 + 1e-9);
            // This is a mean only if the weights add up to one.
            sum += point.weight * distance * distance;
        }
        // Dividing first makes the tolerance relative, so it suits both 4.5 and 41.7.
        EXPECT_NEAR(sum / meanSquare, 1, 0.03);
    }
    EXPECT_FALSE(disc.equals(makeRectangularAperture(6, 6)));
    // A difference of 0.0004 in diameter still counts as equal, one of 0.002 doesn't.
    EXPECT_TRUE(disc.equals(makeDiscAperture(6.0004)));
    EXPECT_FALSE(disc.equals(makeDiscAperture(6.002)));
}

} // namespace
} // namespace zel::measurement
