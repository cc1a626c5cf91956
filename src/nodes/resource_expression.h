#pragma once

#include "container/node_classes.h"

namespace zel::nodes {

/// Operators that look up the same locations through the same operations have the same hash; 0 when there is
/// nothing to look up.
uint64_t hashResourceNode(const container::ZelResourceOperatorNode* source);

} // namespace zel::nodes
