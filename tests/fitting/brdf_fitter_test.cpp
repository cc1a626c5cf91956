/*
 * Checks how a fitter runs its steps and what it passes on to them: the fit data, the number of
 * tasks, shared parameters and sample weights. It also checks what a fit leaves behind, namely a
 * text file with the state at chosen steps and a statistic of runs and errors. Small steps defined
 * here, a lambda and a recording step, stand in the chain so that each effect can be seen without
 * a real optimisation.
 */
#include "fitting/brdf_fitter.h"

#include <fstream>
#include <sstream>

#include <gtest/gtest.h>

#include "brdf/brdf_model_factory.h"
#include "fitting/model_presets.h"
#include "support/temporary_folder.h"

namespace zel::fitting {
namespace {

TEST(BrdfFitter, WritesEachStepToAFileThatIsNamedAfterTheFit)
{
    const test::TemporaryFolder folder;
    const auto model = makeModelFromPreset(kGgxPreset);
    // The steps run in the order in which they are added, so the two dumps show the data before
    // and after the two steps between them.
    BrdfFitter fitter(true);
    fitter.addStep(std::make_shared<StreamDumpStep>("start", *model));
    fitter.addStep(std::make_shared<LambdaBasedFittingStep>([](const BrdfInputSamples&, FittingData& data) {
                       data.specularScale = 0.0f;
                       data.diffuseScale = 0.5f;
                   }),
                   "scales");
    fitter.addStep(std::make_shared<AdjustColorByIntegralStep>());
    fitter.addStep(std::make_shared<StreamDumpStep>("end", *model));

    BrdfInputSamples samples;
    samples.buildSpectralTuples({{{0, 0, 1}, {0, 0, 1}, {0, 0, 0}}});
    FittingData data;
    data.diffuseColor = {0.5f, 0.25f, 0};
    data.specularColor = {0, 0, 0};
    data.lobe = {0.5f};
    data.fresnel = {0.25f};
    data.error = 2;
    // The name has no extension; the fitter appends ".steps.txt" to it. No step here changes the
    // error, so the fit returns the 2 that was set above.
    EXPECT_EQ(fitter.fit(samples, data, (folder / "paint").wstring()), 2);
    // The stream serves only during the fit, and the data must not keep a pointer to it
    // afterwards.
    EXPECT_EQ(data.dumpStream, nullptr);
    std::stringstream written;
    written << std::ifstream(folder / "paint.steps.txt").rdbuf();
    // A diffuse colour of pi reflects 1 along the normal.
    EXPECT_EQ(written.str(), "start\t2\t3\t1\t1\t0 0 1\t0\t0.5\t0.25\t0\t0\t0\t0\t0.5\t0.25\t1\t"
                             "0.159155\t0.0795775\t0\n"
                             "end\t2\t3\t1\t1\t0 0 1\t0\t1\t0.5\t0\t0\t0\t0\t0.5\t0.25\t1\t"
                             "0.31831\t0.159155\t0\n");

    EXPECT_EQ(fitter.statistic().count, 1u);
    // Only the step that was added with a name gets an entry of its own below the fitter's
    // statistic.
    ASSERT_EQ(fitter.statistic().children.size(), 1);
    EXPECT_EQ(fitter.statistic().children[0].name, "scales");
    EXPECT_EQ(fitter.statistic().children[0].statistic.validErrors, 0u);
    // The folder doesn't exist, so the file can't be opened; the fit has to run all the same.
    fitter.fit(samples, data, (folder / "missing" / "paint").wstring()); // no file, and no failure
}

TEST(FittingStatistic, AddsUpRunsAndLeavesOutErrorsThatAreNone)
{
    FittingStatistic statistic;
    // All five runs count for the number, the time and the iterations: 5 * 0.25 = 1.25 seconds and
    // 5 * 10 = 50. Only 2 and 0.5 count as errors; zero, negative and infinite ones are left out
    // of minimum and maximum.
    for (const double error : {2.0, 0.5, 0.0, -1.0, std::numeric_limits<double>::infinity()})
        statistic.add(0.25, error, 10);
    statistic.child("Colors").add(1, 3, 7);
    // Names of children are compared without regard to case, so the three spellings share one
    // child. Its named values add up to 5 + 1 = 6 from 2 + 1 = 3 entries.
    statistic.child("COLORS").mergeNamedValues({{"hits", {5, 2}}});
    statistic.child("colors").mergeNamedValues({{"hits", {1, 1}}});
    EXPECT_EQ(statistic.count, 5u);
    EXPECT_EQ(statistic.sumIterations, 50u);
    EXPECT_EQ(statistic.sumSeconds, 1.25);
    EXPECT_EQ(statistic.validErrors, 2u);
    EXPECT_EQ(statistic.minError, 0.5);
    EXPECT_EQ(statistic.maxError, 2);
    ASSERT_EQ(statistic.children.size(), 1);
    EXPECT_EQ(statistic.child("Colors").namedValues["hits"].sum, 6);
    EXPECT_EQ(statistic.child("Colors").namedValues["hits"].count, 3u);

    statistic.reset();
    EXPECT_EQ(statistic.count, 0u);
    // A reset clears the children's numbers but keeps the children themselves.
    EXPECT_EQ(statistic.children.at(0).statistic.count, 0u);
}

/// Tells what it was told, and whether its samples count.
struct Witness final : FittingStep
{
    // Without a weight the list stays empty, and the step sees the samples with the weights they
    // came with.
    explicit Witness(BrdfSampleWeight weight = nullptr)
    {
        if (weight)
            weights_.push_back(std::move(weight));
    }
    void run(const BrdfInputSamples& samples, FittingData& data) override
    {
        numTasks = concurrency();
        // These are the shared parameters if the fitter has any, and otherwise those of the fit's
        // own data.
        heldScale = getFixedParameters(data).specularScale;
        weight = samples.colors().front().weight;
    }

