/*
 * Reads, checks and stores the names of a texture's axes, and turns them into the order in which
 * rows, columns and further axes are found. `readLayout` gets the names from the resource, from
 * those around it or from the places of older files, and `deriveAxisOrder` makes positions of
 * them. Names are written or removed only if the stored data keep the same order afterwards, since
 * the values themselves aren't moved here.
 */
#include "nodes/texture_layout.h"

#include <algorithm>
#include <numeric>

#include "base/text.h"
#include "nodes/legacy_layouts.h"
#include "nodes/resource_nodes.h"

namespace zel::nodes {
namespace {

using Names = std::vector<std::wstring>;

Names readNames(const container::ZelBaseNode& node, const std::string& dataset)
{
    container::GroupValues::StringList list;
    if (!node.readStringListDatasetEx(dataset, list))
        return {};
    return base::decodeStringList(list.strings, list.isUtf8);
}

/// The names that `resource` has when it begins to look for them at `start`: itself, or what is around it.
Names findNames(const ZelResourceNode& resource, const ZelResourceNode* start)
{
    // The nearest `Layout` is final: if it can't be read there are no names, and the older places
    // aren't tried.
    if (const ZelResourceNode* holder = start ? findDatasetHolder(*start, "Layout") : nullptr)
        return readNames(*holder, "Layout");
    if (!hasLegacyLayout(*resource.file()))
        return {};
    if (resource.hasDataset("Dimensions"))
        return readNames(resource, "Dimensions");
    const auto* metaData = findMetaDataWith(resource, "Dimensions");
    return metaData ? readNames(*metaData, "Dimensions") : Names();
}

} // namespace

Names readLayout(const ZelResourceNode& resource)
{
    const ResourceKind kind = getResourceKind(resource);
    // Without a first member, the container is asked for names of its own.
    if (kind == ResourceKind::MipMap || kind == ResourceKind::Enumeration)
        if (const ZelResourceNode* first = getMember(resource, 0))
            return readLayout(*first);
    return findNames(resource, &resource);
}

bool isPossibleLayout(std::span<const std::wstring> names, size_t rank)
{
    return names.size() == rank && std::ranges::count(names, L"V") <= 1 &&
           std::ranges::count(names, L"U") <= 1;
}

std::vector<uint64_t> deriveAxisOrder(std::span<const std::wstring> names, size_t rank)
{
    // Data of 5 x 480 x 640 x 3 thus have 480 rows, 640 columns, 5 slices and 3 channels.
    if (rank == 4 && !isPossibleLayout(names, rank))
        return {1, 2, 0, 3};
    std::vector<uint64_t> order(rank);
    std::iota(order.begin(), order.end(), 0);
    // The sort must be stable to keep the further axes in stored order: A, V, B, U gives 1, 3, 0,
    // 2.
    if (isPossibleLayout(names, rank) && std::ranges::count(names, L"V") && std::ranges::count(names, L"U"))
        std::ranges::stable_sort(order, {}, [&](uint64_t axis) {
            return names[axis] == L"V" ? 0 : names[axis] == L"U" ? 1 : 2;
        });
    return order;
}

std::vector<uint64_t> readDimensions(const ZelResourceNode& resource)
{
    return deriveAxisOrder(readLayout(resource), getDataNumDims(resource));
}

Names arrangeLayout(const ZelResourceNode& resource, std::span<const std::wstring> names)
{
    const std::vector<uint64_t> order = readDimensions(resource);
    if (!isPossibleLayout(names, order.size()))
        return {};
    // Both orders list rows, columns and the rest, so equal places match. For three unnamed axes,
    // the names C, V, U have the order 1, 2, 0 and are arranged as V, U, C.
    const std::vector<uint64_t> namedOrder = deriveAxisOrder(names, order.size());
    Names arranged(order.size());
    for (size_t i = 0; i < order.size(); ++i)
        arranged[order[i]] = names[namedOrder[i]];
    // Names without V or U keep the stored order, which may differ from the present one. Four
    // unnamed axes read as 1, 2, 0, 3, so such names are refused for them.
    return deriveAxisOrder(arranged, order.size()) == order ? arranged : Names();
}

bool writeLayout(ZelResourceNode& resource, std::span<const std::wstring> names)
{
    if (!isTexture(resource))
        return true;
    if (names.empty()) {
        // Once its own names are gone, those from further out or from the older places hold. They
        // must give the same order, or the data would read differently.
        const Names inherited = findNames(resource, dynamic_cast<const ZelResourceNode*>(resource.parent()));
        const std::vector<uint64_t> order = readDimensions(resource);
        return deriveAxisOrder(inherited, order.size()) == order && resource.removeDataset("Layout");
    }
    const Names arranged = arrangeLayout(resource, names);
    return !arranged.empty() && resource.writeWideStringList("Layout", arranged);
}

} // namespace zel::nodes
