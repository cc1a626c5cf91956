#include "container/material_node.h"

#include <algorithm>
#include <numeric>

#include "base/text.h"
#include "container/format_version.h"

namespace zel::container {
ZelMelidusEditNode* ZelMaterialNode::findEditNode() const
{
    const auto* tools = find(kToolCollection);
    return tools ? tools->find(kEditNode) : nullptr;
}

Version ZelMaterialNode::getRepresentationVersion(size_t index) const
{
    const auto* representations = getRepresentations();
    const ZelBaseNode* node =
        representations ? representations->getChild(base::toDecimalString(uint64_t{index})) : nullptr;
    if (const auto* representation = dynamic_cast<const ZelRepresentationNode*>(node))
        return representation->getVersion();
    return node ? readVersionDataset(*node, "Version").value_or(Version()) : Version();
}

std::vector<size_t> ZelMaterialNode::getPreferredRepresentationIndices() const
{
    const auto* representations = getRepresentations();
    std::vector<size_t> order(representations ? representations->getNumChildren() : 0);
    std::iota(order.begin(), order.end(), size_t{0});
    if (order.size() < 2)
        return order;

    int32_t preferred = -1;
    readIntDataset("IndexOfPreferredRepresentation", &preferred, 1);
    if (preferred < 0) {
        std::vector<Version> versions;
        for (const size_t index : order)
            versions.push_back(getRepresentationVersion(index));
        std::stable_sort(order.begin(), order.end(),
                         [&](size_t a, size_t b) { return versions[a] > versions[b]; });
    } else if (static_cast<size_t>(preferred) < order.size()) {
        std::rotate(order.begin(), order.begin() + preferred, order.begin() + preferred + 1);
    }
    return order;
}

ZelRepresentationNode* ZelMaterialNode::getPreferredRepresentation() const
{
    for (const size_t index : getPreferredRepresentationIndices()) {
        auto* representation =
            getRepresentations()->getChild<ZelRepresentationNode>(base::toDecimalString(uint64_t{index}));
        if (representation && isSupportedRepresentationVersion(representation->getVersion()))
            return representation;
    }
    return nullptr;
}

} // namespace zel::container
