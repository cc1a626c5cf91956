#pragma once

#include <array>
#include <memory>

#include "brdf/vector3.h"
#include "decode/target/texel_position.h"

namespace zel::decode {

using brdf::Vector3;

/// Draws directions towards the light more or less as often as the material reflects light from there to a
/// viewer. Nothing changes once a sampler is made, and any number of threads may use it at once.
class Sampler
{
public:
    Sampler() = default;
    Sampler(const Sampler&) = delete;
    Sampler& operator=(const Sampler&) = delete;
    virtual ~Sampler() = default;

    /// Turns three random numbers from 0 to 1 into a direction, and answers its density over the solid angle.
    /// That is 0 when none could be drawn, which counts as a sample without light.
    virtual float sample(const std::array<float, 3>& random, const Vector3& view,
                         const TexelPosition& position, Vector3& light) const = 0;
    /// The density with which `sample` draws the direction.
    virtual float pdf(const Vector3& light, const Vector3& view, const TexelPosition& position) const = 0;
};

} // namespace zel::decode
