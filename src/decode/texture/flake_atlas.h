#pragma once

#include "decode/carpaint/flake_btf.h"
#include "decode/texture/texture_entry.h"

namespace zel::decode {

// First-generation car paints for shaders, which read patches from one texture, the atlas. A second texture
// tells for each tile of each pair of directions in which cell of the atlas its patch lies.

/// The patches that a shader needs: those whose values deviate from their mean by the threshold or more, from
/// the highest contrast on, or all of them when it is 0.
std::vector<uint32_t> selectFlakePatches(const base::Texture<base::half>& patches, float threshold);

struct AtlasSize
{
    uint64_t width, height;
};
/// The smallest size for so many cells, of those that shaders expect. Throws std::runtime_error when there is
/// none. Atlases have at most `maxCells` cells in a row or column.
AtlasSize chooseAtlasSize(uint64_t numCells, uint64_t cellWidth, uint64_t cellHeight, uint64_t maxCells);

/// Where patches lie in an atlas: from left to right and from top to bottom. After the last one, a blank cell
/// is for all that isn't there.
struct FlakeAtlas
{
    AtlasSize size;
    uint64_t numColumns;
    std::vector<uint32_t> patches; ///< by their cells

    struct Cell
    {
        uint64_t x, y;
    };
    Cell getCell(uint64_t index) const { return {index % numColumns, index / numColumns}; }
};
FlakeAtlas layoutFlakePatchAtlas(const carpaint::FlakeBtf& flakes, std::vector<uint32_t> selected);

/// The atlas and its mip levels.
std::vector<std::shared_ptr<base::Texture<base::half>>> makeFlakeAtlasLevels(const carpaint::FlakeBtf& flakes,
                                                                             const FlakeAtlas& atlas);

/// All levels in one texture, for shaders that take no more: the full resolution, and below it the others
/// from left to right.
struct PackedFlakeAtlas
{
    std::shared_ptr<base::Texture<base::half>> texture;
    std::vector<float> offsets; ///< x and y of each level's first texel
};
PackedFlakeAtlas makePackedFlakeAtlas(const carpaint::FlakeBtf& flakes, const FlakeAtlas& atlas);

/// The tiles' cells, x and y in the first two channels. Each pair of directions has a column of texels, one
/// below the other for its tiles.
base::Texture<unsigned char> makeSynthMapTexture(const carpaint::FlakeBtf& flakes, const FlakeAtlas& atlas);

} // namespace zel::decode
