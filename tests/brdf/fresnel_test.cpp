/*
 * Checks the Fresnel weights form by form, then the unpolarised term and the refracted direction
 * at their limits. Expected values follow from Schlick's approximation and Snell's law with round
 * cosines and indices.
 */
#include <gtest/gtest.h>

#include "brdf/fresnel.h"

namespace zel::brdf {
namespace {

TEST(Fresnel, EachFormWeighsTheSpecularColourInItsOwnWay)
{
    // Schlick's step is (1 - 0.5)^5 = 1/32 at a cosine of 0.5.
    const float w = 1.0f / 32.0f;
    // The plain form gives (0.04 + 0.96 / 32) * 0.8 = 0.056. The normalised one is relative to F0,
    // so an F0 of 0 needs a case of its own and leaves the colour unchanged.
    const struct
    {
        const char* name;
        FresnelForm form;
        float cosine, parameter, color, expected;
    } cases[] = {
        {"none", FresnelForm::None, 0.5f, 0.04f, 0.8f, 0.8f},
        {"plain along the normal", FresnelForm::Schlick, 1.0f, 0.04f, 0.8f, 0.032f},
        {"plain", FresnelForm::Schlick, 0.5f, 0.04f, 0.8f, (0.04f + 0.96f * w) * 0.8f},
        {"normalised along the normal", FresnelForm::SchlickNormalized, 1.0f, 0.04f, 0.8f, 0.8f},
        {"normalised, F0 0", FresnelForm::SchlickNormalized, 0.5f, 0.0f, 0.8f, 0.8f},
        {"coloured", FresnelForm::SchlickColored, 0.5f, 0.5f, 0.8f, 0.4f + 0.6f * w},
        {"coloured without F0", FresnelForm::SchlickColoredNoSeparateF0, 0.5f, 0.5f, 0.8f, 0.8f + 0.2f * w},
        {"dielectric along the normal", FresnelForm::Dielectric, 1.0f, 1.5f, 1.0f, 0.04f},
        {"dielectric, index 0", FresnelForm::Dielectric, 1.0f, 0.0f, 1.0f, 1.0f},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(fresnelWeight(c.form, c.cosine, c.parameter)(c.color), c.expected, 1e-6f) << c.name;
}

TEST(Fresnel, GrazingLightAndTotalReflectionAreReflectedWhole)
{
    EXPECT_NEAR(fresnelTermFull(1.0f, 1.0f, 1.5f), 0.04f, 1e-7f);
    // The exact formula gives about 0.97 at this cosine. Asking for exactly 1 pins down that such
    // grazing light is cut to full reflection.
    EXPECT_EQ(fresnelTermFull(0.005f, 1.0f, 1.5f), 1.0f);
    // The sine is 0.87, and 0.87 * 1.5 = 1.3 has no refracted angle.
    EXPECT_EQ(fresnelTermFull(0.5f, 1.5f, 1.0f), 1.0f);
}

TEST(Fresnel, RefractionBendsTowardsTheNormalOfTheDenserSide)
{
    // Snell: sin 30 degrees / 1.5 = 1/3.
    const Refraction bent = refractDirection({0, 0, 1}, {0.5f, 0, -std::sqrt(0.75f)}, 1.0f, 1.5f);
    // After total reflection there is no refracted direction to compare, so the test stops here.
    ASSERT_FALSE(bent.isTotalReflection);
    EXPECT_NEAR(bent.direction.x, 1.0f / 3.0f, 1e-6f);
    EXPECT_NEAR(bent.direction.z, -std::sqrt(8.0f) / 3.0f, 1e-6f);
    EXPECT_NEAR(bent.cosRefracted, std::sqrt(8.0f) / 3.0f, 1e-6f);
    // Leaving the denser side, 0.8 * 1.5 = 1.2 exceeds 1.
    EXPECT_TRUE(refractDirection({0, 0, 1}, {0.8f, 0, -0.6f}, 1.5f, 1.0f).isTotalReflection);
}

} // namespace
} // namespace zel::brdf
