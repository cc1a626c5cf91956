/*
 * Writes a tree of resource items into a representation as nested operator, look-up and data
 * nodes. store gets the collection to write to, and ParameterWriter walks down the tree: write
 * picks the node for each item, writeOperands matches operands with existing children, and
 * writeLookup gives a leaf new locations before data go there, one per plane. Data nodes are
 * registered in the ResourceLookupMap, from which removeCreated can take them out again. A failed
 * step ends the walk with false and doesn't undo what was written before it.
 */
#include "items/resource_storing.h"

#include <algorithm>

#include "base/names.h"
#include "color/color_spec_nodes.h"
#include "container/node_editing.h"
#include "container/resource_locations.h"
#include "nodes/resource_locations.h"
#include "nodes/resource_nodes.h"
#include "nodes/resource_operators.h"
#include "nodes/texture_writing.h"

namespace zel::items {

using container::EditState;
using container::ZelArithmeticResourceOperatorNode;
using container::ZelBaseNode;
using container::ZelResourceLookupOperatorNode;
using container::ZelResourceNode;
using nodes::RepresentationParameter;

void ResourceLookupMap::removeCreated()
{
    // ParameterWriter registers data nodes only, so look-ups and operators that it created stay.
    for (ZelResourceNode* resource : created_)
        if (ZelBaseNode* parent = resource->parent())
            parent->removeChild(resource->name());
    created_.clear();
}

namespace {

/// Writes one parameter's operators, look-ups and data.
class ParameterWriter
{
public:
    ParameterWriter(RepresentationParameter parameter, bool onlyValid, ResourceLookupMap& map)
        : parameter_(parameter), onlyValid_(onlyValid), map_(map)
    {
    }

    /// Writes the item as the child of that name.
    bool write(ZelResourceItem& item, ZelBaseNode& parent, const std::string& name)
    {
        // An item with nothing to store removes what is there under its name, and having nothing
        // to remove is a success.
        if (!isStored(item))
            return !parent.hasChild(name) || parent.removeChild(name);
        if (item.isLeaf()) {
            auto* lookup = findOrCreate<ZelResourceLookupOperatorNode>(parent, name);
            return lookup && writeLookup(item, *lookup);
        }
        const std::vector<ZelResourceItem*> operands = listStoredOperands(item);
        // An operation on one operand is that operand. If B is dropped from A times B, A is
        // written under the name that the arithmetic node would have had.
        if (operands.size() == 1)
            return write(*operands.front(), parent, name);
        auto* node = findOrCreate<ZelArithmeticResourceOperatorNode>(parent, name);
        return node && writeOperands(*node, operands) && nodes::writeOperation(*node, item.operation);
    }

private:
    template <class Node>
    static Node* findOrCreate(ZelBaseNode& parent, const std::string& name)
    {
        return parent.findOrCreate(container::TypedChild<Node>{name});
    }

    bool isStored(const ZelResourceItem& item) const
    {
        if (onlyValid_ && !item.isEnabled())
            return false;
        // A group is stored if at least one leaf below it is. With onlyValid_, a disabled group is
        // dropped with all its operands, whatever their own state.
        return item.isLeaf() || !listStoredOperands(item).empty();
    }

    std::vector<ZelResourceItem*> listStoredOperands(const ZelResourceItem& item) const
    {
        std::vector<ZelResourceItem*> stored;
        for (const auto& operand : item.operands())
            if (isStored(*operand))
                stored.push_back(operand.get());
        return stored;
    }

    bool writeOperands(ZelArithmeticResourceOperatorNode& node, const std::vector<ZelResourceItem*>& operands)
    {
        // Stays null without operands, which the code after the loop couldn't bear; write calls
        // this with two or more.
        ZelBaseNode* list = nullptr;
        for (size_t i = 0; i < operands.size(); ++i) {
            const ZelBaseNode* operand = nodes::getOperand(node, i);
            if (!operand)
                operand = nodes::appendResourceLookupOperand(node);
            list = operand ? operand->parent() : nullptr;
            if (!list || !write(*operands[i], *list, operand->name()))
                return false;
        }
        // Surplus children go from the end, by names that are their positions: with five children
        // and three operands, "4" and then "3" are removed.
        for (size_t i = list->getNumChildren(); i > operands.size(); --i)
            if (!list->removeChild(base::toDecimalString(uint64_t{i - 1})))
                return false;
        return true;
    }

