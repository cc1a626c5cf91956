/*
 * Checks the Cook-Torrance model against values worked out by hand: what it reflects without
 * anisotropy, the refusal to evaluate with it, the range of the slope and the start value of the
 * Fresnel parameter. The tests make their own models, so no state carries over from one to the
 * next. Reflectances go through evaluate(), which packs one channel into a texel and returns what
 * the batch call writes.
 */
#include "brdf/cook_torrance_model.h"

#include <gtest/gtest.h>

#include "directions.h"

namespace zel::brdf {
namespace {

TEST(CookTorranceModel, ReflectsWhatItsFormulaSays)
{
    // Slope 0.5: 4 exp(-4 tan^2) / (pi cos^4) over the view's cosine, of which grooves hide the part beyond
    // 2 cos(half) min(cos light, cos view) / cos(view, half).
    const double c = std::cos(80 * std::numbers::pi / 180);
    // With the light at 80 degrees and the view at 0, the half vector stands at 40.
    const double h = std::cos(40 * std::numbers::pi / 180);
    const double facets = 4 * std::exp(-4 * (1 / (h * h) - 1)) / (std::numbers::pi * std::pow(h, 4));
    const float m = 0.5f;
    const auto model = makeCookTorranceModel(false, FresnelForm::LimitedSchlick);
    const auto reflect = [&](const Vector3& light, const Vector3& view) {
        return evaluate(*model, light, view, 0, 1, &m);
    };
    EXPECT_NEAR(reflect(direction(0), direction(0)), 4 / std::numbers::pi, 1e-5);
    // The half vector is the normal again, so dividing by the view's cosine of 0.5 doubles 4 / pi.
    // The groove bound is 2 * 1 * 0.5 / 0.5 = 2, above 1, and hides nothing.
    EXPECT_NEAR(reflect(direction(60), direction(60, 180)), 8 / std::numbers::pi, 1e-5);
    // Here the bound is 2 cos 80 = 0.35, so grooves hide about two thirds of the lobe.
    EXPECT_NEAR(reflect(direction(80), direction(0)), facets * 2 * c, 1e-5);

    const auto glass = makeCookTorranceModel(false, FresnelForm::Dielectric);
    // An index of 1.5 reflects ((1.5 - 1) / (1.5 + 1))^2 = 0.04 along the normal.
    EXPECT_NEAR(evaluate(*glass, direction(0), direction(0), 0, 1, &m, 1.5f), 0.04 * 4 / std::numbers::pi,
                1e-5);
    // The factor alone, whatever the colour.
    const float ior = 1.5f;
    EXPECT_NEAR(glass->evaluateFresnel(1.0f, 0.3f, &ior), 0.04f, 1e-6f);
}

TEST(CookTorranceModel, AnisotropicModelsHoldParametersButThrowWhenEvaluated)
{
    const auto model = makeCookTorranceModel(true, FresnelForm::LimitedSchlick);
    float lobe[] = {0.31f, 0.3f};
    float rotation = 0.0f;
    model->canonicalizeLobeParameters(lobe, rotation);
    // The smaller value has to come first, so the two change places.
    EXPECT_EQ(lobe[0], 0.3f);
    EXPECT_EQ(lobe[1], 0.31f);
    EXPECT_THROW(evaluate(*model, direction(0), direction(0), 0, 1, lobe), std::runtime_error);
}

TEST(CookTorranceModel, ParametersHaveRangesOfTheirOwn)
{
    const auto model = makeCookTorranceModel(false, FresnelForm::LimitedSchlick);
    float m = 0.0f;
    model->getDefaultLobeParameters(&m);
    EXPECT_FLOAT_EQ(m, 0.35f);
    const float variable = 0.0f;
    // A variable of 0 stands for a slope of 0.7, not for the default that m held before.
    model->restoreSpecularParametersFromBoundedOptimization(&variable, &m, 1);
    EXPECT_FLOAT_EQ(m, 0.7f);
    for (float slope : {0.1f, 0.5f, 0.7f})
        EXPECT_NEAR(model->equivalentRoughnessToAlpha(model->getEquivalentRoughness(&slope)), slope, 1e-6f);
}

TEST(CookTorranceModel, UsersMaySetTheFresnelParameterThatFitsStartFrom)
{
    const struct
    {
        const char* name;
        FresnelForm form;
        float initial, relative, set, kept;
        // Null where the value is kept as given and nothing may be printed.
        const char* warning;
    } cases[] = {
        {"dielectric", FresnelForm::Dielectric, 1.4f, 1.4f, 9.0f, 5.0f, "[1,5]"},
        {"Schlick", FresnelForm::LimitedSchlick, 0.03f, 0.03f, 0.01f, 0.015f, "[0.015,1]"},
        {"normalised", FresnelForm::LimitedSchlickNormalized, 0.03f, 1.0f, 0.5f, 0.5f, nullptr},
    };
    for (const auto& c : cases) {
        const auto model = makeCookTorranceModel(false, c.form);
        EXPECT_EQ(model->getInitialFresnel(1), c.initial) << c.name;
        EXPECT_EQ(model->getInitialFresnel(2), c.relative) << c.name;
        // Capturing has to start before the call that may print the warning.
        testing::internal::CaptureStdout();
        model->setFresnelValue(c.set);
        EXPECT_EQ(testing::internal::GetCapturedStdout(),
                  c.warning ? std::string("Warning: Initial user F0 value clamped to ") + c.warning + ".\n"
                            : "")
            << c.name;
        EXPECT_EQ(model->getInitialFresnel(1), c.kept) << c.name;
        // The user's value answers the query with 1, while the query with 0 still gives the
        // model's own start value.
        EXPECT_EQ(model->getInitialFresnel(0), c.initial) << c.name;
    }
}

} // namespace
} // namespace zel::brdf
