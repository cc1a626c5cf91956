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
    bool hasSharedChildren = false;
    auto members = node.listMembers(true);
    for (const auto& [name, group, creationOrder] : members) {
        // A group that was listed under its first name may have taken this one. What lies behind it is left
        // to other links.
        if (node.children_.contains(name) && !linkedNodes_.contains(group.id))
            continue;
        const auto [found, isNew] = linkedNodes_.try_emplace(group.id);
        LinkedNode& child = found->second;
        if (group.numLinks > 1 || !isNew)
            ZEL_LOG(base::zelLogger, Warning,
                    "Multiple-linked node found. Parent pointer will be invalid.\n");
        hasSharedChildren |= !isNew;
        if (isNew) {
            child.node = node.openMember(name, group);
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
    if (hasSharedChildren) { // positions count their links, which may have other names
        std::ranges::sort(members, {}, &ZelBaseNode::Member::name);
        auto& positions = node.positions_[false].emplace();
        positions.children.resize(members.size());
        positions.members = std::move(members);
    }
    node.positions(false); // listed here for whoever walks the children by position
    return height;
}

} // namespace zel::container
