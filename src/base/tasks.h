#pragma once

#include <cstdint>
#include <functional>

namespace zel::base {

/// A thread costs as much as the evaluation of so many texels, and far more where all processors are busy.
inline constexpr uint64_t kTexelsPerThread = 1 << 14;

/// Runs task(0) to task(count - 1) and returns when all have ended, then rethrows what the first of those
/// that failed has thrown. No more run at once than the host allows and the machine has threads; with one
/// thread they run in order. `numTexels` tells how much work a task is: few small ones get no threads.
void runTasks(uint64_t count, const std::function<void(uint64_t)>& task,
              uint64_t numTexels = kTexelsPerThread);

} // namespace zel::base
