#pragma once

#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// Textures of a medium that is the same everywhere, with or without a clear coat. Each is one texel.
class VolumetricTextures final : public TextureDecoder
{
public:
    using TextureDecoder::TextureDecoder;

    bool canCreateFromItem() const override { return true; }

private:
    bool loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                      base::ProgressListener* listener) override;
    void addColorTexture(const items::UniformColor& color, std::string name);
};

} // namespace zel::decode
