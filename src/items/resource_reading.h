#pragma once

#include "container/node_classes.h"
#include "items/resource.h"

namespace zel::items {

struct ReadResource
{
    ResourcePointer resource;
    bool isDefault; ///< no data are stored, and the parameter's default stands in for them
};

/// The data behind a look-up. Throws std::runtime_error when they can't be read. `sameData` was read from the
/// same locations for another parameter, so that its planes serve again.
ReadResource readResource(const container::ZelResourceLookupOperatorNode& lookup,
                          const Resource* sameData = nullptr);

/// The value of an operator: a look-up's data, or the operands combined. Throws std::runtime_error "Invalid
/// resource from resource operator node".
ResourcePointer makeResourceFromOperatorNode(const container::ZelResourceOperatorNode& source);

} // namespace zel::items
