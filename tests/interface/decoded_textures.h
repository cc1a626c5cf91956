/*
 * Turns what a TextureDecoder offers into plain values that tests can compare whole. decode()
 * builds a decoder from the contents of a ZelFileBuilder, readTextures() copies the textures out
 * in the decoder's order, and findTexture() picks one of those copies by name. Reads that fail are
 * reported as gtest expectations, so the helpers belong inside a running test.
 */
#pragma once

#include <array>
#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <zel/decoding/texture_decoder.h>

#include "owned.h"

namespace zel::interface {

using Decoder = Owned<TextureDecoder>;

/// From a file that is closed and gone by the time that the decoder is used.
inline Decoder decode(const test::ZelFileBuilder& builder, const char* colorSpace = "sRGB,E", int origin = 0,
                      int conversions = 0)
{
    test::OpenedFile file(builder, true);
    return Decoder(TextureDecoder::create(firstRepresentation(file), colorSpace, origin, conversions));
}

struct Texture
{
    // Width, height, depth and channels, in this order; readTextures() binds them by position.
    std::array<int, 4> extents;
    std::vector<float> values;
    float widthMM = 0;

    // Compares floats exactly, widths included, so expected values have to be the very floats that
    // the decoder gives.
    bool operator==(const Texture&) const = default;
};
using Textures = std::vector<std::pair<std::string, Texture>>;

inline Textures readTextures(const TextureDecoder& decoder)
{
    Textures textures;
    for (int i = 0; i < decoder.getNumTextures(); ++i) {
        char name[64];
        EXPECT_TRUE(decoder.getTextureName(i, name, sizeof name));
        Texture texture;
        auto& [width, height, depth, channels] = texture.extents;
        int type = -1;
        EXPECT_EQ(decoder.getTextureNumMipLevels(i), 1) << name;
        EXPECT_TRUE(decoder.getTextureSize(i, 0, width, height, depth, channels, type)) << name;
        EXPECT_EQ(type, 4) << name;
        // One float for each channel of each texel: 2 x 2 x 1 with 3 channels makes 12.
        texture.values.resize(width * height * depth * channels);
        EXPECT_TRUE(decoder.getTextureData(i, 0, 4, texture.values.data())) << name;
        float heightMM;
        decoder.getTextureSizeMM(i, texture.widthMM, heightMM);
        textures.emplace_back(name, std::move(texture));
    }
    return textures;
}

inline Texture findTexture(const TextureDecoder& decoder, const std::string& wanted)
{
    for (const auto& [name, texture] : readTextures(decoder))
        if (name == wanted)
            return texture;
    // A missing name ends the test here, so that no empty texture is compared by mistake.
    throw std::runtime_error("no texture " + wanted);
}

} // namespace zel::interface
