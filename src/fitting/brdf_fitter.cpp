/*
 * Runs a chain of fitting steps on one set of samples and gathers a statistic for the whole chain
 * and for each named step. Steps are added first; each fit then hands them the shared data and the
 * concurrency, executes them in order and reads their reports. The simple fitter is such a chain,
 * built to suit its model.
 */
#include "fitting/brdf_fitter.h"

#include <fstream>

#include "base/names.h"
#include "fitting/color_fitting_steps.h"
#include "fitting/scalar_fitting_steps.h"

namespace zel::fitting {

void BrdfFitter::addStep(std::shared_ptr<FittingStep> step, const std::string& name)
{
    if (!name.empty()) {
        // Comes before the step is moved into the chain. The step itself is the key, so adding it
        // again under another name replaces the first name.
        stepNames_[step] = name;
        statistic_.child(name).reset();
    }
    steps_.addStep(std::move(step));
}

float BrdfFitter::fit(const BrdfInputSamples& samples, FittingData& data, const std::wstring& name)
{
    statistic_.reset();
    std::ofstream stepsFile;
    if (writesStepsFile_ && !name.empty()) {
        // Numbers keep a decimal point whatever the global locale is. If the file can't be opened,
        // the stream stays in a failed state and swallows what steps write.
        stepsFile.imbue(std::locale::classic());
        stepsFile.open(base::pathFromWide(name + L".steps.txt"));
        data.dumpStream = &stepsFile;
        data.name = base::pathFromWide(name).string();
    }
    // Declared after the stream and so destroyed before it: the data never points to a dead
    // stream, even when a step throws.
    struct StreamReset
    {
        FittingData& data;
        ~StreamReset()
        {
            data.dumpStream = nullptr;
            data.name.clear();
        }
    } const reset{data};

    steps_.setSharedData(sharedData_.get());
    steps_.setConcurrency(concurrency_);
    const float error = steps_.execute(samples, data);
    for (const auto& [step, stepName] : stepNames_) {
        const FittingStep::Report& report = step->report();
        FittingStatistic& statistic = statistic_.child(stepName);
        statistic.add(report.elapsedSeconds, report.error, report.iterations);
        statistic.mergeNamedValues(report.namedValues);
        // Replaces the count after add, since a step may run several times within one fit.
        statistic.count = report.runCount;
    }
    statistic_.add(steps_.report().elapsedSeconds, error, 0);
    return error;
}

// With a Fresnel term the chain has seven steps, without one four. They are added without names,
// so the statistic has no entries for them; callers reach them through namedSteps.
SimpleSingleBrdfFitter::SimpleSingleBrdfFitter(const brdf::FittableBrdfModel& model, FitMetric& metric)
{
    const auto lobe = std::make_shared<NonlinearSpecularLobeFitStep>(model, metric);
    const auto colors = std::make_shared<ColorFittingStep>(model, metric);
    std::shared_ptr<FresnelFittingStep> fresnel;
    addStep(lobe);
    addStep(std::make_shared<AdjustColorByIntegralStep>());
    if (model.hasFresnel()) {
        fresnel = std::make_shared<FresnelFittingStep>(model, metric);
        fresnel->mark();
        addStep(std::make_shared<LinearCoefficientsFittingStep>(model));
        addStep(std::make_shared<AdjustColorByIntegralStep>());
        addStep(fresnel);
    }
    addStep(colors);
    addStep(std::make_shared<ComputeFittingErrorStep>(model, metric));
    // The roughness sampling is always null here, and the Fresnel entry is null for a model
    // without that term.
    namedSteps_ = {{"roughness sampling", nullptr},
                   {"specular lobe fitting", lobe},
                   {"fresnel fitting", fresnel},
                   {"color fitting", colors}};
}

} // namespace zel::fitting
