#pragma once

#include "container/node_classes.h"
#include "items/storing/resource_storing.h"

namespace zel::items {

/// Writes the item and everything below it into a node of its class. What other programs have stored there
/// stays. With `skipsFilters`, idle filters and invalid resources are left out. Whether all of it is in the
/// file; the node is of no use otherwise.
bool storeParameters(ZelRepresentationItem& item, container::ZelRepresentationNode& node, bool skipsFilters,
                     ResourceLookupMap& map);

} // namespace zel::items
