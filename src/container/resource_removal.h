#pragma once

#include <vector>

#include "container/node_classes.h"

namespace zel::container {

// A store leads look-ups to new resources, and the old ones make room, unless anybody else may want them.
// What no look-up ever named isn't touched: other programs find such resources by their names.

/// The resources to which look-ups lead from the node and from below it: those of the material, of an edit in
/// progress, and of the file.
std::vector<ZelResourceNode*> listReferencedResources(ZelBaseNode& node);

/// Removes those of the resources that nothing in the file names any more: no look-up, of whatever class, no
/// link, no path in any text.
void removeUnreferencedResources(std::vector<ZelResourceNode*> resources, ZelBaseNode& material);

} // namespace zel::container
