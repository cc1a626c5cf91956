#include "container/tree_loader.h"

#include <algorithm>
#include <stdexcept>

#include "base/logging.h"
#include "container/attribute_values.h"

namespace zel::container {

int TreeLoader::load(ZelBaseNode& node, int depth)
{
    H5G_info_t info;
    if (const herr_t status = H5Gget_info(node.group(), &info); status < 0)
        throw std::runtime_error("Cannot read group info for " + node.getPath() + ", status code " +
                                 std::to_string(status));
    if (info.nlinks == 0)
        return 0;

    int height = 0;
    for (const auto& [name, group, creationOrder] : node.listMembers(true)) {
        const auto [found, isNew] = linkedNodes_.try_emplace(group.id);
        LinkedNode& child = found->second;
        if (group.numLinks > 1 || !isNew)
            ZEL_LOG(base::zelLogger, Warning,
                    "Multiple-linked node found. Parent pointer will be invalid.\n");
        if (isNew) {
            child.node = node.openMember(name, group.id);
            if (!child.node)
                continue;
            if (!node.settings_->readOnly && !hasAttribute(child.node->group(), "zel.type"))
                ZelBaseNode::writeTypeKey(child.node->group(), ZelRegularNode::staticTypeKey());
            child.height = load(*child.node, depth + 1);
        } else {
            // Further links may not make a path that is longer than what one link after the other allows.
            if (!child.node || depth + 1 + child.height > kMaxTreeDepth)
                continue;
            node.hold(*child.node);
        }
        height = std::max(height, 1 + child.height);
    }
    return height;
}

} // namespace zel::container
