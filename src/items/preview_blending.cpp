/*
 * Blends a preview over the pixels already in a buffer, or over a checkerboard drawn there first.
 * Strides are checked once for the whole image, then each pixel is blended on its own. Source,
 * filter and destination share one running pixel index, so rows must follow each other without
 * gaps.
 */
#include "items/preview_blending.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace zel::items {
namespace {

/// Squares of a quarter of the width, lit from the centre.
class Checkerboard
{
public:
    Checkerboard(const base::ImageExtents& extents, bool isFirstTileBright)
        : extents_(extents), tile_(std::max<uint64_t>(1, extents.width / 4)),
          isFirstTileBright_(isFirstTileBright)
    {
    }

    float at(uint64_t x, uint64_t y) const
    {
        // With a bright first tile, square (0, 0) compares 0 with 1 and is lit, while (1, 0)
        // compares 1 with 1 and is black.
        if ((((x / tile_) ^ (y / tile_)) & 1) == isFirstTileBright_)
            return 0.0f;
        const double u = 2.0 * (static_cast<double>(x) + 0.5) / static_cast<double>(extents_.width) - 1.0;
        const double v = 2.0 * (static_cast<double>(y) + 0.5) / static_cast<double>(extents_.height) - 1.0;
        // About 0.75 near the centre, where u and v approach 0, falling to about 0.43 towards the
        // corners.
        return static_cast<float>(0.75 / std::sqrt(1.0 + u * u + v * v));
    }

private:
    const base::ImageExtents extents_;
    const uint64_t tile_;
    const bool isFirstTileBright_;
};

} // namespace

void copyPreviewImageToBuffer(const ConstPixels& source, const color::StridedIterator& destination,
                              const ConstPixels& filter, const base::ImageExtents& extents,
                              const PreviewBlending& blending)
{
    const uint64_t numChannels = extents.channels;
    if (destination.stride < numChannels || source.stride < numChannels + blending.hasAlpha ||
        (filter.pointer && filter.stride < numChannels))
        throw std::runtime_error("Stride of given range is too small");

    const Checkerboard checkerboard(extents, blending.isFirstTileBright);
    for (uint64_t y = 0, i = 0; y < extents.height; ++y)
        for (uint64_t x = 0; x < extents.width; ++x, ++i) {
            const float* color = source.pointer + i * source.stride;
            const float* through = filter.pointer ? filter.pointer + i * filter.stride : nullptr;
            float* pixel = destination.pointer + i * destination.stride;
            if (blending.drawsCheckerboard)
                std::fill_n(pixel, numChannels, checkerboard.at(x, y));

            const float alpha = blending.hasAlpha ? color[numChannels] : 1.0f;
            // Written this way round, the test also skips a NaN alpha, and the pixel keeps its
            // background.
            if (!(alpha > 0.0f))
                continue;
            const float uncovered = blending.hasAlpha ? (1.0f - alpha) * (1.0f - alpha) : 0.0f;
            for (uint64_t c = 0; c < numChannels; ++c) {
                const float behind = through ? through[c] * through[c] * pixel[c] : 0.0f;
                // Alpha 0.5, colour 0.4 and background 0.6 give 0.2 + 0.25 * 0.6 = 0.35 without a
                // filter.
                pixel[c] = alpha * (behind + color[c]) + uncovered * pixel[c];
            }
        }
}

} // namespace zel::items
