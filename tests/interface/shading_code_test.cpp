/*
 * Includes GLSL sources as C++ and compares their functions with known values and integrals.
 */
#include <gtest/gtest.h>

#include "support/glsl.h"

namespace zel::test::glsl {
namespace {

#include "fresnel.glsl"
#include "volume.glsl"

TEST(ShadingCode, GlassReflectsAsMuchAsTheFormulaForItsNormalSays)
{
    // Head on, the formula gives ((1.5 - 1) / (1.5 + 1))^2 = 0.04; edge on, everything is
    // reflected.
    EXPECT_NEAR(reflectGlass(1, 1.5f), 0.04f, 1e-6f);
    EXPECT_NEAR(reflectGlass(0, 1.5f), 1, 1e-6f);
}

TEST(ShadingCode, VolumesScatterAllLightForwardsByG)
{
    for (const float g : {-0.5f, 0.0f, 0.75f}) {
        constexpr int kSteps = 1000;
        double sum = 0, forwards = 0;
        for (int i = 0; i < kSteps; ++i) {
            // The middle of one of 1000 bands of cosine, each 0.002 wide, which covers 2 pi *
            // 0.002 = 4 pi / 1000 of the sphere.
            const float cosine = (2 * i + 1.0f) / kSteps - 1;
            const float share = 4 * pi * HenyeyGreenstein(cosine, g) / kSteps;
            sum += share;
            forwards += share * cosine;
        }
        EXPECT_NEAR(sum, 1, 1e-4);
        EXPECT_NEAR(forwards, g, 1e-4);
    }
}

} // namespace
} // namespace zel::test::glsl
