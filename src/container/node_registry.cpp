/*
 * Maps type keys to functions that create nodes, and keys found in files to registered ones. The
 * registry is built once from the lists of node classes and the containers of their elements.
 * resolveChildTypeKey settles two old keys by the parent, then tries the registry, the table of
 * old keys and the key without its marker, and falls back to ZelRegularNode. createRegisteredNode
 * translates nothing, so an old key has to go through resolveChildTypeKey first.
 */
#include "container/node_registry.h"

#include <stdexcept>
#include <unordered_map>

#include "base/immortal.h"
#include "container/node_dispatch.h"

namespace zel::container {
namespace {

using NodeCreator = std::unique_ptr<ZelBaseNode> (*)();
using NodeTypeRegistry = std::unordered_map<std::string_view, NodeCreator>;

template <class Node>
std::unique_ptr<ZelBaseNode> createNode()
{
    // registerNodeTypes names this function for abstract classes too, so the branch with `new`
    // must not be compiled for them.
    if constexpr (std::is_abstract_v<Node>)
        return nullptr;
    else
        return std::unique_ptr<ZelBaseNode>(new Node);
}

template <class... Nodes>
NodeTypeRegistry registerNodeTypes(NodeClasses<Nodes...>)
{
    static constexpr NodeTypeRegistry::value_type types[] = {
        {Nodes::key, std::is_abstract_v<Nodes> ? nullptr : createNode<Nodes>}...};
    NodeTypeRegistry registry;
    // Abstract classes have a null creator and are left out, so any creator that is found can be
    // called. Two classes with the same key throw.
    for (const auto& type : types)
        if (type.second && !registry.insert(type).second)
            throw std::invalid_argument("name already registered");
    return registry;
}

template <class... Elements>
constexpr NodeClasses<ZelCollectionNode<Elements>...> collectionsOf(NodeClasses<Elements...>)
{
    return {};
}
template <class... Elements>
constexpr NodeClasses<ZelEnumerationNode<Elements>...> enumerationsOf(NodeClasses<Elements...>)
{
    return {};
}

const NodeTypeRegistry& nodeTypes()
{
    // Built at the first call, which is where a doubled key throws.
    static base::Immortal<NodeTypeRegistry> registry(
        registerNodeTypes(kNodeClasses + collectionsOf(kInBothContainers + kInCollections) +
                          enumerationsOf(kInBothContainers + kInEnumerations)));
    return *registry;
}

/// The registry's own copy of the key, or an empty text.
std::string_view findTypeKey(std::string_view typeKey)
{
    const auto found = nodeTypes().find(typeKey);
    return found == nodeTypes().end() ? std::string_view() : found->first;
}

// Keys of older files.
constexpr std::string_view kOldResourceCollection = ZelCollectionNode<ZelResourceNode, ZelResourceNode>::key;
constexpr std::string_view kOldResourceEnumeration = ZelEnumerationNode<ZelResourceNode>::key;
constexpr struct
{
    std::string_view stored, current;
} kOldTypeKeys[] = {
    {kPrefixed<"RepresentationLookup">, ZelRepresentationLookupNode::key},
    {kPrefixed<"CarpaintV1Flakes">, ZelCarpaintFlakesNode::key},
    {kPrefixed<"legacy.CarpaintV1">, ZelCarpaintNode::key},
    {kOldResourceCollection, ZelResourceCollectionNode::key},
    {kOldResourceEnumeration, ZelResourceEnumerationNode::key},
    {kPrefixed<"ResourceLookup">, ZelResourceLookupOperatorNode::key},
    {ZelCollectionNode<Typed<"ResourceLookup", ZelBaseNode>>::key,
     ZelCollectionNode<ZelResourceOperatorNode>::key},
    {kPrefixed<"ChunkLookup">, ZelChunkLookupOperatorNode::key},
    {kPrefixed<"uniform">, ZelUniformNode::key},
};

/// The registered key that `typeKey` stands for, or an empty text.
std::string_view translateLegacyTypeKey(std::string_view typeKey)
{
    // What is registered wins, so an entry of the table counts only while its old key belongs to
    // no class.
    if (const auto registered = findTypeKey(typeKey); !registered.empty())
        return registered;
    // `current` isn't looked up again, so it has to be a registered key.
    for (const auto& [stored, current] : kOldTypeKeys)
        if (typeKey == stored)
            return current;

    // The marker may stand anywhere, also before the element of a container. Only one is removed.
    constexpr std::string_view marker = "legacy.";
    const size_t position = typeKey.find(marker);
    if (position == std::string_view::npos)
        return {};
    // "legacy.A" is looked up as "A". The shortened text is gone after this statement, so
    // findTypeKey has to return the registry's view and not its argument.
    return findTypeKey(std::string(typeKey).erase(position, marker.size()));
}

} // namespace

std::unique_ptr<ZelBaseNode> createRegisteredNode(std::string_view typeKey)
{
    const auto found = nodeTypes().find(typeKey);
    return found == nodeTypes().end() ? nullptr : found->second();
}

std::string_view resolveChildTypeKey(const ZelBaseNode& parent, std::string_view stored)
{
    // Older files used one key for lists of resources and for lists of what refers to them.
    if (stored == kOldResourceCollection && parent.isRepresentation())
        return ZelCollectionNode<ZelResourceOperatorNode>::key;
    // Both old keys must be settled before the translation, whose table knows just one meaning for
    // each.
    if (stored == kOldResourceEnumeration && (dynamic_cast<const ZelChunkLookupOperatorNode*>(&parent) ||
                                              parent.findAncestor<ZelChunkLookupOperatorNode>()))
        return ZelEnumerationNode<ZelRegularNode, ZelRegularNode>::key;

    const std::string_view translated = translateLegacyTypeKey(stored);
    return translated.empty() ? ZelRegularNode::staticTypeKey() : translated;
}

} // namespace zel::container
