#include "nodes/axis_permutation.h"

#include <algorithm>
#include <vector>

namespace zel::nodes {
namespace {

/// Steps along the axis in the source and the destination.
struct Axis
{
    uint64_t extent, from, to;
};

/// The axes in the destination's order, without those of extent 1, and neighbours joined that stay
/// neighbours.
std::vector<Axis> findMovedAxes(std::span<const uint64_t> extents, std::span<const uint64_t> order)
{
    std::vector<uint64_t> strides(extents.size(), 1);
    for (size_t i = extents.size() - 1; i > 0; --i)
        strides[i - 1] = strides[i] * extents[i];

    std::vector<Axis> axes;
    for (const uint64_t axis : order) {
        if (extents[axis] == 1)
            continue;
        if (!axes.empty() && axes.back().from == strides[axis] * extents[axis])
            axes.back() = {axes.back().extent * extents[axis], strides[axis], 0};
        else
            axes.push_back({extents[axis], strides[axis], 0});
    }
    uint64_t stride = 1;
    for (size_t i = axes.size(); i-- > 0; stride *= axes[i].extent)
        axes[i].to = stride;
    return axes;
}

/// Copies the runs of a plane that stay together. Its destination is written along `row`, its source lies
/// along `column`: in blocks of a few rows and columns, both remain in the cache until they are complete.
template <size_t fixedRun>
void transpose(const float* source, float* destination, const Axis& row, const Axis& column, size_t anyRun)
{
    const size_t run = fixedRun ? fixedRun : anyRun;
    constexpr uint64_t kRowBlock = 8, kColumnBlock = 64;
    for (uint64_t firstColumn = 0; firstColumn < column.extent; firstColumn += kColumnBlock)
        for (uint64_t firstRow = 0; firstRow < row.extent; firstRow += kRowBlock) {
            const uint64_t columnEnd = std::min(column.extent, firstColumn + kColumnBlock);
            const uint64_t rowEnd = std::min(row.extent, firstRow + kRowBlock);
            for (uint64_t i = firstColumn; i < columnEnd; ++i)
                for (uint64_t j = firstRow; j < rowEnd; ++j)
                    std::copy_n(source + i * column.from + j * row.from, run,
                                destination + i * column.to + j * row.to);
        }
}

void transposePlanes(const float* source, float* destination, std::span<const Axis> outer, const Axis& row,
                     const Axis& column, size_t run)
{
    if (!outer.empty()) {
        for (uint64_t i = 0; i < outer[0].extent; ++i)
            transposePlanes(source + i * outer[0].from, destination + i * outer[0].to, outer.subspan(1), row,
                            column, run);
        return;
    }
    switch (run) {
    case 1:
        return transpose<1>(source, destination, row, column, run);
    case 3:
        return transpose<3>(source, destination, row, column, run);
    case 4:
        return transpose<4>(source, destination, row, column, run);
    default:
        return transpose<0>(source, destination, row, column, run);
    }
}

} // namespace

bool isSameInMemory(std::span<const uint64_t> extents, std::span<const uint64_t> order)
{
    const std::vector<Axis> axes = findMovedAxes(extents, order);
    return axes.empty() || (axes.size() == 1 && axes[0].from == 1);
}

bool permuteAxes(const float* source, float* destination, std::span<const uint64_t> extents,
                 std::span<const uint64_t> order)
{
    std::vector<uint64_t> sorted(order.begin(), order.end());
    std::sort(sorted.begin(), sorted.end());
    if (extents.empty() || sorted.size() != extents.size() || std::ranges::count(extents, 0u) != 0)
        return false;
    for (size_t i = 0; i < sorted.size(); ++i)
        if (sorted[i] != i)
            return false;

    std::vector<Axis> axes = findMovedAxes(extents, order);
    size_t run = 1;
    if (!axes.empty() && axes.back().from == 1) {
        run = axes.back().extent;
        axes.pop_back();
    }
    if (axes.empty()) {
        std::copy_n(source, run, destination);
        return true;
    }
    // The last axis would be part of the run if the source's fastest axis were the same.
    const Axis row = axes.back();
    axes.pop_back();
    const auto fastest = std::ranges::min_element(axes, {}, &Axis::from);
    const Axis column = *fastest;
    axes.erase(fastest);
    transposePlanes(source, destination, axes, row, column, run);
    return true;
}

} // namespace zel::nodes
