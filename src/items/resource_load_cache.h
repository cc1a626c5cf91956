#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "items/stored_planes.h"

namespace zel::items {

/// The resources that one item tree has read so far, so that each stored texture is in memory once.
class ResourceLoadCache
{
public:
    /// The data behind a look-up. Throws what readResource throws.
    ResourcePointer load(const container::ZelResourceLookupOperatorNode& lookup);
    bool mayCombine(const base::ImageExtents& extents) { return planes_.mayCombine(extents); }

private:
    struct Loaded
    {
        base::TextureChannel channel; ///< parameters with others mean something else by the same data
        ResourcePointer resource;
    };
    std::unordered_map<std::string, std::vector<Loaded>> loaded_; ///< by their locations
    StoredPlanes planes_;
};

} // namespace zel::items
