#pragma once

#include <map>

#include "container/hdf5_objects.h"
#include "container/node.h"

namespace zel::container {

/// Makes the nodes of a file that is opened whole. A group to which several links lead gets one node.
class TreeLoader
{
public:
    /// Makes everything below `node`. Throws when a group can't be listed.
    void loadNodeTree(ZelBaseNode& node) { load(node, 0); }

private:
    int load(ZelBaseNode& node, int depth);

    struct LinkedNode
    {
        ZelBaseNode* node = nullptr;
        int height = 0; ///< of the tree below it
    };
    std::map<ObjectInfo::Id, LinkedNode> linkedNodes_;
};

} // namespace zel::container
