/*
 * Stores resource items as trees of operators and look-ups below a representation node, and brings
 * their data into the file. For each look-up the cheapest way that works is taken: leave it alone
 * if it leads to the right data, lead it to data stored elsewhere, move a texture to where several
 * materials find it, or write new data. The ResourceLookupMap is shared between calls. It knows
 * which resources have been stored, which allows textures to be shared, and which locations were
 * created, so that removeCreated() can take them back after a failure.
 */
#include "items/storing/resource_storing.h"

#include <algorithm>

#include "base/names.h"
#include "container/material_node.h"
#include "container/node_editing.h"
#include "container/node_paths.h"
#include "container/resource_locations.h"
#include "container/resource_removal.h"
#include "container/zel_file.h"
#include "items/format_version_rules.h"
#include "items/item_reading.h"
#include "items/resource_reading.h"
#include "items/storing/resource_writing.h"
#include "nodes/legacy_layouts.h"
#include "nodes/lookup_writing.h"
#include "nodes/resource_listing.h"
#include "nodes/resource_nodes.h"
#include "nodes/resource_operators.h"
#include "nodes/standard_children.h"

namespace zel::items {

using container::EditState;
using container::HeldValues;
using container::ZelArithmeticResourceOperatorNode;
using container::ZelBaseNode;
using container::ZelResourceLookupOperatorNode;
using container::ZelResourceNode;
using nodes::RepresentationParameter;

using Locations = std::vector<std::string>;

// Takes back the data that were written with this map. The collections it remembers have to exist
// still. Textures that were moved to the file's resources stay there, since moving doesn't enter
// them in the list.
void ResourceLookupMap::removeCreated()
{
    for (const auto& [resources, location] : created_) {
        // Null when nothing was written at the location, for instance because the writing failed
        // before. The loop then has nothing to do.
        ZelBaseNode* node = container::findResourceNode(resources, location);
        // Climbs as long as a removal leaves the parent empty. For a texture at "A/B/T", B goes if
        // T was its last child, and then A if B was. The collection itself stays.
        while (node && node != resources) { // with the collections that were made for it
            // Fetched before the removal, after which the node must not be used any more.
            ZelBaseNode* parent = node->parent();
            const bool isRemoved = parent->removeChild(node->name());
            node = isRemoved && parent->getNumChildren() == 0 ? parent : nullptr;
        }
    }
    // A second call finds nothing to remove.
    created_.clear();
}

namespace {

/// Reading multiplies the colour by the tint that older files have beside it, so the item contains it
/// already.
bool removeTint(container::ZelRepresentationNode& model, RepresentationParameter parameter)
{
    const bool isTinted = parameter == RepresentationParameter::DiffuseColor ||
                          parameter == RepresentationParameter::SpecularColor;
    // A stored colour of 0.8 with a tint of 0.5 is read as 0.4, and 0.4 is what gets written. With
    // the tint still there, the next reading would give 0.2. Other parameters leave "Modulate"
    // alone.
    return !isTinted || model.removeDataset("Modulate");
}

} // namespace

/// Writes one parameter's operators, look-ups and data.
class ParameterWriter
{
public:
    // `parameter` supplies the names of new resources. `onlyValid` decides which items are left
    // out. The map has to outlive the writer.
    ParameterWriter(RepresentationParameter parameter, bool onlyValid, ResourceLookupMap& map)
        : parameter_(parameter), onlyValid_(onlyValid), map_(map)
    {
    }

