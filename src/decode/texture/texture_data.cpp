#include "decode/texture/texture_data.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace zel::decode {

using base::half;

namespace {

using Byte = unsigned char;

Byte toByte(float value)
{
    // In double precision nothing is rounded before the cut, and the comparison takes NaN to 0.
    const double clamped = value > 0.0f ? std::min(static_cast<double>(value), 1.0) : 0.0;
    return static_cast<Byte>(static_cast<int32_t>(clamped * 255.0 + 0.5));
}

void convert(const float* from, half* to, uint64_t count)
{
    base::convertFloatToHalf(from, to, count);
}

void convert(const half* from, float* to, uint64_t count)
{
    base::convertHalfToFloat(from, to, count);
}

void convert(const float* from, Byte* to, uint64_t count)
{
    std::transform(from, from + count, to, toByte);
}

void convert(const Byte* from, float* to, uint64_t count)
{
    std::transform(from, from + count, to, [](Byte value) { return value / 255.0f; });
}

/// Between types that only meet as floats.
template <class From, class To>
void convert(const From* from, To* to, uint64_t count)
{
    std::array<float, 1024> floats;
    for (uint64_t done = 0; done < count; done += floats.size()) {
        const uint64_t length = std::min<uint64_t>(count - done, floats.size());
        convert(from + done, floats.data(), length);
        convert(floats.data(), to + done, length);
    }
}

template <class T>
void convert(const T* from, T* to, uint64_t count)
{
    std::memcpy(static_cast<void*>(to), from, count * sizeof(T));
}

template <class T>
constexpr TextureDataType kDataType = std::is_same_v<T, float>  ? TextureDataType::Float
                                      : std::is_same_v<T, half> ? TextureDataType::Half
                                                                : TextureDataType::Byte;

/// Calls `visit` with the level as it is stored, if the texture has it.
template <class Visit>
bool visitLevel(const TextureEntry& texture, int level, Visit&& visit)
{
    return std::visit(
        [&](const auto& levels) {
            const bool exists = level >= 0 && static_cast<size_t>(level) < levels.size();
            if (exists)
                visit(*levels[level]);
            return exists;
        },
        texture.levels);
}

} // namespace

std::optional<TextureDataType> toTextureDataType(int number)
{
    for (const auto type : {TextureDataType::Half, TextureDataType::Float, TextureDataType::Byte})
        if (static_cast<int>(type) == number)
            return type;
    return {};
}

size_t getNumLevels(const TextureEntry& texture)
{
    return std::visit([](const auto& levels) { return levels.size(); }, texture.levels);
}

std::optional<TextureLevelInfo> getLevelInfo(const TextureEntry& texture, int level)
{
    std::optional<TextureLevelInfo> info;
    visitLevel(texture, level, [&]<class T>(const base::Texture<T>& stored) {
        info = {stored.extents(), kDataType<T>};
    });
    return info;
}

bool copyTextureData(const TextureEntry& texture, int level, TextureDataType dataType, void* buffer)
{
    return visitLevel(texture, level, [&](const auto& stored) {
        const auto write = [&]<class T>(T* values) { convert(stored.data(), values, stored.numValues()); };
        if (dataType == TextureDataType::Half)
            write(static_cast<half*>(buffer));
        else if (dataType == TextureDataType::Float)
            write(static_cast<float*>(buffer));
        else
            write(static_cast<Byte*>(buffer));
    });
}

} // namespace zel::decode
