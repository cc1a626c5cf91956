#pragma once

#include "base/enumerations.h"
#include "container/node_classes.h"
#include "decode/sampler/sampler.h"

namespace zel::decode {

/// A sampler whose texels a file holds: one isotropic Ward lobe over a diffuse part. `origin` is where the
/// caller's texture coordinates begin. Null for a table that can't be used.
std::unique_ptr<const Sampler> createStoredWardSampler(const container::ZelWardSamplerNode& node,
                                                       base::TextureOrigin origin);

} // namespace zel::decode
