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

    /// What loading ends with, also for an SVBRDF that another decoder holds and keeps. Colours come in the
    /// specification that the SVBRDF was loaded for. False after a refusal, with the reason in the log.
    bool computeTextures(Svbrdf svbrdf, const TextureTarget& target, base::ProgressListener* listener);

private:
    bool loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                      base::ProgressListener* listener) override;
    void describe(const Svbrdf& svbrdf);
    /// Tells shaders how often the coat's textures repeat over the material.
    void scaleCoat(const TextureEntry& coat);
};

} // namespace zel::decode
