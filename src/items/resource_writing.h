#pragma once

#include "container/node_classes.h"
#include "items/resource.h"

namespace zel::items {

/// How many nodes the resource takes behind a look-up that had `numLocations` so far. Channels that had a
/// texture each still have one each when they have become a single plane.
size_t countResourceNodes(const Resource& resource, size_t numLocations);

/// Writes the resource behind a look-up with as many locations, which lead nowhere yet. Texels that the file
/// has already are copied as they are stored.
bool writeResource(const Resource& resource, container::ZelResourceLookupOperatorNode& lookup);

} // namespace zel::items
