/*
 * Samples resources at positions on the surface. The planes of a resource are taken one after the
 * other as a single run of channels, each filled by sampleTexture. sampleAt uses the first level,
 * and sampleColorAt converts what it gives to another colour spec; sampleFiltered blends two mip
 * levels by the footprint of one step, and renderToTexture calls it for each output texel. A false
 * result can leave the values partly written.
 */
#include <algorithm>
#include <cmath>

#include "base/image_resampling.h"
#include "base/texel_buffer.h"
#include "base/texel_wrapping.h"
#include "items/resource.h"

namespace zel::items {

namespace {

using Texture = base::Texture<float>;

/// Writes as many channels as there are values.
void sampleTexture(const Texture& texture, double u, double v, uint64_t slice, bool bilinear,
                   std::span<float> values)
{
    // The last slice stands in for those beyond it: slice 9 of 6 becomes 5. The depth must not be
    // 0, so the callers turn away empty textures first.
    slice = std::min(slice, texture.depth() - 1);
    u = base::wrapTextureCoordinate(u);
    v = base::wrapTextureCoordinate(v);
    if (!bilinear || texture.width() * texture.height() == 1) {
        const float* texel =
            texture.pixel(base::texelAt(u, texture.width()), base::texelAt(v, texture.height()), slice);
        std::copy_n(texel, values.size(), values.begin());
        return;
    }
    // A texel has its value in its middle.
    const double x = u * static_cast<double>(texture.width()) - 0.5;
    const double y = v * static_cast<double>(texture.height()) - 0.5;
    base::sampleImageBilinear(texture, static_cast<float>(x), static_cast<float>(y), values.data(), true,
                              true, values.size(), slice);
}

} // namespace

bool Resource::sampleAt(std::span<float> values, const TexturePosition& position, base::TextureOrigin origin,
                        bool bilinear) const
{
    // Negating is enough to turn the image over, because sampleTexture wraps the coordinate: in a
    // repeated texture, -0.25 is the same place as 0.75.
    const double v = hasOtherOrigin(origin) ? -position.v : position.v;
    size_t numFilled = 0;
    for (const Plane& plane : planes) {
        if (plane.levels->empty() || plane.levels->front().isEmpty())
            continue;
        const Texture& texture = plane.levels->front();
        const size_t count = std::min<size_t>(values.size() - numFilled, texture.channels());
        // Rotations take the nearest texel, since angles on both sides of the full turn have no
        // useful average: 359 and 1 degrees would give 180.
        sampleTexture(texture, position.u, v, position.slice,
                      bilinear && channel != base::TextureChannel::AnisoRotation,
                      values.subspan(numFilled, count));
        numFilled += count;
    }
    // A single stored value serves for all that were asked for, as a grey does for three channels.
    // Two values where three are wanted are a failure.
    if (numFilled == 1)
        std::fill(values.begin(), values.end(), values.front());
    return numFilled == 1 || numFilled == values.size();
}

bool Resource::sampleColorAt(std::span<float> values, const TexturePosition& position,
                             base::TextureOrigin origin, const color::ColorSpecPointer& target) const
{
    const auto [exists, transform] = getColorTransformTo(target);
    if (!exists)
        return false;
    if (!transform)
        return sampleAt(values, position, origin, false);
    if (transform->getNumOutputChannels() != values.size())
        return false;

    base::TexelBuffer buffer(transform->getNumInputChannels());
    const std::span<float> stored = buffer.values();
    if (!sampleAt(stored, position, origin, false))
        return false;
    transform->apply({stored.data(), stored.data() + stored.size(), stored.size()},
                     {values.data(), values.size()});
    return true;
}

namespace {

/// The mip level at which one step in the output is about one texel.
double getLevelOfDetail(const MipChain& levels, const TexturePosition& stepX, const TexturePosition& stepY)
{
    const auto width = static_cast<double>(levels.front().width());
    const auto height = static_cast<double>(levels.front().height());
    const double numTexels = std::max(std::hypot(width * stepX.u, height * stepX.v),
                                      std::hypot(width * stepY.u, height * stepY.v));
    // A step of 4 texels gives level 2. Steps below one texel have a negative logarithm, and a
    // step of 0 gives minus infinity; both end at level 0.
    const double level = std::log2(numTexels);
    return level > 0.0 ? std::min(level, static_cast<double>(levels.size() - 1)) : 0.0;
}

} // namespace

bool Resource::sampleFiltered(std::span<float> values, const TexturePosition& position,
                              const TexturePosition& footprintX, const TexturePosition& footprintY,
                              base::TextureOrigin origin) const
{
    const double v = hasOtherOrigin(origin) ? -position.v : position.v;
    const bool interpolates = channel != base::TextureChannel::AnisoRotation;
    size_t numFilled = 0;
    for (const Plane& plane : planes) {
        if (plane.levels->empty())
            return false;
        const double detail = getLevelOfDetail(*plane.levels, footprintX, footprintY);
        // With a detail of 2.25, this is level 2 and share is 0.25, so the result is a quarter of
        // level 3 and three quarters of level 2.
        const Texture* level = plane.levels->data() + static_cast<size_t>(detail);
        const auto share = static_cast<float>(detail - std::floor(detail));
        const size_t count = level->channels();
        // Stricter than sampleAt, which drops surplus channels and repeats a single value: here
        // the planes must fill the values exactly.
        if (level->isEmpty() || numFilled + count > values.size())
            return false;
        const std::span<float> target = values.subspan(numFilled, count);
        sampleTexture(*level, position.u, v, position.slice, interpolates, target);
        if (share > 0.0f && interpolates) {
            // The next level exists: getLevelOfDetail stops at the last one, and that whole number
            // leaves no share.
            const Texture& coarser = level[1];
            if (coarser.channels() != count)
                return false;
            base::TexelBuffer buffer(count);
            sampleTexture(coarser, position.u, v, position.slice, true, buffer.values());
            for (size_t i = 0; i < count; ++i)
                target[i] = share * buffer.values()[i] + (1.0f - share) * target[i];
        }
        numFilled += count;
    }
    return numFilled == values.size();
}

namespace {

/// One axis of a window over the surface, in fractions of the texture. One without a size spans the window.
struct WindowAxis
{
    WindowAxis(double textureMM, uint32_t numPixels, double windowMM, double offsetMM) : step(1.0 / numPixels)
    {
        if (!(textureMM > 0 && std::isfinite(textureMM)))
            textureMM = windowMM;
        // A texture of 50 mm under a window of 100 mm with 200 pixels gives a step of 0.01, and an
        // offset of 25 mm gives 0.5, so pixel 0 lies at 0.505. If neither has a size, the step
        // stays 1 / numPixels and the offset 0.
        if (textureMM > 0) {
            step *= windowMM / textureMM;
            offset = offsetMM / textureMM;
        }
    }

    double operator[](uint32_t pixel) const { return (pixel + 0.5) * step + offset; }

    double step, offset = 0.0;
};

} // namespace

bool Resource::renderToTexture(Texture& output, base::TextureOrigin origin, PixelSize size, SizeMM sizeMM,
                               SizeMM offsetMM) const
{
    if (planes.empty())
        return false;
    // The channels are exactly those of the resource, as sampleFiltered demands. On failure the
    // output keeps this size and the texels written so far.
    output.setSize(size.width, size.height, getLevelExtent(0).depth, getNumChannels());
    const WindowAxis columns(widthMM, size.width, sizeMM.width, offsetMM.width);
    const WindowAxis rows(heightMM, size.height, sizeMM.height, offsetMM.height);
    for (uint64_t slice = 0; slice < output.depth(); ++slice)
        for (uint32_t y = 0; y < size.height; ++y)
            for (uint32_t x = 0; x < size.width; ++x)
                if (!sampleFiltered({output.pixel(x, y, slice), output.channels()},
                                    {columns[x], rows[y], slice}, {columns.step, 0.0}, {0.0, rows.step},
                                    origin))
                    return false;
    return true;
}

} // namespace zel::items
