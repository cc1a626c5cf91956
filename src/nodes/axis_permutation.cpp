/*
 * Rearranges a dense float array so that its axes stand in another order, and tells when that
 * would leave memory as it is. Both functions express the order only through the steps that
 * findSteps gives; the walk itself goes over the source's own coordinates.
 */
#include "nodes/axis_permutation.h"

#include <algorithm>
#include <vector>

#include "container/value_transfer.h"

namespace zel::nodes {

using container::findSteps;
using Extents = std::vector<hsize_t>;

bool isSameInMemory(std::span<const uint64_t> extents, std::span<const uint64_t> order)
{
    const Extents all(extents.begin(), extents.end()), origin(all.size());
    return container::BoxWalk(findSteps(all, order), origin, origin, all).isOneRun();
}

bool permuteAxes(const float* source, float* destination, std::span<const uint64_t> extents,
                 std::span<const uint64_t> order)
{
    std::vector<uint64_t> sorted(order.begin(), order.end());
    std::sort(sorted.begin(), sorted.end());
    // Comes before the steps are found, since from[0] and all[0] below need at least one axis.
    if (extents.empty() || sorted.size() != extents.size() || std::ranges::count(extents, 0u) != 0)
        return false;
    // Sorted, a permutation reads 0, 1, 2 and so on; {0, 0, 2} fails at i = 1, where it has 0.
    for (size_t i = 0; i < sorted.size(); ++i)
        if (sorted[i] != i)
            return false;

    const Extents all(extents.begin(), extents.end()), origin(all.size());
    const std::vector<uint64_t> from = findSteps(all, {}), to = findSteps(all, order);
    const container::ChunkValues values{reinterpret_cast<const char*>(source), from[0] * all[0], false};
    container::ValueTransfer transfer(sizeof(float));
    return container::forEachPart(
        origin, all, Extents(all.size(), container::kSmallBox), [&](const container::Part& box) {
            return transfer.copyTurned(values, {from, origin, box.start, box.counts},
                                       {findSteps(box.counts, {}), box.start, box.start, box.counts, order},
                                       {to, origin, box.start, box.counts, order},
                                       reinterpret_cast<char*>(destination));
        });
}

} // namespace zel::nodes
