/*
 * Finds the resources that look-ups name by stored paths. One walk, goToScope, leads from a node
 * to the collection of a scope, and its callers decide whether missing children are created or end
 * the walk. The texts of a look-up and the scopes of a node are remembered at the node, and
 * resolving a location tries findResourceNode in each of these scopes in turn.
 */
#include "container/resource_locations.h"

#include "base/names.h"
#include "container/material_node.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

/// Goes from the node to the collection of a scope. `step` leads to a child, or creates it.
template <class Holder, class Step>
ZelResourceCollectionNode* goToScope(Holder& node, EditState scope, Step step)
{
    // Both kinds of step answer a null parent with null, so a chain may run on past a missing node
    // and still ends in null.
    const auto goToInputResources = [&](auto* edit) {
        return step(step(edit, kEditInProgress), kInputResources);
    };
    if (scope == EditState::File)
        return step(node.file()->root(), kResources);
    if (scope == EditState::Default) {
        // An edit around the node settles it: if that has no collection, the result is null, and
        // the material's isn't tried.
        if (auto* edit = node.template findAncestor<ZelMelidusEditNode>())
            return goToInputResources(edit);
        scope = EditState::Material;
    }
    auto* material = node.template findSelfOrAncestor<ZelMaterialNode>();
    if (scope == EditState::Material)
        return step(material, kResources);
    // Starts at the material and not at an edit around the node, so nodes outside the edit get
    // there too.
    if (scope == EditState::InProgress)
        return goToInputResources(step(step(material, kToolCollection), kEditNode));
    return nullptr;
}

} // namespace

ZelResourceCollectionNode* findResourceScopeCollection(const ZelBaseNode& node, EditState scope)
{
    return goToScope(node, scope, [](const auto* parent, const auto& child) {
        return parent ? parent->find(child) : nullptr;
    });
}

ZelResourceCollectionNode* getOrCreateResourceScopeCollection(ZelBaseNode& node, EditState scope)
{
    return goToScope(node, scope, [](auto* parent, const auto& child) {
        return parent ? parent->findOrCreate(child) : nullptr;
    });
}

ZelResourceNode* findResourceNode(ZelResourceNode* start, std::string_view path)
{
    ZelBaseNode* node = start;
    for (const std::string& name : base::splitNodePath(path)) {
        // From a resource "a", the path "../b" goes up to its parent and down to the sibling "b".
        // The check follows every name, so a path that leaves the resources fails even if later
        // names would lead back.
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

const std::vector<std::string>& readResourceLocations(const ZelBaseNode& lookup)
{
    struct Locations
    {
        std::vector<std::string> texts;
    };
    // Hosts go through the thousands of a long list one by one.
    return lookup
        .remember<Locations>([&] {
            Locations locations;
            // The older name is also tried when the first list exists but is empty. If neither can
            // be read, the look-up has no locations.
            if (!lookup.readStringListDataset("ResourceLocations", locations.texts) ||
                locations.texts.empty())
                lookup.readStringListDataset("Sources", locations.texts); // older files
            return locations;
        })
        .texts;
}

const ResourceScopes& listResourceScopes(const ZelBaseNode& node)
{
    // A look-up asks again for each of its thousands of locations.
    return node.remember<ResourceScopes>([&] {
        ResourceScopes scopes;
        if (node.findAncestor<ZelMelidusEditNode>())
            scopes.collections.push_back(findResourceScopeCollection(node, EditState::InProgress));
        scopes.collections.push_back(findResourceScopeCollection(node, EditState::Material));
        scopes.collections.push_back(findResourceScopeCollection(node, EditState::File));
        // Scopes without a collection drop out, so findResourceNode always gets a `start` it can
        // walk from. The order of the others stays, and with it which resource wins.
        std::erase(scopes.collections, nullptr);
        return scopes;
    });
}

std::vector<ZelResourceNode*> resolveResourceLocations(const ZelAbstractLookupOperatorNode& lookup)
{
    std::vector<ZelResourceNode*> resources;
    for (const std::string& location : readResourceLocations(lookup))
        resources.push_back(resolveResourceLocation(lookup, location));
    return resources;
}

} // namespace zel::container
