// How a resource's planes become the texture that a caller wants.

#include <algorithm>

#include "items/resource.h"
#include "items/texture_resizing.h"

namespace zel::items {

namespace {

/// The level of a plane, shared with the resource.
TexturePointer shareLevel(const Resource::Plane& plane, size_t level)
{
    return {plane.levels, &(*plane.levels)[std::min(level, plane.levels->size() - 1)]};
}

struct Resizing
{
    SizeMM source, target;
    bool isPhysical; ///< whether the texture repeats or is cropped
    TexelCounts texels;
};

/// The level at the wanted size; itself when it has that already, and null when it can't.
TexturePointer resize(const TexturePointer& texture, const Resizing& resizing)
{
    if (!resizing.isPhysical && texture->width() == resizing.texels.width &&
        texture->height() == resizing.texels.height)
        return texture;
    auto resized = std::make_shared<base::Texture<float>>(
        resizeTextureToPhysicalSize(*texture, resizing.source, resizing.target, resizing.texels));
    return resized->isEmpty() ? nullptr : resized;
}

TexturePointer repeatChannel(const base::Texture<float>& source, uint64_t numChannels)
{
    auto output =
        std::make_shared<base::Texture<float>>(source.width(), source.height(), source.depth(), numChannels);
    float* values = output->data();
    for (const float* value = source.data(); value != source.dataEnd(); ++value)
        values = std::fill_n(values, numChannels, *value);
    return output;
}

/// One plane's texture, resized, its single channel repeated if need be.
TexturePointer gatherPlane(const Resource::Plane& plane, size_t level, const base::ImageExtents& wanted,
                           const Resizing& resizing)
{
    TexturePointer texture = shareLevel(plane, level);
    const bool repeatsChannel = texture->channels() == 1 && wanted.channels > 1;
    if (texture->depth() != wanted.depth || (texture->channels() != wanted.channels && !repeatsChannel))
        return nullptr;
    texture = resize(texture, resizing);
    return texture && repeatsChannel ? repeatChannel(*texture, wanted.channels) : texture;
}

/// The channels of all planes, one after the other.
TexturePointer gatherPlanes(std::span<const Resource::Plane> planes, size_t level,
                            const base::ImageExtents& wanted, const Resizing& resizing)
{
    auto output = std::make_shared<base::Texture<float>>(wanted);
    uint64_t channel = 0;
    for (const Resource::Plane& plane : planes) {
        if (plane.levels->empty())
            continue;
        const TexturePointer texture = resize(shareLevel(plane, level), resizing);
        if (!texture || texture->depth() != wanted.depth || channel + texture->channels() > wanted.channels)
            return nullptr;
        base::copyImageChannels(*output, channel, 0, texture->channels(), *texture);
        channel += texture->channels();
    }
    return channel == wanted.channels ? output : nullptr;
}

/// Reverses the rows and converts the colours, in one pass over the texture.
TexturePointer convert(const base::Texture<float>& source, const color::ColorTransform* transform, bool flips)
{
    const uint64_t numOutputs = transform ? transform->getNumOutputChannels() : source.channels();
    auto output =
        std::make_shared<base::Texture<float>>(source.width(), source.height(), source.depth(), numOutputs);
    const uint64_t rowLength = source.width() * source.channels();
    // Without a flip the whole texture is a single row.
    const uint64_t numRows = flips ? source.height() : 1;
    const uint64_t length = flips ? rowLength : source.numValues();
    for (uint64_t slice = 0; slice < (flips ? source.depth() : 1); ++slice)
        for (uint64_t y = 0; y < numRows; ++y) {
            const float* row = source.pixel(0, flips ? source.height() - 1 - y : 0, slice);
            if (transform)
                transform->apply({row, row + length, source.channels()},
                                 {output->pixel(0, y, slice), numOutputs});
            else
                std::copy_n(row, length, output->pixel(0, y, slice));
        }
    return output;
}

} // namespace

TexturePointer Resource::loadTexture(const TextureRequest& request) const
{
    const base::ImageExtents stored = getLevelExtent(request.level);
    base::ImageExtents wanted = request.extents.value_or(stored);
    const Route route = getColorTransformTo(request.colorSpec);
    if (stored == base::ImageExtents() || wanted.channels == 0 || !route.exists)
        return nullptr;
    if (route.transform) {
        if (request.extents && wanted.channels != route.transform->getNumOutputChannels())
            return nullptr;
        wanted.channels = route.transform->getNumInputChannels();
    }

    const SizeMM size{widthMM, heightMM};
    const SizeMM target = request.sizeMM.value_or(size);
    const TexelCounts texels{stored.width, stored.height};
    const Resizing resizing{
        size, target, getPhysicalExtent(stored, size, target) != texels, {wanted.width, wanted.height}};
    const TexturePointer gathered = planes.size() == 1
                                        ? gatherPlane(planes.front(), request.level, wanted, resizing)
                                        : gatherPlanes(planes, request.level, wanted, resizing);
    const bool flips = request.origin.isListed() && textureOrigin.isListed() &&
                       request.origin != textureOrigin && maxHeightPixel(request.level) > 1;
    return gathered && (flips || route.transform) ? convert(*gathered, route.transform.get(), flips)
                                                  : gathered;
}

bool Resource::renderToTexture(base::Texture<float>& output, base::TextureOrigin origin, PixelSize size,
                               SizeMM sizeMM, SizeMM offsetMM) const
{
    if (planes.empty())
        return false;
    output.setSize(size.width, size.height, std::max<uint64_t>(getLevelExtent(0).depth, 1), getNumChannels());
    const SizeMM extent{widthMM > 0 ? widthMM : 1.0, heightMM > 0 ? heightMM : 1.0};
    const SizeMM pitch{sizeMM.width / size.width, sizeMM.height / size.height};
    const TexturePosition stepX{pitch.width / extent.width, 0.0, 0};
    const TexturePosition stepY{0.0, pitch.height / extent.height, 0};
    for (uint32_t y = 0; y < size.height; ++y)
        for (uint32_t x = 0; x < size.width; ++x)
            sampleFiltered({output.pixel(x, y), output.channels()},
                           {((x + 0.5) * pitch.width + offsetMM.width) / extent.width,
                            ((y + 0.5) * pitch.height + offsetMM.height) / extent.height, 0},
                           stepX, stepY, origin);
    return true;
}

bool Resource::mergePlanes()
{
    if (planes.size() < 2)
        return !planes.empty();
    auto merged = std::make_shared<MipChain>(getNumLevels());
    const SizeMM size{widthMM > 0 ? widthMM : 1.0, heightMM > 0 ? heightMM : 1.0};
    for (size_t level = 0; level < merged->size(); ++level)
        renderToTexture((*merged)[level], textureOrigin, getPixelSize(level), size, {});
    planes.assign(1, {std::move(merged), {}, {}});
    return true;
}

} // namespace zel::items
