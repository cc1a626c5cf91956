/*
 * Answers the size, channels and color conversion of a resource whose image may be spread over
 * several planes. Planes count as parts of one image: their channels add up, while width and
 * height are the largest found. The conversion is worked out on demand and kept for the latest
 * target only, guarded by transformLock_; setColorSpec drops it when the source changes.
 */
#include "items/resource.h"

#include <algorithm>
#include <limits>
#include <mutex>

#include "base/logging.h"

namespace zel::items {

namespace {

// Ids begin at 1. The counter is atomic, so resources made on several threads at once still get
// different ids.
uint64_t nextResourceId()
{
    static std::atomic<uint64_t> last{0};
    return ++last;
}

} // namespace

Resource::Resource() : id_(nextResourceId()) {}

// The copy has its own id but shares the mip chains, since a plane holds them by pointer. The
// cached route isn't taken over.
Resource::Resource(const Resource& other) : planes(other.planes), id_(nextResourceId())
{
    copyPropertiesFrom(other);
}

void Resource::setColorSpec(color::ColorSpecPointer colorSpec)
{
    // The cached route starts from the old source and would convert wrongly from another. Setting
    // the same pointer again keeps it.
    if (colorSpec != colorSpec_) {
        std::unique_lock lock(transformLock_);
        cachedTarget_.reset();
        cachedRoute_ = {false, nullptr};
    }
    colorSpec_ = std::move(colorSpec);
}

void Resource::copyPropertiesFrom(const Resource& other)
{
    channel = other.channel;
    storageKind = other.storageKind;
    isTexture = other.isTexture;
    widthMM = other.widthMM;
    heightMM = other.heightMM;
    dimensionNames = other.dimensionNames;
    textureOrigin = other.textureOrigin;
    setColorSpec(other.colorSpec());
}

// Makes one plane with a single texel that has a channel for each value. The chain is new, so a
// resource that shared the old planes keeps its values.
void Resource::setConstantValues(std::span<const float> values)
{
    auto levels = std::make_shared<MipChain>(1);
    levels->front().assignFromBuffer(1, 1, 1, values.size(), values.data());
    planes.assign(1, {std::move(levels), {}, {}});
}

size_t Resource::getNumLevels() const
{
    size_t count = 0;
    for (const Plane& plane : planes)
        count = std::max(count, plane.levels->size());
    return count;
}

// A plane of three channels beside one of one channel gives 4. Planes without levels add nothing.
uint64_t Resource::getNumChannels() const
{
    uint64_t count = 0;
    for (const Plane& plane : planes)
        count += plane.levels->empty() ? 0 : plane.levels->front().channels();
    return count;
}

uint64_t Resource::getTargetNumChannels(const color::ColorSpecPointer& target) const
{
    const Route route = getColorTransformTo(target);
    // Without a transform the values stay as they are, and so does their number of channels.
    return route.transform ? route.transform->getNumOutputChannels() : getNumChannels();
}

// Planes that lack the level are passed over, and 0 means that none has it.
uint64_t Resource::maxWidthPixel(size_t level) const
{
    uint64_t width = 0;
    for (const Plane& plane : planes)
        if (level < plane.levels->size())
            width = std::max(width, (*plane.levels)[level].width());
    return width;
}

uint64_t Resource::maxHeightPixel(size_t level) const
{
    uint64_t height = 0;
    for (const Plane& plane : planes)
        if (level < plane.levels->size())
            height = std::max(height, (*plane.levels)[level].height());
    return height;
}

PixelSize Resource::getPixelSize(size_t level) const
{
    return {static_cast<uint32_t>(maxWidthPixel(level)), static_cast<uint32_t>(maxHeightPixel(level))};
}

base::ImageExtents Resource::getLevelExtent(size_t level) const
{
    base::ImageExtents extent;
    // The first plane alone decides whether the level exists.
    if (planes.empty() || level >= planes.front().levels->size())
        return extent;
    for (const Plane& plane : planes)
        if (!plane.levels->empty()) {
            // A plane with fewer levels takes part with its last. At level 2, a plane of three
            // levels gives its level 2 and a plane of one level its level 0, so no channels are
            // lost.
            const base::Texture<float>& texture = (*plane.levels)[std::min(level, plane.levels->size() - 1)];
            extent = {std::max(extent.width, texture.width()), std::max(extent.height, texture.height()),
                      std::max(extent.depth, texture.depth()), extent.channels + texture.channels()};
        }
    return extent;
}

// An origin that isn't listed, on either side, counts as no disagreement.
bool Resource::hasOtherOrigin(base::TextureOrigin origin) const
{
    return origin.isListed() && textureOrigin.isListed() && origin != textureOrigin;
}

Resource::Route Resource::getColorTransformTo(const color::ColorSpecPointer& target) const
{
    // True with a null transform means that the values can be used unchanged.
    if (channel != base::TextureChannel::Color || !colorSpec_ || !target)
        return {true, nullptr};
    const auto isCached = [&] {
        // Compares owners, not addresses, so a new spec at the address of a destroyed one isn't
        // mistaken for it.
        return !cachedTarget_.owner_before(target) && !target.owner_before(cachedTarget_);
    };
    {
        std::shared_lock lock(transformLock_);
        if (isCached())
            return cachedRoute_;
    }
    std::unique_lock lock(transformLock_);
    // Asked again because another thread may have filled the cache between the two locks. The
    // computation runs under the exclusive lock, so it must not take transformLock_ itself.
    if (!isCached()) {
        cachedRoute_ = computeColorTransform(*target);
        cachedTarget_ = target;
    }
    return cachedRoute_;
}

Resource::Route Resource::computeColorTransform(const color::ColorSpec& target) const
{
    const uint64_t numChannels = getNumChannels();
    const color::ColorSpec* source = colorSpec_.get();
    if (numChannels != source->getNumChannels()) {
        ZEL_LOG(base::zelLogger, Warning,
                "Resource (" << numChannels << " channels) has a non-matching color spec ("
                             << source->getNumChannels() << " channels)"
                             << (numChannels == 3 ? ", assuming sRGB,E instead" : ""));
        // Four channels with a spec for three pass unconverted; three channels with a spec for one
        // are read as sRGB.
        if (numChannels != 3)
            return {true, nullptr};
        source = color::defaultSrgbColorSpec().get();
    }
    const auto transform = source->createTransformTo(target);
    // Only a missing transform makes the route fail. An identity becomes null but succeeds, which
    // spares callers a conversion without effect.
    return {transform != nullptr, isIdentityColorTransform(transform) ? nullptr : transform};
}

ResourcePointer makeConstantResource(std::span<const float> values, base::TextureChannel channel)
{
    auto resource = std::make_shared<Resource>();
    resource->channel = channel;
    resource->setConstantValues(values);
    return resource;
}

} // namespace zel::items
