/*
 * Gives shader code that is compiled as C++ the integer vectors, samplers and look-up functions of
 * GLSL. A texture call turns each normalised coordinate into a pair of neighbouring texels and a
 * share by locate, and blend mixes the texels so named, reading each by fetch. texelFetch skips
 * the filter and goes straight to fetch. Copies of a sampler share one constant block of texels.
 */
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "support/glsl.h"

namespace zel::test::glsl {

struct ivec2
{
    int x = 0, y = 0;

    ivec2() = default;
    ivec2(int x, int y) : x(x), y(y) {}
    explicit ivec2(vec2 v) : x(static_cast<int>(v.x)), y(static_cast<int>(v.y)) {}
    // Declares ivec3 ahead of its definition; the body has to wait until that type is complete.
    explicit ivec2(struct ivec3 v);
    explicit operator vec2() const { return {static_cast<float>(x), static_cast<float>(y)}; }
};
struct ivec3
{
    int x = 0, y = 0, z = 0;

    ivec3() = default;
    ivec3(int x, int y, int z) : x(x), y(y), z(z) {}
    ivec3(ivec2 v, int z) : x(v.x), y(v.y), z(z) {}
    explicit operator vec3() const
    {
        return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
    }
};
inline ivec2::ivec2(ivec3 v) : x(v.x), y(v.y) {}

inline ivec2 operator+(ivec2 a, ivec2 b)
{
    return {a.x + b.x, a.y + b.y};
}
inline ivec2 operator*(ivec2 a, ivec2 b)
{
    return {a.x * b.x, a.y * b.y};
}
inline ivec2 operator/(ivec2 a, ivec2 b)
{
    return {a.x / b.x, a.y / b.y};
}
// As in C++, the remainder takes the sign of the dividend: -1 % 4 is -1, not 3. No component of b
// may be zero, here or in the division.
inline ivec2 operator%(ivec2 a, ivec2 b)
{
    return {a.x % b.x, a.y % b.y};
}
inline ivec3 operator+(ivec3 a, ivec3 b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline ivec3 operator*(ivec3 a, ivec3 b)
{
    return {a.x * b.x, a.y * b.y, a.z * b.z};
}

struct vec4
{
    // With w at 1, a texel of fewer than four channels reads as in GLSL: one channel of 0.5 gives
    // (0.5, 0, 0, 1).
    float x = 0, y = 0, z = 0, w = 1;

    explicit operator vec2() const { return {x, y}; }
    explicit operator vec3() const { return {x, y, z}; }
};
inline float dot(const vec4& a, const vec4& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

/// What a shader reads a texture from, with filters and wrap modes by OpenGL's numbers.
struct Sampler
{
    struct Texels
    {
        ivec3 size;
        int numChannels;
        std::vector<float> values;
    };
    // A sampler that was given nothing still answers, with (0, 0, 0, 1) from its only texel.
    std::shared_ptr<const Texels> texels = std::make_shared<Texels>(ivec3(1, 1, 1), 1, std::vector{0.0f});
    bool isLinear = false;
    // One mode for each of x, y and z. Whatever isn't the repeat mode clamps to the edge, so the
    // initial zeros clamp.
    std::array<int, 3> wraps = {};

    vec4 fetch(int x, int y, int z) const
    {
        const auto& [size, numChannels, values] = *texels;
        // Channels vary fastest, then x, y and z. With a size of 4 by 2 by 2 and 3 channels, texel
        // (1, 1, 1) starts at ((1 * 2 + 1) * 4 + 1) * 3 = 39.
        const float* texel = &values.at(((z * size.y + y) * size.x + x) * numChannels);
        vec4 value;
        // There are four places to write to, so numChannels must not exceed 4; places beyond it
        // keep the defaults.
        float* channels[] = {&value.x, &value.y, &value.z, &value.w};
        for (int i = 0; i < numChannels; ++i)
            *channels[i] = texel[i];
        return value;
    }

    /// Between two texels, of which the second has `share`.
    struct Position
    {
        std::array<int, 2> texels;
        float share;
    };
    // Texel centres lie at halves, hence the shift by 0.5 for the linear filter. With 4 texels,
    // 0.5 gives position 1.5: texels 1 and 2, half of each. Coordinate 0 gives -0.5: texels 3 and
    // 0 when repeating, 0 twice when clamping.
    Position locate(float coordinate, int size, int wrap) const
    {
        constexpr int kRepeat = 0x2901;
        const float position = coordinate * static_cast<float>(size) - (isLinear ? 0.5f : 0.0f);
        const int first = static_cast<int>(std::floor(position));
        const auto inside = [&](int texel) {
            // The second remainder brings negative texels into range: -1 % 4 is -1, plus 4 is 3.
            return wrap == kRepeat ? (texel % size + size) % size : std::clamp(texel, 0, size - 1);
        };
        return {{inside(first), inside(first + 1)}, isLinear ? position - static_cast<float>(first) : 0.0f};
    }
    // The bits of i pick one texel of the pair on each axis; 5 is right, not below, and behind.
    // The eight shares add up to 1. Texels with a share of 0 are fetched too, so both indices of a
    // Position must be valid even without filtering.
    vec4 blend(const Position& x, const Position& y, const Position& z) const
    {
        // Written out because w would otherwise start at 1 and be added to the sum.
        vec4 sum{0, 0, 0, 0};
        for (int i = 0; i < 8; ++i) {
            const int right = i & 1, below = i >> 1 & 1, behind = i >> 2;
            const float share = (right ? x.share : 1 - x.share) * (below ? y.share : 1 - y.share) *
                                (behind ? z.share : 1 - z.share);
            const vec4 texel = fetch(x.texels[right], y.texels[below], z.texels[behind]);
            sum = {sum.x + share * texel.x, sum.y + share * texel.y, sum.z + share * texel.z,
                   sum.w + share * texel.w};
        }
        return sum;
    }
};
struct sampler2D : Sampler
{
};
struct sampler2DArray : Sampler
{
};
struct sampler3D : Sampler
{
};

inline ivec2 textureSize(const sampler2D& sampler, int)
{
    return ivec2(sampler.texels->size);
}
template <class Layered>
ivec3 textureSize(const Layered& sampler, int)
{
    return sampler.texels->size;
}

inline vec4 texelFetch(const sampler2D& sampler, ivec2 texel, int)
{
    return sampler.fetch(texel.x, texel.y, 0);
}
template <class Layered>
vec4 texelFetch(const Layered& sampler, ivec3 texel, int)
{
    return sampler.fetch(texel.x, texel.y, texel.z);
}

// The empty Position for z names layer 0 twice with a share of 0, which leaves a blend in x and y.
inline vec4 texture(const sampler2D& sampler, vec2 place)
{
    const auto& [size, numChannels, values] = *sampler.texels;
    return sampler.blend(sampler.locate(place.x, size.x, sampler.wraps[0]),
                         sampler.locate(place.y, size.y, sampler.wraps[1]), {});
}
inline vec4 texture(const sampler3D& sampler, vec3 place)
{
    const auto& [size, numChannels, values] = *sampler.texels;
    return sampler.blend(sampler.locate(place.x, size.x, sampler.wraps[0]),
                         sampler.locate(place.y, size.y, sampler.wraps[1]),
                         sampler.locate(place.z, size.z, sampler.wraps[2]));
}
inline vec4 texture(const sampler2DArray& sampler, vec3 place)
{
    const auto& [size, numChannels, values] = *sampler.texels;
    // The layer is neither normalised nor blended but rounded to the nearest: 1.4 gives layer 1
    // and 1.5 gives layer 2, clamped to those that exist.
    const int layer = std::clamp(static_cast<int>(place.z + 0.5f), 0, size.z - 1);
    return sampler.blend(sampler.locate(place.x, size.x, sampler.wraps[0]),
                         sampler.locate(place.y, size.y, sampler.wraps[1]), {{layer, layer}, 0});
}
/// Tests have one level.
inline vec4 textureLod(const sampler2DArray& sampler, vec3 place, float)
{
    return texture(sampler, place);
}

} // namespace zel::test::glsl
