#pragma once

#include <string>
#include <vector>

#include "container/node_classes.h"

namespace zel::nodes {

// Files below version 1 keep what belongs to a resource with whatever uses it. The users are found by
// searching the file, so ask only when the resource itself doesn't answer.

bool hasLegacyLayout(const container::ZelFile& file);

/// The metadata that such a file keeps for the resource, or null.
const container::ZelMetaDataNode* findSoleRepresentationMetaData(const container::ZelResourceNode& resource);
/// The colour specification that is stored with the resource or around it, or else in that metadata; null
/// when there is none.
container::ZelColorSpecNode* findColorSpecNode(const container::ZelResourceNode& resource);
/// The first metadata with a dataset of that name among the resource's own and those of the look-ups that
/// refer to it, or null.
const container::ZelMetaDataNode* findMetaDataWith(const container::ZelResourceNode& resource,
                                                   const std::string& dataset);

/// In the order of the materials and their representations.
std::vector<container::ZelRepresentationNode*>
findRepresentationsUsingResource(const container::ZelResourceNode& resource);
/// Those of the resource's material, or of the whole file for a resource outside materials.
std::vector<container::ZelResourceLookupOperatorNode*>
findReferencingResourceLookups(const container::ZelResourceNode& resource);

} // namespace zel::nodes
