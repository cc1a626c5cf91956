#pragma once

#include <cstdint>
#include <span>

namespace zel::nodes {

/// Copies an array whose axes have the `extents`, slowest first, to one that holds the same values with the
/// axes in `order`: its slowest is source axis order[0]. False, and nothing is copied, when `order` doesn't
/// name each axis once or an extent is 0.
bool permuteAxes(const float* source, float* destination, std::span<const uint64_t> extents,
                 std::span<const uint64_t> order);

/// Whether such a copy would be the same in memory. Axes of extent 1 may stand anywhere.
bool isSameInMemory(std::span<const uint64_t> extents, std::span<const uint64_t> order);

} // namespace zel::nodes
