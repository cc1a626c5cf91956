#pragma once

#include "brdf/layers/coating_layer.h"
#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// Textures of a coat that lies over something else. Only the decoder of the whole stack makes one; a coat on
/// its own is refused.
class SvbsdfTextures final : public TextureDecoder
{
public:
    using TextureDecoder::TextureDecoder;

    bool loadFromNode(container::ZelRepresentationNode& representation, const TextureTarget& target,
                      base::ProgressListener* listener) override;

    /// The coat's texture cache has the same target. Throws std::runtime_error when a texture has no way
    /// there.
    bool buildFromLayer(const brdf::CoatingLayer& coat, const TextureTarget& target,
                        base::ProgressListener* listener);

private:
    bool loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                      base::ProgressListener* listener) override;
};

} // namespace zel::decode
