#pragma once

#include <optional>

#include "decode/texture/texture_entry.h"

namespace zel::decode {

/// The numbers by which hosts ask for texture values: half, float, and bytes that stand for 0 to 1.
enum class TextureDataType : int32_t { Half = 0, Float = 4, Byte = 6 };

/// Nothing for a number that is none of them.
std::optional<TextureDataType> toTextureDataType(int number);

struct TextureLevelInfo
{
    base::ImageExtents extents;
    TextureDataType dataType;
};

size_t getNumLevels(const TextureEntry& texture);
/// Nothing for a level that the texture lacks.
std::optional<TextureLevelInfo> getLevelInfo(const TextureEntry& texture, int level);

/// Writes all values of a level in another type if need be: bytes are rounded and clamped, and NaN becomes 0
/// there. False, with nothing written, for a level that the texture lacks.
bool copyTextureData(const TextureEntry& texture, int level, TextureDataType dataType, void* buffer);

} // namespace zel::decode
