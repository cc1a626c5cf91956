#pragma once

#include <span>
#include <string>

#include "base/image.h"
#include "container/resource_locations.h"

namespace zel::nodes {

using container::EditState;
using container::ZelResourceLookupOperatorNode;

// A look-up names its resources by their paths below the resources of an edit, a material or the file. These
// functions store such lists and the resources behind them. A collection that holds resources never gives way
// to new data: what would need its place fails.

/// Shortens the list, or adds names that no resource has which the look-up or the scope sees.
bool setNumResourceLocations(ZelResourceLookupOperatorNode& lookup, size_t count, EditState scope);

/// A new resource for the location of that number. When another one is already there, the location changes.
/// Null when there is no such location and when the file takes nothing.
container::ZelUniformNode* createUniformResourceAtLocation(ZelResourceLookupOperatorNode& lookup,
                                                           size_t index, EditState scope);
/// A new texture of as many levels at a path where no resource is. Null when the file takes nothing.
container::ZelResourceNode* createTextureAt(container::ZelResourceCollectionNode& resources,
                                            const std::string& path, size_t numLevels);

/// Writes a mip chain into the resources behind the look-up, which share its channels out evenly.
/// `furtherExtents` are those of writeTextureWithAxisOrder. Nothing is written when there is no even share.
bool storeLookupResources(ZelResourceLookupOperatorNode& lookup, std::span<const base::Texture<float>> levels,
                          std::span<const uint64_t> furtherExtents, bool half, EditState scope);

// These write into each resource behind the look-up. False when one doesn't take it, or there is none.

/// Names the axes of the data, which read as before (writeLayout). Older look-ups keep the names themselves.
bool store(ZelResourceLookupOperatorNode& lookup, std::span<const std::wstring> layout, EditState scope);
bool writeResourceColorSpecLink(ZelResourceLookupOperatorNode& lookup,
                                const container::ZelColorSpecNode& colorSpec, EditState scope);

/// The colour specification of the look-up's data, or null.
container::ZelColorSpecNode* findResourceColorSpecNode(const ZelResourceLookupOperatorNode& lookup);

} // namespace zel::nodes
