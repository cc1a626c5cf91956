#include "container/tree_loader.h"

#include <algorithm>
#include <ranges>
#include <stdexcept>

#include "base/logging.h"
#include "container/attribute_values.h"
#include "container/hdf5_turns.h"

namespace zel::container {
namespace {

/// The longest way from each node that a walk has met.
using Distances = std::map<const ZelBaseNode*, int>;

/// Walks from `node` to all nodes that `next` lists, and from there on. Answers the longest way.
template <class Next>
int walkAll(const ZelBaseNode* node, const Next& next, Distances& distances, size_t& numSteps)
{
    ++numSteps;
    if (const auto known = distances.find(node); known != distances.end())
        return known->second;
    int longest = 0;
    for (const ZelBaseNode* neighbour : next(*node))
        longest = std::max(longest, 1 + walkAll(neighbour, next, distances, numSteps));
    return distances[node] = longest;
}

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

int TreeLoader::load(ZelBaseNode& node, int depth)
{
    if (countLinks(node) == 0)
        return 0;

    int height = 0;
    auto members = node.listMembers(true);
    std::erase_if(members, [&](const ZelBaseNode::Member& member) {
        if (member.isSoft)
            softLinks_.push_back({&node, member.name, member.group.id});
        return member.isSoft;
    });
    for (const auto& [name, group, creationOrder, isSoft] : members) {
        const auto [found, isNew] = linkedNodes_.try_emplace(group.id);
        LinkedNode& child = found->second;
        if (group.numLinks > 1 || !isNew)
            ZEL_LOG(base::zelLogger, Warning,
                    "Multiple-linked node found. Parent pointer will be invalid.\n");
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
            node.hold(*child.node, name);
        }
        height = std::max(height, 1 + child.height);
    }
    node.positions(false); // listed here for whoever walks the children by position
    return height;
}

void TreeLoader::followSoftLinks()
{
    const auto listHolders = [](const ZelBaseNode& node) { return node.holders_; };
    const auto listChildren = [](const ZelBaseNode& node) {
        const auto children = node.children_ | std::views::values;
        return std::vector<ZelBaseNode*>(children.begin(), children.end());
    };
    size_t numSteps = 0;
    for (const auto& [parent, name, group] : softLinks_) {
        const auto found = linkedNodes_.find(group);
        if (found == linkedNodes_.end() || !found->second.node)
            continue; // nested too deeply
        ZelBaseNode& child = *found->second.node;
        Distances above, below;
        const int length = walkAll(parent, listHolders, above, numSteps) + 1 +
                           walkAll(&child, listChildren, below, numSteps);
        if (numSteps > 1'000'000) { // thousands of links to thousands of groups would take minutes
            ZEL_LOG(base::zelLogger, Warning, "The file has too many soft links, some are skipped");
            return;
        }
        if (above.contains(&child) || length > kMaxTreeDepth || parent->children_.contains(name))
            continue;
        parent->hold(child, name);
        parent->positions_[false].reset();
    }
}

} // namespace zel::container
