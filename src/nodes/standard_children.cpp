/*
 * Finds the children with a fixed role by name and class, and creates the parameter collection
 * when there is none. Metadata are sought outwards through the representations around a node.
 * Processing information is reached by a link or, failing that, by a name in those metadata that
 * is looked up in the material.
 */
#include "nodes/standard_children.h"

#include "container/material_node.h"
#include "container/node_paths.h"

namespace zel::nodes {
namespace {

using container::kPrefixed;
using container::TypedChild;

// Shares its name with the next one: the class of the child decides which of the two finds it.
constexpr TypedChild<container::ZelMetaDataNode> kMetaData{kPrefixed<"MetaData">};
constexpr TypedChild<container::ZelRepresentationInfoNode> kRepresentationMetaData{kPrefixed<"MetaData">};
constexpr TypedChild<ParameterCollectionNode> kParameters{kPrefixed<"Resources">};
constexpr TypedChild<ParameterCollectionNode> kOlderParameters{kPrefixed<"Sources">};

} // namespace

container::ZelMetaDataNode* findMetaData(const ZelBaseNode& node)
{
    return node.find(kMetaData);
}

container::ZelRepresentationInfoNode* findRepresentationMetaData(const ZelBaseNode& node)
{
    const ZelBaseNode* holder = &node;
    while (holder && !holder->find(kRepresentationMetaData))
        holder = holder->findAncestor<container::ZelRepresentationNode>();
    return holder ? holder->find(kRepresentationMetaData) : nullptr;
}

container::ZelProcessingInfoNode* findProcessingInfoNode(const ZelBaseNode& node)
{
    // A link to a node of another class counts as no link, and the search by name follows.
    if (auto* linked =
            dynamic_cast<container::ZelProcessingInfoNode*>(resolveLinkDataset(node, "ProcessingInfo")))
        return linked;
    const auto* metaData = findRepresentationMetaData(node);
    const auto* material = node.findAncestor<container::ZelMaterialNode>();
    const auto* infos = material ? material->getProcessingInfos() : nullptr;
    std::string name;
    if (!infos || !metaData || !metaData->readLatin1StringDataset("RProcessingInfo", name))
        return nullptr;
    return infos->getChild<container::ZelProcessingInfoNode>(name);
}

ParameterCollectionNode* findResourcesCollection(const ZelBaseNode& representation)
{
    // The older name is tried only when the first finds nothing.
    auto* parameters = representation.find(kParameters);
    return parameters ? parameters : representation.find(kOlderParameters);
}

ParameterCollectionNode* getOrCreateResourcesCollection(ZelBaseNode& representation)
{
    // A collection under the older name is returned as it is, so no second one appears beside it.
    auto* parameters = findResourcesCollection(representation);
    return parameters ? parameters : representation.findOrCreate(kParameters);
}

} // namespace zel::nodes
