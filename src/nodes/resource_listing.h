#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelAbstractLookupOperatorNode;
using container::ZelBaseNode;
using container::ZelResourceNode;

// The resources that the look-ups below a node reach, as a rule those of a representation. Both answers are
// kept until somebody writes to the file.

/// Each resource once, in the order in which the look-ups name them first. They are taken depth first with
/// children by name. Hosts count resources in this order, so it holds from call to call.
const std::vector<ZelResourceNode*>& resolveResourceLookup(const ZelBaseNode& node);

/// A way to a resource: findByText(*lookup, selector) answers it.
struct ResourceSelection
{
    ZelAbstractLookupOperatorNode* lookup;
    std::string selector;
};
using ResourceLookupMap = std::unordered_map<const ZelResourceNode*, std::vector<ResourceSelection>>;
/// All ways to each of these resources. Look-ups with the same list of locations count as one.
const ResourceLookupMap& buildResourceLookupMap(const ZelBaseNode& node);

} // namespace zel::nodes
