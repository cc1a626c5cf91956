#pragma once

#include <memory>
#include <string_view>

#include "decode/cpu/cpu_decoder.h"

namespace zel::decode {

// Decoders are known by the class of the representations that they decode, or by the TypeKey of their nodes.

using CPUDecoderCreator = std::unique_ptr<CPUDecoder> (*)();

/// Adds to the decoders of the library. Only while nobody decodes, since looking them up takes no lock; false
/// when the key is taken.
bool registerCPUDecoderCreator(std::string_view key, CPUDecoderCreator creator);
/// An empty decoder; null for an unknown key.
std::unique_ptr<CPUDecoder> createCPUDecoderByKey(std::string_view key);
/// An empty decoder for the node, by its class or else its TypeKey; null when there is none.
std::unique_ptr<CPUDecoder> createCPUDecoderFor(const container::ZelRepresentationNode& node);
/// A decoder that is ready to evaluate the node. Null when its version isn't supported, there is no decoder
/// or loading fails.
std::unique_ptr<CPUDecoder> createAndLoadCPUDecoder(container::ZelRepresentationNode* node,
                                                    const color::ColorSpecPointer& target,
                                                    base::TextureOrigin origin,
                                                    base::ProgressListener* listener);

/// Whether there is a decoder that takes the node, whatever its version. False for null.
bool isRepresentationSupportedByCPUDecoder(const container::ZelRepresentationNode* node);

} // namespace zel::decode
