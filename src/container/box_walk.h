#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include <hdf5.h>

namespace zel::container {

/// How far apart neighbours along each axis of a packed array are, whose axes lie in memory in `order`,
/// slowest first. Without one they lie as `extents` names them.
inline std::vector<uint64_t> findSteps(const std::vector<hsize_t>& extents, std::span<const uint64_t> order)
{
    std::vector<uint64_t> steps(extents.size());
    uint64_t step = 1;
    for (size_t i = extents.size(); i-- > 0;) {
        const size_t axis = order.empty() ? i : order[i];
        steps[axis] = step;
        step *= extents[axis];
    }
    return steps;
}

/// Goes over the values of a box within an array, the last axis being the fastest, or the last of `order`.
/// Two of these, over the same box in two arrays, copy it from one to the other.
class BoxWalk
{
public:
    /// The array begins at `origin` and has those `steps`.
    BoxWalk(const std::vector<uint64_t>& steps, const std::vector<hsize_t>& origin,
            const std::vector<hsize_t>& start, const std::vector<hsize_t>& counts,
            std::span<const uint64_t> order = {})
    {
        // Axes that the box spans become one with the axis around them: the fewer there are, the longer are
        // the runs.
        for (size_t next = steps.size(); next-- > 0;) {
            const size_t i = order.empty() ? next : order[next];
            first_ += (start[i] - origin[i]) * steps[i];
            count_ *= counts[i];
            if (!axes_.empty() && axes_.back().count * axes_.back().step == steps[i])
                axes_.back().count *= counts[i];
            else if (counts[i] != 1)
                axes_.push_back({counts[i], steps[i], 0});
        }
        if (axes_.empty())
            axes_.push_back({1, 1, 0});
        at_ = first_;
    }

    uint64_t first() const { return first_; }
    uint64_t count() const { return count_; }

    /// Whether the values lie one behind the other.
    bool isOneRun() const { return axes_.size() == 1 && axes_[0].step == 1; }

    /// Calls `use(first, step, count)` for runs that together have the next `count` values.
    template <class Use>
    void next(uint64_t count, Use use)
    {
        while (count > 0) {
            Axis& run = axes_[0];
            const uint64_t length = std::min(count, run.count - run.position);
            use(at_, run.step, length);
            count -= length;
            run.position += length;
            at_ += length * run.step;
            for (size_t i = 0; i + 1 < axes_.size() && axes_[i].position == axes_[i].count; ++i) {
                at_ += axes_[i + 1].step - axes_[i].count * axes_[i].step;
                axes_[i].position = 0;
                ++axes_[i + 1].position;
            }
        }
    }

private:
    struct Axis
    {
        uint64_t count, step, position;
    };
    std::vector<Axis> axes_; ///< fastest first
    uint64_t first_ = 0, count_ = 1, at_ = 0;
};

/// The extent of boxes that the processor's cache holds, also while their axes change places.
inline constexpr hsize_t kSmallBox = 32;

/// What a box has of one cell of a grid.
struct Part
{
    std::vector<hsize_t> cell, start, counts;
};

/// Cuts the box along the grid, and tells whether `use` answers true for each part.
template <class Use>
bool forEachPart(const std::vector<hsize_t>& start, const std::vector<hsize_t>& counts,
                 const std::vector<hsize_t>& grid, Use use)
{
    const size_t rank = start.size();
    Part part{start, start, counts};
    for (size_t i = 0; i < rank; ++i)
        part.cell[i] -= start[i] % grid[i];
    const std::vector<hsize_t> first = part.cell;
    for (size_t axis = 0; axis != size_t(-1);) {
        for (size_t i = 0; i < rank; ++i) {
            part.start[i] = std::max(start[i], part.cell[i]);
            part.counts[i] = std::min(start[i] + counts[i], part.cell[i] + grid[i]) - part.start[i];
        }
        if (!use(part))
            return false;
        for (axis = rank - 1; axis != size_t(-1); --axis) {
            part.cell[axis] += grid[axis];
            if (part.cell[axis] < start[axis] + counts[axis])
                break;
            part.cell[axis] = first[axis];
        }
    }
    return true;
}

} // namespace zel::container
