/*
 * Puts the texels and properties of a resource into the nodes behind a look-up, then records in
 * the file's held values which nodes hold them. writeResource chooses between two ways: a node for
 * each plane, or a single plane spread over several locations. In the first way, a texture that
 * the file already holds is copied instead of being packed again. Type, placement and colour spec
 * come after the texels, on the nodes to which the locations lead by then. A failing step ends the
 * work with false, and what was written before it isn't taken back here.
 */
#include "items/storing/resource_writing.h"

#include <algorithm>

#include "color/color_spec_nodes.h"
#include "container/resource_locations.h"
#include "items/resource_reading.h"
#include "nodes/legacy_layouts.h"
#include "nodes/lookup_writing.h"
#include "nodes/resource_nodes.h"
#include "nodes/resource_operators.h"
#include "nodes/texture_layout.h"
#include "nodes/texture_writing.h"

namespace zel::items {

using container::EditState;
using container::HeldValues;
using container::ZelBaseNode;
using container::ZelResourceLookupOperatorNode;
using container::ZelResourceNode;

namespace {

bool isHalf(const Resource& resource)
{
    return resource.storageKind == Resource::StorageKind::Half;
}

/// Files below version 1 may say with a look-up, or its representation, how a texture lies. Whatever refers
/// to it in another way would read it otherwise.
bool tellsItsPlacement(const ZelBaseNode* node)
{
    // The cast to a reference throws for a node of another class, so the holders must be resource
    // nodes.
    const auto& resource = dynamic_cast<const ZelResourceNode&>(*node);
    const auto has = [&](const char* dataset) { return nodes::findDatasetHolder(resource, dataset); };
    return !nodes::isTexture(resource) ||
           (has("Layout") && has("TextureOrigin") && has("WidthMM") && has("HeightMM"));
}

/// Names without "V" and "U" fit only data whose axes lie in the usual order.
bool canNameAxes(const Resource& resource, const ZelResourceNode& stored)
{
    // Names that are no layout for the stored number of dimensions are no obstacle, since
    // writeProperties won't write them. Otherwise it must be possible to arrange them for the
    // stored axes.
    const std::vector<std::wstring>& names = resource.dimensionNames;
    return !nodes::isPossibleLayout(names, nodes::getDataNumDims(stored)) ||
           !nodes::arrangeLayout(stored, names).empty();
}

/// A texture with the same texels, which are only packed once.
const ZelResourceNode* findStoredTexture(const Resource& resource, const Resource::Plane& plane,
                                         const ZelBaseNode& node)
{
    // Only a group with a single holder can be copied; a plane that writeParts has spread over
    // several nodes has no one node to take. A half resource with one level also needs a stored
    // texture in half precision, while with more levels either precision will do.
    for (const HeldValues::Holders& holders : findHolders(plane, *node.file())) {
        const auto* stored = dynamic_cast<const ZelResourceNode*>(holders.front());
        if (stored && holders.size() == 1 && nodes::isTexture(*stored) && canNameAxes(resource, *stored) &&
            (!isHalf(resource) || plane.levels->size() > 1 || nodes::isHalfPrecision(*stored)))
            return stored;
    }
    return nullptr;
}

/// Puts a copy in the place of the new node.
bool copyTexture(const ZelResourceNode& stored, ZelResourceNode& node)
{
    const std::vector<std::wstring> layout = nodes::readLayout(stored); // which can be that of its folder
    // Name and parent are taken before the removal, as the node must be treated as gone after it.
    // That holds for the caller's pointer too.
    const std::string name = node.name();
    ZelBaseNode* parent = node.parent();
    parent->removeChild(name);
    ZelBaseNode* copy = stored.parent()->copyChild(stored.name(), *parent, name);
    return copy && (layout.empty() || copy->writeWideStringList("Layout", layout));
}

bool writePlane(const Resource& resource, const Resource::Plane& plane, ZelResourceNode* node)
{
    const MipChain& levels = *plane.levels;
    const bool isTexture = isStoredAsTexture(resource);
    // Creating the node may have failed in writePlanes, which hands the null on to here.
    if (!node)
        return false;
    if (isTexture) {
        if (const ZelResourceNode* stored = findStoredTexture(resource, plane, *node))
            return copyTexture(*stored, *node);
        // The axes get the order in which they were.
        const std::vector<std::wstring>& names = resource.dimensionNames;
        // Without extra extents the data have three axes. Otherwise the extra ones are added to
        // two, so {2, 3} gives rank 4.
        const size_t rank = plane.extraExtents.empty() ? 3 : 2 + plane.extraExtents.size();
        // Names that lead to the same axis order as no names at all need no "Layout" at this
        // point; writeProperties can still add it.
        if (nodes::isPossibleLayout(names, rank) &&
            nodes::deriveAxisOrder(names, rank) != nodes::deriveAxisOrder({}, rank) &&
            !node->writeWideStringList("Layout", names))
            return false;
    }
    return plane.extraExtents.empty()
               ? nodes::writeTexture(*node, levels, isTexture, isHalf(resource))
               : nodes::writeTextureWithAxisOrder(*node, levels, plane.extraExtents, isHalf(resource));
}

bool writePlanes(const Resource& resource, ZelResourceLookupOperatorNode& lookup)
{
    constexpr auto kScope = EditState::Default;
    auto* resources = container::getOrCreateResourceScopeCollection(lookup, kScope);
    // Each write would make thousands of locations be read again.
    const std::vector<std::string> locations = container::readResourceLocations(lookup);
    // Without a collection the loop is skipped and the last line reports the failure. The index
    // into the locations is in range because writeResource comes here only when there are as many
    // locations as planes.
    for (size_t i = 0; resources && i < resource.planes.size(); ++i) {
        const Resource::Plane& plane = resource.planes[i];
        ZelResourceNode* node = isStoredAsTexture(resource)
                                    ? nodes::createTextureAt(*resources, locations[i], plane.levels->size())
                                    : nodes::createUniformResourceAtLocation(lookup, i, kScope);
        if (!writePlane(resource, plane, node))
            return false;
    }
    return resources != nullptr;
}

bool writeParts(const Resource& resource, ZelResourceLookupOperatorNode& lookup)
{
    // countResourceNodes departs from the number of planes only when there is a single one, so the
    // first plane is the whole resource.
    const Resource::Plane& plane = resource.planes.front();
    std::vector<uint64_t> extraExtents = plane.extraExtents;
    const base::Texture<float>& texture = plane.levels->front();
    // A texture of one texel with three channels, for example, gets the extents {3}.
    if (extraExtents.empty() && texture.numPixels() == 1 && resource.isTexture)
        extraExtents = {texture.channels()}; // or a plain value would be stored
    return nodes::storeLookupResources(lookup, *plane.levels, extraExtents, isHalf(resource),
                                       EditState::Default);
}

bool writeColorSpec(const Resource& resource, ZelResourceLookupOperatorNode& lookup)
{
    // A node that was copied from another texture can bring a "ColorSpec" along, which would then
    // hold for a resource that has none.
    if (!resource.colorSpec())
        return std::ranges::all_of(container::resolveResourceLocations(lookup),
                                   [](auto* node) { return node->removeDataset("ColorSpec"); });
    const auto* colorSpec = color::writeColorSpec(resource.colorSpec(), *lookup.file(), {1, 6, 1});
    return colorSpec && nodes::writeResourceColorSpecLink(lookup, *colorSpec, EditState::Default);
}

/// Plain values have neither a size nor an origin.
bool writeProperties(const Resource& resource, nodes::RepresentationParameter parameter,
                     ZelResourceNode& node)
{
    // An empty channel leaves the type of the node as it is.
    if (!resource.channel.empty() && !nodes::writeType(node, resource.channel))
        return false;
    if (!nodes::isTexture(node))
        return true;
    std::vector<std::wstring> names = resource.dimensionNames;
    base::TextureOrigin origin = resource.textureOrigin;
    // Names that a texture with other axes has left are none.
    const auto haveNames = [&] { return nodes::isPossibleLayout(names, nodes::getDataNumDims(node)); };
    // The lambda refers to the names, so the check in the return statement sees those put in here.
    // If the parameter's own names don't fit the node either, no layout is written.
    if (nodes::hasLegacyLayout(*node.file())) { // where other defaults hold
        if (!haveNames())
            names = nodes::getParameterChannelLayout(parameter);
        if (origin.empty())
            origin = base::TextureOrigin::TopLeft;
    }
    return (!haveNames() || nodes::writeLayout(node, names)) && nodes::setTextureOrigin(node, origin) &&
           nodes::setWidthMM(node, static_cast<float>(resource.widthMM)) &&
           nodes::setHeightMM(node, static_cast<float>(resource.heightMM));
}

} // namespace

std::vector<HeldValues::Holders> findHolders(const Resource::Plane& plane, container::ZelFile& file)
{
    std::vector<HeldValues::Holders> found = file.heldValues().find(plane.levels);
    if (nodes::hasLegacyLayout(file))
        std::erase_if(found, [](const HeldValues::Holders& holders) {
            // One holder that leaves its placement open is enough to drop the whole group.
            return !std::ranges::all_of(holders, tellsItsPlacement);
        });
    return found;
}

size_t countResourceNodes(const Resource& resource, size_t numLocations)
{
    // One plane of three channels keeps three nodes for three locations. For two locations, 3 % 2
    // leaves 1, and the plane takes a single node.
    const bool isSharedOut =
        resource.planes.size() == 1 && numLocations > 1 && resource.getNumChannels() % numLocations == 0;
    return isSharedOut ? numLocations : resource.planes.size();
}

bool writeResource(const Resource& resource, ZelResourceLookupOperatorNode& lookup)
{
    // Must be the same decision that countResourceNodes led to: equal numbers mean a node for each
    // plane.
    const bool isSharedOut = container::readResourceLocations(lookup).size() != resource.planes.size();
    if (!(isSharedOut ? writeParts(resource, lookup) : writePlanes(resource, lookup)))
        return false;
    // Resolved only after the texels are written, because copyTexture puts other nodes in the
    // place of those that writePlanes created.
    const std::vector<ZelResourceNode*> nodes = container::resolveResourceLocations(lookup);
    const auto parameter = nodes::getResourceParameterId(lookup);
    if (!std::ranges::all_of(nodes,
                             [&](auto* node) { return writeProperties(resource, parameter, *node); }) ||
        !writeColorSpec(resource, lookup))
        return false;

    // Comes last, so that a failure above adds no entry through which findHolders would offer
    // unfinished nodes. A plane that was shared out is entered with all its nodes as one group,
    // the others with the node at their own index.
    HeldValues& heldValues = lookup.file()->heldValues();
    for (size_t i = 0; i < resource.planes.size(); ++i)
        heldValues.add(resource.planes[i].levels, isSharedOut
                                                      ? HeldValues::Holders(nodes.begin(), nodes.end())
                                                      : HeldValues::Holders{nodes[i]});
    return true;
}

} // namespace zel::items
