#pragma once

#include "decode/svbrdf/svbrdf.h"
#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// Textures of SVBRDFs, or of those that preserve energy.
class SvbrdfTextures final : public TextureDecoder
{
public:
    using TextureDecoder::TextureDecoder;

    bool canCreateFromItem() const override { return true; }

private:
    bool loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                      base::ProgressListener* listener) override;
    bool computeTextures(Svbrdf svbrdf, const TextureTarget& target, base::ProgressListener* listener);
    void describe(const Svbrdf& svbrdf);
};

} // namespace zel::decode
