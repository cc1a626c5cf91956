/*
 * Turns the samples of a measurement that were lit from a single direction into tuples of light,
 * view and colour, and skips those with other emitters.
 */
#include "fitting/measured_samples.h"

#include "base/logging.h"

namespace zel::fitting {

BrdfSampleTuples convertSamplesToFittingColorSpace(const measurement::Measurement& measurement,
                                                   const color::ColorSpec& target)
{
    BrdfSampleTuples samples;
    const measurement::SampleColorSpec* colorSpec = nullptr;
    color::ColorTransformPointer toTarget;
    for (const measurement::SamplePointer& sample : measurement.samples) {
        const auto* lamp = std::get_if<measurement::SingleDirection>(&sample->geometry->emitter);
        if (!lamp)
            continue;
        // Nearly always all samples have the same one.
        if (!colorSpec || *colorSpec != sample->colorSpec) {
            // Points into the measurement, which outlives the loop. The transform is built again
            // only when a sample's colour specification differs from the one before.
            colorSpec = &sample->colorSpec;
            toTarget = measurement::createColorSpec(*colorSpec)->createTransformTo(target);
        }
        if (!toTarget) {
            ZEL_LOG(base::engineLogger, Error, "failed to convert to target color space");
            // One failure drops the samples already converted too, so a caller never gets a part
            // of them.
            return {};
        }
        const std::span<const float> value = sample->getValue(0, 0);
        // The channels are allocated in the target's number first, since the transform writes
        // straight into them.
        BrdfSampleTuple& record = samples.emplace_back(measurement::toVector3(lamp->direction),
                                                       measurement::toVector3(sample->geometry->pickup),
                                                       std::vector<float>(target.getNumChannels()));
        toTarget->apply({value.data(), value.data() + value.size(), value.size()},
                        {record.color.data(), record.color.size()});
    }
    return samples;
}

} // namespace zel::fitting
