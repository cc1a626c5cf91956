#pragma once

namespace zel::decode {

/// Turns the representations of one class into textures for shaders. A decoder is made empty and loads one
/// representation.
class TextureDecoderInterface
{
public:
    virtual ~TextureDecoderInterface() = default;
};

} // namespace zel::decode
