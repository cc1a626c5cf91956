/*
 * Runs the steps of a fit, which improve the shared FittingData one after the other. Callers use
 * execute, which wraps the step's own run with timing, a fresh report and the step's extra
 * weights. A run tells its error through report_.error, and execute copies it to the data, where
 * later steps find it. An error of 0 means that none was told.
 */
#include "fitting/fitting_step.h"

#include <algorithm>
#include <chrono>
#include <ostream>

namespace zel::fitting {

float FittingStep::execute(const BrdfInputSamples& samples, FittingData& data)
{
    const auto start = std::chrono::steady_clock::now();
    // A run that sets no error must not repeat the last one. The named values are not cleared
    // here.
    report_.error = 0.0f;
    report_.iterations = 0;
    ++report_.runCount;
    if (weights_.empty()) {
        run(samples, data);
    } else {
        // The step's weights are added to those of the samples on a copy, so the caller's samples
        // keep their own scheme for the steps that follow.
        BrdfInputSamples weighted = samples;
        BrdfSampleWeightingScheme scheme = samples.getWeightingScheme();
        scheme.insert(scheme.end(), weights_.begin(), weights_.end());
        weighted.setWeightingScheme(std::move(scheme), &data);
        run(weighted, data);
    }
    // A step without an error leaves that of an earlier step in the data.
    if (report_.error > 0.0f)
        data.error = report_.error;
    report_.elapsedSeconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    return report_.error;
}

void MultiStep::setSharedData(const BrdfInputParameters* parameters)
{
    for (const auto& step : steps_)
        step->setSharedData(parameters);
}

void MultiStep::setConcurrency(int numTasks)
{
    FittingStep::setConcurrency(numTasks);
    for (const auto& step : steps_)
        step->setConcurrency(numTasks);
}

bool MultiStep::isMarked() const
{
    return std::ranges::any_of(steps_, [](const auto& step) { return step->isMarked(); });
}

void MultiStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    // Order matters, as each step starts from the data that the one before has left. The last
    // error above 0 becomes that of the chain: 0.3, 0.1, 0 gives 0.1.
    for (const auto& step : steps_)
        if (const float error = step->execute(samples, data); error > 0.0f)
            report_.error = error;
}

void AdjustColorByIntegralStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    const auto scale = [&](std::vector<float>& color, float brightness) {
        // Taken before the loop, which changes the colour. A colour of brightness 0.2 that should
        // have 0.5 is multiplied by 2.5, so the ratios of its channels stay. Close to black there
        // is no hue to keep and the division would fail, so all channels get the brightness
        // itself.
        const float current = samples.toScalar(color);
        for (float& channel : color)
            channel = current > 1e-6f ? channel * brightness / current : brightness;
    };
    scale(data.diffuseColor, data.diffuseScale);
    scale(data.specularColor, data.specularScale);
    if (!data.sheenColor.empty())
        scale(data.sheenColor, data.sheenScale);
}

void StreamDumpStep::run(const BrdfInputSamples& samples, FittingData& data)
{
    // Set before the early return, so that the step hands on the error so far, even without a
    // stream.
    report_.error = data.error;
    if (!data.dumpStream || !*data.dumpStream)
        return;
    std::ostream& out = *data.dumpStream;
    const auto write = [&](const auto& values) {
        for (const float value : values)
            out << '\t' << value;
    };
    // The sizes come before the values, so a reader knows how many numbers belong to each list.
    out << label_ << '\t' << data.error << '\t' << data.diffuseColor.size() << '\t' << data.lobe.size()
        << '\t' << data.fresnel.size() << '\t' << data.normal.x << ' ' << data.normal.y << ' '
        << data.normal.z << '\t' << data.rotation;
    write(data.diffuseColor);
    write(data.specularColor);
    write(data.lobe);
    write(data.fresnel);
    out << '\t' << samples.colors().size();

    for (const BrdfSampleRecord& sample : samples.colors()) {
        // Adds up the weighted light of all directions for each channel. The specular colour needs
        // as many channels as the diffuse one, whose size is used here.
        std::vector<float> seen(data.diffuseColor.size());
        for (const auto& [direction, weight] : sample.lights)
            for (size_t c = 0; c < seen.size(); ++c) {
                float value;
                model_.evaluateBatch(data.normal, data.rotation, data.diffuseColor[c], data.specularColor[c],
                                     data.lobe.data(), data.fresnelOrNull(), &direction, &sample.view, &value,
                                     1);
                seen[c] += weight * value;
            }
        write(seen);
    }
    out << std::endl;
}

} // namespace zel::fitting
