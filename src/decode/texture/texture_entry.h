#pragma once

#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/image.h"

namespace zel::decode {

/// How a shader reads a texture. Hosts get these numbers as they are: OpenGL's.
struct TextureSampler
{
    enum Filter : int32_t {
        Nearest = 0x2600,
        Linear = 0x2601,
        NearestMipmapLinear = 0x2702,
        LinearMipmapLinear = 0x2703
    };
    enum Wrap : int32_t { Repeat = 0x2901, ClampToEdge = 0x812F };

    Filter minFilter = Nearest;
    Filter magFilter = Nearest;
    Wrap wrapS = ClampToEdge;
    Wrap wrapT = ClampToEdge;
    Wrap wrapR = ClampToEdge;
};
/// For what covers a surface again and again.
inline constexpr TextureSampler kSurfaceSampler{TextureSampler::LinearMipmapLinear, TextureSampler::Linear,
                                                TextureSampler::Repeat, TextureSampler::Repeat};

/// The full resolution first. Levels never change, and may be shared with the material that they come from.
template <class T>
using TextureLevels = std::vector<std::shared_ptr<const base::Texture<T>>>;

inline constexpr float kLargestHalf = 65504.0f;

/// The texture as the only level.
inline TextureLevels<base::half> makeHalfLevel(const base::Texture<float>& texture)
{
    const auto halves = std::make_shared<base::Texture<base::half>>(texture.extents());
    base::convertFloatToHalf(texture.data(), halves->data(), texture.numValues());
    return {halves};
}

/// One texture for a shader.
struct TextureEntry
{
    std::string name;
    std::variant<TextureLevels<float>, TextureLevels<base::half>, TextureLevels<unsigned char>> levels;
    TextureSampler sampler = {};
    bool isTextureArray = false; ///< whether slices are layers and no third dimension
    // 0 when unknown.
    float widthMM = 0.0f;
    float heightMM = 0.0f;
};

/// A value for a shader beside its textures.
using PropertyValue = std::variant<int32_t, float, std::vector<int32_t>, std::vector<float>>;
/// Hosts see them in this order: byte by byte, upper case first.
using PropertyMap = std::map<std::string, PropertyValue>;

} // namespace zel::decode
