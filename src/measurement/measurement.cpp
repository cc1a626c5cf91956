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

std::vector<SamplePointer> Measurement::getPreviewSamples() const
{
    const GeometryPointer& preview = device->previewGeometry;
    const auto samplesWhere = [&](const auto& condition) {
        std::vector<SamplePointer> found;
        std::ranges::copy_if(samples, std::back_inserter(found),
                             [&](const SamplePointer& sample) { return condition(*sample->geometry); });
        return found;
    };
    if (preview) {
        auto found = samplesWhere([&](const Geometry& geometry) { return geometry.equals(*preview); });
        if (!found.empty())
            return found;
        found = samplesWhere([&](const Geometry& geometry) { return matchesName(geometry, preview->name); });
        if (!found.empty())
            return selectPreviewSamples(found);
    }
    return selectPreviewSamples(samples);
}

} // namespace zel::measurement
