#pragma once

#include <optional>
#include <shared_mutex>
#include <vector>

#include "items/resource_item.h"

namespace zel::brdf {

/// What a decoder wants textures as. Whatever is unset stays as it is stored.
struct TextureCacheSettings
{
    std::optional<base::TextureOrigin> origin = {};
    std::optional<items::PixelSize> pixelSize = {};
    std::optional<items::SizeMM> sizeMM = {};
    color::ColorSpecPointer colorSpec = {};
    bool keepUniformValues = true; ///< otherwise a value becomes a texture of the target's pixel size
};

/// A coat's parameters as a decoder wants them, each adapted once however often it is asked for. Items that
/// select the same data share one texture, and data that fit already are handed out as they are. Looking up
/// is safe from any number of threads; changing the settings is not.
class TextureCache
{
public:
    const TextureCacheSettings& settings() const { return settings_; }
    /// Drops what no longer fits.
    void setSettings(const TextureCacheSettings& settings);
    /// Forgets every texture, before their items go, and the targets.
    void clear();

    /// Null for null, and for an item without a resource.
    items::ResourcePointer getTexture(const items::ZelResourceItem* item) const;

private:
    struct Entry
    {
        const items::ZelResourceItem* item;
        uint64_t hash;
        items::ResourcePointer texture;
    };

    const Entry* find(const items::ZelResourceItem& item) const;
    items::ResourcePointer buildTexture(const items::ZelResourceItem& item) const;
    bool hasStalePixelSize(const items::Resource& resource) const;
    bool hasStaleSizeMM(const items::Resource& resource) const;
    bool hasStaleOrigin(const items::Resource& resource) const;
    bool hasStaleColorSpec(const items::Resource& resource) const;

    TextureCacheSettings settings_;
    mutable std::shared_mutex mutex_;
    mutable std::vector<Entry> entries_; ///< a coat has a handful
};

} // namespace zel::brdf