    /// Writes the item as the child of that name. An operator with a single operand gives way to it, and
    /// `isEnabled` tells whether it was.
    bool storeResourceItem(ZelResourceItem& item, ZelBaseNode& parent, const std::string& name,
                           bool isEnabled = true)
    {
        // What isn't stored must not stay in the file from before either, so a child of that name
        // is removed. Having none is fine too.
        if (!isStored(item))
            return !parent.hasChild(name) || parent.removeChild(name);
        // Carries the state of the operators that gave way. A single enabled texture below a
        // disabled operator is thus stored as disabled.
        isEnabled = isEnabled && item.enabled;
        if (item.isLeaf()) {
            auto* lookup = findOrCreate<ZelResourceLookupOperatorNode>(parent, name);
            return lookup && storeEnabled(isEnabled, *lookup) && storeLookup(item, *lookup);
        }
        // The operand is stored under the operator's name, so it takes its place. This repeats
        // through nested operators until a leaf or an operator with several operands is reached.
        if (ZelResourceItem* operand = findOnlyOperand(item))
            return storeResourceItem(*operand, parent, name, isEnabled);
        auto* node = findOrCreate<ZelArithmeticResourceOperatorNode>(parent, name);
        // The operation is written after all operands are in place, and a failure among them
        // leaves it as it was.
        return node && storeEnabled(isEnabled, *node) && storeOperands(listStoredOperands(item), *node) &&
               nodes::writeOperation(*node, item.operation);
    }

private:
    template <class Node>
    static Node* findOrCreate(ZelBaseNode& parent, const std::string& name)
    {
        return parent.findOrCreate(container::TypedChild<Node>{name});
    }

    // Calls itself by way of listStoredOperands, so an operator is judged by everything below it.
    bool isStored(const ZelResourceItem& item) const
    {
        // In this mode disabled leaves are dropped, and operators have to be valid as a whole.
        if (onlyValid_)
            return item.isLeaf() ? item.enabled : item.isValid();
        // Otherwise each leaf is kept, even a disabled one. An operator needs at least one operand
        // that is stored, so one that holds nothing but empty operators disappears.
        return item.isLeaf() || !listStoredOperands(item).empty();
    }

    std::vector<ZelResourceItem*> listStoredOperands(const ZelResourceItem& item) const
    {
        // Keeps the order of the operands, since the index in this list is the operand's place in
        // the file.
        std::vector<ZelResourceItem*> stored;
        for (const auto& operand : item.operands())
            if (isStored(*operand))
                stored.push_back(operand.get());
        return stored;
    }

    /// The operand that stands for its operator, if all others don't count.
    ZelResourceItem* findOnlyOperand(const ZelResourceItem& item) const
    {
        std::vector<ZelResourceItem*> operands = listStoredOperands(item);
        // An enabled operand may still be invalid. It then doesn't keep a valid neighbour from
        // standing for the operator.
        if (onlyValid_)
            std::erase_if(operands, [](const ZelResourceItem* operand) { return !operand->isValid(); });
        // Null for none as well as for several. The caller then writes the operator itself.
        return operands.size() == 1 ? operands.front() : nullptr;
    }

    /// Only edits in progress have disabled parameters.
    static bool storeEnabled(bool isEnabled, ZelBaseNode& node)
    {
        // Outside an edit nothing is written, and the answer is true.
        return !node.findAncestor<container::ZelMelidusEditNode>() ||
               node.writeBooleanDataset("melidus.edit.enabled", isEnabled);
    }

    // Fills the operands from the front and cuts off what is left. `operands` must not be empty,
    // because the list is found in the loop and used after it.
    bool storeOperands(const std::vector<ZelResourceItem*>& operands, ZelArithmeticResourceOperatorNode& node)
    {
        ZelBaseNode* list = nullptr;
        for (size_t i = 0; i < operands.size(); ++i) {
            const ZelBaseNode* operand = nodes::getOperand(node, i);
            // A new operand begins as a look-up, whatever the item is. storeResourceItem then asks
            // for a node of the class it needs under the same name.
            if (!operand)
                operand = nodes::appendResourceLookupOperand(node);
            list = operand ? operand->parent() : nullptr;
            if (!list || !storeResourceItem(*operands[i], *list, operand->name()))
                return false;
        }
        // Goes from the end, so the names of the remaining operands stay without gaps. With four
        // stored and two wanted, "3" is removed and then "2".
        for (size_t i = list->getNumChildren(); i > operands.size(); --i)
            if (!list->removeChild(base::toDecimalString(uint64_t{i - 1})))
                return false;
        return true;
    }

