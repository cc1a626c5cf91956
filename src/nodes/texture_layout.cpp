#include "nodes/texture_layout.h"

#include <algorithm>
#include <numeric>

#include "base/text.h"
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

} // namespace

Names readLayout(const ZelResourceNode& resource)
{
    const ResourceKind kind = getResourceKind(resource);
    if (kind == ResourceKind::MipMap || kind == ResourceKind::Enumeration)
        if (const ZelResourceNode* first = getMember(resource, 0))
            return readLayout(*first);
    const ZelResourceNode* holder = findDatasetHolder(resource, "Layout");
    return holder ? readNames(*holder, "Layout") : Names();
}

bool isPossibleLayout(std::span<const std::wstring> names, size_t rank)
{
    return names.size() == rank && std::ranges::count(names, L"V") <= 1 &&
           std::ranges::count(names, L"U") <= 1;
}

std::vector<uint64_t> deriveAxisOrder(std::span<const std::wstring> names, size_t rank)
{
    if (rank == 4 && !isPossibleLayout(names, rank))
        return {1, 2, 0, 3};
    std::vector<uint64_t> order(rank);
    std::iota(order.begin(), order.end(), 0);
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

} // namespace zel::nodes
