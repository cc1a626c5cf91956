#pragma once

#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "items/representation_item.h"

namespace zel::items {

/// The layers of a representation lie below its layering operator, coats first and the base layer last. One
/// without an operator is a single layer, below its transparency and displacement filters. Two operators
/// count as none.
enum class LayerRole : int32_t { Base, LowestCoat, Whole, None };

/// The one item of that kind at or below `item`. Null, with a warning, when there are several.
ZelRepresentationItem* findSingleItemOfClass(ZelRepresentationItem* item, RepresentationKind kind);

ZelRepresentationItem* getLayerItemByIndex(ZelRepresentationItem* item, size_t index);
ZelRepresentationItem* getLayerItemByRole(ZelRepresentationItem* item, LayerRole role);
/// One role a layer: coats are all `LowestCoat`.
std::vector<LayerRole> listLayerRoles(ZelRepresentationItem* item);

/// The nearest representation item at or above `item`, and from there the topmost.
ZelRepresentationItem* findRootRepresentationItem(ZelItem* item);
/// The layer that holds the item; -1 when none does.
int32_t findLayerIndex(ZelItem* item);
LayerRole findLayerRole(ZelItem* item);
/// The class of the base layer, or else of what is around it.
RepresentationClass getBaseLayerRepresentationClass(ZelRepresentationItem* item);

/// Every parameter's resource item by its layer. The alpha and height of an SVBRDF count as those of the
/// filters that newer files have for them.
std::map<std::pair<int32_t, RepresentationParameter>, ZelResourceItem*>
collectResourceItemIndices(ZelRepresentationItem& item);

/// A copy that a reader of the target version understands: an SVBRDF within filters becomes a plain one, as
/// versions 1.0 have them. Null when that would lose something.
std::unique_ptr<ZelRepresentationItem> adaptToVersion(ZelRepresentationItem& item,
                                                      const container::Version& target);

} // namespace zel::items
