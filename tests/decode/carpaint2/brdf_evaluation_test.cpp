/*
 * Checks the reflection of a car paint against values worked out by hand. Each test lets enterCoat
 * turn a light and a view into directions and angles below the coat; two of them fill a
 * CarPaintBRDF and hand the result to evalCpa2Brdf, the last looks at the directions themselves.
 * Where no coat is given, enterCoat has to leave the directions unchanged, as the expected numbers
 * are computed from the outer cosines.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "decode/carpaint2/brdf_evaluation.h"

namespace zel::decode::carpaint2 {
namespace {

using Model = CarPaintBRDF::Model;
constexpr float kPi = 3.14159265f;
constexpr Vector3 kUp{0, 0, 1};
// Mirror images about kUp, so the half vector between them is the normal itself.
constexpr Vector3 kLeft{-0.6f, 0, 0.8f}, kRight{0.6f, 0, 0.8f};
/// Halfway to it from the normal lies kRight, at cosines of 0.8 from both.
constexpr Vector3 kLow{0.96f, 0, 0.28f};

TEST(CarPaintBrdf, FollowsTheFormulaOfItsModel)
{
    // (1 - 0.8)^5, Schlick's weight for all directions here but the normal
    const float fresnel = 0.04f + 0.96f * 0.00032f;
    const struct
    {
        const char* name;
        Model model;
        CarPaintBRDF::Lobe lobe;
        Vector3 light, view;
        // What one lobe adds, with the light's cosine already multiplied in but without table
        // colour or scale. That is why the mirrored case divides by 0.8 once, although both
        // cosines are 0.8.
        float expected;
    } cases[] = {
        {"Cook-Torrance, along the normal",
         Model::CookTorrance,
         {2, 0.5f, 0.04f},
         kUp,
         kUp,
         // c F0 / (pi m^2)
         2 * 0.04f / (kPi * 0.25f)},
        {"Cook-Torrance, mirrored",
         Model::CookTorrance,
         {2, 0.5f, 0.04f},
         kLeft,
         kRight,
         2 * fresnel / (kPi * 0.25f * 0.8f)},
        {"Cook-Torrance, shadowed",
         Model::CookTorrance,
         {2, 0.5f, 0.04f},
         kUp,
         kLow,
         // G is 2 * 0.8 / 0.8 * 0.28, and the half vector's squared cosine is 0.64
         2 * fresnel * std::exp(-0.36f / (0.25f * 0.64f)) / (0.25f * 0.64f * 0.64f) * 0.56f / (kPi * 0.28f)},
        {"GGX, along the normal", Model::GGX, {2, 0.5f, 0.04f}, kUp, kUp, 2 * 0.04f / (4 * kPi * 0.25f)},
        {"GGX, rough and shadowed",
         Model::GGX,
         {2, 1, 0.04f},
         kUp,
         kLow,
         // with a roughness of 1, D is 1 / pi and G1(c) is 2c / (c + 1)
         2 * fresnel * (0.56f / 1.28f) / (4 * kPi * 0.28f)},
        {"Cook-Torrance without roughness", Model::CookTorrance, {2, 0, 0.04f}, kUp, kUp, 0},
        {"GGX without roughness", Model::GGX, {2, 0, 0.04f}, kUp, kUp, 0},
    };
    for (const auto& [name, model, lobe, light, view, expected] : cases) {
        SCOPED_TRACE(name);
        CarPaintBRDF paint;
        paint.model = model;
        paint.diffuse = 0.5f;
        paint.lobes = {lobe, lobe}; // lobes add up
        paint.colorTable = {1, 1, 1, 3};
        std::ranges::copy(std::array{1.0f, 0.5f, 0.0f}, paint.colorTable.data());
        for (const bool isNormalized : {false, true}) {
            paint.hasNormalizedFresnel = isNormalized;
            // Normalizing divides each lobe by its F0 of 0.04 and leaves the diffuse share alone,
            // which takes the light's cosine instead.
            const float value = 0.5f / kPi * light.z + 2 * expected / (isNormalized ? 0.04f : 1.0f);
            float color[3];
            // The factor 3 scales the whole sum, so red is 3 * 1 and green 3 * 0.5 times the
            // value.
            evalCpa2Brdf(paint, enterCoat({}, light, view), 3, color, 3u);
            EXPECT_NEAR(color[0], 3 * value, 1e-5f * value);
            EXPECT_NEAR(color[1], 1.5f * value, 1e-5f * value);
            EXPECT_EQ(color[2], 0);
        }
    }
}

TEST(CarPaintBrdf, TakesItsColourByTheAnglesBelowTheCoat)
{
    CarPaintBRDF paint;
    // Divided by pi this becomes 1, and without lobes only the table's colour and the light's
    // cosine remain.
    paint.diffuse = kPi;
    paint.colorTable = {3, 3, 1, 1};
    // Ones count steps of the half vector's angle, tens those of the light's angle from it. A
    // light at 60 and a view at 0 degrees have their half vector at 30, half a step in both: 0.5 +
    // 5 = 5.5.
    for (int i = 0; i < 9; ++i)
        paint.colorTable.data()[i] = static_cast<float>(10 * (i / 3) + i % 3);
    const auto directionAt = [](float degrees) {
        return Vector3{std::sin(degrees * kPi / 180), 0, std::cos(degrees * kPi / 180)};
    };
    // Texels have their middles at 15, 45 and 75 degrees.
    const struct
    {
        const char* name;
        float light, view, expected;
    } cases[] = {
        {"first texel", 0, 0, 0},
        {"half vector at 45 degrees", 45, 45, 1},
        {"between two half vectors", 30, 30, 0.5f},
        {"light 45 degrees from the half vector", 45, -45, 10},
        {"both at 30 degrees", 60, 0, 5.5f},
        {"beyond the last texel's middle", 89, 89, 2},
    };
    // Angles outside the outer middles, such as 0 and 89 degrees, keep the value of the outer
    // texel.
    for (const auto& [name, light, view, expected] : cases) {
        SCOPED_TRACE(name);
        const InnerDirections directions = enterCoat({}, directionAt(light), directionAt(view));
        float color;
        evalCpa2Brdf(paint, directions, 1, &color, 1u);
        EXPECT_NEAR(color / directions.light.z, expected, 2e-5f);
    }
}

TEST(CarPaintBrdf, IsLitAndSeenByTheDirectionsBelowTheCoat)
{
    const auto glass =
        brdf::createClearCoatTransmissionModel(base::TransmissionModelType::RefractiveDirac,
                                               base::TransmissionModelVariant::NoSolidAngleCompression);
    // Snell: sines shrink by the refractive index.
    const InnerDirections inner = enterCoat({kUp, 1.5f, glass.get()}, kRight, kUp);
    EXPECT_NEAR(inner.light.x, 0.4f, 1e-6f);
    EXPECT_NEAR(inner.view.z, 1, 1e-6f);
    // The view stays upright, so the half vector lies halfway down the refracted angle, as far
    // from the normal as from the light.
    EXPECT_NEAR(inner.thetaF, std::asin(0.4f) / 2, 1e-6f);
    EXPECT_NEAR(inner.thetaI, std::asin(0.4f) / 2, 1e-6f);
    // Along the normal, glass lets 0.96 pass each way. The light comes in aslant and loses a
    // little more.
    EXPECT_LT(inner.transmitted, 0.96f * 0.96f);

    // A coat without an effect leaves them alone.
    EXPECT_EQ(enterCoat({kUp, 1.0f, glass.get()}, kRight, kUp).light.x, 0.6f);
    EXPECT_EQ(enterCoat({kUp, 1.0f, glass.get()}, kRight, kUp).transmitted, 1);
}

} // namespace
} // namespace zel::decode::carpaint2
