#pragma once

#include <functional>

#include "container/node.h"

namespace zel::container {

/// Calls `visit` for `start` and for the nodes below it, each before its own children and these in the bytes'
/// order of their names. A group to which several links lead is visited once, since a few dozen links can
/// make more paths than anybody can walk. `visit` answers whether the walk goes on below the node.
void walkNodes(ZelBaseNode& start, const std::function<bool(ZelBaseNode&)>& visit);

} // namespace zel::container
