#pragma once

#include "brdf/layers/coating_layer.h"
#include "decode/texture/svbrdf_parameter_textures.h"

namespace zel::decode {

// Several parameters in one texture array. Their channels follow one another through its layers, each of
// which has four.

/// How many channels the parameter takes.
uint64_t countPackedChannels(const ParameterSource& parameter, const TextureTarget& target);
/// Those of all layers, some of which may stay empty.
uint64_t countLayerChannels(std::span<const ParameterSource> parameters, const TextureTarget& target);

/// One parameter is loaded, packed and let go after the other. Throws std::runtime_error when their sizes are
/// so different that the array would be far larger than all of them.
TextureEntry packTexturesToRgbaHalfLayers(std::string name, std::vector<ParameterSource> parameters,
                                          const TextureTarget& target, const TextureCoverage& coverage);

/// What a shader needs of a coat, as "clearcoatTex". A null resource takes no channels.
TextureEntry packClearCoatTextures(const brdf::CoatTextureSet& coat, const TextureTarget& target);

} // namespace zel::decode
