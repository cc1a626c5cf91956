#pragma once

#include <cstdint>

namespace zel::base {

/// The family of shaders that textures and properties are laid out for. Hosts get separate textures.
enum class TargetSystem : int32_t { SeparateTextures, PackedGlsl, WebGl, Ios };

} // namespace zel::base
