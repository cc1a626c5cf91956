#pragma once

#include "items/resource.h"

namespace zel::items {

struct TextureResizing
{
    SizeMM source, target; ///< physical sizes; one that is 0 counts as equal to the other
    uint64_t width, height;
    bool interpolates; ///< otherwise each texel is one of the source's
};

/// Repeats the texture up to a larger physical size, or crops it to a smaller one, and then brings it to the
/// number of texels. The texture itself when nothing has to change.
TexturePointer resizeTextureToPhysicalSize(const TexturePointer& texture, const TextureResizing& resizing);

/// How large a texture is in which others meet.
struct CommonSize
{
    PixelSize pixels;
    SizeMM sizeMM;
};
/// It covers the largest of them, where smaller ones repeat, and has as many pixels as the one with most. A
/// fine texture that repeats would turn grey there: for its detail the pixels multiply, up to 2048 x 2048, or
/// fewer where more than 16 channels need the memory. Null resources are skipped.
CommonSize findCommonSize(std::span<const ResourcePointer> resources, uint64_t numChannels);
CommonSize findCommonSize(std::span<const Resource* const> resources, uint64_t numChannels);

double countValues(const base::ImageExtents& extents);
/// As large as the larger of both in each direction.
base::ImageExtents cover(const base::ImageExtents& a, const base::ImageExtents& b);

/// Textures that become one. Small ones may ask for much: long narrow textures across each other, or one
/// channel times thousands.
struct MeetingTextures
{
    double numValues = 0;  ///< of all
    double mostPixels = 0; ///< of the largest

    void add(const base::ImageExtents& extents);
    void add(const std::vector<Resource::Plane>& planes);
    /// Up to 8192 x 4096 pixels, or four times those of the largest. And up to 2^26 values, or 512 for each
    /// that is stored: a mask may meet a spectrum.
    bool mayBecome(const base::ImageExtents& extents) const;
};

} // namespace zel::items
