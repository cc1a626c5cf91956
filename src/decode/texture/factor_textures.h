#pragma once

#include "base/image.h"
#include "decode/btf/channel_factors.h"
#include "decode/btf/mat_fac.h"

namespace zel::decode {

// Shaders read the components of factors four by four: a group of them is one texel of four halves.

/// Groups among the first `requested` components. Throws std::runtime_error when there is none.
uint64_t countComponentGroups(const ChannelFactors& factors, uint64_t requested);

/// How the rows of a matrix cover a surface: tile by tile, each a part of one large image.
struct TileGrid
{
    uint64_t tileWidth, tileHeight;
    uint64_t numTilesX = 1, numTilesY = 1;
};

/// Writes a matrix, which has `numComponents` a row, to the layers of `texture` from `firstLayer` on. Each
/// tile has `numGroups` layers. Groups that aren't whole stay as they are. With `flips`, the last row of each
/// tile comes first.
void writeComponentLayers(base::Texture<base::half>& texture, uint64_t firstLayer, uint64_t numGroups,
                          const float* matrix, uint64_t numComponents, const TileGrid& grid, bool flips);

/// The side of the grid of disk points at which shaders look up directions.
inline constexpr uint64_t kAngularGridSize = 14;

/// For factors of all views: a layer for each light of the grid, with a tile for each group, and in it a
/// texel for each view of the grid.
base::Texture<base::half> makeAngularTexture(const ChannelFactors& factors, const MatFac& btf,
                                             uint64_t numTilesPerSide);

/// For factors of a single view: writes a layer for each group from `firstLayer` on, with a texel for each
/// light of the grid.
void writeLightLayers(base::Texture<base::half>& texture, uint64_t firstLayer, uint64_t numGroups,
                      const ChannelFactors& factors, const HemisphereLerpLUT& lights);

} // namespace zel::decode
