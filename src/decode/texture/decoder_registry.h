#pragma once

#include <memory>
#include <string_view>

#include "container/node_classes.h"
#include "decode/texture/texture_decoder_interface.h"

namespace zel::decode {

// Decoders are known by the class of the representations that they decode, or by the TypeKey of their nodes.

using TextureDecoderCreator = std::unique_ptr<TextureDecoderInterface> (*)();

/// Adds to the decoders of the library. Only while nobody decodes, since looking them up takes no lock; false
/// when the key is taken.
bool registerTextureDecoderCreator(std::string_view key, TextureDecoderCreator creator);
/// An empty decoder; null for an unknown key.
std::unique_ptr<TextureDecoderInterface> createTextureDecoderByKey(std::string_view key);
bool isRepresentationSupportedByTextureDecoder(std::string_view key);

/// Whether hosts may ask for textures of the node, whatever its version. SVBSDFs only come as layers.
bool isRepresentationSupportedByTextureDecoder(const container::ZelRepresentationNode& node);

} // namespace zel::decode
