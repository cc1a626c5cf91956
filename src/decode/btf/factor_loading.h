#pragma once

#include <functional>

#include "decode/btf/channel_factors.h"
#include "decode/btf/mat_fac.h"

namespace zel::decode {

inline constexpr int kNumBtfChannels = 3;

/// Takes one channel's factors after the other, since all of them may be too much to hold. They come by
/// index: that of the channel, and where each view has factors of its own, view * 3 + channel.
using FactorUser = std::function<void(size_t index, ChannelFactors&& factors)>;

// Both take a `btf` that is loaded. `numTexels` is the number of texels that the decoder will ask for. False,
// with a record, when that's none or the factors aren't all there for them and for each pair of directions.
// There may be any number of components.

bool loadDfmfMatrices(const container::ZelDfmfNode& representation, const MatFac& btf, uint64_t numTexels,
                      const FactorUser& use);
bool loadDpvfMatrices(const container::ZelDpvfNode& representation, const MatFac& btf, uint64_t numTexels,
                      const FactorUser& use);

} // namespace zel::decode
