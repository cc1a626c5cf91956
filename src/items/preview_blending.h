#pragma once

#include "base/image.h"
#include "color/color_transform.h"

namespace zel::items {

/// The pixels of an image that lie anywhere in memory.
struct ConstPixels
{
    const float* pointer;
    uint64_t stride; ///< floats from one pixel to the next
};

struct PreviewBlending
{
    bool isFirstTileBright = false; ///< the checkerboard's square that holds the first pixel
    bool hasAlpha = false;          ///< behind the colour of every source pixel
    bool drawsCheckerboard = false;
};

/// Lays an image over what the destination holds, or over a checkerboard. Where there is a `filter`, the
/// background shines through the image: its light passes the material twice. `extents` counts the colour's
/// channels. Throws std::runtime_error for a stride that doesn't hold a pixel.
void copyPreviewImageToBuffer(const ConstPixels& source, const color::StridedIterator& destination,
                              const ConstPixels& filter, const base::ImageExtents& extents,
                              const PreviewBlending& blending);

} // namespace zel::items
