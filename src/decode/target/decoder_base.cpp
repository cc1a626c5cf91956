/*
 * Stores a decoder's extent, target colours and row order for its getters, and writes log records
 * that decoders can share. The overload for a node reads the sizes there and hands them to the
 * other one, where the origin is checked before any member changes. A failed call therefore keeps
 * the values of an earlier one. Both need a target that isn't null.
 */
#include "decode/target/decoder_base.h"

#include <algorithm>

#include "base/logging.h"
#include "container/format_version.h"
#include "nodes/representation_class.h"
#include "nodes/representation_size.h"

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

bool DecoderBase::setup(const container::ZelRepresentationNode& representation,
                        const color::ColorSpecPointer& target, base::TextureOrigin origin)
{
    // Negative counts become 0, which the getters give out as unknown. Converted directly, -1
    // would turn into 4294967295 pixels.
    const auto sizeOf = [](int32_t pixels) { return static_cast<uint32_t>(std::max(0, pixels)); };
    return setup(
        {sizeOf(nodes::getWidthPixel(representation)), sizeOf(nodes::getHeightPixel(representation))},
        {nodes::getWidthMM(representation), nodes::getHeightMM(representation)}, target, origin);
}

void logUnsupportedRepresentation(items::RepresentationClass representationClass,
                                  const container::Version& version, std::string_view reason)
{
    // The reason follows the version without a space, so callers have to begin it with their own
    // separator.
    ZEL_LOG(base::decodeLogger, Error,
            "Unsupported representation (class " << representationClass.orEmptyWideString() << ", version "
                                                 << versionToString(version, true) << reason << ")!");
}

std::wstring describeForLog(const container::ZelRepresentationNode& representation)
{
    base::LogText text;
    text << representation.name() << ": "
         << nodes::getRepresentationClass(representation, true).orEmptyWideString() << " ("
         << nodes::getRepresentationDescription(representation) << ")";
    return text.text();
}

bool checkTrichromaticTarget(const color::ColorSpec& target)
{
    // Both conditions count: a spectral target with exactly three channels is refused too.
    if (!target.isSpectral() && target.getNumChannels() == 3)
        return true;
    ZEL_LOG(base::engineLogger, Error, "Only trichromatic target color space supported in this decoder");
    return false;
}

} // namespace zel::decode
