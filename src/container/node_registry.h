#pragma once

#include <memory>
#include <string_view>

#include "container/node.h"

namespace zel::container {

/// An empty node of the class with exactly that TypeKey, or null.
std::unique_ptr<ZelBaseNode> createRegisteredNode(std::string_view typeKey);

/// The registered key of the class through which a child of `parent` is seen whose group stores the key
/// `stored`, which is empty when the group has none that can be read.
std::string_view resolveChildTypeKey(const ZelBaseNode& parent, std::string_view stored);

} // namespace zel::container
