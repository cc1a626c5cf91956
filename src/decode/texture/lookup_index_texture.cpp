/*
 * Turns a table of directions into textures that hold three direction numbers and three weights
 * for each cell, either as halves or split into bytes. Both makers visit the cells row by row
 * through findRecord and write the kinds of values into separate blocks. Each then passes its
 * texture to makeSharedLevel, which looks for one with the same content to use in its place.
 */
#include "decode/texture/lookup_index_texture.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <string>

#include "base/immortal.h"
#include "base/shared_values.h"
#include "decode/texture/byte_textures.h"

namespace zel::decode {

using base::half;

namespace {

/// Halves count up to 2048 without a gap. Beyond that, shaders get the nearest number that there is.
float toScalar(int32_t index)
{
    const auto scalar = static_cast<float>(index);
    // Needs 64 bits, as the largest int32_t rounds up to 2^31 as a float. 16777216 comes back
    // unchanged, while 16777217 comes back as 16777216 and throws.
    const auto back = static_cast<int64_t>(scalar);
    if (back != index)
        throw std::runtime_error(
            "Conversion from direction index to Scalar failed: " + std::to_string(index) + " <> " +
            std::to_string(back) + " (" + std::to_string(scalar) + ")");
    return scalar;
}

/// Shaders blend the one direction that every cell of a table without records has with itself.
LerpRecord findRecord(const HemisphereLerpLUT& table, uint64_t x, uint64_t y)
{
    if (table.records.empty())
        return {{}, {1 / 3.0f, 1 / 3.0f, 1 / 3.0f}};
    // A row stores records only for a run of its cells. With first 2, count 5 and offset 40, cell
    // x = 4 has record 42, while x = 1 gives -1 and an empty record. The difference has to be
    // signed for that.
    const auto& [first, count, offset] = table.rows[y];
    const int64_t cell = static_cast<int64_t>(x) - first;
    return cell >= 0 && cell < count ? table.records[offset + cell] : LerpRecord{};
}

} // namespace

template <class T>
TextureLevels<T> makeSharedLevel(base::Texture<T> table)
{
    // One collection for each T, which lasts from call to call.
    static base::Immortal<base::SharedValues<base::Texture<T>>> tables;
    const auto shared = std::make_shared<const base::Texture<T>>(std::move(table));
    const auto isEqual = [&](const base::Texture<T>& other) {
        // The extents are compared first, so that memcmp reads equally many values from both.
        return other.extents() == shared->extents() &&
               std::memcmp(other.data(), shared->data(), shared->numValues() * sizeof(T)) == 0;
    };
    return {tables->find(isEqual, shared)};
}
// The template's body is only in this file, so these are the types that other files can use.
template TextureLevels<half> makeSharedLevel(base::Texture<half>);
template TextureLevels<unsigned char> makeSharedLevel(base::Texture<unsigned char>);

TextureLevels<half> makeLookupIndexTexture(const HemisphereLerpLUT& table, const LookupIndexLayout& layout)
{
    const auto size = static_cast<uint64_t>(table.resolution);
    // Without any, each cell shows the one direction that there is then.
    const auto numDirections = static_cast<float>(std::max<size_t>(1, table.samples.size()));
    base::Texture<half> texture(size, layout.isArray ? size : 2 * size, layout.isArray ? 2 : 1, 3);
    std::vector<float> indices(3 * size), weights(3 * size);
    for (uint64_t y = 0; y < size; ++y) {
        for (uint64_t x = 0; x < size; ++x) {
            const LerpRecord record = findRecord(table, x, y);
            for (int i = 0; i < 3; ++i) {
                const float index = toScalar(record.indices[i]);
                // The middle of the direction's texel: number 1 of 4 directions lies at 1.5 / 4 =
                // 0.375.
                indices[3 * x + i] = layout.hasPositions ? (index + 0.5f) / numDirections : index;
                weights[3 * x + i] = record.weights[i];
            }
        }
        // Either way all indices come first in memory, and then all weights.
        base::convertFloatToHalf(indices.data(), texture.data() + 3 * size * y, indices.size());
        // The weights begin after size rows of directions. With a size of 4, row 1 has its
        // directions from value 12 on and its weights from value 60.
        base::convertFloatToHalf(weights.data(), texture.data() + 3 * size * (size + y), weights.size());
    }
    return makeSharedLevel(std::move(texture));
}

TextureLevels<unsigned char> makeByteLookupIndexTexture(const HemisphereLerpLUT& table)
{
    const auto size = static_cast<uint64_t>(table.resolution);
    base::Texture<unsigned char> texture(size, 3 * size, 1, 3);
    for (uint64_t y = 0; y < size; ++y)
        for (uint64_t x = 0; x < size; ++x) {
            const LerpRecord record = findRecord(table, x, y);
            for (int i = 0; i < 3; ++i) {
                const int32_t index = record.indices[i];
                if (index > UINT16_MAX)
                    throw std::runtime_error("Too many directions for ID_WEBGL and ID_IOS");
                // Direction 300 is stored as 44 here and as 1 in the block below, since 300 = 1 *
                // 256 + 44.
                texture.pixel(x, y)[i] = static_cast<unsigned char>(index & 0xFF);
                texture.pixel(x, size + y)[i] = static_cast<unsigned char>(index >> 8);
                // Shaders have always seen weights that were halves before.
                texture.pixel(x, 2 * size + y)[i] = toByte(255.0f * half(record.weights[i]));
            }
        }
    return makeSharedLevel(std::move(texture));
}

} // namespace zel::decode
