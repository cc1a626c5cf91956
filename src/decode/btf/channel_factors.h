#pragma once

#include <array>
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

/// The channel's value, or what its first `count` components add to it.
inline float factorDot(const ChannelFactors& factors, uint64_t row, uint64_t texel, uint64_t count)
{
    const float* a = &factors.u[row * factors.numComponents];
    const float* b = &factors.sxv[texel * factors.numComponents];
    // Four running sums, since each addition waits for the one before it.
    std::array<float, 4> sums{};
    uint64_t k = 0;
    for (; k + 4 <= count; k += 4)
        for (int i = 0; i < 4; ++i)
            sums[i] += a[k + i] * b[k + i];
    for (; k < count; ++k)
        sums[0] += a[k] * b[k];
    return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

} // namespace zel::decode
