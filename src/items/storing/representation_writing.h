#pragma once

#include <string_view>

#include "container/node_classes.h"
#include "container/node_editing.h"
#include "items/storing/resource_storing.h"

namespace zel::items {

/// The TypeKey of the node class that stores the item; empty when files can't hold it.
std::string_view itemTypeKey(const ZelRepresentationItem& item);

/// A filter without an enabled resource isn't stored: what it filters takes its place. Null when there is
/// nothing below it.
ZelRepresentationItem* skipIdleFilters(ZelRepresentationItem* item);

/// A node of that class, under a free name, to write an item into. It begins as a copy of what is stored,
/// which may hold more than items know, such as previews. A stored filter may have given way to what it
/// filters, and a new one may stand before what is stored.
container::DraftNode makeDraft(container::ZelBaseNode* stored, std::string_view typeKey,
                               container::ZelBaseNode& parent);

/// Writes the item and everything below it into a node of its class. What other programs have stored there
/// stays. With `skipsFilters`, idle filters and invalid resources are left out. Whether all of it is in the
/// file; the node is of no use otherwise.
bool storeParameters(ZelRepresentationItem& item, container::ZelRepresentationNode& node, bool skipsFilters,
                     ResourceLookupMap& map);

/// The class, description and processing info alone.
bool writeRepresentationHeader(const ZelRepresentationItem& item, container::ZelRepresentationNode& node);

} // namespace zel::items
