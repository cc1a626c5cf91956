/*
 * Helpers that make textures from literal floats and read them back as plain lists, so that tests
 * can compare whole images with one expectation.
 */
#pragma once

#include "items/resource.h"

namespace zel::items {

using Floats = std::vector<float>;

// values needs width * height * channels floats, as only its pointer is handed on.
struct MadeLevel
{
    uint64_t width, height, channels;
    Floats values;
};

/// A texture from the top left, with one plane for each list of levels.
inline ResourcePointer makeTexture(const std::vector<std::vector<MadeLevel>>& planes, SizeMM size = {},
                                   base::TextureChannel channel = base::TextureChannel::Lobe,
                                   color::ColorSpecPointer colorSpec = nullptr)
{
    auto resource = std::make_shared<Resource>();
    resource->isTexture = true;
    resource->channel = channel;
    resource->setColorSpec(std::move(colorSpec));
    resource->widthMM = size.width;
    resource->heightMM = size.height;
    resource->textureOrigin = base::TextureOrigin::TopLeft;
    for (const auto& levels : planes) {
        auto chain = std::make_shared<MipChain>();
        // Levels are added in the order given, so the largest has to come first in a usual mip
        // chain.
        for (const MadeLevel& level : levels)
            chain->emplace_back().assignFromBuffer(level.width, level.height, 1, level.channels,
                                                   level.values.data());
        resource->planes.push_back({std::move(chain), {}, {}});
    }
    return resource;
}

// Stands for a null texture, so that a comparison fails with a readable value and no null pointer
// is followed.
const Floats kRefused{-1.0f};

inline Floats valuesOf(const base::Texture<float>& texture)
{
    return Floats(texture.data(), texture.dataEnd());
}
inline Floats valuesOf(const TexturePointer& texture)
{
    return texture ? valuesOf(*texture) : kRefused;
}

} // namespace zel::items
