#pragma once

#include "base/enumerations.h"
#include "decode/cpu/cpu_decoder.h"
#include "decode/sampler/sampler.h"

namespace zel::decode {

// Null when there is no such sampler, or it can't work. The listener may be null.

/// The sampler that the file keeps with the representation. `origin` is where the caller's texture
/// coordinates begin.
std::unique_ptr<const Sampler> createSamplerFromNode(const container::ZelRepresentationNode& representation,
                                                     base::TextureOrigin origin,
                                                     base::ProgressListener* listener);

/// One for what the decoder evaluates. Where that takes a table of the reflectance, the table is stored with
/// the representation, if its file can be written.
std::unique_ptr<const Sampler> createSamplerFromCPUDecoder(container::ZelRepresentationNode& representation,
                                                           const CPUDecoder& decoder,
                                                           base::ProgressListener* listener);

} // namespace zel::decode
