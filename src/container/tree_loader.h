#pragma once

#include <set>

#include "container/node.h"

namespace zel::container {

/// Makes the nodes of a file that is opened whole.
class TreeLoader
{
public:
    /// Makes one node for each group below `node`: there can be more ways to them than anybody can walk, and
    /// those are followed on demand. Throws when a group can't be listed.
    void load(ZelBaseNode& node);

private:
    std::set<ObjectInfo::Id> loaded_;
};

} // namespace zel::container
