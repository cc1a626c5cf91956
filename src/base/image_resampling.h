#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "base/image.h"

namespace zel::base {

/// The texels of one axis between which a position lies; texel i has its value at position i.
struct TexelPair
{
    int64_t first;
    int64_t second;
    float fraction; // the share of the second one
};

inline TexelPair texelsAround(float position, int64_t size, bool wrap)
{
    // Positions come from hosts: neither NaN nor what no integer holds may reach the cast.
    constexpr float kFarthest = 0x1p62f;
    if (!(std::abs(position) < kFarthest))
        position = std::isnan(position) ? 0.0f : std::copysign(kFarthest, position);

    int64_t texel = static_cast<int64_t>(position);
    texel -= position < static_cast<float>(texel);
    const float fraction = position - static_cast<float>(texel);

    if (wrap) {
        // Most positions lie at most one period outside, where a comparison replaces the slow remainder.
        texel += texel < 0 ? size : texel >= size ? -size : 0;
        if (texel < 0 || texel >= size)
            texel = (texel %= size) < 0 ? texel + size : texel;
        return {texel, texel + 1 < size ? texel + 1 : 0, fraction};
    }
    if (texel < 0)
        return {0, 0, 0.0f};
    if (texel >= size)
        return {size - 1, size - 1, 0.0f};
    return {texel, std::min(texel + 1, size - 1), fraction};
}

/// Calls `function` with the number of channels, as a constant when it is a usual one: its loops then unroll.
template <class Function>
inline void withChannelCount(uint64_t count, const Function& function)
{
    switch (count) {
    case 1:
        return function(std::integral_constant<uint64_t, 1>());
    case 3:
        return function(std::integral_constant<uint64_t, 3>());
    case 4:
        return function(std::integral_constant<uint64_t, 4>());
    default:
        return function(count);
    }
}

/// Blends the first `count` channels of the four texels where two columns and two rows meet.
template <class Count>
inline void blendTexels(const Image<float>& image, const TexelPair& columns, const TexelPair& rows,
                        uint64_t slice, float* __restrict output, Count count)
{
    const float* v00 = image.pixel(columns.first, rows.first, slice);
    const float* v10 = image.pixel(columns.second, rows.first, slice);
    const float* v01 = image.pixel(columns.first, rows.second, slice);
    const float* v11 = image.pixel(columns.second, rows.second, slice);
    const float fx = columns.fraction;
    const float fy = rows.fraction;
    for (uint64_t k = 0; k < count; ++k)
        output[k] = (fx * v11[k] + (1 - fx) * v01[k]) * fy + ((1 - fx) * v00[k] + fx * v10[k]) * (1 - fy);
}

constexpr uint64_t kAllChannels = std::numeric_limits<uint64_t>::max();

/// The value at a position in texels, whose centres are the whole numbers. Beyond its edges the image repeats
/// (`wrap`) or its outermost texels go on. An empty image writes nothing.
inline void sampleImageBilinear(const Image<float>& image, float x, float y, float* output, bool wrapX,
                                bool wrapY, uint64_t channelLimit = kAllChannels, uint64_t slice = 0)
{
    if (image.isEmpty())
        return;
    const TexelPair columns = texelsAround(x, image.width(), wrapX);
    const TexelPair rows = texelsAround(y, image.height(), wrapY);
    withChannelCount(std::min(image.channels(), channelLimit),
                     [&](auto count) { blendTexels(image, columns, rows, slice, output, count); });
}

// Destinations are other images than the source. One that has the right extents keeps its block.

/// Each destination pixel is the mean of the source area that it covers.
void resampleImageAreaAverage(const Image<float>& source, uint64_t width, uint64_t height,
                              Image<float>& destination);

/// The same of a region from the first pixel on, beyond whose edges the source repeats.
void resampleImageAreaAverage(const Image<float>& source, uint64_t width, uint64_t height,
                              Image<float>& destination, uint64_t regionWidth, uint64_t regionHeight);

/// Pixel i is read at (i + 0.5) times the ratio of the sizes.
void resampleImageBilinear(const Image<float>& source, uint64_t width, uint64_t height,
                           Image<float>& destination);

/// Averages along axes that shrink, and interpolates along axes that grow.
void resizeImage(const Image<float>& source, uint64_t width, uint64_t height, Image<float>& destination);

} // namespace zel::base
