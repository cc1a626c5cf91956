#pragma once

#include <cstdint>
#include <memory>

namespace zel::decode {

/// One channel of a factorized BTF, as the product of two small matrices: for every pair of a view and a
/// light (row view * lights + light), or for every light of a single view.
struct ChannelFactors
{
    uint64_t numRows = 0;
    uint64_t numTexels = 0;
    uint64_t numComponents = 0;
    std::unique_ptr<float[]> u;   ///< the components of each row
    std::unique_ptr<float[]> sxv; ///< and of each texel
};

} // namespace zel::decode
