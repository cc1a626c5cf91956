#include "decode/target/decoder_base.h"

#include "base/logging.h"

namespace zel::decode {

bool DecoderBase::setup(const nodes::PixelSize& pixels, const nodes::SizeMM& size,
                        const color::ColorSpecPointer& target, base::TextureOrigin origin)
{
    if (!origin.isListed()) {
        ZEL_LOG(base::decodeLogger, Error, "Invalid value for texture origin argument");
        return false;
    }
    widthPixel_ = pixels.width;
    heightPixel_ = pixels.height;
    widthMM_ = static_cast<float>(size.width);
    heightMM_ = static_cast<float>(size.height);
    numChannels_ = target->getNumChannels();
    textureOrigin_ = origin;
    targetColorSpec_ = target;
    return true;
}

bool checkTrichromaticTarget(const color::ColorSpec& target)
{
    if (!target.isSpectral() && target.getNumChannels() == 3)
        return true;
    ZEL_LOG(base::engineLogger, Error, "Only trichromatic target color space supported in this decoder");
    return false;
}

} // namespace zel::decode
