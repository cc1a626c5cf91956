/*
 * Packs the factors of BTFs into textures of halves, four components to a texel.
 * writeComponentLayers() copies a matrix whose rows follow the surface, tile by tile.
 * makeAngularTexture() and writeLightLayers() deal with rows that follow directions: lookUpGrid()
 * finds three rows and their weights for each cell of a regular grid, and blendRows() mixes them,
 * so the textures hold values that are already blended.
 */
#include "decode/texture/factor_textures.h"

#include <algorithm>
#include <array>
#include <stdexcept>
#include <vector>

namespace zel::decode {

using base::half;

namespace {

constexpr uint64_t kGroupSize = 4;

/// What the directions around each cell of the grid add to it, row by row.
std::vector<LerpRecord> lookUpGrid(const HemisphereLerpLUT& table)
{
    // Looks up the centres of cells, from 0.5 / 14 to 13.5 / 14. A cell's index is row * 14 +
    // column, which the callers split up again.
    constexpr auto kSize = static_cast<float>(kAngularGridSize);
    std::vector<LerpRecord> records;
    for (uint64_t row = 0; row < kAngularGridSize; ++row)
        for (uint64_t column = 0; column < kAngularGridSize; ++column)
            records.push_back(lookupDiskGridCell(table, {(static_cast<float>(column) + 0.5f) / kSize,
                                                         (static_cast<float>(row) + 0.5f) / kSize}));
    return records;
}

/// Blends three rows of a matrix.
void blendRows(const float* matrix, uint64_t rowSize, const LerpRecord& record, uint64_t count,
               float* blended)
{
    std::fill_n(blended, count, 0.0f);
    for (int i = 0; i < 3; ++i) {
        const float* row = matrix + record.indices[i] * rowSize;
        for (uint64_t k = 0; k < count; ++k)
            blended[k] += record.weights[i] * row[k];
    }
}

} // namespace

uint64_t countComponentGroups(const ChannelFactors& factors, uint64_t requested)
{
    // Rounds down to whole groups: 10 components with 9 requested give 2, and the ninth isn't
    // used.
    const uint64_t count = std::min(factors.numComponents, requested) / kGroupSize;
    if (count == 0)
        throw std::runtime_error("Less than 4 components not allowed");
    return count;
}

void writeComponentLayers(base::Texture<half>& texture, uint64_t firstLayer, uint64_t numGroups,
                          const float* matrix, uint64_t numComponents, const TileGrid& grid, bool flips)
{
    const auto& [width, height, numTilesX, numTilesY] = grid;
    const uint64_t numWhole = std::min(numGroups, numComponents / kGroupSize);
    std::vector<half> row(width * numComponents);
    for (uint64_t y = 0; y < height * numTilesY; ++y)
        for (uint64_t tileX = 0; tileX < numTilesX; ++tileX) {
            // The matrix runs along a row of the large image, through the tiles side by side,
            // before it goes on to the next row.
            base::convertFloatToHalf(matrix, row.data(), row.size());
            matrix += row.size();
            // With 2 tiles across, 3 groups and a tile height of 64, row 70 of tileX 1 is in tile
            // 3: its layers start 9 after firstLayer, and its row there is 6, or 57 when flipped.
            const uint64_t layer = firstLayer + (y / height * numTilesX + tileX) * numGroups;
            const uint64_t rowInTile = flips ? height - 1 - y % height : y % height;
            for (uint64_t group = 0; group < numWhole; ++group) {
                half* to = texture.pixel(0, rowInTile, layer + group);
                const half* from = row.data() + group * kGroupSize;
                for (uint64_t x = 0; x < width; ++x, to += kGroupSize, from += numComponents)
                    std::copy_n(from, kGroupSize, to);
            }
        }
}

base::Texture<half> makeAngularTexture(const ChannelFactors& factors, const MatFac& btf,
                                       uint64_t numTilesPerSide)
{
    constexpr uint64_t kSize = kAngularGridSize;
    // Groups beyond the number of tiles are left out.
    const uint64_t numGroups =
        std::min(numTilesPerSide * numTilesPerSide, factors.numComponents / kGroupSize);
    const uint64_t count = numGroups * kGroupSize;
    const std::vector<LerpRecord> views = lookUpGrid(*btf.viewLUT);
    const std::vector<LerpRecord> lights = lookUpGrid(*btf.lightLUT);

    base::Texture<half> texture(kSize * numTilesPerSide, kSize * numTilesPerSide, kSize * kSize, kGroupSize);
    std::vector<float> ofViews(btf.numViews * count);
    std::vector<float> blended(count);
    for (uint64_t layer = 0; layer < lights.size(); ++layer) {
        // Blends the lights first, once for each view. Each cell below then needs three rows
        // instead of nine, one for each pair of view and light.
        for (uint64_t view = 0; view < btf.numViews; ++view)
            blendRows(&factors.u[view * btf.numLights * factors.numComponents], factors.numComponents,
                      lights[layer], count, &ofViews[view * count]);
        for (uint64_t cell = 0; cell < views.size(); ++cell) {
            blendRows(ofViews.data(), count, views[cell], count, blended.data());
            // With 4 tiles per side, group 5 and cell 20 go to texel (20, 15): tile (1, 1) starts
            // at (14, 14), and the cell is at (6, 1) in it.
            for (uint64_t group = 0; group < numGroups; ++group)
                base::convertFloatToHalf(&blended[group * kGroupSize],
                                         texture.pixel(group % numTilesPerSide * kSize + cell % kSize,
                                                       group / numTilesPerSide * kSize + cell / kSize, layer),
                                         kGroupSize);
        }
    }
    return texture;
}

void writeLightLayers(base::Texture<half>& texture, uint64_t firstLayer, uint64_t numGroups,
                      const ChannelFactors& factors, const HemisphereLerpLUT& lights)
{
    const uint64_t numWhole = std::min(numGroups, factors.numComponents / kGroupSize);
    std::vector<float> blended(numWhole * kGroupSize);
    uint64_t cell = 0;
    for (const LerpRecord& record : lookUpGrid(lights)) {
        // With a single view, the rows of u are the lights themselves.
        blendRows(factors.u.get(), factors.numComponents, record, blended.size(), blended.data());
        for (uint64_t group = 0; group < numWhole; ++group)
            base::convertFloatToHalf(
                &blended[group * kGroupSize],
                texture.pixel(cell % kAngularGridSize, cell / kAngularGridSize, firstLayer + group),
                kGroupSize);
        ++cell;
    }
}

} // namespace zel::decode
