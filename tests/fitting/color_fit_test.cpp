/*
 * Checks the steps that fit a BRDF model to samples, and the fitter that combines them, by
 * recovering known parameters. ModelSurface evaluates the same model that is fitted, so an exact
 * solution exists and tolerances can be tight. The usual path is measure, then
 * buildSpectralTuples, then a step that changes a FittingData in place, then a comparison with the
 * truth. makeStart supplies the lobe and Fresnel values for both the surface and the starting
 * point, so a test has to disturb a value itself if it wants to see it fitted.
 */
#include <functional>

#include <gtest/gtest.h>

#include "brdf/brdf_model_factory.h"
#include "fitting/brdf_fitter.h"
#include "fitting/color_fitting_steps.h"
#include "fitting/delta_e_metric.h"
#include "fitting/model_presets.h"
#include "fitting/surface.h"

namespace zel::fitting {
namespace {

using Solver = ColorFitOptions::Solver;

using Color = std::vector<float>;

const Color kDiffuse{0.3f, 0.2f, 0.05f};
// The mean is (0.06 + 0.09 + 0.12) / 3 = 0.09, the value makeStart gives to each specular channel.
// The cases that keep the mean rely on this: from another start they could not reach this colour.
const Color kSpecular{0.06f, 0.09f, 0.12f};
const Color kGrey{0.09f, 0.09f, 0.09f}; // as bright as the specular colour
constexpr int32_t kSheenPreset = 63;

/// Everything but the colours is as the samples show it.
FittingData makeStart(const brdf::LambertBasedBrdfModel& model, size_t numChannels = 3)
{
    // The shape parameters are the true ones, because ModelSurface::reflect takes them from here
    // as well. The colours and scales are mere starting values.
    FittingData data;
    data.lobe = {0.3f};
    data.fresnel = {0.2f};
    if (model.hasSheen())
        data.sheenLobe = {0.4f};
    data.diffuseColor.assign(numChannels, 0.1f);
    data.specularColor.assign(numChannels, 0.09f);
    data.sheenColor.assign(numChannels, 0.1f);
    data.diffuseScale = 0.1f;
    data.specularScale = 0.09f;
    return data;
}

struct ModelSurface
{
    // A reference, so the model has to outlive the surface. The colours are the surface's own
    // copies.
    const brdf::LambertBasedBrdfModel& model;
    Color diffuse = kDiffuse;
    Color specular = kSpecular;
    Color sheen = {0.2f, 0.15f, 0.1f};

