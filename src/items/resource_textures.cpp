// How a resource's planes become the texture that a caller wants.

#include <algorithm>

#include "items/resource.h"
#include "items/texture_resizing.h"

namespace zel::items {

namespace {

using Texture = base::Texture<float>;

/// The plane's level, or its last one, shared with the resource.
TexturePointer shareLevel(const Resource::Plane& plane, size_t level)
{
    return {plane.levels, &(*plane.levels)[std::min(level, plane.levels->size() - 1)]};
}

Texture repeatChannel(const Texture& source, uint64_t numChannels)
{
    Texture output(source.width(), source.height(), source.depth(), numChannels);
    float* values = output.data();
    for (const float* value = source.data(); value != source.dataEnd(); ++value)
        values = std::fill_n(values, numChannels, *value);
    return output;
}

/// The texture of the only plane. A single channel serves any number.
TexturePointer gatherPlane(const Resource::Plane& plane, size_t level, const base::ImageExtents& wanted,
                           const TextureResizing& resizing)
{
    const TexturePointer texture = shareLevel(plane, level);
    const bool isRepeated = texture->channels() == 1 && wanted.channels > 1;
    if (texture->depth() != wanted.depth || (texture->channels() != wanted.channels && !isRepeated))
        return nullptr;
    const TexturePointer resized = resizeTextureToPhysicalSize(texture, resizing);
    return isRepeated ? std::make_shared<Texture>(repeatChannel(*resized, wanted.channels)) : resized;
}

/// The channels of all planes, one after the other.
std::shared_ptr<Texture> gatherPlanes(std::span<const Resource::Plane> planes, size_t level,
                                      const base::ImageExtents& wanted, const TextureResizing& resizing)
{
    auto output = std::make_shared<Texture>(wanted);
    uint64_t channel = 0;
    for (const Resource::Plane& plane : planes) {
        if (plane.levels->empty())
            continue;
        const TexturePointer texture = shareLevel(plane, level);
        if (texture->isEmpty() || texture->depth() != wanted.depth ||
            channel + texture->channels() > wanted.channels)
            return nullptr;
        base::copyImageChannels(*output, channel, 0, texture->channels(),
                                *resizeTextureToPhysicalSize(texture, resizing));
        channel += texture->channels();
    }
    return channel == wanted.channels ? output : nullptr;
}

/// Converts the colours and turns the rows around, in one pass over the texture.
Texture convert(const Texture& source, const color::ColorTransform* transform, bool flips)
{
    const uint64_t numOutputs = transform ? transform->getNumOutputChannels() : source.channels();
    Texture output(source.width(), source.height(), source.depth(), numOutputs);
    const uint64_t rowLength = source.width() * source.channels();
    for (uint64_t slice = 0; slice < source.depth(); ++slice)
        for (uint64_t y = 0; y < source.height(); ++y) {
            const float* row = source.pixel(0, flips ? source.height() - 1 - y : y, slice);
            float* outputRow = output.pixel(0, y, slice);
            if (transform)
                transform->apply({row, row + rowLength, source.channels()}, {outputRow, numOutputs});
            else
                std::copy_n(row, rowLength, outputRow);
        }
    return output;
}

bool isEmpty(const base::ImageExtents& extents)
{
    return extents.width == 0 || extents.height == 0 || extents.depth == 0 || extents.channels == 0;
}

} // namespace

TexturePointer Resource::loadTexture(const TextureRequest& request) const
{
    const base::ImageExtents stored = getLevelExtent(request.level);
    base::ImageExtents wanted = request.extents.value_or(stored);
    if (isEmpty(stored) || isEmpty(wanted))
        return nullptr;
    const auto [exists, transform] = getColorTransformTo(request.colorSpec);
    if (!exists || (transform && request.extents && wanted.channels != transform->getNumOutputChannels()))
        return nullptr;
    if (transform)
        wanted.channels = transform->getNumInputChannels();

    const SizeMM size{widthMM, heightMM};
    const TextureResizing resizing{size, request.sizeMM.value_or(size), wanted.width, wanted.height,
                                   channel != base::TextureChannel::AnisoRotation};
    const TexturePointer gathered = planes.size() == 1
                                        ? gatherPlane(planes.front(), request.level, wanted, resizing)
                                        : gatherPlanes(planes, request.level, wanted, resizing);
    const bool flips = hasOtherOrigin(request.origin) && wanted.height > 1;
    return gathered && (transform || flips)
               ? std::make_shared<Texture>(convert(*gathered, transform.get(), flips))
               : gathered;
}

bool Resource::mergePlanes()
{
    if (planes.size() < 2)
        return !planes.empty();
    auto merged = std::make_shared<MipChain>();
    for (size_t level = 0; level < getNumLevels(); ++level) {
        const base::ImageExtents extents{maxWidthPixel(level), maxHeightPixel(level), getLevelExtent(0).depth,
                                         getNumChannels()};
        const auto texture = gatherPlanes(
            planes, level, extents,
            {{}, {}, extents.width, extents.height, channel != base::TextureChannel::AnisoRotation});
        if (!texture)
            return false;
        merged->push_back(std::move(*texture));
    }
    planes.assign(1, {std::move(merged), {}, {}});
    return true;
}

ResourcePointer convertResourceColorSpec(const Resource& resource, const color::ColorSpecPointer& target)
{
    const color::ColorTransformPointer transform = resource.getColorTransformTo(target).transform;
    auto converted = std::make_shared<Resource>(resource);
    if (!transform || !converted->mergePlanes())
        return nullptr;
    auto levels = std::make_shared<MipChain>();
    for (const Texture& level : *converted->planes.front().levels)
        levels->push_back(convert(level, transform.get(), false));
    converted->planes.assign(1, {std::move(levels), {}, {}});
    converted->setColorSpec(target);
    return converted;
}

} // namespace zel::items
