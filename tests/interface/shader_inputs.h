/*
 * Hands the properties and textures of a decoder to C++ objects that imitate the uniforms of a
 * shader. set() looks a name up: plain uniforms take the bytes of a property through read(),
 * samplers go through setSampler() and get level 0 together with its filter and wrap modes. What
 * goes wrong is reported as a failure of the running test and not returned to the caller.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <zel/decoding/texture_decoder.h>

#include "base/image.h"
#include "support/glsl_textures.h"

namespace zel::interface {

using decoding::v1_9::TextureDecoder;

/// What a shader is given by a decoder.
class ShaderInputs
{
public:
    // Keeps a reference, so the decoder must outlive this object.
    explicit ShaderInputs(const TextureDecoder& decoder) : decoder_(decoder) {}

    /// Empty for a property that there isn't.
    template <class Value>
    std::vector<Value> read(const std::string& wanted) const
    {
        for (int i = 0; i < decoder_.getNumProperties(); ++i) {
            char name[50];
            decoder_.getPropertyName(i, name, sizeof name);
            if (name != wanted)
                continue;
            // Value must be as large as an element, since getProperty() writes getPropertySize()
            // bytes into room for getPropertyNumElems() values.
            std::vector<Value> values(decoder_.getPropertyNumElems(i));
            EXPECT_TRUE(decoder_.getProperty(i, values.data(), 0, decoder_.getPropertySize(i)));
            return values;
        }
        return {};
    }

    /// Of half floats, unless it is said to hold bytes (6).
    base::Texture<float> readTexture(int index, int level = 0, int dataType = 0) const
    {
        int width, height, depth, channels, type;
        EXPECT_TRUE(decoder_.getTextureSize(index, level, width, height, depth, channels, type));
        EXPECT_EQ(type, dataType);
        base::Texture<float> texture(width, height, depth, channels);
        // Asks for floats (4) whatever type is stored, as the texture made above has room for
        // floats.
        EXPECT_TRUE(decoder_.getTextureData(index, level, 4, texture.data()));
        return texture;
    }

    /// Sets a uniform to the property of its name: a number, a vector, a matrix, or an array with room for as
    /// many numbers or more.
    template <class Uniform>
    void set(const char* name, Uniform& value) const
    {
        const std::vector<int32_t> numbers = read<int32_t>(name); // floats are as large
        // A failed ASSERT leaves this function, so value then keeps what it held.
        ASSERT_FALSE(numbers.empty()) << name;
        ASSERT_LE(4 * numbers.size(), sizeof value) << name;
        const auto* bytes = reinterpret_cast<const char*>(numbers.data());
        auto* to = reinterpret_cast<char*>(&value);
        // copy_n returns where it stopped: three numbers in a uniform of 16 bytes fill 12, and the
        // last 4 become zero.
        std::fill(std::copy_n(bytes, 4 * numbers.size(), to), to + sizeof value, 0);
    }
    // Overloads that aren't templates win over the template above, which would copy raw bytes over
    // the sampler.
    void set(const char* name, test::glsl::sampler2D& value) const { setSampler(name, value); }
    void set(const char* name, test::glsl::sampler2DArray& value) const { setSampler(name, value); }
    void set(const char* name, test::glsl::sampler3D& value) const { setSampler(name, value); }

private:
    void setSampler(const std::string& wanted, test::glsl::Sampler& sampler) const
    {
        for (int i = 0; i < decoder_.getNumTextures(); ++i) {
            char name[50];
            decoder_.getTextureName(i, name, sizeof name);
            if (name == wanted)
                return setSampler(i, sampler);
        }
        ADD_FAILURE() << "no texture " << wanted;
    }
    void setSampler(int texture, test::glsl::Sampler& sampler) const
    {
        constexpr int kLinear = 0x2601;
        int minFilter, magFilter, type;
        bool isArray;
        // Binds to the sampler's own members, so getTextureParams() writes the wrap modes straight
        // into it.
        auto& [s, t, r] = sampler.wraps;
        EXPECT_TRUE(decoder_.getTextureParams(texture, minFilter, magFilter, s, t, r, isArray));
        sampler.isLinear = magFilter == kLinear;

        auto texels = std::make_shared<test::glsl::Sampler::Texels>();
        auto& [size, numChannels, values] = *texels;
        EXPECT_TRUE(decoder_.getTextureSize(texture, 0, size.x, size.y, size.z, numChannels, type));
        // The cast comes first so that the product is computed as size_t and not as int.
        values.resize(static_cast<size_t>(size.x) * size.y * size.z * numChannels);
        EXPECT_TRUE(decoder_.getTextureData(texture, 0, 4, values.data()));
        sampler.texels = std::move(texels);
    }

    const TextureDecoder& decoder_;
};

} // namespace zel::interface