    bool storeLookup(ZelResourceItem& item, ZelResourceLookupOperatorNode& lookup)
    {
        const ResourcePointer& resource = item.resource();
        // Without data, without channels or with a kind of resource that the look-up doesn't
        // allow, the writing fails instead of leaving an empty look-up.
        if (!resource || resource->getNumChannels() == 0 || !isAllowedFor(lookup, *resource))
            return false;
        // Data that are there already aren't written again, so storing an unchanged item leaves
        // its nodes as they are.
        if (!isStoredBehind(lookup, *resource) && !storeBehind(lookup, resource, countLocations(item)))
            return false;
        // Needed after each of the ways to store, even if nothing was written, because the look-up
        // may lead to a texture of the file's resources in any case.
        if (resource->isTexture)
            requireVersionOfSharedTextures(lookup);
        // From here on, storeBehind may share the resource with other materials that are stored
        // with the same map.
        map_.stored_.insert(resource);
        // The item takes over the locations from the file, and the next storing counts them.
        item.locations = container::readResourceLocations(lookup);
        return true;
    }

    /// How many the item had where it was read. Readers count the lobes of a car paint by them.
    static size_t countLocations(const ZelResourceItem& item)
    {
        const ZelItem* holder = item.parent();
        // Climbs through the operators around the item to the representation that holds the
        // parameter. The result is null when there is none.
        while (dynamic_cast<const ZelResourceItem*>(holder))
            holder = holder->parent();
        const auto* model = dynamic_cast<const ZelRepresentationItem*>(holder);
        const auto type = model ? getRepresentationClass(*model, true) : nodes::RepresentationClass();
        const bool isCarPaint =
            type == nodes::RepresentationClass::CarPaint || type == nodes::RepresentationClass::CarPaint2;
        // A car paint with three lobes asks for three locations even if the item has one so far. A
        // negative number of lobes counts as 0, since it would be huge as an unsigned value.
        return std::max<size_t>(item.locations.size(),
                                isCarPaint ? std::max(getIntParameterOr(*model, "NumLobes", 0), 0) : 0);
    }

    /// Leads the look-up to data of its own, which have that many locations if they can.
    bool storeBehind(ZelResourceLookupOperatorNode& lookup, const ResourcePointer& resource,
                     size_t numLocations)
    {
        // Older look-ups name the axes of their data.
        if (auto* metaData = nodes::findMetaData(lookup); metaData && !metaData->removeDataset("Dimensions"))
            return false;
        // The map has seen the texture before, so it is in the file, though perhaps where this
        // look-up doesn't find it.
        const bool isOfOtherMaterials = resource->isTexture && map_.stored_.contains(resource);
        // The order matters: each way is tried when the one before has failed. Reusing changes
        // nothing but the look-up, sharing moves nodes, and writing adds data.
        return reuseStoredResource(*resource, lookup) ||
               (isOfOtherMaterials && shareStoredResource(*resource, lookup)) ||
               writeToNode(*resource, lookup, numLocations);
    }

    // What the file holds already.

    /// Whether the look-up leads to the resource's data.
    static bool isStoredBehind(const ZelResourceLookupOperatorNode& lookup, const Resource& resource)
    {
        // The nodes that the locations lead to, in order. An entry is null where a location leads
        // nowhere.
        const std::vector<ZelResourceNode*> sources = container::resolveResourceLocations(lookup);
        auto next = sources.begin();
        for (const Resource::Plane& plane : resource.planes) {
            // Each entry is one group of nodes that together hold the plane. The same values can
            // be stored more than once, so there may be several groups.
            const auto holders = findHolders(plane, *lookup.file());
            const auto found = std::ranges::find_if(holders, [&](const HeldValues::Holders& nodes) {
                // The size is compared first, so that std::equal doesn't read beyond the last
                // source.
                return nodes.size() <= static_cast<size_t>(sources.end() - next) &&
                       std::equal(nodes.begin(), nodes.end(), next,
                                  [](auto* a, auto* b) { return b && a->id() == b->id(); });
            });
            if (found == holders.end())
                return false;
            // The next plane has to begin where this one ends. With three sources, a plane held by
            // one node and a plane held by two, this goes from 0 to 1 to 3.
            next += found->size();
        }
        // Sources left over mean that the look-up has more than the resource. The nodes alone
        // don't settle it, so the last question is what reading would give.
        return next == sources.end() && wouldReadResource(lookup, resource);
    }

