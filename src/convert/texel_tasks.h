#pragma once

#include <algorithm>

#include "base/tasks.h"

namespace zel::convert {

/// Splits the texels among at most `numTasks` tasks and calls work(first, end) in each. Returns when all have
/// ended, and rethrows what one of them has thrown.
template <class Work>
void splitTexels(uint64_t numTexels, uint64_t numTasks, const Work& work)
{
    const uint64_t share = std::max<uint64_t>((numTexels + numTasks - 1) / numTasks, 1);
    base::runTasks((numTexels + share - 1) / share,
                   [&](uint64_t task) { work(task * share, std::min((task + 1) * share, numTexels)); });
}

} // namespace zel::convert
