/*
 * Checks how flake patches are arranged in an atlas: its size, the place of each patch at every
 * mip level, the packing of all levels into one texture and the map from surface tiles to cells.
 * The steps build on each other: patches are selected by contrast, laid out in cells and then
 * copied and averaged into levels. Since the test patches have values from 1 upwards, a 0 in the
 * atlas marks a texel that no patch covers.
 */
#include "decode/texture/flake_atlas.h"

#include <gtest/gtest.h>

namespace zel::decode {
namespace {

using base::half;
using carpaint::FlakeBtf;

/// Patches of one channel, each with its own value in all texels, below one light and one view.
FlakeBtf makeFlakes(uint64_t width, uint64_t height, uint64_t numPatches)
{
    FlakeBtf flakes;
    flakes.patches = {width, height, numPatches, 1};
    for (uint64_t i = 0; i < numPatches; ++i)
        std::fill_n(flakes.patches.pixel(0, 0, i), width * height, static_cast<float>(i + 1));
    return flakes;
}

TEST(FlakeAtlas, TakesTheSmallestSizeThatShadersExpect)
{
    const struct
    {
        const char* name;
        // maxCells limits columns and rows separately, not their product. That is why 301 cells
        // pass with a limit of 256, while 65537 are one more than 256 * 256.
        uint64_t numCells, cellWidth, cellHeight, maxCells;
        std::pair<uint64_t, uint64_t> expected; ///< none when 0
    } cases[] = {
        {"20 columns and 16 rows of patches", 301, 64, 64, 256, {1280, 1024}},
        {"the smallest of all", 1, 1, 1, 256, {128, 128}},
        {"the largest", 1, 14336, 14336, 256, {14336, 14336}},
        {"too high", 1, 1, 14337, 256, {}},
        {"too many", 14336, 128, 128, 256, {}},
        {"more than a byte can count", 65537, 1, 1, 256, {}},
        {"which only matters for patches", 65537, 1, 1, UINT64_MAX, {320, 224}},
    };
    for (const auto& [name, numCells, cellWidth, cellHeight, maxCells, expected] : cases) {
        SCOPED_TRACE(name);
        if (expected.first == 0) {
            EXPECT_THROW(chooseAtlasSize(numCells, cellWidth, cellHeight, maxCells), std::runtime_error);
            continue;
        }
        const AtlasSize size = chooseAtlasSize(numCells, cellWidth, cellHeight, maxCells);
        EXPECT_EQ(std::pair(size.width, size.height), expected);
    }
}

TEST(FlakeAtlas, HoldsPatchesRowByRowAtEveryLevel)
{
    // 4 columns of 32 texels.
    const FlakeBtf flakes = makeFlakes(32, 16, 6);
    // Patches of a single value have no contrast, but a threshold of 0 keeps them, in their
    // original order.
    const FlakeAtlas atlas = layoutFlakePatchAtlas(flakes, selectFlakePatches(flakes.patches, 0));
    const auto levels = makeFlakeAtlasLevels(flakes, atlas);
    ASSERT_EQ(levels.size(), 6);
    for (int i = 0; i < 5; ++i) {
        const auto& level = *levels[i];
        EXPECT_EQ(level.extents(), (base::ImageExtents{128u >> i, 128u >> i, 1, 1}));
        // Takes coordinates of the finest level and scales them down. Patch 5, with value 6, is in
        // the second column of the second row and so starts at (32, 16).
        const auto at = [&](uint64_t x, uint64_t y) { return *level.pixel(x >> i, y >> i); };
        EXPECT_EQ(at(0, 0), 1) << i;
        EXPECT_EQ(at(96, 15), 4) << i;
        EXPECT_EQ(at(32, 16), 6) << i;
        EXPECT_EQ(at(64, 16), 0) << i << ": the blank cell";
    }
    // Patches of 16 rows shrink to 8, 4, 2 and 1, which makes five levels. The sixth would have 16
    // >> 5 = 0 rows.
    EXPECT_EQ(*levels[5]->pixel(0, 0), 0) << "no patch has rows left";
}

TEST(FlakeAtlas, HasRoomForEveryLevelInOneTexture)
{
    const FlakeBtf flakes = makeFlakes(32, 16, 6);
    const FlakeAtlas atlas = layoutFlakePatchAtlas(flakes, selectFlakePatches(flakes.patches, 0));
    const PackedFlakeAtlas packed = makePackedFlakeAtlas(flakes, atlas);
    // The finest level takes the upper 128 rows. The others stand side by side below it, with
    // widths of 64 + 32 + 16 + 8 + 4 = 124 texels, and the highest of them adds 64 rows.
    EXPECT_EQ(packed.texture->extents(), (base::ImageExtents{128, 192, 1, 1}));
    EXPECT_EQ(packed.offsets, (std::vector<float>{0, 0, /**/ 0, 128, /**/ 64, 128, /**/ 96, 128, /**/ 112,
                                                  128, /**/ 120, 128}));
    // The rest of the texture is black, so that nothing lies in the way.
    std::vector<float> expected(packed.texture->numValues());
    const auto levels = makeFlakeAtlasLevels(flakes, atlas);
    for (size_t i = 0; i < levels.size(); ++i)
        for (uint64_t y = 0; y < levels[i]->height(); ++y)
            for (uint64_t x = 0; x < levels[i]->width(); ++x) {
                const auto left = static_cast<uint64_t>(packed.offsets[2 * i]);
                const auto top = static_cast<uint64_t>(packed.offsets[2 * i + 1]);
                expected[(top + y) * 128 + left + x] = *levels[i]->pixel(x, y);
            }
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), packed.texture->data()));
}