    int numTasks = 0;
    float heldScale = 0;
    float weight = 0;
};

TEST(BrdfFitter, HandsOnToEachStepWhatItIsTold)
{
    const auto first = std::make_shared<Witness>();
    const auto second = std::make_shared<Witness>();
    // The witnesses are nested in another step, so this shows that settings reach them through it
    // and not only from the fitter directly.
    const auto both = std::make_shared<MultiStep>();
    both->addStep(first);
    both->addStep(second);
    BrdfFitter fitter;
    fitter.addStep(both);
    BrdfInputSamples samples;
    samples.buildSpectralTuples({{{0, 0, 1}, {0, 0, 1}, {1, 1, 1}}});
    FittingData data;
    data.specularScale = 0.25f;
    // Runs a whole fit before each check, because the witnesses note their values only while they
    // run.
    const auto expectTold = [&](int numTasks, float scale) {
        fitter.fit(samples, data);
        for (const auto& step : {first, second}) {
            EXPECT_EQ(step->numTasks, numTasks);
            EXPECT_EQ(step->heldScale, scale);
        }
    };
    expectTold(1, 0.25f);
    fitter.setConcurrency(4);
    fitter.setSharedData(std::make_shared<BrdfInputParameters>(BrdfInputParameters{.specularScale = 0.5f}));
    expectTold(4, 0.5f);
    // Taking the shared data away brings back the fit's own 0.25, while the four tasks remain set.
    fitter.setSharedData(nullptr);
    expectTold(4, 0.25f);

    EXPECT_FALSE(both->isMarked());
    // The mark is set on a nested step after it was added, so the outer step has to ask its steps
    // each time.
    second->mark();
    EXPECT_TRUE(both->isMarked());
}

TEST(FittingStep, ItsOwnWeightsMayAskHowTheFitStands)
{
    Witness step([](const BrdfSampleRecord& record, const WeightingContext& context) {
        return context.data->diffuseScale * record.channels.front();
    });
    BrdfInputSamples samples;
    samples.buildSpectralTuples({{{0, 0, 1}, {0, 0, 1}, {3, 1, 1}}});
    FittingData data;
    for (const float scale : {0.5f, 0.25f}) {
        data.diffuseScale = scale;
        // Calls execute and not run, as the weights are applied around the run. They are computed
        // anew each time: the first channel is 3, so the scales 0.5 and 0.25 give 1.5 and 0.75.
        step.execute(samples, data);
        EXPECT_EQ(step.weight, 3 * scale);
    }
    EXPECT_EQ(samples.colors().front().weight, 1); // other steps see the samples as they were
}

} // namespace
} // namespace zel::fitting
