/*
 * Helpers for tests that load a decoder from a file under construction and look at its textures
 * and properties. The file is closed again before loadTextures returns, so tests work with the
 * decoder alone.
 */
#pragma once

#include "decode/texture/decoder_registry.h"
#include "support/opened_file.h"

namespace zel::decode {

/// The first representation, in "sRGB,E". Null after a refusal.
inline std::unique_ptr<TextureDecoder> loadTextures(const test::ZelFileBuilder& builder, TargetSystem system)
{
    test::OpenedFile file(builder);
    return createTextureDecoderFromItem(std::make_unique<items::ZelMaterialItem>(&file.representation()),
                                        {color::defaultSrgbColorSpec(), base::TextureOrigin::TopLeft, system},
                                        nullptr);
}

inline std::vector<std::string> namesOf(const TextureDecoder& decoder)
{
    std::vector<std::string> names;
    for (const TextureEntry& entry : decoder.textures())
        names.push_back(entry.name);
    return names;
}

template <class T = base::half>
const base::Texture<T>& levelOf(const TextureEntry& entry, size_t level = 0)
{
    // Throws when the entry holds another texel type or lacks the level. The reference is valid as
    // long as the entry keeps its levels.
    return *std::get<TextureLevels<T>>(entry.levels).at(level);
}

template <class T>
const T& getProperty(const TextureDecoder& decoder, const std::string& name)
{
    return std::get<T>(decoder.properties().at(name));
}

} // namespace zel::decode
