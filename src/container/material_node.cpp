#include "container/material_node.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <set>

#include "base/text.h"
#include "container/format_version.h"
#include "container/node_walk.h"
#include "container/resource_locations.h"

namespace zel::container {
namespace {

/// Whether the node or one below it is among the `wanted`. `known` keeps the answers: a group may have
/// several links.
bool holdsAny(const ZelBaseNode& node, const std::set<ObjectInfo::Id>& wanted,
              std::map<ObjectInfo::Id, bool>& known)
{
    const auto [answer, isNew] = known.try_emplace(node.id(), wanted.contains(node.id()));
    if (isNew && !answer->second)
        for (const std::string& name : node.listChildNames())
            if (const ZelBaseNode* child = node.getChild(name))
                answer->second |= holdsAny(*child, wanted, known);
    return answer->second;
}

} // namespace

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

void ZelMaterialNode::removeUnreferencedResources(bool inEditMode)
{
    const ZelMelidusEditNode* edit = findEditNode();
    ZelBaseNode* user = this; // with the work in progress, which looks up the material's resources too
    if (inEditMode)
        user = edit ? edit->find(kEditInProgress) : nullptr;
    ZelBaseNode* scope =
        findResourceScopeCollection(*this, inEditMode ? EditState::InProgress : EditState::Material);
    if (!user || !scope)
        return;

    std::set<ObjectInfo::Id> referenced;
    walkNodes(*user, [&](ZelBaseNode& node) {
        for (const std::string& location : readResourceLocations(node)) // of later versions' look-ups, too
            if (const ZelBaseNode* resource = resolveResourceLocation(node, location))
                referenced.insert(resource->id());
        return true;
    });
    if (const ZelBaseNode* size = scope->find(kCarPaintSize)) // which is found by its name
        referenced.insert(size->id());

    std::map<ObjectInfo::Id, bool> holders;
    std::vector<ZelBaseNode*> unreferenced;
    walkNodes(*scope, [&](ZelBaseNode& node) {
        if (referenced.contains(node.id()))
            return false;
        // Removing some members of a list would renumber others, to which locations refer by number.
        if (&node == scope || !node.isResource() || holdsAny(node, referenced, holders))
            return !node.isEnumeration();
        unreferenced.push_back(&node);
        return false;
    });
    for (const ZelBaseNode* node : unreferenced)
        node->parent()->removeChild(node->name());
}

} // namespace zel::container
