#pragma once

#include <algorithm>
#include <stdexcept>

#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// Whether a car paint's shaders take bytes alone, and one level of a texture. Throws std::runtime_error for
/// a target system that there isn't.
inline bool takesBytesAlone(TargetSystem system)
{
    switch (system) {
    case TargetSystem::SeparateTextures:
    case TargetSystem::PackedGlsl:
        return false;
    case TargetSystem::WebGl:
    case TargetSystem::Ios:
        return true;
    }
    throw std::runtime_error("Not implemented yet");
}

/// The whole part of a number from 0 to 255, or the nearest of these. NaN becomes 0.
inline unsigned char toByte(float value)
{
    return value > 0.0f ? static_cast<unsigned char>(std::min(value, 255.0f)) : 0;
}

} // namespace zel::decode
