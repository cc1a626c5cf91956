#pragma once

#include "decode/carpaint/car_paint.h"
#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// Textures of car paints of the first generation.
class CarPaintTextures final : public TextureDecoder, private carpaint::CarPaintBase
{
public:
    using TextureDecoder::TextureDecoder;

    bool loadFromNode(container::ZelRepresentationNode& representation, const TextureTarget& target,
                      base::ProgressListener* listener) override;

private:
    void describe(const carpaint::CarPaintData& paint);
    void addProperties(const carpaint::CarPaintData& paint);
    void addColorTexture(const carpaint::CarPaintBrdfTable& table);
    void addFlakeTextures(const carpaint::FlakeBtf& flakes);

    /// The least contrast of patches that shaders get.
    float flakeSelectionThreshold_ = 0.0f;
    bool hasBytesAlone_ = false;
};

} // namespace zel::decode
