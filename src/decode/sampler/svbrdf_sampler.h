#pragma once

#include "decode/cpu/svbrdf_cpu.h"
#include "decode/sampler/sampler.h"

namespace zel::decode {

/// A sampler over the decoder's own texels, for GGX and Ward models. A clear coat has no draws of its own.
/// Null, with a record, for Ward lobes that are stored as covariances.
std::unique_ptr<const Sampler> createSvbrdfSampler(const SvbrdfCPU& decoder);

} // namespace zel::decode
