#include "container/resource_locations.h"

#include "base/names.h"
#include "container/material_node.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

ZelResourceCollectionNode* findInputResources(const ZelMelidusEditNode* edit)
{
    const auto* inProgress = edit ? edit->find(kEditInProgress) : nullptr;
    return inProgress ? inProgress->find(kInputResources) : nullptr;
}

} // namespace

ZelResourceCollectionNode* findResourceScopeCollection(const ZelBaseNode& node, EditState scope)
{
    if (scope == EditState::File)
        return node.file()->root()->find(kResources);
    if (scope == EditState::Default) {
        if (const auto* edit = node.findAncestor<ZelMelidusEditNode>())
            return findInputResources(edit);
        scope = EditState::Material;
    }
    const auto* material = node.findSelfOrAncestor<ZelMaterialNode>();
    if (material && scope == EditState::Material)
        return material->findResources();
    if (material && scope == EditState::InProgress)
        return findInputResources(material->findEditNode());
    return nullptr;
}

ZelResourceNode* findResourceNode(ZelResourceNode* start, std::string_view path)
{
    ZelBaseNode* node = start;
    for (const std::string& name : base::splitNodePath(path)) {
        if (name == "..")
            node = node->parent();
        else if (name != ".")
            node = node->getChild(name);
        // Paths never leave the resources, so they can't reach those of another material.
        if (!dynamic_cast<ZelResourceNode*>(node))
            return nullptr;
    }
    return static_cast<ZelResourceNode*>(node);
}

std::vector<std::string> readResourceLocations(const ZelAbstractLookupOperatorNode& lookup)
{
    std::vector<std::string> locations;
    if (!lookup.readStringListDataset("ResourceLocations", locations) || locations.empty())
        lookup.readStringListDataset("Sources", locations); // older files
    return locations;
}

ZelResourceNode* resolveResourceLocation(const ZelBaseNode& node, std::string_view location)
{
    if (location.empty())
        return nullptr;
    const bool isEdited = node.findAncestor<ZelMelidusEditNode>();
    for (const EditState scope : {EditState::InProgress, EditState::Material, EditState::File}) {
        if (scope == EditState::InProgress && !isEdited)
            continue;
        if (auto* resources = findResourceScopeCollection(node, scope))
            if (auto* found = findResourceNode(resources, location))
                return found;
    }
    return nullptr;
}

} // namespace zel::container
