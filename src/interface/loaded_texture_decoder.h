/*
 * Ties the exported TextureDecoder to the internal decoder and the profile kept with it.
 */
#pragma once

#include <zel/decoding/texture_decoder.h>

#include "convert/texture_decoder_creation.h"

namespace zel::decoding::v1_9 {

/// What stands behind every TextureDecoder that hosts get.
struct LoadedTextureDecoder final : TextureDecoder
{
    // The parameter hides the member of the same name, so the move takes from the parameter.
    explicit LoadedTextureDecoder(convert::TextureDecoderWithProfile loaded) : loaded(std::move(loaded)) {}

    const convert::TextureDecoderWithProfile loaded;
};

} // namespace zel::decoding::v1_9

namespace zel::interface {

inline const convert::TextureDecoderWithProfile& loadedBehind(const decoding::v1_9::TextureDecoder& handle)
{
    // The cast is unchecked: the handle must refer to a LoadedTextureDecoder.
    return static_cast<const decoding::v1_9::LoadedTextureDecoder&>(handle).loaded;
}

inline const decode::TextureDecoder& decoderOf(const decoding::v1_9::TextureDecoder& handle)
{
    return *loadedBehind(handle).decoder;
}

} // namespace zel::interface
