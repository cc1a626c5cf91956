// How a resource's planes become the texture that a caller wants.

#include <algorithm>

#include "items/resource.h"
#include "items/sole_holder.h"
#include "items/texture_resizing.h"

namespace zel::items {

namespace {

using Texture = base::Texture<float>;

/// The plane's level, or its last one, shared with the resource.
TexturePointer shareLevel(const Resource::Plane& plane, size_t level)
{
    // The pointer leads to one level but owns the whole chain, so its use count is that of the
    // chain, which asSoleHolder() later relies on. The chain must have a level, as size() - 1
    // would wrap around for an empty one.
    return {plane.levels, &(*plane.levels)[std::min(level, plane.levels->size() - 1)]};
}

// The source must have a single channel, since each of its values is written numChannels times:
// 0.2, 0.7 become 0.2, 0.2, 0.2, 0.7, 0.7, 0.7 for three channels.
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

/// Whether the planes may meet in a texture that is as wide as the widest and as high as the highest of them.
bool canMeet(const std::vector<Resource::Plane>& planes, const base::ImageExtents& extents)
{
    MeetingTextures textures;
    textures.add(planes);
    return textures.mayBecome(extents);
}

/// The channels of all planes, one after the other. `resize(texture, plane)` brings each to the wanted size,
/// or answers null.
template <class Resize>
std::shared_ptr<Texture> gatherPlanes(std::span<const Resource::Plane> planes, size_t level,
                                      const base::ImageExtents& wanted, const Resize& resize)
{
    auto output = std::make_shared<Texture>(wanted);
    uint64_t channel = 0;
    for (const Resource::Plane& plane : planes) {
        // A plane without levels adds no channels. If they are missed, the count at the end shows
        // it: two planes of one channel each don't make the three that are wanted, and the answer
        // is null.
        if (plane.levels->empty())
            continue;
        const TexturePointer texture = shareLevel(plane, level);
        if (texture->isEmpty() || texture->depth() != wanted.depth ||
            channel + texture->channels() > wanted.channels)
            return nullptr;
        const TexturePointer resized = resize(texture, plane);
        if (!resized)
            return nullptr;
        base::copyImageChannels(*output, channel, 0, texture->channels(), *resized);
        channel += texture->channels();
    }
    return channel == wanted.channels ? output : nullptr;
}

/// Converts the colours of neighbouring texels; `output` may be their own place.
void convertTexels(const color::ColorTransform* transform, const float* texels, const float* end,
                   uint64_t numChannels, float* output)
{
    if (transform)
        transform->apply({texels, end, numChannels}, {output, transform->getNumOutputChannels()});
    else if (texels != output)
        std::copy(texels, end, output);
}

Texture convert(const Texture& source, const color::ColorTransform* transform, bool flips)
{
    const uint64_t numOutputs = transform ? transform->getNumOutputChannels() : source.channels();
    Texture output(source.width(), source.height(), source.depth(), numOutputs);
    const uint64_t rowLength = source.width() * source.channels();
    for (uint64_t slice = 0; slice < source.depth(); ++slice)
        for (uint64_t y = 0; y < source.height(); ++y) {
            const float* row = source.pixel(0, flips ? source.height() - 1 - y : y, slice);
            convertTexels(transform, row, row + rowLength, source.channels(), output.pixel(0, y, slice));
        }
    return output;
}

// The transform must leave the number of channels as it is; finish() sees to that. Rows are
// exchanged in pairs from the outside inwards, and both are converted right after their exchange.
void convertInPlace(Texture& texture, const color::ColorTransform* transform, bool flips)
{
    const uint64_t numChannels = texture.channels();
    if (!flips)
        return convertTexels(transform, texture.data(), texture.dataEnd(), numChannels, texture.data());
    const uint64_t rowLength = texture.width() * numChannels;
    for (uint64_t slice = 0; slice < texture.depth(); ++slice) {
        float* top = texture.pixel(0, 0, slice);
        float* bottom = texture.pixel(0, texture.height() - 1, slice);
        for (; top < bottom; top += rowLength, bottom -= rowLength) {
            std::swap_ranges(top, top + rowLength, bottom);
            convertTexels(transform, top, top + rowLength, numChannels, top);
            convertTexels(transform, bottom, bottom + rowLength, numChannels, bottom);
        }
        // The middle row of an odd height has no partner. With 5 rows the loop exchanges 0 with 4
        // and 1 with 3, and row 2 is left to convert; with 4 rows the pointers pass each other and
        // nothing is left.
        if (top == bottom)
            convertTexels(transform, top, top + rowLength, numChannels, top);
    }
}

/// A texture on its way to what a request asks for: all that is left are its colours and the order of its
/// rows.
struct Conversion
{
    TexturePointer texture; ///< null when the request can't be met
    color::ColorTransformPointer transform;
    bool flips;

