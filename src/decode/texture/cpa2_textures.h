#pragma once

#include "decode/carpaint2/car_paint.h"
#include "decode/texture/texture_decoder.h"

namespace zel::decode {

/// Textures of car paints of the second generation.
class Cpa2Textures final : public TextureDecoder, private carpaint2::CarPaintBase
{
public:
    using TextureDecoder::TextureDecoder;

    color::ColorTransformPointer getTextureDataColorTransform(size_t texture) const override;

    bool canCreateFromItem() const override { return true; }

private:
    bool loadMaterial(std::unique_ptr<items::ZelMaterialItem> material, const TextureTarget& target,
                      base::ProgressListener* listener) override;
    /// What only shaders for packed textures ask for.
    PropertyMap getPackingProperties(const carpaint2::CarPaintBRDF& paint) const;
    void describe(const carpaint2::CarPaintBRDF& paint);
    void addColorTexture(const carpaint2::CarPaintBRDF& paint);
    void addFlakeTexture(carpaint2::CarPaintFlakeData flakes, base::ProgressListener* listener);
    void addCoatNormalTexture(const brdf::CoatingLayer& coating);
    /// Whether shaders turn the flakes' stored colours into spectra, which take more memory.
    bool keepsStoredFlakeColors() const;
};

} // namespace zel::decode
