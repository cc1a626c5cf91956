#include "fitting/brdf_fitter.h"

#include <fstream>

#include "base/names.h"
#include "fitting/color_fitting_steps.h"
#include "fitting/scalar_fitting_steps.h"

namespace zel::fitting {

void BrdfFitter::addStep(std::shared_ptr<FittingStep> step, const std::string& name)
{
    if (!name.empty()) {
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
        stepsFile.imbue(std::locale::classic());
        stepsFile.open(base::pathFromWide(name + L".steps.txt"));
        data.dumpStream = &stepsFile;
    }
    struct StreamReset
    {
        FittingData& data;
        ~StreamReset() { data.dumpStream = nullptr; }
    } const reset{data};

    const float error = steps_.execute(samples, data);
    for (const auto& [step, stepName] : stepNames_) {
        const FittingStep::Report& report = step->report();
        FittingStatistic& statistic = statistic_.child(stepName);
        statistic.add(report.elapsedSeconds, report.error, report.iterations);
        statistic.mergeNamedValues(report.namedValues);
        statistic.count = report.runCount;
    }
    statistic_.add(steps_.report().elapsedSeconds, error, 0);
    return error;
}

SimpleSingleBrdfFitter::SimpleSingleBrdfFitter(const brdf::LambertBasedBrdfModel& model) : BrdfFitter(model)
{
    addStep(std::make_shared<NonlinearSpecularLobeFitStep>(model));
    addStep(std::make_shared<AdjustColorByIntegralStep>());
    if (model.hasFresnel()) {
        addStep(std::make_shared<LinearCoefficientsFittingStep>(model));
        addStep(std::make_shared<AdjustColorByIntegralStep>());
        addStep(std::make_shared<FresnelFittingStep>(model));
    }
    addStep(std::make_shared<ColorFittingStep>(model));
    addStep(std::make_shared<ComputeFittingErrorStep>(model));
}

} // namespace zel::fitting
