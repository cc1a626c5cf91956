/*
 * Checks how flake patches are looked up by position and angle. Texel values encode patch, row and
 * column, so a result tells which texel was hit or which ones were blended. The tests go from the
 * layout of the tiles over the blend of neighbouring angles to the shifts between incidences that
 * share patches.
 */
#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include "decode/carpaint2/flake_evaluation.h"

namespace zel::decode::carpaint2 {
namespace {

constexpr float kBin = 3.14159265f / 8; ///< a quarter of 90 degrees

/// Patches of 4 x 2 texels, whose values say where they are: patch, row and column are their decimals.
CarPaintFlakeData makeFlakes(uint64_t numThetaI = 4)
{
    CarPaintFlakeData flakes;
    flakes.numThetaF = 4;
    flakes.numThetaI = numThetaI;
    flakes.patches = {4, 2, 3, 1};
    // The last texel, i = 23, is 213: patch 2, row 1, column 3.
    for (int i = 0; i < 24; ++i)
        flakes.patches.data()[i] = static_cast<float>(100 * (i / 8) + 10 * (i / 4 % 2) + i % 4);
    // Row 0 has patches for its first two flake angles, row 1 for its first only. The last of the
    // rowStarts is the table's length.
    flakes.table = {0, 1, /**/ 2};
    flakes.rowStarts = {0, 2, 3};
    return flakes;
}

float evaluate(const CarPaintFlakeData& flakes, float thetaF, float thetaI, float u, float v)
{
    // No texel has this value, so a result that was added to it or never written would differ from
    // the expected one.
    float color = -1;
    evalFlakeBtf(flakes, {.thetaF = thetaF, .thetaI = thetaI, .transmitted = 1}, u, v, &color, 1u);
    return color;
}

TEST(CarPaintFlakes, HideThatOnePatchCoversTheSurface)
{
    const CarPaintFlakeData flakes = makeFlakes();
    const struct
    {
        const char* name;
        float u, v, expected;
    } cases[] = {
        {"mirrored upside down", 0.1f, 0.25f, 10},
        {"the third tile after it, too", 3.1f, 0.25f, 10},
        {"mirrored from left to right", 1.1f, 0.25f, 3},
        {"counted from 0 in both directions", -1.1f, 0.25f, 0},
        {"the next row of tiles, moved by half of one", 0.1f, -0.25f, 12},
        {"and the one after the first", 0.1f, 1.25f, 2},
        {"too far for a fraction", 1e30f, -1e30f, 0},
    };
    // Of four columns, 0.1 hits column 0, or column 3 when mirrored. Moved by half a tile, (0.1 +
    // 0.5) * 4 = 2.4 hits column 2.
    for (const auto& [name, u, v, expected] : cases)
        EXPECT_EQ(evaluate(flakes, 0, 0, u, v), expected) << name;

    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // The values of patch 0 end at 13, and a NaN would fail the comparison.
    for (const float strange : {kInfinity, -kInfinity, std::nanf("")})
        EXPECT_LT(evaluate(flakes, 0, 0, strange, strange), 20) << strange;
}

TEST(CarPaintFlakes, BlendThePatchesOfFourPairsOfAngles)
{
    const CarPaintFlakeData flakes = makeFlakes();
    const struct
    {
        const char* name;
        // A missing patch counts as black. For both, row 0 gives 25 and row 1 gives 0.75 * 200 =
        // 150, half of each.
        float thetaF, thetaI, expected;
    } cases[] = {
        {"a quarter to the next flake angle", 0.25f, 0, 25},
        {"half to the next incidence", 0, 0.5f, 100},
        {"both", 0.25f, 0.5f, (25 + 0.75f * 200) / 2},
        {"the last flake angle fades away", 1.25f, 0, 75},
        {"the last incidence too", 0, 1.25f, 150},
        {"nothing between the last patches and the horizon", 2.5f, 0, 0},
        {"90 degrees begin anew", 4, 0, 0},
        {"with the blend that belongs to the angle", 4.25f, 0, 25},
    };
    // In the first texel.
    for (const auto& [name, thetaF, thetaI, expected] : cases)
        EXPECT_NEAR(evaluate(flakes, thetaF * kBin, thetaI * kBin, 0.5f, 0), expected, 1e-3f) << name;
}

TEST(CarPaintFlakes, MoveWhereIncidencesShareTheirPatches)
{
    // Two rows for four incidences: the first row serves 0 and 1, moved by (0.2337, 0.8823) and by
    // (0.4845, 0.0794).
    const CarPaintFlakeData flakes = makeFlakes(2);
    // Counted from the tile's first corner, 0.2337 * 4 = 0.93 is column 0 and 0.8823 * 2 = 1.76 is
    // row 1.
    EXPECT_NEAR(evaluate(flakes, 0, 0, 0.5f, 0), 10, 1e-3f);
    // 0.4845 * 4 = 1.94 is column 1, 0.0794 * 2 = 0.16 row 0.
    EXPECT_NEAR(evaluate(flakes, 0, kBin, 0.5f, 0), 1, 1e-3f);
    // The second row serves 2, moved by (0.6744, 0.0815).
    EXPECT_NEAR(evaluate(flakes, 0, 2 * kBin, 0.5f, 0), 202, 1e-3f);
}

} // namespace
} // namespace zel::decode::carpaint2
