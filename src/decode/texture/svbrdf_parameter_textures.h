#pragma once

#include "decode/svbrdf/svbrdf.h"
#include "decode/texture/texture_entry.h"

namespace zel::decode {

// An SVBRDF for shaders that take a texture for each parameter.

PropertyMap getSvbrdfProperties(const Svbrdf& svbrdf);

/// The parameters that the material has or its models need, in the order of their numbers. What is missing or
/// can't be converted is one texel with the parameter's default. Textures that nobody else holds are changed
/// in place.
std::vector<TextureEntry> makeParameterTextures(Svbrdf svbrdf, base::TextureOrigin origin,
                                                base::ProgressListener* listener);

} // namespace zel::decode
