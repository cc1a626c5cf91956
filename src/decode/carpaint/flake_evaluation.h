#pragma once

#include <array>

#include "decode/carpaint/flake_btf.h"

namespace zel::decode::carpaint {

/// What the flakes add to the paint at a place of its surface, with u to the right and v down: the first
/// three channels of flakes that have at least as many. `ior` is the coat's.
std::array<float, 3> evalFlakeBtf(const FlakeBtf& flakes, const Vector3& light, const Vector3& view, float u,
                                  float v, float ior);

} // namespace zel::decode::carpaint
