#pragma once

#include "decode/texture/svbrdf_parameter_textures.h"

namespace zel::decode {

/// An SVBRDF for shaders that take its parameters from one texture array. Adds properties that tell where
/// each of them lies. Throws std::runtime_error when the textures can't be packed.
std::vector<TextureEntry> makePackedTextures(Svbrdf svbrdf, const TextureTarget& target,
                                             PropertyMap& properties, base::ProgressListener* listener);

} // namespace zel::decode
