#pragma once

#include "base/enumerations.h"
#include "color/color_spec.h"
#include "nodes/resource_operators.h"

namespace zel::decode {

/// What every decoder knows about its output: the material's extent, and the colours and the order of rows
/// that the host has asked for.
class DecoderBase
{
public:
    // 0 when unknown.
    int64_t getWidthPixel() const { return widthPixel_; }
    int64_t getHeightPixel() const { return heightPixel_; }
    float getWidthMM() const { return widthMM_; }
    float getHeightMM() const { return heightMM_; }

    const color::ColorSpecPointer& getTargetColorSpec() const { return targetColorSpec_; }
    uint64_t getNumChannels() const { return numChannels_; }
    base::TextureOrigin getTargetTextureOrigin() const { return textureOrigin_; }

protected:
    /// False, with a record and nothing stored, when the origin is none.
    bool setup(const nodes::PixelSize& pixels, const nodes::SizeMM& size,
               const color::ColorSpecPointer& target, base::TextureOrigin origin);

    int64_t widthPixel_ = 0, heightPixel_ = 0;
    float widthMM_ = 0.0f, heightMM_ = 0.0f;
    uint64_t numChannels_ = 3;
    base::TextureOrigin textureOrigin_;
    color::ColorSpecPointer targetColorSpec_;
};

/// For decoders whose data have no spectra. Leaves a record of a refusal.
bool checkTrichromaticTarget(const color::ColorSpec& target);

} // namespace zel::decode