    /// The locations by which the look-up finds the nodes; empty when it can't.
    static Locations findLocations(const ZelResourceLookupOperatorNode& lookup,
                                   const HeldValues::Holders& nodes)
    {
        Locations locations;
        for (const ZelBaseNode* node : nodes) {
            const std::string path =
                nodes::buildResourceNodePath(dynamic_cast<const ZelResourceNode&>(*node));
            // Another node may have the same path in a place that this look-up searches first.
            // Comparing the ids tells them apart, and one mismatch rules out the whole group.
            const ZelResourceNode* found = container::resolveResourceLocation(lookup, path);
            if (!found || found->id() != node->id())
                return {};
            locations.push_back(path);
        }
        return locations;
    }

    /// Leads the look-up to the resource's data where these are stored for another parameter.
    static bool reuseStoredResource(const Resource& resource, ZelResourceLookupOperatorNode& lookup)
    {
        // For each plane, the groups of locations that this look-up could use.
        std::vector<std::vector<Locations>> ofPlanes;
        size_t numChoices = 0;
        for (const Resource::Plane& plane : resource.planes) {
            std::vector<Locations>& choices = ofPlanes.emplace_back();
            for (const HeldValues::Holders& nodes : findHolders(plane, *lookup.file()))
                if (Locations locations = findLocations(lookup, nodes); !locations.empty())
                    choices.push_back(std::move(locations));
            // All planes have to be found, as a look-up can't be led to a part of them.
            if (choices.empty())
                return false;
            numChoices = std::max(numChoices, choices.size());
        }
        // Goes through the choices of all planes in step instead of trying every combination. With
        // three choices for one plane and one for another, the pairs are (0, 0), (1, 0) and (2,
        // 0).
        for (size_t i = 0; i < numChoices; ++i) {
            Locations all;
            for (const std::vector<Locations>& choices : ofPlanes)
                std::ranges::copy(choices[std::min(i, choices.size() - 1)], std::back_inserter(all));
            // The locations have to be written before the question can be asked. After a failed
            // attempt the last ones remain, until the next way in storeBehind replaces them.
            if (lookup.writeStringList("ResourceLocations", all) && wouldReadResource(lookup, resource))
                return true;
        }
        return false;
    }

    // Textures that materials have in common.