    TexturePointer finish() const
    {
        if (!texture || !(transform || flips))
            return texture;
        // Working in place needs texels that keep their number of channels, and nobody else who
        // holds the texture or the chain that it lies in. Otherwise the result is a new texture
        // and the shared one stays as it was.
        Texture* own = !transform || transform->getNumOutputChannels() == texture->channels()
                           ? asSoleHolder(texture)
                           : nullptr;
        if (!own)
            return std::make_shared<Texture>(convert(*texture, transform.get(), flips));
        convertInPlace(*own, transform.get(), flips);
        return texture;
    }
};

bool isEmpty(const base::ImageExtents& extents)
{
    return extents.width == 0 || extents.height == 0 || extents.depth == 0 || extents.channels == 0;
}

Conversion gather(const Resource& resource, const TextureRequest& request);

/// Spectra are enlarged as colours, which takes a fraction of the memory. The result is the same, as both
/// steps are linear.
Conversion gatherConverted(const Resource& resource, TextureRequest request,
                           const color::ColorTransform& transform)
{
    auto levels = std::make_shared<MipChain>();
    levels->push_back(convert(*shareLevel(resource.planes.front(), request.level), &transform, false));
    Resource colors;
    colors.copyPropertiesFrom(resource);
    // gather() asks the resource for a transform when the request has none. The texels are
    // converted already, so the old spec must not lead to a second conversion.
    colors.setColorSpec(nullptr);
    colors.planes.push_back({std::move(levels), {}, {}});
    request.level = 0;
    request.transform = nullptr;
    return gather(colors, request);
}

Conversion gather(const Resource& resource, const TextureRequest& request)
{
    const std::vector<Resource::Plane>& planes = resource.planes;
    const base::ImageExtents stored = resource.getLevelExtent(request.level);
    base::ImageExtents wanted = request.extents.value_or(stored);
    // An empty Conversion has a null texture, which finish() hands on as the answer. Without
    // requested extents the planes themselves set the size, so they have to fit together.
    if (isEmpty(stored) || isEmpty(wanted) || (!request.extents && !canMeet(planes, stored)))
        return {};
    const auto [exists, transform] = request.transform ? Resource::Route{true, request.transform}
                                                       : resource.getColorTransformTo(request.colorSpec);
    // Requested extents count the channels after the conversion, while planes are gathered before
    // it. For a transform from 31 channels to 3, a request must ask for 3, and `wanted` then goes
    // on with 31.
    if (!exists || (transform && request.extents && wanted.channels != transform->getNumOutputChannels()))
        return {};
    if (transform)
        wanted.channels = transform->getNumInputChannels();

    // Worth it when the transform lowers the number of channels and the texture grows. At 1024 x
    // 1024 texels, 31 channels would take 32,505,856 values, while 3 channels take 3,145,728. A
    // single channel that is to be repeated doesn't qualify, as its count differs from the wanted
    // one.
    if (planes.size() == 1 && transform && transform->getNumOutputChannels() < stored.channels &&
        stored.channels == wanted.channels && stored.width * stored.height < wanted.width * wanted.height)
        return gatherConverted(resource, request, *transform);

    const SizeMM size{resource.widthMM, resource.heightMM};
    const bool flips = resource.hasOtherOrigin(request.origin) && wanted.height > 1;
    const double wantedHeight = request.sizeMM ? request.sizeMM->height : 0;
    // Turning the finished rows is enough while the physical height stays. With 100 mm stored and
    // 150 mm wanted, the texture holds one and a half maps, and turned afterwards it would begin
    // with the half one.
    if (flips && wantedHeight > 0 && size.height > 0 && wantedHeight != size.height) {
        // A map that repeats begins with its first row, as the host counts them.
        Resource turned(resource);
        turned.turnRows(request.origin);
        return gather(turned, request);
    }
    // Without a requested size the map keeps its own, and just the number of texels changes.
    // AnisoRotation is not interpolated, even if the request allows it.
    const TextureResizing resizing{size, request.sizeMM.value_or(size), wanted.width, wanted.height,
                                   request.interpolates &&
                                       resource.channel != base::TextureChannel::AnisoRotation};
    // The transform and the turn are handed back undone, so that takeTexture() can let go of the
    // resource before finish() looks for other holders.
    return {planes.size() == 1 ? gatherPlane(planes.front(), request.level, wanted, resizing)
                               : gatherPlanes(planes, request.level, wanted,
                                              [&](const TexturePointer& texture, const Resource::Plane&) {
                                                  return resizeTextureToPhysicalSize(texture, resizing);
                                              }),
            transform, flips};
}

} // namespace

TexturePointer Resource::loadTexture(const TextureRequest& request) const
{
    return gather(*this, request).finish();
}

TexturePointer takeTexture(ResourcePointer resource, const TextureRequest& request)
{
    // Levels behind the wanted one are dropped first, if nobody else holds the resource or the
    // chain: a request for level 1 of 8 leaves two. Those before it stay, as the request still
    // counts from 0.
    if (resource.use_count() == 1)
        for (const Resource::Plane& plane : resource->planes)
            if (MipChain* levels = asSoleHolder(plane.levels); levels && request.level < levels->size())
                levels->resize(request.level + 1);
    const Conversion conversion = gather(*resource, request);
    // Has to come between gathering and finishing: while the resource holds the chain, finish()
    // finds a second holder and copies the texture.
    resource.reset();
    return conversion.finish();
}

void Resource::turnRows(base::TextureOrigin origin)
{
    // Other resources may share the old chains, so each plane gets a new one instead of being
    // turned in place.
    for (size_t i = 0; hasOtherOrigin(origin) && i < planes.size(); ++i) {
        auto levels = std::make_shared<MipChain>();
        for (const Texture& level : *planes[i].levels)
            levels->push_back(convert(level, nullptr, true));
        planes[i].levels = std::move(levels);
    }
    if (origin.isListed())
        textureOrigin = origin;
}

// Collects the levels in `merged` and replaces the planes at the very end, so they are unchanged
// whenever it answers false. A single plane counts as merged already; without planes the answer is
// false.
bool Resource::mergePlanes()
{
    if (planes.size() < 2)
        return !planes.empty();
    auto merged = std::make_shared<MipChain>();
    for (size_t level = 0; level < getNumLevels(); ++level) {
        const PixelSize size = getPixelSize(level);
        const base::ImageExtents extents{size.width, size.height, getLevelExtent(0).depth, getNumChannels()};
        if (!canMeet(planes, extents))
            return false;
        // Planes repeat over the surface, so their edges meet when they are drawn at another size.
        const auto draw = [&](const TexturePointer& texture, const Plane& plane) -> TexturePointer {
            if (texture->width() == size.width && texture->height() == size.height)
                return texture;
            Resource alone;
            alone.copyPropertiesFrom(*this);
            alone.planes.push_back(plane);
            auto drawn = std::make_shared<Texture>();
            return alone.renderToTexture(*drawn, textureOrigin, size, {widthMM, heightMM}, {}) ? drawn
                                                                                               : nullptr;
        };
        const auto texture = gatherPlanes(planes, level, extents, draw);
        if (!texture)
            return false;
        merged->push_back(std::move(*texture));
    }
    planes.assign(1, {std::move(merged), {}, {}});
    return true;
}

// Works on a copy whose planes are merged first, since the transform takes all channels of a texel
// together. Null comes back when there is no transform to apply, whatever the reason, and when the
// planes can't be merged.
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
