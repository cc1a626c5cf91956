#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/image.h"
#include "container/resource_locations.h"

namespace zel::nodes {

using container::EditState;
using container::ZelResourceLookupOperatorNode;

// A look-up names its resources by their paths below the resources of an edit, a material or the file. These
// functions find and store the resources behind such a list.

container::ZelUniformNode* getUniformResource(const ZelResourceLookupOperatorNode& lookup, size_t index);
container::ZelDataNode* getDataResource(const ZelResourceLookupOperatorNode& lookup, size_t index);
/// The colour specification of the look-up's data, or null.
container::ZelColorSpecNode* findResourceColorSpecNode(const ZelResourceLookupOperatorNode& lookup);

/// The resources of a scope, with everything on the way to them created where it is missing.
container::ZelResourceCollectionNode* getOrCreateResourceScopeCollection(container::ZelBaseNode& node,
                                                                         EditState scope);
// The node at a path below a collection, created when it is missing. Null when the file takes none.
container::ZelMipMapNode* createMipMapNodePath(container::ZelResourceCollectionNode& resources,
                                               std::string_view path);
container::ZelUniformNode* createUniformNodePath(container::ZelResourceCollectionNode& resources,
                                                 std::string_view path);
/// A uniform resource for that location. When another resource is already there, the location changes.
container::ZelUniformNode* createUniformResourceAtLocation(ZelResourceLookupOperatorNode& lookup,
                                                           size_t index, EditState scope);

/// Shortens the list, or adds names that are free in the scope's resources.
bool setNumResourceLocations(ZelResourceLookupOperatorNode& lookup, size_t count, EditState scope);
/// Names the axes of the data behind the look-up, which read as before (writeLayout).
bool store(ZelResourceLookupOperatorNode& lookup, std::span<const std::wstring> layout, EditState scope);
/// Writes a mip chain into the resources behind the look-up, the channels shared out evenly among them.
/// `furtherExtents` are those of writeTextureWithAxisOrder.
bool storeLookupResources(ZelResourceLookupOperatorNode& lookup, std::span<const base::Texture<float>> levels,
                          std::span<const uint64_t> furtherExtents, EditState scope);
/// Links every resource behind the look-up to the colour specification.
bool writeResourceColorSpecLink(ZelResourceLookupOperatorNode& lookup,
                                const container::ZelColorSpecNode& colorSpec, EditState scope);

} // namespace zel::nodes
