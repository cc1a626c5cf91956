/*
 * Opens the nodes below a given node depth first, one per group that hard links reach. `load`
 * counts a node's links, lists its members and descends into each child it could open. The whole
 * recursion shares one set of ids, so groups that contain each other don't make it endless.
 */
#include "container/tree_loader.h"

#include <stdexcept>

#include "base/logging.h"
#include "container/attribute_values.h"
#include "container/hdf5_turns.h"

namespace zel::container {
namespace {

uint64_t countLinks(const ZelBaseNode& node)
{
    const QuietHdf5 quiet;
    H5G_info_t info;
    if (const herr_t status = H5Gget_info(node.group(), &info); status < 0)
        throw std::runtime_error("Cannot read group info for " + node.getPath() + ", status code " +
                                 std::to_string(status));
    return info.nlinks;
}

} // namespace

void TreeLoader::load(ZelBaseNode& node)
{
    if (countLinks(node) == 0)
        return;
    for (const ZelBaseNode::Member& member : node.listing(true).members) { // mostly as they lie in the file
        if (member.type == H5L_TYPE_SOFT)
            continue; // hard links lead there as well
        // Groups are told apart by id, not by name: when two links lead to one group, the second
        // only logs the warning.
        const bool isNew = loaded_.insert(member.group.id).second;
        if (member.group.numLinks > 1 || !isNew)
            ZEL_LOG(base::zelLogger, Warning,
                    "Multiple-linked node found. Parent pointer will be invalid.\n");
        ZelBaseNode* child = isNew ? node.openMember(member) : nullptr;
        if (!child)
            continue;
        if (!node.settings_->readOnly && !hasAttribute(child->group(), "zel.type"))
            ZelBaseNode::writeTypeKey(child->group(), ZelRegularNode::staticTypeKey());
        load(*child);
    }
}

} // namespace zel::container
