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
    void loadNodeTree(ZelBaseNode& node)
    {
        load(node, 0);
        followSoftLinks();
    }

private:
    int load(ZelBaseNode& node, int depth);
    /// A group has its place and its name from a hard link, wherever soft ones stand in the file. Their names
    /// lead to it, too.
    void followSoftLinks();

    struct LinkedNode
    {
        ZelBaseNode* node = nullptr;
        int height = 0; ///< of the tree below it
    };
    std::map<ObjectInfo::Id, LinkedNode> linkedNodes_;

    struct SoftLink
    {
        ZelBaseNode* parent;
        std::string name;
        ObjectInfo::Id group;
    };
    std::vector<SoftLink> softLinks_;
};

} // namespace zel::container
