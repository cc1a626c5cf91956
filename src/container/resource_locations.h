#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/smart_enum.h"
#include "container/node_classes.h"

namespace zel::container {

/// Where resources are looked up. An edit in progress has resources of its own, which hide the material's
/// from the nodes inside the edit.
struct EditStateWords
{
    enum Value { Default, InProgress, Material, File };
    static constexpr const char* words[] = {"Default", "InProgress", "Material", "File"};
};
using EditState = base::SmartEnum<EditStateWords>;

/// The resources of that scope for `node`, or null. By default these are those of the edit around the node,
/// or else the material's.
ZelResourceCollectionNode* findResourceScopeCollection(const ZelBaseNode& node, EditState scope);

/// Walks down from `start`; a path without names leads to `start` itself.
ZelResourceNode* findResourceNode(ZelResourceNode* start, std::string_view path);

/// The paths of the resources that a look-up stands for, each below the collection of a scope.
std::vector<std::string> readResourceLocations(const ZelAbstractLookupOperatorNode& lookup);

/// The resource at a location that `node` holds, in the first scope that has one there; null for an empty
/// one.
ZelResourceNode* resolveResourceLocation(const ZelBaseNode& node, std::string_view location);

} // namespace zel::container
