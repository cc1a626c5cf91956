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
/// The same, and what is missing on the way is created. Null when the file takes nothing.
ZelResourceCollectionNode* getOrCreateResourceScopeCollection(ZelBaseNode& node, EditState scope);

/// Walks down from `start`; a path without names leads to `start` itself.
ZelResourceNode* findResourceNode(ZelResourceNode* start, std::string_view path);

/// The paths of the resources that a look-up stands for, each below the collection of a scope. The list stays
/// until somebody writes to the file. Look-ups that only a later version knows are nodes of any class here.
const std::vector<std::string>& readResourceLocations(const ZelBaseNode& lookup);

/// Where the locations that a node holds are looked up, in this order.
struct ResourceScopes
{
    std::vector<ZelResourceCollectionNode*> collections;
};
const ResourceScopes& listResourceScopes(const ZelBaseNode& node);

/// The resource at a location that `node` holds, in the first scope that has one of that class there; null
/// for an empty location.
template <class Node = ZelResourceNode>
Node* resolveResourceLocation(const ZelBaseNode& node, std::string_view location)
{
    if (!location.empty())
        for (ZelResourceCollectionNode* resources : listResourceScopes(node).collections)
            if (auto* found = dynamic_cast<Node*>(findResourceNode(resources, location)))
                return found;
    return nullptr;
}

/// The same for a location by its position in the look-up's list; null beyond them.
template <class Node = ZelResourceNode>
Node* resolveResourceLocation(const ZelAbstractLookupOperatorNode& lookup, size_t index)
{
    const std::vector<std::string>& locations = readResourceLocations(lookup);
    return index < locations.size() ? resolveResourceLocation<Node>(lookup, locations[index]) : nullptr;
}
/// The resources behind a look-up, one for each location: null where it leads nowhere.
std::vector<ZelResourceNode*> resolveResourceLocations(const ZelAbstractLookupOperatorNode& lookup);

} // namespace zel::container
