#include "container/resource_removal.h"

#include <algorithm>
#include <set>

#include "container/hdf5_turns.h"
#include "container/material_node.h"
#include "container/node_paths.h"
#include "container/node_walk.h"
#include "container/resource_locations.h"
#include "container/zel_file.h"

namespace zel::container {
namespace {

/// The groups and datasets that somebody names.
class NamedObjects
{
public:
    /// By the locations that look-ups hold. Those that only a later version knows are nodes of any class.
    void addLookups(ZelBaseNode& start)
    {
        walkNodes(start, [&](ZelBaseNode& node) {
            for (const std::string& location : readResourceLocations(node))
                add(resolveResourceLocation(node, location));
            return true;
        });
    }

    /// By links, and by paths in texts. Other materials can only link to resources, from their own: going
    /// through all that thousands of them hold would take seconds. What `unused` nodes name doesn't count.
    void addLinks(const ZelBaseNode& material, const std::set<const ZelBaseNode*>& unused)
    {
        walkNodes(*material.file()->root(), [&](const ZelBaseNode& node) {
            if (unused.contains(&node))
                return false;
            addSoftLinks(node);
            const auto* other = dynamic_cast<const ZelMaterialNode*>(&node);
            if (other && other->id() != material.id()) {
                if (material.file()->mayHaveLinkedResources())
                    addLinkedResources(*other);
                return false;
            }
            if (node.isResource()) { // thousands of which may hold nothing but texels
                add(resolveLinkDataset(node, "NodeSupersededBy"));
                return true;
            }
            const auto texts = node.listTexts();
            mayRefer_ |= !texts;
            for (const std::string& text : texts.value_or(std::vector<std::string>()))
                addPath(node, text);
            return true;
        });
    }

    bool containNode(const ZelBaseNode& node) const { return named_.contains(node.id()); }

    /// The resource itself, one around it, or anything in it.
    bool contain(const ZelBaseNode& resource) const
    {
        const QuietHdf5 quiet;
        for (const ZelBaseNode* node = &resource; node && node->isResource(); node = node->parent())
            if (objectInfo(node->group(), ".").numLinks > 1 || named_.contains(node->id()))
                return true;
        return mayRefer_ || containAnyIn(resource);
    }

private:
    /// Texts that name the collection of a scope don't mean all that it holds.
    void add(const ZelBaseNode* node)
    {
        if (node && (!node->isResource() || node->parent()->isResource()))
            named_.insert(node->id());
    }

    void addSoftLinks(const ZelBaseNode& node)
    {
        for (const ObjectInfo::Id& id : node.listSoftlyLinked())
            named_.insert(id);
    }

    void addLinkedResources(const ZelMaterialNode& material)
    {
        if (ZelBaseNode* resources = material.findResources())
            walkNodes(*resources, [&](const ZelBaseNode& resource) {
                addSoftLinks(resource);
                return true;
            });
    }

    void addPath(const ZelBaseNode& node, const std::string& text)
    {
        const size_t end = text.find_last_of("/\\");
        if (end == text.npos)
            return;
        const ZelBaseNode* named = resolveLink(node, text);
        add(named ? named : resolveLink(node, text.substr(0, end))); // or a dataset in it
    }

    bool containAnyIn(const ZelBaseNode& node) const
    {
        return std::ranges::any_of(listLinks(node.group()), [&](const Link& link) {
            if (link.type != H5L_TYPE_HARD)
                return false;
            const ZelBaseNode* child = node.getChild(link.name);
            return named_.contains(objectInfo(node.group(), link.name).id) || (child && containAnyIn(*child));
        });
    }

    std::set<ObjectInfo::Id> named_;
    bool mayRefer_ = false; ///< to anything
};

/// Whether the folder of resources can go with those that are `unused`. Locations refer to members of a list
/// by number, so these go together.
bool isLeftEmpty(const ZelBaseNode& folder, const std::set<const ZelBaseNode*>& unused)
{
    return folder.parent()->isResource() && (folder.isEnumeration() || folder.listDatasetNames().empty()) &&
           std::ranges::all_of(folder.listChildNames(), [&](const std::string& name) {
               return unused.contains(folder.getChild(name));
           });
}

} // namespace

std::vector<ZelResourceNode*> listReferencedResources(ZelBaseNode& node)
{
    std::vector<ZelResourceNode*> resources;
    walkNodes(node, [&](const ZelBaseNode& lookup) {
        for (const std::string& location : readResourceLocations(lookup))
            if (ZelResourceNode* resource = resolveResourceLocation(lookup, location))
                resources.push_back(resource);
        return true;
    });
    return resources;
}

void removeUnreferencedResources(const std::vector<ZelResourceNode*>& resources, ZelBaseNode& material)
{
    NamedObjects named;
    named.addLookups(material);
    std::set<const ZelBaseNode*> unused;
    for (const ZelResourceNode* resource : resources)
        if (resource->parent() && resource->parent()->isResource() && !named.containNode(*resource) &&
            resource->name() != kCarPaintSize.name)
            unused.insert(resource);
    if (unused.empty())
        return;
    if (std::ranges::any_of(unused,
                            [](auto* node) { return !node->template findAncestor<ZelMaterialNode>(); }))
        named.addLookups(*material.file()->root());
    for (size_t count = 0; count != unused.size();) { // one that stays may name another
        count = unused.size();
        named.addLinks(material, unused);
        std::erase_if(unused, [&](const ZelBaseNode* resource) { return named.contain(*resource); });
    }

    for (std::set<const ZelBaseNode*> nodes = unused, folders; !nodes.empty(); nodes = std::move(folders)) {
        folders.clear();
        for (const ZelBaseNode* node : nodes)
            folders.insert(node->parent());
        std::erase_if(folders, [&](const auto* folder) { return !isLeftEmpty(*folder, unused); });
        unused.insert(folders.begin(), folders.end());
    }
    for (const ZelBaseNode* node : std::set(unused))
        if (ZelBaseNode* folder = node->parent();
            folder && !unused.contains(folder) && !folder->isEnumeration())
            folder->removeChild(node->name());
}

bool areNamedByLinks(const std::vector<const ZelResourceNode*>& resources)
{
    NamedObjects named;
    std::set<const ZelMaterialNode*> materials;
    for (const ZelResourceNode* resource : resources)
        if (const auto* material = resource->findAncestor<ZelMaterialNode>();
            material && materials.insert(material).second)
            named.addLinks(*material, {});
    return std::ranges::any_of(resources, [&](const auto* resource) { return named.contain(*resource); });
}

} // namespace zel::container
