/*
 * Converts the channels of a sample to other colour spaces or wavelengths, and renders samples as
 * small pictures. Transforms are looked up in the caches that the sample carries; a missing one is
 * built from the sample's color specification and usually kept there. A failed attempt isn't kept,
 * so it is made again on the next call. The preview applies the reflectance scale to a reduced
 * copy of the values.
 */
#include "measurement/sample_conversion.h"

#include <algorithm>

#include "base/image_resampling.h"

namespace zel::measurement {

namespace {

/// Null when there is no way.
ValueTransformPointer makeTransform(const Sample& sample, const color::ColorSpec& target)
{
    auto transform = createColorSpec(sample.colorSpec)->createTransformTo(target);
    return transform ? std::make_shared<ValueTransform>(std::move(transform)) : nullptr;
}

} // namespace

ValueTransformPointer findNewTransform(const Sample& sample, std::string_view colorSpace)
{
    const auto definition = color::parseColorSpaceString(colorSpace, false);
    if (!definition)
        return nullptr;
    auto transform = makeTransform(sample, *color::makeTrichromaticColorSpec(*definition, false, "custom"));
    // What draws a warning has to draw it again the next time.
    if (transform && color::parseColorSpaceString(colorSpace, true))
        sample.toColorSpaces.keep(colorSpace, transform);
    return transform;
}

ValueTransformPointer findTransform(const Sample& sample, std::span<const float> wavelengths)
{
    // The key is the raw bytes of the floats, 124 of them for 31 wavelengths, so only lists that
    // are equal bit by bit share a transform.
    const std::string_view key(reinterpret_cast<const char*>(wavelengths.data()), wavelengths.size_bytes());
    if (auto known = sample.toWavelengths.find(key))
        return known;
    auto transform = makeTransform(sample, *color::makeSpectralColorSpec(wavelengths, "spectral"));
    if (transform)
        sample.toWavelengths.keep(key, transform);
    return transform;
}

items::PreviewImage renderSamplePreview(const Sample& sample, uint64_t width, uint64_t height)
{
    // This call and the next come before any work on pixels, so a sample that can't be shown
    // throws early.
    const float scale = sample.getReflectanceFactorScale();
    sample.getValue(0, 0); // throws where channels are missing
    const base::Image<float>& values = *sample.values;
    const Aperture& aperture = sample.geometry->aperture;
    items::PreviewImage preview{{},
                                {aperture.width, aperture.height},
                                base::TextureOrigin::TopLeft,
                                sample.isColor() ? createColorSpec(sample.colorSpec)
                                                 : color::defaultXyzColorSpec()};
    // The smaller size wins on each axis, so a spot of one pixel stays one pixel however large a
    // picture is asked for.
    base::resizeImage(values, std::min(width, values.width()), std::min(height, values.height()),
                      preview.image);
    for (float *value = preview.image.data(), *end = preview.image.dataEnd(); value != end; ++value)
        *value *= scale;
    // A sensor response was labelled as XYZ above, which takes three channels. Repeating the one
    // channel makes X, Y and Z equal, which is neutral for the white point E.
    if (!sample.isColor()) { // grey
        base::Image<float> grey(preview.image.width(), preview.image.height(), 1, 3);
        for (uint64_t channel = 0; channel < 3; ++channel)
            base::copyImageChannels(grey, channel, 0, 1, preview.image);
        preview.image = std::move(grey);
    }
    return preview;
}

} // namespace zel::measurement
