#include <functional>

#include <gtest/gtest.h>

#include "brdf/brdf_model_factory.h"
#include "fitting/brdf_fitter.h"
#include "fitting/color_fitting_steps.h"
#include "fitting/model_presets.h"
#include "fitting/surface.h"

namespace zel::fitting {
namespace {

using Solver = ColorFitOptions::Solver;

constexpr Xyz kDiffuse{0.3f, 0.2f, 0.05f};
constexpr Xyz kSpecular{0.06f, 0.09f, 0.12f};
constexpr Xyz kGrey{0.09f, 0.09f, 0.09f}; // as bright as the specular colour
constexpr int32_t kSheenPreset = 63;

/// Everything but the colours is as the samples show it.
FittingData makeStart(const brdf::LambertBasedBrdfModel& model)
{
    FittingData data;
    data.lobe = {0.3f};
    data.fresnel = {0.2f};
    if (model.hasSheen())
        data.sheenLobe = {0.4f};
    data.diffuseColor = {0.1f, 0.1f, 0.1f};
    data.specularColor = kGrey;
    data.sheenColor = {0.1f, 0.1f, 0.1f};
    data.diffuseScale = 0.1f;
    data.specularScale = 0.09f;
    return data;
}

struct ModelSurface
{
    const brdf::LambertBasedBrdfModel& model;
    Xyz diffuse = kDiffuse;
    Xyz specular = kSpecular;
    Xyz sheen = {0.2f, 0.15f, 0.1f};

