#pragma once

#include "base/enumerations.h"
#include "color/color_spec.h"
#include "items/representation_item.h"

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
    /// With the sizes that the node states.
    bool setup(const container::ZelRepresentationNode& representation, const color::ColorSpecPointer& target,
               base::TextureOrigin origin);

    int64_t widthPixel_ = 0, heightPixel_ = 0;
    float widthMM_ = 0.0f, heightMM_ = 0.0f;
    uint64_t numChannels_ = 3;
    base::TextureOrigin textureOrigin_;
    color::ColorSpecPointer targetColorSpec_;
};

/// For decoders whose data have no spectra. Leaves a record of a refusal.
bool checkTrichromaticTarget(const color::ColorSpec& target);

/// The record of a decoder that doesn't take the representation. It ends in the reason, if there is another
/// than class and version.
void logUnsupportedRepresentation(items::RepresentationClass representationClass,
                                  const container::Version& version, std::string_view reason = "");

/// The node's name, class and description, for messages.
std::wstring describeForLog(const container::ZelRepresentationNode& representation);

} // namespace zel::decode
