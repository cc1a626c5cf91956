/*
 * Adapts the textures of coat items to a decoder's targets and keeps the results for later calls.
 * getTexture looks for the item by address, then for an equivalent item, and builds a texture
 * last. The four hasStale tests serve twice: buildTexture asks them what to change in a stored
 * resource, and setSettings which finished textures to drop. Lookups lock the entries, but
 * setSettings and clear do not, so those must not run alongside getTexture.
 */
#include "brdf/layers/texture_cache.h"

#include <algorithm>
#include <mutex>
#include <stdexcept>

namespace zel::brdf {

using items::Resource;
using items::ResourcePointer;
using items::SizeMM;
using items::ZelResourceItem;

void TextureCache::setSettings(const TextureCacheSettings& settings)
{
    settings_ = settings;
    std::erase_if(entries_, [this](const Entry& entry) {
        return hasStalePixelSize(*entry.texture) || hasStaleSizeMM(*entry.texture) ||
               hasStaleOrigin(*entry.texture) || hasStaleColorSpec(*entry.texture);
    });
}

void TextureCache::clear()
{
    entries_.clear();
    settings_ = {.keepUniformValues = settings_.keepUniformValues};
}

const TextureCache::Entry* TextureCache::find(const ZelResourceItem& item) const
{
    // Items are told apart by address, so clear has to run before they are destroyed, or a new
    // item at the same address would get the old texture. The caller holds mutex_.
    const auto found = std::ranges::find(entries_, &item, &Entry::item);
    return found == entries_.end() ? nullptr : &*found;
}

ResourcePointer TextureCache::getTexture(const ZelResourceItem* item) const
{
    if (!item)
        return nullptr;
    {
        std::shared_lock lock(mutex_);
        if (const Entry* entry = find(*item))
            return entry->texture;
    }
    std::unique_lock lock(mutex_);
    // Another thread may have built the texture between the two locks, so the search is repeated
    // before any work is done.
    if (const Entry* entry = find(*item))
        return entry->texture;
    const uint64_t hash = hashResourceItem(*item);
    const auto same = std::ranges::find_if(entries_, [&](const Entry& entry) {
        return entry.hash == hash && resourceItemsEquivalent(*entry.item, *item);
    });
    ResourcePointer texture = same != entries_.end() ? same->texture : buildTexture(*item);
    if (texture)
        entries_.push_back({item, hash, texture});
    return texture;
}

bool TextureCache::hasStalePixelSize(const Resource& resource) const
{
    if (!settings_.pixelSize)
        return false;
    const items::PixelSize size = resource.getPixelSize();
    // A uniform value has no size to compare and counts as stale once a pixel size is set and
    // values aren't kept. The texture built from it has isTexture set and is compared by size from
    // then on.
    return resource.isTexture
               ? size.width != settings_.pixelSize->width || size.height != settings_.pixelSize->height
               : !settings_.keepUniformValues;
}

bool TextureCache::hasStaleSizeMM(const Resource& resource) const
{
    if (!settings_.sizeMM)
        return false;
    // A texture with a zero width or height is left alone: 0 x 10 mm gives a product of 0,
    // whatever the target.
    return resource.isTexture
               ? resource.widthMM * resource.heightMM != 0 && (resource.widthMM != settings_.sizeMM->width ||
                                                               resource.heightMM != settings_.sizeMM->height)
               : !settings_.keepUniformValues && settings_.pixelSize;
}

bool TextureCache::hasStaleOrigin(const Resource& resource) const
{
    return settings_.origin && !resource.textureOrigin.empty() && resource.textureOrigin != *settings_.origin;
}

bool TextureCache::hasStaleColorSpec(const Resource& resource) const
{
    return settings_.colorSpec && resource.channel == base::TextureChannel::Color && resource.colorSpec() &&
           !resource.colorSpec()->equals(*settings_.colorSpec);
}

ResourcePointer TextureCache::buildTexture(const ZelResourceItem& item) const
{
    const ResourcePointer source = item.getResource();
    if (!source)
        return nullptr;
    const bool resizes = hasStalePixelSize(*source);
    const bool scales = hasStaleSizeMM(*source);
    const bool flips = hasStaleOrigin(*source);
    const bool converts = hasStaleColorSpec(*source);
    if (!resizes && !scales && !flips && !converts) {
        // Data that fit are handed out directly unless they span several planes. Those are merged
        // in a copy, not in the resource that the item holds.
        if (source->planes.size() < 2)
            return source;
        auto merged = std::make_shared<Resource>(*source);
        merged->mergePlanes();
        return merged;
    }

    auto texture = std::make_shared<Resource>();
    texture->copyPropertiesFrom(*source);
    if (flips)
        texture->textureOrigin = *settings_.origin;
    if (converts)
        texture->setColorSpec(settings_.colorSpec);
    // A value becomes a texture here. With a target of 512 x 512 pixels and nothing else set, it
    // is declared 10 x 10 mm with its origin at the top left.
    if (!source->isTexture && !settings_.keepUniformValues && settings_.pixelSize) {
        constexpr SizeMM kDefaultSize{10.0, 10.0};
        const SizeMM size = settings_.sizeMM.value_or(kDefaultSize);
        texture->isTexture = true;
        texture->widthMM = size.width;
        texture->heightMM = size.height;
        texture->textureOrigin = settings_.origin.value_or(base::TextureOrigin::TopLeft);
    } else if (scales) {
        texture->widthMM = settings_.sizeMM->width;
        texture->heightMM = settings_.sizeMM->height;
    }

    items::TextureRequest request{.origin = texture->textureOrigin, .colorSpec = texture->colorSpec()};
    if (resizes) {
        const color::ColorSpecPointer& spec = texture->colorSpec();
        // The channel count follows the target color spec, because a conversion can change it;
        // without a spec the source's count stays.
        request.extents = {settings_.pixelSize->width, settings_.pixelSize->height,
                           source->getLevelExtent(0).depth,
                           spec ? spec->getNumChannels() : source->getNumChannels()};
    }
    if (scales && source->isTexture)
        request.sizeMM = settings_.sizeMM;
    const items::TexturePointer adapted = source->loadTexture(request);
    if (!adapted)
        throw std::runtime_error("A texture of a clear coat could not be adapted to the decoder");
    texture->planes.push_back({std::make_shared<items::MipChain>(1, *adapted), {}, {}});
    if (texture->dimensionNames.size() < 3)
        texture->dimensionNames = nodes::getParameterChannelLayout(item.getParameterId());
    return texture;
}

} // namespace zel::brdf