    /// Moves the textures to the file's resources. Each keeps its path, by which all look-ups still find it.
    static bool shareStoredResource(const Resource& resource, ZelResourceLookupOperatorNode& lookup)
    {
        // All textures and their users are collected before the first move, so that a plane that
        // can't be shared is found while nothing has changed.
        std::vector<const ZelResourceNode*> textures;
        std::set<container::ZelRepresentationNode*> users;
        for (const Resource::Plane& plane : resource.planes) {
            const auto holders = findHolders(plane, *lookup.file());
            // A plane has to be held by a single node, because it is moved as one.
            const auto single = std::ranges::find(holders, size_t{1}, &HeldValues::Holders::size);
            const auto* texture =
                single == holders.end() ? nullptr : dynamic_cast<const ZelResourceNode*>(single->front());
            if (!texture)
                return false;
            textures.push_back(texture);
            for (const auto* user : nodes::findReferencingResourceLookups(*texture))
                users.insert(user->findAncestor<container::ZelRepresentationNode>());
        }
        // A link names the place of a node, which would no longer be right after the move.
        if (container::areNamedByLinks(textures))
            return false;
        Locations locations;
        size_t numMoved = 0;
        for (; numMoved < textures.size(); ++numMoved) {
            // The new entry is filled with the path by the call. On failure the loop ends, and
            // textures moved before stay where they are now.
            if (!relocateResourceNode(*textures[numMoved], lookup, locations.emplace_back()))
                break;
            // Adds the new place to the file's record of held values, so that later searches for
            // this plane find it there.
            lookup.file()->heldValues().add(resource.planes[numMoved].levels,
                                            {container::resolveResourceLocation(lookup, locations.back())});
        }
        // Even if not all were moved, the look-ups of those that were now depend on the file's
        // resources. Their representations need the version that knows about them.
        if (numMoved > 0)
            std::ranges::for_each(users, raiseVersion);
        return numMoved == textures.size() && lookup.writeStringList("ResourceLocations", locations) &&
               wouldReadResource(lookup, resource);
    }

    /// `path` becomes that of the texture.
    static bool relocateResourceNode(const ZelResourceNode& texture,
                                     const ZelResourceLookupOperatorNode& lookup, std::string& path)
    {
        path = nodes::buildResourceNodePath(texture);
        const auto* material = texture.findAncestor<container::ZelMaterialNode>();
        auto* source = material ? material->findResources() : nullptr;
        auto* target = lookup.file()->root()->findOrCreate(container::kResources);
        // The path has to lead to this very texture in the material and must be free in the file's
        // resources. The look-up must not find anything there either, as that would hide the moved
        // texture.
        if (!source || !target || findResourceNode(source, path) != &texture ||
            findResourceNode(target, path) || container::resolveResourceLocation(lookup, path))
            return false;
        // What holds for all resources of a folder doesn't go with one of them.
        for (const ZelBaseNode* folder = texture.parent(); folder->isResource(); folder = folder->parent())
            if (folder->isEnumeration() || !folder->listDatasetNames().empty())
                return false;
        return container::moveToPath(source, path, target, texture.name());
    }

    // The limit for the checks below: 1.7.0 counts as earlier, 1.8.0 doesn't.
    static constexpr container::Version kFirstWithSharedTextures{1, 8, 0};

    /// Earlier libraries look for a material's textures in the material only.
    static void requireVersionOfSharedTextures(const ZelResourceLookupOperatorNode& lookup)
    {
        const auto isEarlier = [](const auto* representation) {
            return representation && representation->getVersion() < kFirstWithSharedTextures;
        };
        auto* representation = lookup.findAncestor<container::ZelRepresentationNode>();
        // The versions are compared first because the search through the other materials is
        // costly. The outermost representation counts too, since an inner one may be new enough
        // while that one isn't.
        if ((isEarlier(representation) || isEarlier(container::getTopRepresentation(lookup))) &&
            std::ranges::any_of(container::resolveResourceLocations(lookup), [&](const auto* texture) {
                return texture && isOfOtherMaterialsToo(*texture, lookup);
            }))
            raiseVersion(representation);
    }

    /// With all around it. None gets the version of its part, which may be one that no library reads, nor one
    /// below what it needs.
    static void raiseVersion(container::ZelRepresentationNode* representation)
    {
        // Goes up through all representations around this one, and null is allowed. With a part of
        // 1.7.0 inside one of 1.9.0, the part gets 1.8.0 and the outer one keeps its version.
        for (; representation;
             representation = representation->findAncestor<container::ZelRepresentationNode>())
            if (getEffectiveRepresentationVersion(*representation) < kFirstWithSharedTextures)
                representation->setVersion(kFirstWithSharedTextures, false, false);
    }

