#pragma once

#include "brdf/layers/layered_representation.h"
#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// A coat over a base layer. The textures here are those of the whole stack; each layer has a decoder of its
/// own.
class TransmissiveLayeredTextures final : public TextureDecoder
{
public:
    using TextureDecoder::TextureDecoder;

    int getNumLayers() const override;
    std::unique_ptr<TextureDecoder> createLayerDecoder(int index,
                                                       base::ProgressListener* listener) const override;
    bool canCreateFromItem() const override { return true; }

private:
    bool loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                      base::ProgressListener* listener) override;
    std::unique_ptr<TextureDecoder> createBaseDecoder(const TextureTarget& target,
                                                      base::ProgressListener* listener) const;

    /// Nothing here changes once it is loaded: hosts may make layer decoders on several threads.
    brdf::LayeredRepresentation stack_;
};

} // namespace zel::decode
