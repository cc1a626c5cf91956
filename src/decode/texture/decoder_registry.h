#pragma once

#include <memory>
#include <string_view>

#include "decode/texture/texture_decoder.h"

namespace zel::decode {

// Decoders are known by the class of the representations that they decode, or by the TypeKey of their nodes.

using TextureDecoderCreator = std::unique_ptr<TextureDecoder> (*)();

/// Adds to the decoders of the library. Only while nobody decodes, since looking them up takes no lock; false
/// when the key is taken.
bool registerTextureDecoderCreator(std::string_view key, TextureDecoderCreator creator);
/// An empty decoder; null for an unknown key.
std::unique_ptr<TextureDecoder> createTextureDecoderByKey(std::string_view key);
/// A decoder that has loaded the material's one representation. Null when there is none for its class, or it
/// refuses.
std::unique_ptr<TextureDecoder> createTextureDecoderFromItem(std::unique_ptr<items::ZelMaterialItem> material,
                                                             const TextureTarget& target,
                                                             base::ProgressListener* listener);

bool isRepresentationSupportedByTextureDecoder(std::string_view key);

/// Whether hosts may ask for textures of the node, whatever its version. SVBSDFs only come as layers.
bool isRepresentationSupportedByTextureDecoder(const container::ZelRepresentationNode& node);

} // namespace zel::decode