    Xyz reflect(const brdf::Vector3& light, const brdf::Vector3& view) const
    {
        const FittingData data = makeStart(model);
        brdf::TexelParameters texel;
        texel.diffuse = diffuse.data();
        texel.specular = specular.data();
        texel.lobe = data.lobe.data();
        texel.fresnel = data.fresnel.data();
        texel.sheenColor = sheen.data();
        texel.sheenLobe = data.sheenLobe.empty() ? nullptr : data.sheenLobe.data();
        Xyz color;
        model.evaluateBrdfTermsBatch(texel, light, view, color.data(), 3);
        return color;
    }
};

void expectNear(const Xyz& actual, const Xyz& expected, float tolerance)
{
    for (int c = 0; c < 3; ++c)
        EXPECT_NEAR(actual[c], expected[c], tolerance) << c;
}

TEST(ColorFit, FindsTheColoursInEveryWay)
{
    const auto model = brdf::createBrdfModelFromInfo(brdfModelInfoFromPreset(kNormalizedGgxPreset));
    const struct
    {
        const char* name;
        ColorFitOptions options;
        Xyz specular = kSpecular;
    } cases[] = {
        {"least squares", {.solver = Solver::LeastSquares}},
        {"not negative", {.solver = Solver::NonNegative}},
        {"step by step", {.solver = Solver::Refinement}},
        {"from steep views", {.viewAngleThreshold = 50}},
        {"with the samples of brightness", {.useIntegralSamples = true}},
        {"trusting what the brightness fits", {.integralConfidence = true}},
        {"from samples that agree", {.useRansac = true}},
        {"with the same mean", {.keepMeanSpecular = true}},
        {"a grey highlight", {.hasSharedSpecular = true}, kGrey},
        {"a grey highlight, step by step", {.hasSharedSpecular = true, .solver = Solver::Refinement}, kGrey},
        {"a grey highlight with the same mean", {.keepMeanSpecular = true, .hasSharedSpecular = true}, kGrey},
        {"the diffuse colour alone", {.fixSpecular = true}, kGrey},
    };
    for (const auto& [name, options, specular] : cases) {
        SCOPED_TRACE(name);
        BrdfInputSamples samples;
        samples.buildSpectralTuples(measure(ModelSurface{*model, kDiffuse, specular}, 75));
        FittingData data = makeStart(*model);
        ColorFittingStep step(*model, options);
        EXPECT_LT(step.execute(samples, data), 1e-3f);
        expectNear(data.diffuseColor, kDiffuse, 2e-3f);
        expectNear(data.specularColor, specular, 2e-3f);
        EXPECT_EQ(step.report().namedValues.contains("ransac-success"), options.useRansac);
    }

    // Known diffuse colours stay.
    BrdfInputSamples samples;
    samples.buildSpectralTuples(measure(ModelSurface{*model}, 75));
    FittingData data = makeStart(*model);
    data.diffuseColor = kDiffuse;
    ColorFittingStep(*model, {.fixDiffuse = true}).execute(samples, data);
    EXPECT_EQ(data.diffuseColor, kDiffuse);
    expectNear(data.specularColor, kSpecular, 2e-3f);
}

TEST(ColorFit, KeepsColoursThatTheSamplesDoNotTell)
{
    const auto model = brdf::createBrdfModelFromInfo(brdfModelInfoFromPreset(kNormalizedGgxPreset));
    BrdfSampleTuples three = measure(ModelSurface{*model}, 75);
    three.resize(3);
    BrdfInputSamples samples;
    samples.buildSpectralTuples(three);
    FittingData data = makeStart(*model);
    ColorFittingStep(*model).execute(samples, data);
    EXPECT_EQ(data.specularColor, kGrey);
    EXPECT_EQ(data.diffuseColor, makeStart(*model).diffuseColor);
    // Step by step, a single sample moves them.
    three.resize(1);
    samples.buildSpectralTuples(three);
    EXPECT_LT(ColorFittingStep(*model, {.solver = Solver::Refinement}).execute(samples, data), 0.01f);
}

TEST(ColorFit, AddsASheenStepByStepOnly)
{
    const auto model = brdf::createBrdfModelFromInfo(brdfModelInfoFromPreset(kSheenPreset));
    const ModelSurface cloth{*model};
    BrdfInputSamples samples;
    samples.buildSpectralTuples(measure(cloth, 75));
    FittingData data = makeStart(*model);
    EXPECT_THROW(ColorFittingStep(*model).execute(samples, data), std::runtime_error);
    ColorFittingStep(*model, {.solver = Solver::Refinement}).execute(samples, data);
    expectNear(data.diffuseColor, kDiffuse, 0.01f);
    expectNear(data.specularColor, kSpecular, 0.01f);
    expectNear(data.sheenColor, cloth.sheen, 0.01f);
}

TEST(SimpleSingleBrdfFitter, LetsNoF0LimitAHighlightWithoutAFresnelFactor)
{
    constexpr int32_t kWardPreset = 6;
    constexpr Xyz kBright{0.5f, 0.6f, 0.7f};

    const auto model = brdf::createBrdfModelFromInfo(brdfModelInfoFromPreset(kWardPreset));
    BrdfInputSamples samples;
    samples.buildSpectralTuples(measure(ModelSurface{*model, kDiffuse, kBright}, 75));
    FittingData data = makeStart(*model);
    SimpleSingleBrdfFitter(*model).fit(samples, data);
    expectNear(data.diffuseColor, kDiffuse, 2e-3f);
    expectNear(data.specularColor, kBright, 2e-3f);
}

TEST(BrdfTerms, LobesAddUpToTheWholeSpecularTerm)
{
    brdf::BrdfModelInfo info = brdfModelInfoFromPreset(kGgxPreset);
    info.numLobes = 2;
    const auto model = brdf::createBrdfModelFromInfo(info);
    FittingData data;
    data.lobe = {0.2f, 0.75f, 0.5f, 0.25f};
    data.fresnel = {0.2f};
    const BrdfSampleRecord sample{.view = brdf::direction(20),
                                  .lights = {{brdf::direction(30), 0.5f}, {brdf::direction(10), 2.0f}}};
    const PackedSamples packed(*model, {sample}, data);
    const BrdfTerms terms = computeBrdfTerms(*model, packed[0], data);
    const std::vector<float> lobes = computeLobeTerms(*model, packed[0], data);
    ASSERT_EQ(lobes.size(), 3);
    EXPECT_NEAR(lobes[0], terms.diffuse, 1e-6f);
    EXPECT_NEAR(0.75f * lobes[1] + 0.25f * lobes[2], terms.specular, 1e-5f);
}

} // namespace
} // namespace zel::fitting
