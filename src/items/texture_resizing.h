#pragma once

#include <optional>

#include "items/resource.h"

namespace zel::items {

struct TexelCounts
{
    uint64_t width, height;
    bool operator==(const TexelCounts&) const = default;
};

/// How many texels a texture of the source size covers at the other one: more when it repeats, fewer when it
/// is cropped. Sizes that aren't positive count as equal.
TexelCounts getPhysicalExtent(const base::ImageExtents& texels, const SizeMM& source, const SizeMM& target);

/// Repeats or crops the texture to the physical size and then resamples it to the number of texels. An empty
/// texture when that would take too long.
base::Texture<float> resizeTextureToPhysicalSize(const base::Texture<float>& source, const SizeMM& sourceSize,
                                                 const SizeMM& targetSize, const TexelCounts& target);

} // namespace zel::items
