#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include <hdf5.h>

namespace zel::container {

/// How far apart neighbours along each axis of a packed array are.
inline std::vector<uint64_t> findSteps(const std::vector<hsize_t>& extents)
{
    std::vector<uint64_t> steps(extents.size());
    uint64_t step = 1;
    for (size_t i = extents.size(); i-- > 0; step *= extents[i])
        steps[i] = step;
    return steps;
}

/// Goes over the values of a box within an array, the last axis being the fastest. Two of these, over the
/// same box in two arrays, copy it from one to the other.
class BoxWalk
{
public:
    /// The array begins at `origin` and has those `steps`.
    BoxWalk(const std::vector<uint64_t>& steps, const std::vector<hsize_t>& origin,
            const std::vector<hsize_t>& start, const std::vector<hsize_t>& counts)
    {
        // Axes that the box spans become one with the axis around them: the fewer there are, the longer are
        // the runs.
        for (size_t i = steps.size(); i-- > 0;) {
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

} // namespace zel::container
