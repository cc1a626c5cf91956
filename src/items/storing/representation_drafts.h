#pragma once

#include <string_view>

#include "container/node_editing.h"
#include "items/representation_item.h"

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

/// Removes the tables for samplers that the complete draft has from what it replaces, unless both look alike.
/// Layers have tables of their own.
bool removeOldSamplers(container::ZelRepresentationNode& draft, const container::ZelBaseNode* replaced);

} // namespace zel::items