    Color reflect(const brdf::Vector3& light, const brdf::Vector3& view) const
    {
        // The texel gets pointers into the vectors of data, which therefore has to live until the
        // evaluation is done.
        const FittingData data = makeStart(model);
        brdf::TexelParameters texel;
        texel.diffuse = diffuse.data();
        texel.specular = specular.data();
        texel.lobe = data.lobe.data();
        texel.fresnel = data.fresnel.data();
        texel.sheenColor = sheen.data();
        // Models without a sheen leave the vector empty and get a null pointer instead.
        texel.sheenLobe = data.sheenLobe.empty() ? nullptr : data.sheenLobe.data();
        // The diffuse colour sets the number of channels; the specular and sheen colours need as
        // many, since the evaluation is asked for this many.
        Color color(diffuse.size());
        model.evaluateBrdfTermsBatch(texel, light, view, color.data(), color.size());
        return color;
    }
};

void expectNear(const Color& actual, const Color& expected, float tolerance)
{
    // A fatal failure leaves this helper only, not the test that called it. It keeps the loop from
    // reading past the end of a shorter colour.
    ASSERT_EQ(actual.size(), expected.size());
    for (size_t c = 0; c < expected.size(); ++c)
        EXPECT_NEAR(actual[c], expected[c], tolerance) << c;
}

TEST(ColorFit, FindsTheColoursInEveryWay)
{
    DeltaEMetric metric;
    const auto model = makeModelFromPreset(kNormalizedGgxPreset);
    const struct
    {
        const char* name;
        ColorFitOptions options;
        // Cases with a shared or fixed specular colour need grey: one value for all channels
        // cannot give kSpecular, and a fixed colour stays at the 0.09 of makeStart, which is
        // kGrey.
        Color specular = kSpecular;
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
        // The surface gets the specular colour of the case, so the samples can be matched under
        // its options.
        samples.buildSpectralTuples(measure(ModelSurface{*model, kDiffuse, specular}, 75));
        FittingData data = makeStart(*model);
        ColorFittingStep step(*model, metric, options);
        EXPECT_LT(step.execute(samples, data), 1e-3f);
        expectNear(data.diffuseColor, kDiffuse, 2e-3f);
        expectNear(data.specularColor, specular, 2e-3f);
        // The report has this entry exactly when RANSAC was asked for.
        EXPECT_EQ(step.report().namedValues.contains("ransac-success"), options.useRansac);
    }

    // Known diffuse colours stay.
    BrdfInputSamples samples;
    samples.buildSpectralTuples(measure(ModelSurface{*model}, 75));
    FittingData data = makeStart(*model);
    // The true colour is put in beforehand. It has to come back bit for bit, hence the exact
    // comparison, while the specular colour is still solved for.
    data.diffuseColor = kDiffuse;
    ColorFittingStep(*model, metric, {.fixDiffuse = true}).execute(samples, data);
    EXPECT_EQ(data.diffuseColor, kDiffuse);
    expectNear(data.specularColor, kSpecular, 2e-3f);
}

TEST(ColorFit, KeepsColoursThatTheSamplesDoNotTell)
{
    DeltaEMetric metric;
    const auto model = makeModelFromPreset(kNormalizedGgxPreset);
    BrdfSampleTuples three = measure(ModelSurface{*model}, 75);
    // Too few samples for the default solver, which then leaves both colours exactly as they were
    // instead of failing. kGrey is what makeStart put into the specular colour.
    three.resize(3);
    BrdfInputSamples samples;
    samples.buildSpectralTuples(three);
    FittingData data = makeStart(*model);
    ColorFittingStep(*model, metric).execute(samples, data);
    EXPECT_EQ(data.specularColor, kGrey);
    EXPECT_EQ(data.diffuseColor, makeStart(*model).diffuseColor);
    // Step by step, a single sample moves them.
    three.resize(1);
    samples.buildSpectralTuples(three);
    // One sample gives one equation per channel for two unknowns, the diffuse and the specular
    // value. Many pairs of colours fit it, so the remaining error is checked and not the colours.
    EXPECT_LT(ColorFittingStep(*model, metric, {.solver = Solver::Refinement}).execute(samples, data), 0.01f);
}

TEST(ColorFit, AddsASheenStepByStepOnly)
{
    DeltaEMetric metric;
    const auto model = makeModelFromPreset(kSheenPreset);
    // Its sheen is 0.2, 0.15 and 0.1, while the fit begins at 0.1 in each channel.
    const ModelSurface cloth{*model};
    BrdfInputSamples samples;
    samples.buildSpectralTuples(measure(cloth, 75));
    FittingData data = makeStart(*model);
    // The default solver rejects a model with a sheen by throwing. The refinement then goes on
    // with the same data object.
    EXPECT_THROW(ColorFittingStep(*model, metric).execute(samples, data), std::runtime_error);
    ColorFittingStep(*model, metric, {.solver = Solver::Refinement}).execute(samples, data);
    expectNear(data.diffuseColor, kDiffuse, 0.01f);
    expectNear(data.specularColor, kSpecular, 0.01f);
    expectNear(data.sheenColor, cloth.sheen, 0.01f);
}

/// For spectra: compares each channel by its value.
struct PlainMetric final : FitMetric
{
    float computeChannelResidual(const MetricSample& sample, size_t channel, float value) const override
    {
        // The full weight scales the residual, while the linear equation below carries its square
        // root. With a weight of 4, a channel of 0.3 and a value of 0.5, the residual is 4 * 0.2 =
        // 0.8, and the sides of the linear equation are 2 * 0.5 and 2 * 0.3.
        return sample.weight * (value - sample.channels[channel]);
    }
    float linearScale(const MetricSample& sample, size_t) const override { return std::sqrt(sample.weight); }
    float linearTarget(const MetricSample& sample, size_t channel) const override
    {
        // linearScale times the value equals this target exactly when the value is that of the
        // sample.
        return std::sqrt(sample.weight) * sample.channels[channel];
    }
};

TEST(SimpleSingleBrdfFitter, FindsMaterialsWithAnyNumberOfChannels)
{
    const auto model = makeModelFromPreset(kNormalizedGgxPreset);
    DeltaEMetric perceived;
    PlainMetric plain;
    // The pairs hold references, so the metrics have to be declared before them. The 31 channels
    // go with the plain metric, because DeltaEMetric does not take whole colours of that size.
    const std::pair<size_t, FitMetric&> cases[] = {{1, perceived}, {1, plain}, {3, perceived}, {31, plain}};
    for (const auto& [numChannels, metric] : cases) {
        SCOPED_TRACE(numChannels);
        ModelSurface surface{*model, Color(numChannels), Color(numChannels), Color(numChannels)};
        for (size_t c = 0; c < numChannels; ++c) {
            // Diffuse and specular values move in opposite directions, so mixed-up channels or
            // terms would show. Channel 0 has sin(0) = 0 and gets 0.3 and 0.1; the values stay
            // within 0.1 to 0.5 and 0.05 to 0.15.
            const float wave = std::sin(0.3f * static_cast<float>(c));
            surface.diffuse[c] = 0.3f + 0.2f * wave;
            surface.specular[c] = 0.1f - 0.05f * wave;
        }
        BrdfInputSamples samples;
        samples.buildSpectralTuples(measure(surface, 75));
        FittingData data = makeStart(*model, numChannels);
        // The samples were made with a lobe of 0.3, so the fitter has to find its way back from
        // 0.4, which the last check of the loop confirms.
        data.lobe = {0.4f};
        SimpleSingleBrdfFitter(*model, metric).fit(samples, data);
        expectNear(data.diffuseColor, surface.diffuse, 3e-3f);
        expectNear(data.specularColor, surface.specular, 3e-3f);
        EXPECT_NEAR(data.lobe[0], makeStart(*model).lobe[0], 3e-3f);
    }
}

TEST(SimpleSingleBrdfFitter, LetsNoF0LimitAHighlightWithoutAFresnelFactor)
{
    DeltaEMetric metric;
    constexpr int32_t kWardPreset = 6;
    // Far above the 0.09 at which the specular colour starts, so a bound on the highlight would
    // show as a colour that stops short.
    const Color bright{0.5f, 0.6f, 0.7f};

    const auto model = makeModelFromPreset(kWardPreset);
    BrdfInputSamples samples;
    samples.buildSpectralTuples(measure(ModelSurface{*model, kDiffuse, bright}, 75));
    FittingData data = makeStart(*model);
    SimpleSingleBrdfFitter(*model, metric).fit(samples, data);
    expectNear(data.diffuseColor, kDiffuse, 2e-3f);
    expectNear(data.specularColor, bright, 2e-3f);
}

TEST(SimpleSingleBrdfFitter, NamesItsSteps)
{
    constexpr int32_t kWardPreset = 6;

    DeltaEMetric metric;
    for (const int32_t preset : {kNormalizedGgxPreset, kWardPreset}) {
        const auto model = makeModelFromPreset(preset);
        const SimpleSingleBrdfFitter fitter(*model, metric);
        const auto& steps = fitter.namedSteps();
        // The map has the same four names for both presets. A step that does not apply is present
        // as a null pointer, so callers have to test the pointer and not the name.
        EXPECT_EQ(steps.size(), 4);
        EXPECT_FALSE(steps.at("roughness sampling"));
        EXPECT_TRUE(
            std::dynamic_pointer_cast<NonlinearSpecularLobeFitStep>(steps.at("specular lobe fitting")));
        EXPECT_TRUE(std::dynamic_pointer_cast<ColorFittingStep>(steps.at("color fitting")));
        const auto& fresnel = steps.at("fresnel fitting");
        ASSERT_EQ(fresnel != nullptr, model->hasFresnel());
        // When there is no Fresnel step, the first half of the condition keeps the null pointer
        // from being used.
        EXPECT_TRUE(!fresnel || fresnel->isMarked());
    }
}

TEST(SpecularLobeFit, FitsWhatTheOptionsAskFor)
{
    const auto model = makeModelFromPreset(kGgxPreset);
    // The samples are grey, so the scales that this step fits can be compared with the first
    // channel of each colour.
    const FittingData truth = makeStart(*model);
    const Color black{0, 0, 0}, bright{0.8f, 0.8f, 0.8f};
    const struct
    {
        const char* name;
        SpecularLobeFitOptions options;
        Color diffuse;
        // A start value differs from the truth, 0.3 for roughness and 0.2 for F0, only where the
        // options let the step fit it. A wrong value that is held fixed could not be corrected.
        float startRoughness, startF0;
    } cases[] = {
        {"the lobe", {}, kGrey, 0.45f, 0.2f},
        {"the scales", {.fitLobe = false}, kGrey, 0.3f, 0.2f},
        {"F0", {.fitLobe = false, .fitFresnel = true}, kGrey, 0.3f, 0.4f},
        {"lobe and F0", {.fitFresnel = true}, kGrey, 0.45f, 0.4f},
        {"no diffuse part", {.singleScale = true}, black, 0.45f, 0.2f},
    };
    for (const auto& [name, options, diffuse, startRoughness, startF0] : cases) {
        SCOPED_TRACE(name);
        BrdfInputSamples samples;
        samples.buildSpectralTuples(measure(ModelSurface{*model, diffuse, bright}, 75));
        FittingData data = truth;
        data.lobe = {startRoughness};
        data.fresnel = {startF0};
        // The truth is 0.8, so the specular scale has to move in each case. The diffuse scale
        // starts at 0.1, which means that singleScale has to bring it to 0 for the black surface.
        data.specularScale = 0.5f;
        DeltaEMetric metric;
        NonlinearSpecularLobeFitStep step(*model, metric, options);
        step.execute(samples, data);
        // The first run still improves the fit, so it must not ask for a stop.
        EXPECT_FALSE(step.breakIteration());
        EXPECT_NEAR(data.diffuseScale, diffuse[0], 2e-3f);
        EXPECT_NEAR(data.specularScale, bright[0], 0.02f);
        EXPECT_NEAR(data.lobe[0], truth.lobe[0], 2e-3f);
        EXPECT_NEAR(data.fresnel[0], truth.fresnel[0], 5e-3f);
        // Further runs start from a solved state. Within at most five of them the step has to
        // report that iterating is over.
        for (int i = 0; i < 5 && !step.breakIteration(); ++i)
            step.execute(samples, data);
        EXPECT_TRUE(step.breakIteration()); // there is nothing left to improve but rounding
    }
}

TEST(FresnelFit, HoldsWhatItsFitterShares)
{
    const auto model = makeModelFromPreset(kGgxPreset);
    DeltaEMetric metric;
    BrdfInputSamples samples;
    samples.buildSpectralTuples(measure(ModelSurface{*model, kGrey, {0.5f, 0.5f, 0.5f}}, 75));
    FittingData data = makeStart(*model);
    // Keeps the true F0 of 0.2 for the check and starts the fit from 0.5.
    const float f0 = std::exchange(data.fresnel[0], 0.5f);
    BrdfInputParameters held = makeStart(*model);
    // The true scales are in held, while data keeps 0.1 and 0.09 from makeStart. F0 can come out
    // right only if the step reads the scales from the shared data.
    held.diffuseScale = kGrey[0];
    held.specularScale = 0.5f;
    FresnelFittingStep step(*model, metric);
    // The step gets an address, so held has to stay alive and in place while the step runs.
    step.setSharedData(&held);
    EXPECT_LT(step.execute(samples, data), 0.01f);
    EXPECT_NEAR(data.fresnel[0], f0, 1e-3f);
    // The shared scale of 0.5 is not written back: data still has its own 0.09.
    EXPECT_EQ(data.specularScale, makeStart(*model).specularScale);
}

TEST(BrdfTerms, LobesAddUpToTheWholeSpecularTerm)
{
    brdf::BrdfModelInfo info = brdfModelInfoFromPreset(kGgxPreset);
    info.numLobes = 2;
    const auto model = brdf::createBrdfModelFromInfo(info);
    FittingData data;
    // Roughness and weight alternate: 0.2 with 0.75, then 0.5 with 0.25. The sum at the end
    // applies these weights.
    data.lobe = {0.2f, 0.75f, 0.5f, 0.25f};
    data.fresnel = {0.2f};
    const BrdfSampleRecord sample{.view = brdf::direction(20),
                                  .lights = {{brdf::direction(30), 0.5f}, {brdf::direction(10), 2.0f}}};
    const PackedSamples packed(*model, {sample}, data);
    const BrdfTerms terms = computeBrdfTerms(*model, packed[0], data);
    const std::vector<float> lobes = computeLobeTerms(*model, packed[0], data);
    // One diffuse term comes first, followed by one term per lobe.
    ASSERT_EQ(lobes.size(), 3);
    EXPECT_NEAR(lobes[0], terms.diffuse, 1e-6f);
    // computeLobeTerms leaves the lobe weights out, so they are applied here before the sum is
    // compared with the whole specular term.
    EXPECT_NEAR(0.75f * lobes[1] + 0.25f * lobes[2], terms.specular, 1e-5f);
}

} // namespace
} // namespace zel::fitting
