// Nothing that is stored is written over: what is new lies beside it until it is complete, and then takes its
// place.

#include "items/storing/item_storing.h"

#include <algorithm>
#include <functional>
#include <map>
#include <set>

#include "base/names.h"
#include "base/text.h"
#include "color/spectrum_nodes.h"
#include "container/material_node.h"
#include "container/node_editing.h"
#include "container/resource_removal.h"
#include "container/zel_file.h"
#include "items/storing/representation_drafts.h"
#include "items/storing/representation_writing.h"

namespace zel::items {

using container::DraftNode;
using container::TypedChild;
using container::Version;
using container::ZelBaseNode;
using container::ZelMaterialNode;
using container::ZelRepresentationNode;

namespace {

/// The child, which is created when it is missing. `created` then owns the topmost node that is new.
template <class Node>
Node* findOrCreate(ZelBaseNode* parent, const TypedChild<Node>& child, DraftNode& created)
{
    Node* found = parent ? parent->find(child) : nullptr;
    if (found || !parent)
        return found;
    found = parent->findOrCreate(child);
    if (!created)
        created.reset(found);
    return found;
}

ZelBaseNode* findOrCreateList(ZelMaterialNode& material, bool inProgress, DraftNode& created)
{
    if (!inProgress)
        return findOrCreate(&material, container::kRepresentations, created);
    ZelBaseNode* edit = findOrCreate(findOrCreate(&material, container::kToolCollection, created),
                                     container::kEditNode, created);
    return findOrCreate(findOrCreate(edit, container::kEditInProgress, created), container::kInputSemantics,
                        created);
}

std::string toName(int32_t number)
{
    return base::toDecimalString(static_cast<uint64_t>(number));
}

/// The wanted number, or where that can't be had the next one. An edit in progress has the numbers of the
/// material's representations, and may lack some.
int32_t chooseNumber(const ZelMaterialNode& material, const ZelBaseNode& list, int32_t wanted)
{
    const bool isMaterials = list.isEnumeration();
    if (wanted >= 0 && (!isMaterials || list.hasChild(toName(wanted))))
        return wanted;
    const auto* representations = material.getRepresentations();
    int32_t number = representations ? static_cast<int32_t>(representations->getNumChildren()) : 0;
    // Where the material's own list has as many children and yet that number, it lacks a smaller one.
    while (list.hasChild(toName(number)))
        number += isMaterials ? -1 : 1;
    return number;
}

void visitResources(ZelItem& item, const std::function<void(ZelResourceItem&)>& visit)
{
    if (auto* resource = dynamic_cast<ZelResourceItem*>(&item))
        visit(*resource);
    for (size_t i = 0; i < item.getNumChildren(); ++i)
        visitResources(*item.getChild(i), visit);
}

/// Unless the store succeeds, the resources that it has written go again, and the items say as before where
/// their data are.
class ResourceStore
{
public:
    ResourceStore(ZelItem& item, ResourceLookupMap& map) : map_(map)
    {
        visitResources(
            item, [&](ZelResourceItem& resource) { before_.emplace_back(&resource, resource.locations); });
    }
    ~ResourceStore()
    {
        map_.removeCreated();
        for (auto& [item, locations] : before_)
            item->locations = std::move(locations);
    }
    ResourceStore(const ResourceStore&) = delete;
    ResourceStore& operator=(const ResourceStore&) = delete;

