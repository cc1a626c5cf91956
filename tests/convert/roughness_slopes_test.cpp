/*
 * Fits curves that give a slope for a roughness, and holds them to given points, to bounds and to
 * finite numbers. The first test builds mappings by hand; the others let fitRoughnessSlopes derive
 * them from a GGX model, refractive indices and roughnesses, and then evaluate the mapping or
 * compare its fields.
 */
#include "convert/roughness_slopes.h"

#include <cmath>
#include <vector>

#include <gtest/gtest.h>

#include "brdf/ggx_model.h"

namespace zel::convert {
namespace {

TEST(RoughnessSlopes, FollowAParabolaWithinItsEnds)
{
    for (const auto& [lower, middle, upper] : {std::array{0.2f, 0.6f, 0.8f}, {0.9f, 0.5f, 0.1f}}) {
        const auto mapping = makeQuadraticSlopeMapping({0.1f, 0.5f}, lower, middle, upper);
        EXPECT_FLOAT_EQ(evaluateSlopeMapping(mapping, 0.1f), lower);
        EXPECT_FLOAT_EQ(evaluateSlopeMapping(mapping, 0.3f), middle);
        EXPECT_FLOAT_EQ(evaluateSlopeMapping(mapping, 0.5f), upper);
        // Outside the range the ends bound the result. The first parabola is 0.2 + t - 0.4 t^2,
        // with t from 0 at 0.1 to 1 at 0.5, so at 5.0, where t is 12.25, it would fall to about
        // -47.6 by itself.
        for (const float beyond : {0.0f, 0.51f, 5.0f}) {
            EXPECT_GE(evaluateSlopeMapping(mapping, beyond), std::min(lower, upper));
            EXPECT_LE(evaluateSlopeMapping(mapping, beyond), std::max(lower, upper));
        }
    }
    EXPECT_EQ(evaluateSlopeMapping(makeConstantSlopeMapping(0.7f), 0.3f), 0.7f);
}

TEST(RoughnessSlopes, NarrowHighlightsWidenLikeTheLightThatLeavesTheCoat)
{
    // Small angles grow by the refractive index, so the roughness does.
    const auto model = brdf::makeGgxModel({});
    for (const float ior : {1.3f, 1.5f, 2.0f}) {
        const float lobe = 0.02f;
        const auto mapping = fitRoughnessSlopes(*model, {&ior, 1}, {&lobe, 1});
        EXPECT_NEAR(evaluateSlopeMapping(mapping, lobe), 1.0f, 0.02f) << ior;
    }
}

TEST(RoughnessSlopes, RoughBasesDontEndAtTheLargestRoughness)
{
    const auto model = brdf::makeGgxModel({});
    const float ior = 1.5f;
    for (const float lobe : {0.7f, 0.8f, 0.95f}) {
        const auto mapping = fitRoughnessSlopes(*model, {&ior, 1}, {&lobe, 1});
        // A roughness of 0.8 must stay below 0.9, halfway to 1, so its slope must be below 0.25.
        EXPECT_LT(lobe * (1.0f + 0.5f * evaluateSlopeMapping(mapping, lobe)), 0.5f * (lobe + 1.0f)) << lobe;
    }
}

TEST(RoughnessSlopes, DamagedTexelsDontCount)
{
    constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    const auto model = brdf::makeGgxModel({});
    const auto fit = [&](std::vector<float> iors, std::vector<float> lobes) {
        const auto mapping = fitRoughnessSlopes(*model, iors, lobes);
        return std::array{mapping.minimum, mapping.maximum, mapping.quadratic, mapping.lower, mapping.upper};
    };
    // Damaged refractive indices count as 1, while a NaN among the roughnesses is dropped.
    // Equality also rules out NaN in the fields, as NaN equals nothing.
    EXPECT_EQ(fit({1.6f, 1.6f, 0.0f, kNan, -kInfinity, 1e30f}, {0.1f, kNan, 0.4f}),
              fit({1.6f, 1.6f, 1.0f, 1.0f, 1.0f, 1.0f}, {0.1f, 0.4f}));
    EXPECT_EQ(fit({1.5f}, {-3.0f, 0.2f, 1e30f, 0.4f, kInfinity}), fit({1.5f}, {0.2f, 0.4f}));
    // Unlike 1e30 above, a roughness slightly over 1 is kept and counts as 1.
    EXPECT_EQ(fit({1.5f}, {1.2f}), fit({1.5f}, {1.0f}));
    for (const std::vector<float>& lobes :
         {std::vector{0.0f, 1.0f}, {-0.0f, 0.5f}, {1e-20f}, {1.0f}, {kNan}, {1e-6f, 0.5f}})
        for (float value : fit({1.5f}, lobes))
            EXPECT_TRUE(std::isfinite(value)) << lobes[0];
}

} // namespace
} // namespace zel::convert
