#pragma once

#include <map>
#include <string>
#include <vector>

#include "container/node_classes.h"

namespace zel::nodes {

using container::ZelAbstractLookupOperatorNode;
using container::ZelBaseNode;
using container::ZelResourceNode;

// The look-ups below a representation and the resources that they reach. The order, depth first with children
// by name, is the one in which hosts count resources, so it holds from call to call.

std::vector<ZelAbstractLookupOperatorNode*> collectLookupOperatorNodes(const ZelBaseNode& node);
/// The resource look-ups, those with the same list of locations only once.
std::vector<container::ZelResourceLookupOperatorNode*> collectDistinctLookupNodes(const ZelBaseNode& node);

/// Each resource once, in the order in which the look-ups name them first.
std::vector<ZelResourceNode*> resolveResourceLookup(const ZelBaseNode& node);

/// A way to a resource: findByText(*lookup, selector) answers it.
struct ResourceSelection
{
    ZelAbstractLookupOperatorNode* lookup;
    std::string selector;
};
std::map<const ZelResourceNode*, std::vector<ResourceSelection>>
buildResourceLookupMap(const ZelBaseNode& node);

} // namespace zel::nodes
