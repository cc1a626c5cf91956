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
void removeUnreferencedResources(const std::vector<ZelResourceNode*>& resources, ZelBaseNode& material);

/// Whether anybody names one of the resources in another way than by a look-up, which finds it in the file's
/// resources as well as in its material's.
bool areNamedByLinks(const std::vector<const ZelResourceNode*>& resources);

} // namespace zel::container
