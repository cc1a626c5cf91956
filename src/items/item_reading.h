#pragma once

#include <memory>

#include "items/representation_item.h"

namespace zel::items {

/// Reads a representation with everything below it. What the library can't read becomes an item of the kind
/// `Other`, named by its TypeKey.
std::unique_ptr<ZelRepresentationItem> readRepresentationItem(const container::ZelRepresentationNode& node);
/// The same without texels and description: the items of the parameters only tell where their data lie.
std::unique_ptr<ZelRepresentationItem>
readRepresentationOutline(const container::ZelRepresentationNode& node);
/// The parameters that the node's own item would have in a material of any class. Their data aren't read.
std::vector<RepresentationParameter> listReadParameters(const container::ZelRepresentationNode& node);

} // namespace zel::items
