#pragma once

#include <vector>

#include "container/node_classes.h"
#include "container/zel_file.h"
#include "items/resource.h"

namespace zel::items {

/// The nodes of the file that hold the plane's texels, and give them to every look-up alike.
std::vector<container::HeldValues::Holders> findHolders(const Resource::Plane& plane,
                                                        container::ZelFile& file);

/// How many nodes the resource takes behind a look-up that had `numLocations` so far. Channels that had a
/// texture each still have one each when they have become a single plane.
size_t countResourceNodes(const Resource& resource, size_t numLocations);

/// Writes the resource behind a look-up with as many locations, which lead nowhere yet. Texels that the file
/// has already are copied as they are stored.
bool writeResource(const Resource& resource, container::ZelResourceLookupOperatorNode& lookup);

} // namespace zel::items
