#include "measurement/measurement.h"

#include <algorithm>

#include "measurement/geometry_names.h"

namespace zel::measurement {

namespace {

/// Of samples in one geometry, all that are as good as the best: an image in colour rather than a spot, and a
/// spot in colour rather than the response of a sensor.
std::vector<SamplePointer> selectPreviewSamples(const std::vector<SamplePointer>& samples)
{
    const auto quality = [](const SamplePointer& sample) {
        return !sample->isColor() ? 0 : sample->geometry->isImage() ? 2 : 1;
    };
    const auto best = std::ranges::max_element(samples, {}, quality); // the first of equals
    std::vector<SamplePointer> selected;
    std::ranges::copy_if(samples, std::back_inserter(selected), [&](const SamplePointer& sample) {
        // A geometry without an illumination doesn't even equal itself.
        return sample == *best ||
               (sample->isColor() == (*best)->isColor() && sample->geometry->equals(*(*best)->geometry));
    });
    return selected;
}

} // namespace

std::vector<SamplePointer> Measurement::findSamplesByGeometry(const Geometry& geometry) const
{
    const auto samplesWhere = [&](const auto& condition) {
        std::vector<SamplePointer> found;
        std::ranges::copy_if(samples, std::back_inserter(found),
                             [&](const SamplePointer& sample) { return condition(*sample->geometry); });
        return found;
    };
    const auto equal = samplesWhere([&](const Geometry& own) { return own.equals(geometry); });
    return !equal.empty() ? equal : selectPreviewSamples(samplesWhere([&](const Geometry& own) {
        return matchesName(own, geometry.name);
    }));
}

std::vector<SamplePointer> Measurement::getPreviewSamples() const
{
    const auto found = device->previewGeometry ? findSamplesByGeometry(*device->previewGeometry)
                                               : std::vector<SamplePointer>();
    return !found.empty() ? found : selectPreviewSamples(samples);
}

} // namespace zel::measurement
