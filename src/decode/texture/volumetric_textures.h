#pragma once

#include "brdf/layers/coating_layer.h"
#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// Textures of a medium that is the same everywhere, with or without a clear coat. Each is one texel, but for
/// the coat's.
class VolumetricTextures final : public TextureDecoder
{
public:
    using TextureDecoder::TextureDecoder;

    bool canCreateFromItem() const override { return true; }

private:
    bool loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                      base::ProgressListener* listener) override;
    /// For shaders that find a coat's parameters in one texture. A smooth and flat coat has none.
    void addCoatTexture(brdf::CoatingLayer& coat, const TextureTarget& target);
    void addColorTexture(const items::UniformColor& color, std::string name);
};

} // namespace zel::decode
