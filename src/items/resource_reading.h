#pragma once

#include "container/node_classes.h"
#include "items/stored_planes.h"

namespace zel::items {

struct ReadResource
{
    ResourcePointer resource;
    bool isDefault; ///< no data are stored, and the parameter's default stands in for them
};

/// The data behind a look-up. Throws std::runtime_error when they can't be read.
ReadResource readResource(const container::ZelResourceLookupOperatorNode& lookup, StoredPlanes& planes);

/// The value of an operator: a look-up's data, or the operands combined. Throws std::runtime_error "Invalid
/// resource from resource operator node".
ResourcePointer makeResourceFromOperatorNode(const container::ZelResourceOperatorNode& source);

} // namespace zel::items