    void keep()
    {
        map_.keepCreated();
        before_.clear();
    }

private:
    ResourceLookupMap& map_;
    std::vector<std::pair<ZelResourceItem*, std::vector<std::string>>> before_;
};

/// Puts the item in the place of its number, and answers the version that it has there. Nothing changes when
/// that fails.
std::optional<Version> replaceRepresentation(ZelRepresentationItem& item, ZelMaterialNode& material,
                                             bool inProgress, ResourceLookupMap& map)
{
    container::ZelFile& file = *material.file();
    ZelRepresentationItem* stored = inProgress ? &item : skipIdleFilters(&item);
    if (file.isReadOnly() || !stored)
        return std::nullopt;
    const std::string_view typeKey = itemTypeKey(*stored);
    if (typeKey.empty()) {
        item.nodeIndex = -1;
        return std::nullopt;
    }

    DraftNode created;
    ZelBaseNode* list = findOrCreateList(material, inProgress, created);
    if (!list)
        return std::nullopt;
    const int32_t number = chooseNumber(material, *list, item.nodeIndex);
    // From within the material, paths and look-ups lead the draft to where they will lead it later.
    ZelBaseNode* replaced = list->getChild(toName(number));
    DraftNode draft = makeDraft(replaced, typeKey, inProgress ? *list : material);
    auto* node = dynamic_cast<ZelRepresentationNode*>(draft.get());
    ResourceStore resources(item, map);
    if (!node || !storeParameters(item, *node, !inProgress, map) || !removeOldSamplers(*node, replaced) ||
        !file.reserveRoom() || !publish(draft, list, toName(number)))
        return std::nullopt;
    resources.keep();
    created.release();
    item.nodeIndex = number;
    return node->getVersion();
}

/// Existing representations in their order, then the new ones.
std::vector<ZelRepresentationItem*> listInStoreOrder(const ZelMaterialItem& material)
{
    std::vector<ZelRepresentationItem*> items;
    std::set<int32_t> numbers;
    for (const auto& item : material.representations()) {
        if (!numbers.insert(item->nodeIndex).second)
            item->nodeIndex = -1; // a copy has the number of the item that it was made from
        items.push_back(item.get());
    }
    std::ranges::stable_sort(items, {}, [](const ZelRepresentationItem* item) {
        return static_cast<uint32_t>(item->nodeIndex); // new ones have -1
    });
    return items;
}

/// Different resources at the same place would become one: the later ones get new places.
void resolveDuplicateResourceLocations(const std::vector<ZelRepresentationItem*>& items)
{
    std::map<std::vector<std::string>, ResourcePointer> stored;
    for (ZelRepresentationItem* item : items)
        visitResources(*item, [&](ZelResourceItem& resource) {
            if (!resource.resource() ||
                resource.resource() !=
                    stored.try_emplace(resource.locations, resource.resource()).first->second)
                resource.locations.clear();
        });
}

/// The first item is the preferred one. Nodes get new numbers only where the items are all that there are.
bool putInOrder(const ZelMaterialItem& material, ZelMaterialNode& node)
{
    const auto& items = material.representations();
    auto* list = node.getRepresentations();
    if (items.empty() || !list)
        return true;
    if (items.size() == list->getNumChildren()) {
        std::vector<ZelRepresentationItem*> order;
        for (const auto& item : items)
            order.push_back(item.get());
        // Readers of the first format take the first node, whatever is preferred.
        if (items.size() > 1 && items[1]->version == Version{1, 0, 0})
            std::swap(order[0], order[1]);
        std::vector<uint64_t> numbers;
        for (const ZelRepresentationItem* item : order)
            numbers.push_back(item->nodeIndex);
        if (!reorderLinkedChildren(*list, numbers))
            return false;
        for (size_t i = 0; i < order.size(); ++i)
            order[i]->nodeIndex = static_cast<int32_t>(i);
    }
    const char* const name = "IndexOfPreferredRepresentation";
    const int32_t preferred = items.front()->nodeIndex;
    int32_t stored = -1;
    return (node.readIntDataset(name, &stored, 1) && stored == preferred) ||
           (node.writeDataset(name, &preferred) && node.setDatasetDataType(name, {}));
}

bool writeExampleSpectra(const color::SpectrumArray& spectra, ZelMaterialNode& material)
{
    const auto& child = container::kExampleReflectanceSpectra;
    if (spectra.empty())
        return !material.hasChild(child.name) || material.removeChild(child.name);
    if (color::readSpectrumArray(material.find(child)) == spectra)
        return true;
    auto* node = material.findOrCreate(child);
    return node && color::writeSpectrumArray(*node, spectra);
}

} // namespace

std::optional<Version> store(ZelRepresentationItem& item, ZelMaterialNode& material, bool inProgress,
                             ResourceLookupMap& map)
{
    const auto replaced = container::listReferencedResources(material);
    const auto version = replaceRepresentation(item, material, inProgress, map);
    if (!version)
        return std::nullopt;
    container::removeUnreferencedResources(replaced, material);
    material.file()->updateFileVersion();
    return material.file()->commit() ? version : std::nullopt;
}

bool store(ZelMaterialItem& item, container::ZelFile& file, std::string_view name, bool inProgress,
           ResourceLookupMap& map, bool* changed)
{
    if (!file.root() || file.isReadOnly())
        return false;
    DraftNode created;
    const std::string childName = container::toChildName(name);
    ZelMaterialNode* material = findOrCreate(findOrCreate(file.root(), container::kMaterials, created),
                                             TypedChild<ZelMaterialNode>{childName}, created);
    if (!material)
        return false;

    const auto replaced = container::listReferencedResources(*material);
    const std::vector<ZelRepresentationItem*> items = listInStoreOrder(item);
    resolveDuplicateResourceLocations(items);
    size_t numStored = 0;
    try {
        for (ZelRepresentationItem* representation : items)
            if (const auto version = replaceRepresentation(*representation, *material, inProgress, map)) {
                ++numStored;
                if (changed && *version != representation->version)
                    *changed = true;
            }
    } catch (...) { // those before it are stored
        container::removeUnreferencedResources(replaced, *material);
        throw;
    }
    if (numStored == 0 && !items.empty())
        return false;
    created.release();
    container::removeUnreferencedResources(replaced, *material);
    const bool isStored = numStored == items.size() && (inProgress || putInOrder(item, *material)) &&
                          writeExampleSpectra(item.exampleSpectra, *material);
    file.updateFileVersion();
    return file.commit() && isStored;
}

} // namespace zel::items
