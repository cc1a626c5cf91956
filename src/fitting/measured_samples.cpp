#include "fitting/measured_samples.h"

#include "base/logging.h"

namespace zel::fitting {

BrdfSampleTuples convertSamplesToFittingColorSpace(const measurement::Measurement& measurement)
{
    BrdfSampleTuples samples;
    const measurement::SampleColorSpec* colorSpec = nullptr;
    color::ColorTransformPointer toXyz;
    for (const measurement::SamplePointer& sample : measurement.samples) {
        const auto* lamp = std::get_if<measurement::SingleDirection>(&sample->geometry->emitter);
        if (!lamp)
            continue;
        // Nearly always all samples have the same one.
        if (!colorSpec || *colorSpec != sample->colorSpec) {
            colorSpec = &sample->colorSpec;
            toXyz =
                measurement::createColorSpec(*colorSpec)->createTransformTo(*color::defaultXyzColorSpec());
        }
        if (!toXyz) {
            ZEL_LOG(base::engineLogger, Error, "failed to convert to target color space");
            return {};
        }
        const std::span<const float> value = sample->getValue(0, 0);
        BrdfSampleTuple record{
            measurement::toVector3(lamp->direction), measurement::toVector3(sample->geometry->pickup), {}};
        toXyz->apply({value.data(), value.data() + value.size(), value.size()},
                     {record.color.data(), record.color.size()});
        samples.push_back(record);
    }
    return samples;
}

} // namespace zel::fitting
