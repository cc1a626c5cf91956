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
};

/// Nothing when the representation shows its texture as it is stored.
std::optional<SynthesisTable> readSynthesisTable(const container::ZelDfmfNode& representation);

} // namespace zel::decode
