#pragma once

#include <optional>

#include "base/image.h"
#include "container/node_classes.h"

namespace zel::decode {

/// How a texture larger than the stored one is put together: the stored one consists of tiles, and the table
/// says which of them each cell of the larger one shows.
struct SynthesisTable
{
    base::Texture<int32_t> synthLUT = {}; ///< tiles are counted by rows; empty when the file's isn't a plane
    // 0 when unknown.
    uint64_t tileWidth = 0, tileHeight = 0; ///< in texels
    uint64_t numTilesX = 0, numTilesY = 0;

    uint64_t atlasWidth() const { return tileWidth * numTilesX; }
    uint64_t atlasHeight() const { return tileHeight * numTilesY; }
    /// Of the stored texture. For more than can be counted, more than any file holds.
    uint64_t numTexels() const;

    /// Whether a texture of that size has texels, and each of its cells shows a tile that there is.
    bool covers(uint64_t width, uint64_t height) const;
    /// The stored texel that stands at a place which the table covers.
    uint64_t findTexel(uint64_t x, uint64_t y) const
    {
        const auto tile = static_cast<uint64_t>(*synthLUT.pixel(x / tileWidth, y / tileHeight));
        return (tile / numTilesX * tileHeight + y % tileHeight) * atlasWidth() +
               tile % numTilesX * tileWidth + x % tileWidth;
    }
};

/// Nothing when the representation shows its texture as it is stored.
std::optional<SynthesisTable> readSynthesisTable(const container::ZelDfmfNode& representation);

} // namespace zel::decode