    static bool isOfOtherMaterialsToo(const ZelResourceNode& texture,
                                      const ZelResourceLookupOperatorNode& lookup)
    {
        const auto* own = lookup.findAncestor<container::ZelMaterialNode>();
        // A texture inside a material isn't shared in this sense. The same answer holds for a
        // look-up outside any material, which has no others to compare with.
        if (!own || texture.findAncestor<container::ZelMaterialNode>())
            return false;
        return std::ranges::any_of(own->parent()->listChildNames(), [&](const std::string& name) {
            const ZelBaseNode* other = own->parent()->getChild(name);
            // Builds the look-up map of each other material until one of them uses the texture.
            return other && other != own && nodes::buildResourceLookupMap(*other).contains(&texture);
        });
    }

    // New data.

    /// Gives the look-up new locations, at which no node that it sees has any data.
    bool assignResourceLocations(ZelResourceLookupOperatorNode& lookup, size_t count)
    {
        const std::string wanted = nodes::makeResourceNodeName(parameter_);
        // Asks from the look-up's point of view, so a name also counts as taken when it belongs to
        // a resource further out.
        const auto isTaken = [&](const std::string& name) {
            return container::resolveResourceLocation(lookup, name) != nullptr;
        };
        // Parameters without a name of their own use "Resource". A suffix after "_" is added when
        // the name is taken.
        const std::string first =
            base::makeUniqueChildName(wanted.empty() ? "Resource" : wanted, isTaken, "_");
        auto* resources = container::getOrCreateResourceScopeCollection(lookup, EditState::Default);
        // The look-up gets one location first, from which setNumResourceLocations brings it to the
        // number wanted.
        if (!resources || !lookup.writeStringList("ResourceLocations", {{first}}) ||
            !nodes::setNumResourceLocations(lookup, count, EditState::Default))
            return false;
        // Noted before any data are written, so that removeCreated() also clears up after a
        // writing that failed halfway.
        for (const std::string& location : container::readResourceLocations(lookup))
            map_.created_.emplace_back(resources, location);
        return true;
    }

    bool writeToNode(const Resource& resource, ZelResourceLookupOperatorNode& lookup, size_t numLocations)
    {
        // The look-up doesn't get fewer locations than it has, unless countResourceNodes decides
        // otherwise for the resource.
        numLocations = std::max(numLocations, container::readResourceLocations(lookup).size());
        return assignResourceLocations(lookup, countResourceNodes(resource, numLocations)) &&
               writeResource(resource, lookup);
    }

    RepresentationParameter parameter_;
    bool onlyValid_;
    ResourceLookupMap& map_;
};

bool store(ZelResourceItem& item, container::ZelRepresentationNode& representation,
           RepresentationParameter parameter, bool onlyValid, ResourceLookupMap& map)
{
    // An item without an operation or a representation that may not be written is refused before
    // anything changes.
    if (item.operation.empty() || !representation.mayWrite())
        return false;
    auto* parameters = nodes::getOrCreateResourcesCollection(representation);
    // The parameter's key is the name of the topmost node, whether that becomes a look-up or an
    // operator.
    return parameters && removeTint(representation, parameter) &&
           ParameterWriter(parameter, onlyValid, map)
               .storeResourceItem(item, *parameters, std::string(nodes::getParameterKey(parameter)));
}

// Keeps parameters that the item lacks from coming back with the next reading. It has to be called
// apart from store(), which handles one parameter and doesn't look at the others.
bool removeOtherParameters(const ZelRepresentationItem& item, container::ZelRepresentationNode& node)
{
    const auto remove = [&](RepresentationParameter parameter) {
        auto* stored = nodes::findParameterResource(node, parameter);
        // A parameter that isn't stored counts as removed.
        return !stored || stored->parent()->removeChild(stored->name());
    };
    // Covers the parameters that are read from this node. Others that a program may have stored
    // there stay. The first failure ends the search.
    return std::ranges::all_of(listReadParameters(node), [&](RepresentationParameter parameter) {
        return item.getKeyedChild(parameter) || remove(parameter);
    });
}

} // namespace zel::items
