#pragma once

#include "container/node_classes.h"
#include "items/stored_planes.h"

namespace zel::items {

struct ReadResource
{
    ResourcePointer resource;
    bool isDefault; ///< no data are stored, and the parameter's default stands in for them
};

/// The data behind a look-up. Throws std::runtime_error when they can't be read.
ReadResource readResource(const container::ZelResourceLookupOperatorNode& lookup, StoredPlanes& planes);

/// Whether readResource would give a resource with the properties of that one, if it had the same planes.
/// Reads no texels.
bool wouldReadResource(const container::ZelResourceLookupOperatorNode& lookup, const Resource& resource);
/// Whether the look-up's parameter may have such data: some classes of representations allow no textures for
/// it.
bool isAllowedFor(const container::ZelResourceLookupOperatorNode& lookup, const Resource& resource);
/// Whether the resource needs a texture. The others are plain values.
bool isStoredAsTexture(const Resource& resource);

/// The value of an operator: a look-up's data, or the operands combined. Throws std::runtime_error "Invalid
/// resource from resource operator node".
ResourcePointer makeResourceFromOperatorNode(const container::ZelResourceOperatorNode& source);

} // namespace zel::items
