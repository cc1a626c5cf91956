#pragma once

#include "base/conversion_flags.h"
#include "decode/texture/texture_decoder.h"
#include "items/compatibility_profiles.h"

namespace zel::convert {

/// A decoder, and what a renderer must be able to draw for it.
struct TextureDecoderWithProfile
{
    std::unique_ptr<const decode::TextureDecoder> decoder;
    items::CompatibilityProfileRecord profile;
};

/// Loads a representation after those of the allowed conversions that apply to it. Throws std::runtime_error
/// when that fails. The listener may be null.
TextureDecoderWithProfile createAndLoadTextureDecoder(container::ZelRepresentationNode& representation,
                                                      const decode::TextureTarget& target,
                                                      base::ConversionSet allowed,
                                                      base::ProgressListener* listener);

} // namespace zel::convert
