#pragma once

#include "decode/texture/svbrdf_parameter_textures.h"

namespace zel::decode {

/// Gaussian lobes for shaders with packed textures, as "gaussianTex". The layers are the lobes of one view
/// angle after the other. `largest` is the size of the material.
TextureEntry makeGaussianLobeTexture(const brdf::BrdfModelInfo& model, ParameterSource lobes,
                                     std::optional<ParameterSource> rotation, const TextureTarget& target,
                                     const items::SizeMM& largest);

} // namespace zel::decode
