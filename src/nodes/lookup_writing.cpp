/*
 * Names the places of a look-up's resources, creates nodes there, and stores textures, layouts and
 * colour specification links in them. The list of locations is the link between these steps:
 * setNumResourceLocations only writes names, and nodes appear when a later call stores to them.
 * Locations are looked up from the resource collection of the given scope. When a look-up has
 * several locations, a texture's channels are shared out among them in list order.
 */
#include "nodes/lookup_writing.h"

#include <algorithm>
#include <functional>

#include "base/names.h"
#include "base/text.h"
#include "container/node_editing.h"
#include "container/node_paths.h"
#include "nodes/color_spec_datasets.h"
#include "nodes/resource_nodes.h"
#include "nodes/resource_operators.h"
#include "nodes/texture_layout.h"
#include "nodes/texture_writing.h"

namespace zel::nodes {
namespace {

using container::TypedChild;
using container::ZelResourceCollectionNode;
using Locations = std::vector<std::string>;
using Levels = std::span<const base::Texture<float>>;

std::string trimSeparators(const std::string& path)
{
    // For a path of separators alone, such as "//", begin becomes 2, the size, since substr would
    // throw for npos. The count below then wraps around, and substr(2) gives an empty string.
    const size_t begin = std::min(path.find_first_not_of("/\\"), path.size());
    return path.substr(begin, path.find_last_not_of("/\\") + 1 - begin);
}

bool writeLocations(ZelResourceLookupOperatorNode& lookup, const Locations& locations)
{
    return lookup.writeStringList("ResourceLocations", locations);
}

/// Where the first resource of a look-up is stored.
std::string makeFirstLocation(const ZelResourceLookupOperatorNode& lookup)
{
    const std::string ofParameter = makeResourceNodeName(getResourceParameterId(lookup));
    if (!ofParameter.empty())
        return ofParameter;
    // Without a parameter's name, the type of the representation keeps the resources of different
    // representations apart.
    const auto* representation = container::getTopRepresentation(lookup);
    return representation ? std::string(representation->typeKey()) + "/NewResource" : "NewResource";
}

/// Creates a resource where none is, with the collections on the way.
template <class Node>
Node* createResource(ZelResourceCollectionNode& resources, std::string_view path)
{
    const Locations names = base::splitNodePath(path);
    // A ".." could lead out of the collection, and an empty path names no node to create.
    if (names.empty() || std::ranges::count(names, ".."))
        return nullptr;
    ZelResourceNode* parent = &resources;
    container::DraftNode created; // the first collection that had to be
    // Walks all names but the last: for "a/b/c" it finds or creates a and b, and c becomes the
    // resource itself.
    for (size_t i = 0; parent && i + 1 < names.size(); ++i) {
        ZelResourceNode* next = findResourceNode(parent, names[i]);
        parent = next ? next : parent->findOrCreate(TypedChild<ZelResourceCollectionNode>{names[i]});
        // Holding the topmost new collection is enough, because those created after it lie inside
        // it.
        if (!next && !created)
            created.reset(parent);
    }
    Node* resource = parent ? parent->findOrCreate(TypedChild<Node>{names.back()}) : nullptr;
    // The draft lets go of the new collections only once the resource exists.
    if (resource)
        created.release();
    return resource;
}

/// Null for a path that leads to the collection itself.
ZelResourceNode* findBelow(ZelResourceCollectionNode& resources, const std::string& location)
{
    ZelResourceNode* resource = findResourceNode(&resources, location);
    return resource == &resources ? nullptr : resource;
}

/// A resource that can't be written is neither changed nor left behind.
bool storeAt(ZelResourceCollectionNode& resources, const std::string& location, Levels levels,
             std::span<const uint64_t> furtherExtents, bool half)
{
    ZelResourceNode* present = findBelow(resources, location);
    // A resource that is already there keeps its class; only a new one is made a ZelMipMapNode.
    ZelResourceNode* target =
        present ? present : createResource<container::ZelMipMapNode>(resources, location);
    if (!target)
        return false;
    const bool isWritten = writeTextureWithAxisOrder(*target, levels, furtherExtents, half);
    // Removes only a node that this call created, never one that was there before.
    if (!isWritten && !present)
        target->parent()->removeChild(target->name());
    return isWritten;
}

/// Whether the look-up has resources in that scope, and all take what `write` writes.
bool writeToResources(const ZelResourceLookupOperatorNode& lookup, EditState scope,
                      const std::function<bool(ZelResourceNode&)>& write)
{
    ZelResourceCollectionNode* resources = findResourceScopeCollection(lookup, scope);
    size_t numFound = 0, numWritten = 0;
    // Goes on after a failure, so some resources may have changed when the answer is false.
    // Locations without a resource in the scope aren't counted: with three locations, two found
    // and one written, 1 differs from 2 and the answer is false.
    for (const std::string& location : resources ? readResourceLocations(lookup) : Locations())
        if (ZelResourceNode* resource = findBelow(*resources, location)) {
            ++numFound;
            numWritten += write(*resource);
        }
    return numFound > 0 && numWritten == numFound;
}

} // namespace

bool setNumResourceLocations(ZelResourceLookupOperatorNode& lookup, size_t count, EditState scope)
{
    Locations locations = readResourceLocations(lookup);
    // Nothing is written when the number is already right.
    if (locations.size() == count)
        return true;
    // May be null; nothing is created here, so isTaken then goes by the locations and by what
    // resolves from the look-up.
    ZelResourceCollectionNode* resources = findResourceScopeCollection(lookup, scope);
    // Without a number, names such as "Color/" would be those of the collection around the others.
    const auto isTaken = [&](const std::string& name) {
        return name.empty() || name != trimSeparators(name) ||
               std::ranges::count(locations, name, trimSeparators) ||
               (resources && findResourceNode(resources, name)) || resolveResourceLocation(lookup, name);
    };
    std::string stem;
    if (locations.empty()) {
        stem = base::makeUniqueChildName(makeFirstLocation(lookup), isTaken, "");
        // Several resources get a collection of their own. For the stem "Color/" and a count of 3,
        // the bare stem is refused for its separator, and the names become "Color/1", "Color/2"
        // and "Color/3".
        if (count > 1)
            stem += "/";
    } else {
        stem = trimSeparators(locations[0]);
        // Continues the numbering of the first location: "Color/1" gives the stem "Color/", and
        // with a count of 3 the names "Color/2" and "Color/3" are added if free. A name of digits
        // alone leaves an empty stem, which isTaken refuses, so the plain numbers follow.
        stem.erase(stem.find_last_not_of("0123456789") + 1);
    }
    Locations added;
    std::string name = stem;
    // isTaken doesn't see the names in `added`, but the rising number keeps these different from
    // each other. The loop doesn't run when the list is to become shorter.
    for (uint64_t number = 1; locations.size() + added.size() < count; ++number) {
        if (!isTaken(name))
            added.push_back(name);
        name = stem + base::toDecimalString(number);
    }
    locations.insert(locations.end(), added.begin(), added.end());
    // Cuts the list when fewer are wanted. The resources at the dropped locations stay in the
    // file.
    locations.resize(count);
    return writeLocations(lookup, locations);
}

container::ZelUniformNode* createUniformResourceAtLocation(ZelResourceLookupOperatorNode& lookup,
                                                           size_t index, EditState scope)
{
    using container::ZelUniformNode;
    // Asked first, so that no collection or node is created for a look-up whose locations couldn't
    // be changed.
    if (!lookup.mayWrite())
        return nullptr;
    Locations locations = readResourceLocations(lookup);
    if (index >= locations.size() || locations[index].empty())
        return nullptr;
    ZelResourceCollectionNode* resources = getOrCreateResourceScopeCollection(lookup, scope);
    if (!resources)
        return nullptr;
    // A reference into the list, so the renaming below is what writeLocations stores.
    std::string& location = locations[index];
    const std::string wanted = trimSeparators(location);
    // The place is free, so the stored location can stay as it is.
    if (!findResourceNode(resources, wanted))
        return createResource<ZelUniformNode>(*resources, wanted);
    // Another resource is there and must be kept, as other look-ups may use it. The number goes
    // before the whole path: "Color/1" becomes "0_Color/1", then "1_Color/1", so the new node
    // lands in another collection.
    for (uint64_t number = 0; findResourceNode(resources, location); ++number)
        location = base::toDecimalString(number) + "_" + wanted;
    auto* node = createResource<ZelUniformNode>(*resources, location);
    return node && writeLocations(lookup, locations) ? node : nullptr;
}

ZelResourceNode* createTextureAt(ZelResourceCollectionNode& resources, const std::string& path,
                                 size_t numLevels)
{
    // A single level needs no mipmap node; any other number gets one.
    if (numLevels == 1)
        return createResource<container::ZelDataNode>(resources, path);
    return createResource<container::ZelMipMapNode>(resources, path);
}

bool storeLookupResources(ZelResourceLookupOperatorNode& lookup, Levels levels,
                          std::span<const uint64_t> furtherExtents, bool half, EditState scope)
{
    const Locations locations = readResourceLocations(lookup);
    const size_t numParts = locations.size();
    const auto isShareable = [&](const auto& level) { return level.channels() % numParts == 0; };
    // The test for no locations must stand before all_of, where isShareable divides by their
    // number.
    if (levels.empty() || locations.empty() || !std::ranges::all_of(levels, isShareable))
        return false;
    // Slices stay whole, so the axis to share is the one behind theirs.
    std::vector<uint64_t> partExtents(furtherExtents.begin(), furtherExtents.end());
    // The axis is 1 for a texture with depth, else 0. With depth 6, further extents {6, 4} and 2
    // parts, each part gets {6, 2}; without depth, {6} becomes {3}. An extent that can't be
    // divided evenly is refused before a resource is touched.
    if (const size_t axis = levels[0].depth() > 1; axis < partExtents.size()) {
        if (partExtents[axis] % numParts != 0)
            return false;
        partExtents[axis] /= numParts;
    }

    ZelResourceCollectionNode* resources = getOrCreateResourceScopeCollection(lookup, scope);
    if (!resources)
        return false;
    // One location takes the levels as they are, without a copy.
    if (numParts == 1)
        return storeAt(*resources, locations[0], levels, furtherExtents, half);
    bool isStored = true;
    for (size_t i = 0; i < numParts; ++i) {
        std::vector<base::Texture<float>> part;
        for (const base::Texture<float>& level : levels) {
            // Part i takes the channels from i times its share: with 6 channels and 2 parts, part
            // 0 gets 0 to 2 and part 1 gets 3 to 5. Each level is cut by its own channel count.
            base::ImageExtents extents = level.extents();
            extents.channels /= numParts;
            copyImageChannels(part.emplace_back(extents), 0, i * extents.channels, extents.channels, level);
        }
        // storeAt is called for every part even after a failure, so a false answer can leave some
        // parts stored.
        isStored &= storeAt(*resources, locations[i], part, partExtents, half);
    }
    return isStored;
}

bool store(ZelResourceLookupOperatorNode& lookup, std::span<const std::wstring> layout, EditState scope)
{
    // Where the look-up has metadata, the layout is stored there alone, and neither the resources
    // nor the scope matter. The first resource serves to arrange it; if that is missing or gives
    // no arrangement, the layout is stored as given.
    if (container::ZelMetaDataNode* metaData = findMetaData(lookup)) {
        const ZelResourceNode* first = resolveResourceLocation(lookup, 0);
        const auto arranged = first ? arrangeLayout(*first, layout) : std::vector<std::wstring>();
        return metaData->writeWideStringList("Dimensions", arranged.empty() ? layout : arranged);
    }
    return writeToResources(lookup, scope,
                            [&](ZelResourceNode& resource) { return writeLayout(resource, layout); });
}

bool writeResourceColorSpecLink(ZelResourceLookupOperatorNode& lookup,
                                const container::ZelColorSpecNode& colorSpec, EditState scope)
{
    // Each resource gets its own link, with the path of the specification as the target.
    return writeToResources(lookup, scope, [&](ZelResourceNode& resource) {
        return writeLinkDataset(resource, "ColorSpec", colorSpec.getPath());
    });
}

container::ZelColorSpecNode* findResourceColorSpecNode(const ZelResourceLookupOperatorNode& lookup)
{
    // The first resource that has a specification decides. Locations that lead nowhere give null
    // and are passed over.
    for (const ZelResourceNode* resource : resolveResourceLocations(lookup))
        if (auto* colorSpec = resource ? getColorSpecNode(*resource) : nullptr)
            return colorSpec;
    // If no resource has one, the name in the metadata of the surrounding representation is used.
    const auto* representation = container::getTopRepresentation(lookup);
    const auto* metaData = representation ? findRepresentationMetaData(*representation) : nullptr;
    return metaData ? getReferencedColorSpecNode(*metaData) : nullptr;
}

} // namespace zel::nodes
