#pragma once

#include <optional>
#include <string_view>

#include "items/material_item.h"
#include "items/storing/resource_storing.h"

namespace zel::container {
class ZelFile;
struct ZelMaterialNode;
} // namespace zel::container

namespace zel::items {

/// Writes the item into the material of that name, which is created when it is missing. The first
/// representation becomes the preferred one, and others that the item doesn't know stay. With `inProgress`,
/// the representations go into the edit in progress. `changed` becomes true when one needs another version
/// than its item has.
///
/// Whether all of it is on the disk. All changes arrive there together, but without the representations that
/// files can't hold.
bool store(ZelMaterialItem& item, container::ZelFile& file, std::string_view name, bool inProgress,
           ResourceLookupMap& map, bool* changed = nullptr);

/// Writes the item into the material, over the representation of its number or as a new one, and commits that
/// to the disk. With `inProgress`, into the edit in progress. Answers the version that the stored
/// representation has, or nothing when it couldn't be written: then the old one is still there.
std::optional<container::Version> store(ZelRepresentationItem& item, container::ZelMaterialNode& material,
                                        bool inProgress, ResourceLookupMap& map);

} // namespace zel::items
