#pragma once

#include <cstdint>
#include <functional>

namespace zel::base {

/// Runs task(0) to task(count - 1) and returns when all have ended, then rethrows what the first of those
/// that failed has thrown. No more run at once than the host allows and the machine has threads; with one
/// thread they run in order.
void runTasks(uint64_t count, const std::function<void(uint64_t)>& task);

} // namespace zel::base
