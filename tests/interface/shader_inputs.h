#pragma once

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <zel/decoding/texture_decoder.h>

#include "base/image.h"

namespace zel::interface {

using decoding::v1_9::TextureDecoder;

/// What a shader is given, as a test puts it into the engine's formulas again.
class ShaderInputs
{
public:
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
        EXPECT_TRUE(decoder_.getTextureData(index, level, 4, texture.data()));
        return texture;
    }

private:
    const TextureDecoder& decoder_;
};

} // namespace zel::interface