    bool writeLookup(ZelResourceItem& item, ZelResourceLookupOperatorNode& lookup)
    {
        if (!item.resource())
            return false;
        // The switch is written only below a ZelMelidusEditNode. Elsewhere a disabled leaf that
        // gets this far is stored without a sign of it.
        if (lookup.findAncestor<container::ZelMelidusEditNode>() &&
            !lookup.writeBooleanDataset("melidus.edit.enabled", item.enabled))
            return false;
        if (!createLocations(lookup, item.resource()->planes.size()) ||
            !writeResource(*item.resource(), lookup))
            return false;
        // Read back last, so a failed write leaves the item with its former locations.
        item.locations = container::readResourceLocations(lookup);
        return true;
    }

    /// Gives the look-up new locations, at which no node that it sees has any data.
    bool createLocations(ZelResourceLookupOperatorNode& lookup, size_t count) const
    {
        const std::string wanted = nodes::makeResourceNodeName(parameter_);
        // Names are tried by resolving them from the look-up, so data that it can reach elsewhere
        // in the file keep their place and aren't overwritten.
        const std::string first = base::makeUniqueChildName(
            wanted.empty() ? "Resource" : wanted,
            [&](const std::string& name) {
                return container::resolveResourceLocation(lookup, name) != nullptr;
            },
            "_");
        return lookup.writeStringList("ResourceLocations", {{first}}) &&
               nodes::setNumResourceLocations(lookup, count, EditState::Default);
    }

    bool writeResource(const Resource& resource, ZelResourceLookupOperatorNode& lookup)
    {
        for (size_t i = 0; i < resource.planes.size(); ++i) {
            const MipChain& levels = *resource.planes[i].levels;
            ZelResourceNode* node = createNode(lookup, i, levels, resource.isTexture);
            if (!node)
                return false;
            // Registered before the texels are written, so that the node can be removed even if
            // writeTexture fails. The node that writeTexture returns is registered as well, and it
            // is the one that gets the properties.
            map_.addCreated(*node);
            const bool isHalf = resource.storageKind == Resource::StorageKind::Half;
            ZelResourceNode* written = nodes::writeTexture(*node, levels, resource.isTexture, isHalf);
            if (!written)
                return false;
            map_.addCreated(*written);
            if (!writeProperties(resource, *written))
                return false;
        }
        if (!resource.dimensionNames.empty() &&
            !nodes::store(lookup, resource.dimensionNames, EditState::Default))
            return false;
        if (!resource.colorSpec())
            return true;
        const auto* colorSpec = color::writeColorSpec(resource.colorSpec(), *lookup.file(), {1, 6, 1});
        return colorSpec && nodes::writeResourceColorSpecLink(lookup, *colorSpec, EditState::Default);
    }

    static ZelResourceNode* createNode(ZelResourceLookupOperatorNode& lookup, size_t location,
                                       const MipChain& levels, bool isTexture)
    {
        // Several levels need a mip map. A single texel becomes a uniform resource unless
        // isTexture is set, in line with isStoredAsTexture.
        if (levels.size() != 1)
            return nodes::createMipMapLocation(lookup, location, EditState::Default);
        if (isTexture || levels.front().numPixels() != 1)
            return nodes::writeResourceLocation(lookup, location, EditState::Default);
        return nodes::createUniformResourceAtLocation(lookup, location, EditState::Default);
    }

    static bool writeProperties(const Resource& resource, ZelResourceNode& node)
    {
        if (!resource.channel.empty() && !nodes::writeType(node, resource.channel))
            return false;
        // Plain values get no origin or size, and completePlacement clears these for them when
        // reading. The cast loses digits of the sizes, which is why haveSameProperties compares
        // them as floats.
        return !resource.isTexture || (nodes::setTextureOrigin(node, resource.textureOrigin) &&
                                       nodes::setWidthMM(node, static_cast<float>(resource.widthMM)) &&
                                       nodes::setHeightMM(node, static_cast<float>(resource.heightMM)));
    }

    RepresentationParameter parameter_;
    bool onlyValid_;
    ResourceLookupMap& map_;
};

} // namespace

bool ZelResourceItem::store(container::ZelRepresentationNode& representation,
                            RepresentationParameter parameter, bool onlyValid, ResourceLookupMap& map)
{
    // Without an operation or the right to write, the representation is left as it is and the
    // result is false.
    auto* parameters = operation.empty() || !representation.mayWrite()
                           ? nullptr
                           : nodes::getOrCreateResourcesCollection(representation);
    return parameters && ParameterWriter(parameter, onlyValid, map)
                             .write(*this, *parameters, std::string(nodes::getParameterKey(parameter)));
}

} // namespace zel::items
