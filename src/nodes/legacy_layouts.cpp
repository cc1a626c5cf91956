/*
 * Finds metadata, colour specifications and users for a resource whose file keeps these elsewhere.
 * The searches go from near to far: the resource itself, what surrounds it, then the
 * representations and look-ups that lead to it. A resource inside a material is searched for in
 * that material alone, any other in the whole file. The map of look-ups is remembered on the node
 * where the search starts.
 */
#include "nodes/legacy_layouts.h"

#include <unordered_map>

#include "container/material_node.h"
#include "container/node_paths.h"
#include "container/node_walk.h"
#include "container/resource_locations.h"
#include "container/zel_file.h"
#include "nodes/color_spec_datasets.h"
#include "nodes/resource_listing.h"
#include "nodes/resource_nodes.h"
#include "nodes/standard_children.h"

namespace zel::nodes {
namespace {

using container::ZelMaterialNode;
using container::ZelMetaDataNode;
using container::ZelRepresentationNode;
using container::ZelResourceLookupOperatorNode;

// Gives the remembered bool a type of its own, as remember is asked by type.
struct Age
{
    bool isLegacy;
};

/// The look-ups below a node, by the resources to which their locations lead.
using LookupsByResource =
    std::unordered_map<const ZelResourceNode*, std::vector<ZelResourceLookupOperatorNode*>>;

LookupsByResource findLookups(const ZelBaseNode& scope)
{
    LookupsByResource lookups;
    // One look-up may lead to the same resource by several locations. Its locations are handled in
    // one go, so a repeat can only be at the back of the list, and comparing with the last entry
    // is enough to list each look-up once.
    for (auto* lookup : container::collectDescendants<ZelResourceLookupOperatorNode>(scope))
        for (const ZelResourceNode* resource : resolveResourceLocations(*lookup))
            if (auto& users = lookups[resource]; users.empty() || users.back() != lookup)
                users.push_back(lookup);
    return lookups;
}

std::vector<const ZelMaterialNode*> listMaterials(const container::ZelFile& file)
{
    std::vector<const ZelMaterialNode*> list;
    if (const auto* materials = file.root()->find(container::kMaterials))
        for (const std::string& name : materials->listChildNames())
            if (const auto* material = materials->getChild<ZelMaterialNode>(name))
                list.push_back(material);
    return list;
}

/// The representation of a file that has only one.
const ZelRepresentationNode* findOnlyRepresentation(const container::ZelFile& file)
{
    const auto* materials = file.root()->find(container::kMaterials);
    // One material isn't enough: it must also have exactly one representation. With more of either
    // there is no telling which is meant, and the answer is null.
    if (!materials || materials->getNumChildren() != 1)
        return nullptr;
    const auto* material = dynamic_cast<const ZelMaterialNode*>(materials->getChildByIndex(0));
    const auto* representations = material ? material->getRepresentations() : nullptr;
    return representations && representations->getNumChildren() == 1 ? representations->getElement(0)
                                                                     : nullptr;
}

} // namespace

bool hasLegacyLayout(const container::ZelFile& file)
{
    // Major version 0 is legacy, 1 and above aren't. The answer is kept at the root, so the
    // version isn't read again for each resource.
    return file.root()->remember<Age>([&] { return Age{file.readVersion().major < 1}; }).isLegacy;
}

const ZelMetaDataNode* findSoleRepresentationMetaData(const ZelResourceNode& resource)
{
    // If the file has just one representation, its metadata is taken without checking that the
    // resource is used there.
    if (const auto* only = findOnlyRepresentation(*resource.file()))
        if (const auto* metaData = findRepresentationMetaData(*only))
            return metaData;
    // The resource may itself be stored inside a representation's metadata, which then is the
    // answer.
    if (const auto* metaData = resource.findAncestor<container::ZelRepresentationInfoNode>())
        return metaData;
    // Next comes the representation around the resource.
    if (const auto* top = container::getTopRepresentation(resource))
        if (const auto* metaData = findRepresentationMetaData(*top))
            return metaData;
    // The costliest way is last, since it goes through the representations of a material or of all
    // materials. The first user that has metadata decides.
    for (const auto* representation : findRepresentationsUsingResource(resource))
        if (const auto* metaData = findRepresentationMetaData(*representation))
            return metaData;
    return nullptr;
}

container::ZelColorSpecNode* findColorSpecNode(const ZelResourceNode& resource)
{
    if (auto* own = getColorSpecNode(resource))
        return own;
    // The specification is named in the metadata here, not linked from the resource.
    const auto* metaData = findSoleRepresentationMetaData(resource);
    return metaData ? getReferencedColorSpecNode(*metaData) : nullptr;
}

const ZelMetaDataNode* findMetaDataWith(const ZelResourceNode& resource, const std::string& dataset)
{
    // Metadata of its own that lacks the dataset doesn't end the search; the look-ups are still
    // asked.
    if (const auto* own = findMetaData(resource); own && own->hasDataset(dataset))
        return own;
    for (const auto* lookup : findReferencingResourceLookups(resource))
        if (const auto* metaData = findMetaData(*lookup); metaData && metaData->hasDataset(dataset))
            return metaData;
    return nullptr;
}

std::vector<ZelRepresentationNode*> findRepresentationsUsingResource(const ZelResourceNode& resource)
{
    // Starts with one entry, which is null for a resource outside materials; the list of all
    // materials then replaces it, so the loop below never meets a null material.
    std::vector<const ZelMaterialNode*> materials{resource.findAncestor<ZelMaterialNode>()};
    if (!materials[0]) // a material's resources are out of reach for the others
        materials = listMaterials(*resource.file());
    std::vector<ZelRepresentationNode*> users;
    for (const ZelMaterialNode* material : materials) {
        const auto* representations = material->getRepresentations();
        // Each representation is tested once and so is listed at most once, however many of its
        // look-ups lead to the resource.
        for (size_t i = 0; representations && i < representations->getNumChildren(); ++i)
            if (auto* representation = representations->getElement(i);
                representation && buildResourceLookupMap(*representation).contains(&resource))
                users.push_back(representation);
    }
    return users;
}

std::vector<ZelResourceLookupOperatorNode*> findReferencingResourceLookups(const ZelResourceNode& resource)
{
    const auto* material = resource.findAncestor<ZelMaterialNode>();
    const ZelBaseNode& scope =
        material ? static_cast<const ZelBaseNode&>(*material) : *resource.file()->root();
    // The first question builds the map for the whole scope, and later ones for other resources in
    // it need just a find. The scope is also the node that remembers the map, so each material has
    // its own, apart from the root's.
    const auto& lookups = scope.remember<LookupsByResource>([&] { return findLookups(scope); });
    const auto users = lookups.find(&resource);
    // Returns a copy, which stays valid when the remembered map is dropped.
    return users == lookups.end() ? std::vector<ZelResourceLookupOperatorNode*>() : users->second;
}

} // namespace zel::nodes
