/*
 * Checks the GGX model against its closed formula and against properties that hold for any
 * roughness: exchange of light and view, facets that cover the surface once, and energy that is
 * neither lost nor gained. Most tests run over lobeForms(), so that separable and
 * height-correlated shadowing, with and without anisotropy, answer to the same expectations. The
 * last two integrate what models with energy compensation reflect over the hemisphere, once with a
 * sheen on top.
 */
#include "brdf/ggx_model.h"

#include <string>

#include <gtest/gtest.h>

#include "directions.h"

namespace zel::brdf {
namespace {

using base::EnergyCompensationVariant;

const Vector3 kUp = direction(0);

/// The single-lobe models that differ in their lobe.
std::vector<std::pair<std::string, GgxOptions>> lobeForms()
{
    // Tests that loop over these pass two roughnesses to every form. The isotropic ones use the
    // first, as TheDirectionalTermGrowsFromTheNormalToTheHorizon shows where the two differ.
    return {{"separable", {}},
            {"separable, anisotropic", {.isAnisotropic = true}},
            {"height-correlated", {.isHeightCorrelated = true}},
            {"height-correlated, anisotropic", {.isAnisotropic = true, .isHeightCorrelated = true}}};
}

TEST(GgxModel, ReflectsWhatTheFormulaSays)
{
    // alpha 0.5. Along the normal D = 1 / (pi alpha^2) and G = 1, over 4. At 45 degrees, mirrored, D stays,
    // and with r = sqrt(cos^2 + alpha^2 sin^2) G1 = 2 cos / (cos + r), or both together G = cos / r.
    const float alpha[] = {0.5f, 0.5f};
    const double d = 4.0 / std::numbers::pi;
    const double c = std::sqrt(0.5);
    // r is 0.79, so G1 is 0.944. Separable shadowing is its square, 0.892, and the
    // height-correlated one is 0.707 / 0.79 = 0.894. The two differ by far more than the
    // tolerance, so neither form can pass for the other.
    const double r = std::sqrt(0.5 + 0.25 * 0.5);
    const double g1 = 2.0 * c / (c + r);
    for (const auto& [name, options] : lobeForms()) {
        const auto model = makeGgxModel(options);
        const double g = options.isHeightCorrelated ? c / r : g1 * g1;
        EXPECT_NEAR(evaluate(*model, kUp, kUp, 0, 1, alpha), d / 4.0, 1e-5) << name;
        // One cosine is left in the divisor because the reflectance already includes that of the
        // light, which cancels the other.
        EXPECT_NEAR(evaluate(*model, direction(45), direction(45, 180), 0, 1, alpha), d * g / (4.0 * c), 1e-5)
            << name;
        // Diffuse alone: 1 / pi times the light's cosine of 0.5.
        EXPECT_NEAR(evaluate(*model, direction(60), kUp, 1, 0, alpha), 0.5 / std::numbers::pi, 1e-5) << name;
    }
}

TEST(GgxModel, NarrowLobesKeepTheirShape)
{
    // D / (4 cos view) for a half vector at this angle; facets this smooth hide nothing of each other.
    const float alpha[] = {0.003f, 0.003f};
    const double a2 = 0.003 * 0.003;
    for (const auto& [name, options] : lobeForms())
        for (double view : {0.0, 40.0})
            for (double half : {0.02, 0.1, 0.2}) {
                // The sine is used because 1 - cos^2 is too coarse in float. At 0.02 degrees t is
                // 9.1e-6, and one float step below 1, 6e-8, is 0.7 percent of that. Squaring t
                // makes it 1.3 percent, beyond the 0.2 percent allowed below, so the model cannot
                // take that way either.
                const double sine = std::sin(half * std::numbers::pi / 180.0);
                const double t = a2 + (1.0 - a2) * sine * sine;
                const double d = a2 / (std::numbers::pi * t * t);
                // The view leans the other way by its angle, so the half vector lies at half the
                // difference: (40.04 - 40) / 2 = 0.02 degrees.
                const float value = evaluate(*makeGgxModel(options), direction(view + 2.0 * half),
                                             direction(view, 180.0), 0, 1, alpha);
                // A ratio, because the values range over orders of magnitude and peak near 1 / (pi
                // * 9e-6) = 35000.
                EXPECT_NEAR(value / (d / (4.0 * std::cos(view * std::numbers::pi / 180.0))), 1.0, 2e-3)
                    << name << ", view at " << view << ", half vector at " << half;
            }
}

TEST(GgxModel, LightAndViewMayChangePlaces)
{
    const float alpha[] = {0.2f, 0.5f};
    const Vector3 light = direction(35, 20);
    const Vector3 view = direction(65, 130);
    for (const auto& [name, options] : lobeForms()) {
        const auto model = makeGgxModel(options);
        // Dividing by the cosine of the incoming direction leaves the part that has to be
        // symmetric. Unequal roughnesses and a rotation make sure that the tangent frame takes
        // part.
        const float there = evaluate(*model, light, view, 0, 1, alpha, 0.04f, 0.3f) / light.z;
        const float back = evaluate(*model, view, light, 0, 1, alpha, 0.04f, 0.3f) / view.z;
        EXPECT_NEAR(there / back, 1.0f, 1e-5f) << name;
    }
}

TEST(GgxModel, FacetsCoverTheSurfaceOnce)
{
    // With light = view = h the lobe over its geometry term is D(h) * cos, whose integral is 1.
    const float alpha[] = {0.2f, 0.4f};
    for (const auto& [name, options] : lobeForms()) {
        const auto model = makeGgxModel(options);
        const double area = integrateHemisphere(200, [&](const Vector3& h) {
            // The rotation only turns the lobe around the normal, so it cannot change the
            // integral.
            const DirectionPair pair = model->makeDirectionPair(kUp, 0.4f, h, h);
            return model->evaluateNormalizedSpecularLobe(pair, alpha) /
                   model->evaluateGeometryTerm(pair, alpha);
        });
        EXPECT_NEAR(area, 1.0, 2e-3) << name;
    }
}

TEST(GgxModel, EqualRoughnessesAreAnIsotropicLobeAndEqualLobesAreOne)
{
    const float alpha = 0.3f;
    const float two[] = {0.3f, 0.3f};
    // A lobe's weight follows its roughnesses: one roughness and a weight, or two and a weight.
    // The weights 0.25 and 0.75 add up to 1, so two equal lobes have to give the single one.
    const float twoLobes[] = {0.3f, 0.25f, 0.3f, 0.75f};
    const float twoAnisotropicLobes[] = {0.3f, 0.3f, 0.25f, 0.3f, 0.3f, 0.75f};
    const Vector3 light = direction(30, 10);
    const Vector3 view = direction(50, 200);
    const float expected = evaluate(*makeGgxModel({}), light, view, 0.2f, 1, &alpha, 0.04f);
    // The rotation of 0.7 must have no effect where both roughnesses are equal.
    EXPECT_NEAR(evaluate(*makeGgxModel({.isAnisotropic = true}), light, view, 0.2f, 1, two, 0.04f, 0.7f),
                expected, 1e-5f);
    EXPECT_NEAR(evaluate(*makeGgxModel({.numLobes = 2}), light, view, 0.2f, 1, twoLobes, 0.04f), expected,
                1e-5f);
    EXPECT_NEAR(evaluate(*makeGgxModel({.isAnisotropic = true, .numLobes = 2}), light, view, 0.2f, 1,
                         twoAnisotropicLobes, 0.04f),
                expected, 1e-5f);
}

TEST(GgxModel, APositiveRotationTurnsTheFirstAxisTowardsMinusY)
{
    const auto model = makeGgxModel({.isAnisotropic = true});
    // The roughnesses have to differ, or a rotation to the wrong side would go unnoticed.
    const float alpha[] = {0.1f, 0.5f};
    const float turn = static_cast<float>(std::numbers::pi / 6.0);
    // A turn by 30 degrees takes the first axis from azimuth 0 to -30 and the second from 90 to
    // 60. Light and view coincide, so the half vector lies on the axis under test.
    const Vector3 alongFirst = direction(15, -30);
    const Vector3 alongSecond = direction(15, 60);
    EXPECT_NEAR(evaluate(*model, alongFirst, alongFirst, 0, 1, alpha, 1, turn),
                evaluate(*model, direction(15, 0), direction(15, 0), 0, 1, alpha), 1e-5f);
    EXPECT_NEAR(evaluate(*model, alongSecond, alongSecond, 0, 1, alpha, 1, turn),
                evaluate(*model, direction(15, 90), direction(15, 90), 0, 1, alpha), 1e-5f);
}

TEST(GgxModel, NothingIsReflectedBelowTheHorizonOrByALobeWithoutWidth)
{
    const float alpha[] = {0.3f, 0.3f};
    const float none[] = {0.0f, 0.0f};
    for (const auto& [name, options] : lobeForms()) {
        const auto model = makeGgxModel(options);
        // The diffuse part is on here, so it has to vanish as well when the light is below the
        // horizon.
        EXPECT_EQ(evaluate(*model, direction(95), direction(40), 1, 1, alpha), 0.0f) << name;
        EXPECT_EQ(evaluate(*model, direction(40), direction(95), 0, 1, alpha), 0.0f) << name;
        // A roughness of 0 would divide by zero in D along the normal. The result has to be
        // exactly 0, not infinite or undefined.
        EXPECT_EQ(evaluate(*model, kUp, kUp, 0, 1, none), 0.0f) << name;
    }
}

TEST(GgxModel, TheDirectionalTermGrowsFromTheNormalToTheHorizon)
{
    // At 45 degrees: (sin 33.75 / sin 67.5)^(2 + 40 (0.4 - alpha)^2), with the alpha along the direction.
    const float alpha[] = {0.2f, 0.4f};
    // The angle is scaled by 0.75, so 45 degrees becomes 33.75 and the horizon 67.5. The ratio is
    // 0.60.
    const double ratio = std::sin(0.1875 * std::numbers::pi) / std::sin(0.375 * std::numbers::pi);
    for (const auto& [name, options] : lobeForms()) {
        const auto model = makeGgxModel(options);
        EXPECT_EQ(model->evaluateDirectionalTerm(0, alpha, kUp), 0.0f) << name;
        EXPECT_NEAR(model->evaluateDirectionalTerm(0, alpha, direction(90)), 1.0f, 1e-5f) << name;
        EXPECT_NEAR(model->evaluateDirectionalTerm(0, alpha, direction(45)), std::pow(ratio, 3.6), 1e-5)
            << name;
        // Along y an anisotropic lobe has alpha 0.4, which leaves the exponent 2. An isotropic one
        // keeps alpha 0.2 and 2 + 40 * 0.2^2 = 3.6.
        EXPECT_NEAR(model->evaluateDirectionalTerm(0, alpha, direction(45, 90)),
                    std::pow(ratio, options.isAnisotropic ? 2.0 : 3.6), 1e-5)
            << name;
    }
}

TEST(GgxModel, EnergyPreservingModelsReflectAllLightThatMirrorsReceive)
{
    const auto model = makeGgxModel({.isHeightCorrelated = true,
                                     .fresnel = FresnelForm::SchlickColored,
                                     .compensation = EnergyCompensationVariant::KullaConty2017});
    for (float alpha : {0.1f, 0.3f, 0.6f, 1.0f})
        for (double theta : {0.0, 1.0, 30.0, 60.0, 75.0}) {
            const double reflected = integrateHemisphere(200, [&](const Vector3& light) {
                // With a specular colour and a Fresnel parameter of 1 nothing is absorbed, so what
                // a single bounce loses at high roughness has to come back through the
                // compensation.
                return evaluate(*model, light, direction(theta), 0, 1, &alpha);
            });
            EXPECT_GT(reflected, 0.98) << "alpha " << alpha << ", view at " << theta;
            EXPECT_LT(reflected, 1.01) << "alpha " << alpha << ", view at " << theta;
        }
}

TEST(GgxModel, AWhiteSheenTakesItsLightFromTheLayersBelow)
{
    const auto model = makeGgxModel({.isHeightCorrelated = true,
                                     .fresnel = FresnelForm::SchlickColored,
                                     .compensation = EnergyCompensationVariant::KullaConty2017,
                                     .hasSheen = true});
    const float white = 1.0f;
    const float black = 0.0f;
    const float alpha = 0.4f;
    for (float roughness : {0.1f, 0.3f, 1.0f})
        for (double theta : {1.0, 45.0, 75.0}) {
            // Filled by hand because evaluate() has no sheen. The texel holds pointers, so the
            // values above have to outlive the calls.
            TexelParameters texel;
            texel.diffuse = &black;
            texel.specular = texel.sheenColor = &white;
            texel.lobe = &alpha;
            texel.sheenLobe = &roughness;
            const double reflected = integrateHemisphere(150, [&](const Vector3& light) {
                float out;
                model->evaluateBrdfTermsBatch(texel, light, direction(theta), &out, 1);
                return out;
            });
            EXPECT_GT(reflected, 0.88) << "sheen " << roughness << ", view at " << theta;
            // A sheen merely added to a white mirror would push the sum well above 1. Staying
            // below 1.02 shows that the layers beneath are dimmed by what it takes.
            EXPECT_LT(reflected, 1.02) << "sheen " << roughness << ", view at " << theta;
        }
}

} // namespace
} // namespace zel::brdf
