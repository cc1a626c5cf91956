#pragma once

namespace zel::decode {

/// A place on the surface, in units of the decoder's extent, and maybe its texel as the decoder prefetched
/// it.
struct TexelPosition
{
    float u = 0.0f, v = 0.0f;
    const float* prefetched = nullptr;
};

} // namespace zel::decode
