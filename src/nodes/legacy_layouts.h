#pragma once

#include <vector>

#include "container/node_classes.h"

namespace zel::nodes {

// Files below version 1 keep what belongs to a resource with whatever uses it. The users are found by
// searching the file, so ask only when the resource itself doesn't answer.

bool hasLegacyLayout(const container::ZelFile& file);

/// The metadata that such a file keeps for the resource, or null.
container::ZelRepresentationInfoNode*
findSoleRepresentationMetaData(const container::ZelResourceNode& resource);
/// In the order of the materials and their representations.
std::vector<container::ZelRepresentationNode*>
findRepresentationsUsingResource(const container::ZelResourceNode& resource);
/// Those of the resource's material, or of the whole file for a resource outside materials.
std::vector<container::ZelResourceLookupOperatorNode*>
findReferencingResourceLookups(const container::ZelResourceNode& resource);

} // namespace zel::nodes
