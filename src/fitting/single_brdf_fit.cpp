/*
 * Fits the lobe and both scales to brightness alone, then the colours, and returns the resulting
 * error; where there are F0 values, the scales and F0 get a further pass in between.
 */
#include "fitting/fitting_steps.h"

namespace zel::fitting {
namespace {

/// Gives the colour this mean and keeps its hue.
void scaleColor(Xyz& color, float mean)
{
    // A mean of 0.2 turns (0.2, 0.4, 0.6) into (0.1, 0.2, 0.3); a nearly black colour has no hue
    // to keep and becomes grey.
    const float current = meanOfChannels(color);
    for (float& channel : color)
        channel = current > 1e-6f ? channel * mean / current : mean;
}

void adjustColorsToScales(FittingData& data)
{
    scaleColor(data.diffuseColor, data.diffuseScale);
    scaleColor(data.specularColor, data.specularScale);
}

} // namespace

float fitSingleBrdf(const brdf::LambertBasedBrdfModel& model, const BrdfInputSamples& samples,
                    FittingData& data)
{
    fitSpecularLobe(model, samples, data);
    adjustColorsToScales(data);
    if (!data.fresnel.empty()) {
        fitLinearCoefficients(model, samples, data);
        adjustColorsToScales(data);
        fitFresnel(model, samples, data);
    }
    fitColors(model, samples, data);
    return computeFittingError(model, samples, data);
}

} // namespace zel::fitting