TEST(FlakeAtlas, RoundsMeansAfterEachAddition)
{
    FlakeBtf flakes = makeFlakes(2, 4, 1);
    // Beside 2048, halves count even numbers only: 0.25 * 8192 + 0.25 * 4 is 2049, which becomes 2048, and so
    // on. Added up at once they would be 2051, which becomes 2052.
    const float values[] = {8192, 4, 4, 4, /**/ 4, 4, 4, 8192};
    std::copy(std::begin(values), std::end(values), flakes.patches.data());
    const auto levels = makeFlakeAtlasLevels(flakes, layoutFlakePatchAtlas(flakes, {0}));
    // Halves between 2048 and 4096 are 2 apart, and ties go to the even mantissa: 2049 falls back
    // to 2048 with each addition, but 2051 goes up to 2052. The order of the texels therefore
    // changes the mean.
    EXPECT_EQ(*levels[1]->pixel(0, 0), 2048);
    EXPECT_EQ(*levels[1]->pixel(0, 1), 2052); // 3 + 2048 = 2051
}

TEST(FlakeAtlas, LeavesOutPatchesWithLittleContrast)
{
    FlakeBtf flakes = makeFlakes(2, 1, 4);
    // The deviation of two values is half their difference.
    const float values[] = {1, 1.5f, /**/ 1, 3, /**/ 1, 1, /**/ 2, 4};
    std::copy(std::begin(values), std::end(values), flakes.patches.data());
    // Patches have one channel, so index 1 reaches the next texel. Patch 3 becomes {2, 8}.
    flakes.patches.pixel(0, 0, 3)[1] = 8;
    // The deviations are 0.25, 1, 0 and 3. A patch that just reaches the threshold stays, and the
    // one with the highest contrast comes first, so patch 3 gets cell 0 and patch 1 gets cell 1.
    const std::vector<uint32_t> selected = selectFlakePatches(flakes.patches, 1);
    EXPECT_EQ(selected, (std::vector<uint32_t>{3, 1}));

    // Two surfaces of two tiles, and one that shows nothing.
    flakes.synthTilesX = 2;
    flakes.synthTilesY = 1;
    flakes.synthMap = {0, 1, 3, 2};
    // Entries are positions in synthMap where the tiles of a surface begin. The first surface
    // shows patches 0 and 1, hence cells 2 and 1, because patch 0 was left out; the last one shows
    // patches 3 and 2, hence cells 0 and 2.
    flakes.synthEntries = {0, FlakeBtf::kNoTiles, 2};
    const auto map = makeSynthMapTexture(flakes, layoutFlakePatchAtlas(flakes, selected));
    const int columns[3][2] = {{2, 1}, {2, 2}, {0, 2}}; // cell 2 is blank
    for (int x = 0; x < 3; ++x)
        for (int y = 0; y < 2; ++y) {
            EXPECT_EQ(map.pixel(x, y)[0], columns[x][y]) << x << ", " << y;
            EXPECT_EQ(map.pixel(x, y)[1], 0);
        }
}

} // namespace
} // namespace zel::decode
