#pragma once

#include "items/preview_image.h"
#include "measurement/sample.h"

namespace zel::measurement {

// From a sample's channels to a colour space such as "sRGB,E", or to wavelengths in nanometres. Null when
// there is no way. The transform is valid as long as the sample.

ValueTransformPointer findTransform(const Sample& sample, std::span<const float> wavelengths);
ValueTransformPointer findNewTransform(const Sample& sample, std::string_view colorSpace);
inline ValueTransformPointer findTransform(const Sample& sample, std::string_view colorSpace)
{
    auto known = sample.toColorSpaces.find(colorSpace);
    return known ? known : findNewTransform(sample, colorSpace);
}

/// The reflectance factors as a picture in the sample's own colours. It is no larger than the sample, nor
/// than `width` and `height`. Throws std::runtime_error for a sample without reflectance factors.
items::PreviewImage renderSamplePreview(const Sample& sample, uint64_t width, uint64_t height);

} // namespace zel::measurement
