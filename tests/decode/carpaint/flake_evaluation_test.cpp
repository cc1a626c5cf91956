/*
 * Evaluates measured flakes of a car paint and checks three steps of evalFlakeBtf on small made-up
 * data: finding the texel in a tiled surface, blending measured view angles, and choosing the
 * light relative to the view. makeFlakes gives each patch its own colour channel, so the channel
 * that lights up tells which patch was used. The first test replaces these patches with texels
 * that hold their own position.
 */
#include "decode/carpaint/flake_evaluation.h"

#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include "brdf/vector3.h"

namespace zel::decode::carpaint {
namespace {

constexpr Vector3 kUp{0, 0, 1};

/// A direction with that azimuth, both in degrees.
Vector3 tilted(float theta, float phi = 0)
{
    const float t = theta * brdf::kPi / 180, p = phi * brdf::kPi / 180;
    return {std::sin(t) * std::cos(p), std::sin(t) * std::sin(p), std::cos(t)};
}

/// One tile of a patch that is red, green or blue: the channel that the map names.
FlakeBtf makeFlakes(const std::vector<float>& viewAngles, const std::vector<Vector3>& lights,
                    const std::vector<int32_t>& map)
{
    FlakeBtf flakes;
    for (const float angle : viewAngles) {
        flakes.views.push_back(tilted(angle));
        flakes.viewPolarAngles.push_back(angle * brdf::kPi / 180);
    }
    flakes.lights = lights;
    HemisphereLerpLUT table{.resolution = 256};
    for (const Vector3& light : lights)
        table.samples.push_back(projectToUnitDisk(light));
    flakes.lightLut = buildSharedHemisphereLerpLUT(std::move(table), nullptr);
    flakes.patches = {1, 1, 3, 3};
    // Patch i gets 1 in channel i: with three channels per texel that is index 3 * i + i.
    for (int i = 0; i < 3; ++i)
        flakes.patches.data()[4 * i] = 1.0f;
    flakes.synthTilesX = flakes.synthTilesY = 1;
    flakes.synthMap = map;
    // An entry is the position in synthMap where the tiles of one view and light begin. With one
    // tile each that is i itself, and a negative number in the map means no flakes.
    for (size_t i = 0; i < map.size(); ++i)
        flakes.synthEntries.push_back(map[i] < 0 ? FlakeBtf::kNoTiles : i);
    return flakes;
}

TEST(FirstCarPaintFlakes, HideThatPatchesComeAgain)
{
    // 3 x 2 tiles of 4 x 2 texels. Values say where they are: patch, row and column are their decimals.
    FlakeBtf flakes = makeFlakes({0}, {kUp}, {0, 1, 2, 3, 4, 5});
    // One view and one light need a single entry, which covers all six tiles.
    flakes.synthEntries = {0};
    flakes.synthTilesX = 3;
    flakes.synthTilesY = 2;
    flakes.patches = {4, 2, 6, 3};
    for (int i = 0; i < 48; ++i)
        flakes.patches.data()[3 * i] = static_cast<float>(100 * (i / 8) + 10 * (i / 4 % 2) + i % 4);
    const struct
    {
        const char* name;
        int x, y;
        float expected;
    } cases[] = {
        {"rows and columns swapped, then upside down", 3, 1, 1},
        {"as it is", 5, 0, 101},
        {"upside down", 10, 1, 202},
        {"swapped and upside down, in the second row", 1, 3, 303},
        {"upside down there", 5, 2, 411},
        {"as it is there", 11, 3, 513},
        {"left of the surface it begins anew", -7, 0, 101},
        {"and below it", 5, 4, 101},
    };
    const auto at = [&](float u, float v) { return evalFlakeBtf(flakes, kUp, kUp, u, v, 1)[0]; };
    // x and y are texels of a surface of 12 by 4. At x = 10, y = 1 lies column 2, row 1 of the
    // third tile; upside down that is row 0 of patch 2, so 202. The surface repeats, so x = -7
    // reads the same as -7 + 12 = 5.
    for (const auto& [name, x, y, expected] : cases) {
        const float u = (static_cast<float>(x) + 0.5f) / 12, v = (static_cast<float>(y) + 0.5f) / 4;
        flakes.spatialScale = 1;
        EXPECT_NEAR(at(u, v), expected, 1e-3f) << name;
        flakes.spatialScale = 4;
        EXPECT_NEAR(at(u / 4, v / 4), expected, 1e-3f) << name;
    }
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // NaN fails this comparison too, so the result must be a number.
    for (const float strange : {1e30f, kInfinity, -kInfinity, std::nanf("")})
        EXPECT_GE(at(strange, strange), 0) << strange;
    evalFlakeBtf(flakes, {kInfinity, 1, 1}, {1, std::nanf(""), 1}, 0, 0, 1);
}

TEST(FirstCarPaintFlakes, BlendMeasuredViews)
{
    // The formula rises from 0 at the neighbouring angle to 1 at the measured one; past the last
    // angle the horizon is the neighbour. The weights aren't normalised: halfway they add up to
    // about 1.516.
    const struct
    {
        const char* name;
        std::vector<float> measured;
        float view;
        std::array<float, 2> weights;
    } cases[] = {
        // 1 - ((exp(-1/8) - exp(-1/2)) / (1 - exp(-1/2)))^4
        {"halfway between two", {0, 60}, 30, {0.7580f, 0.7580f}},
        {"at the second", {0, 60}, 60, {0, 1}},
        {"halfway from the last to the horizon", {0, 60}, 75, {0, 0.7580f}},
        {"steeper than the first", {30, 60}, 0, {1, 0}},
    };
    for (const auto& [name, measured, view, weights] : cases) {
        const FlakeBtf flakes = makeFlakes(measured, {kUp}, {0, 1});
        const auto color = evalFlakeBtf(flakes, kUp, tilted(view), 0, 0, 1);
        EXPECT_NEAR(color[0], weights[0], 1e-3f) << name;
        EXPECT_NEAR(color[1], weights[1], 1e-3f) << name;
    }
}

TEST(FirstCarPaintFlakes, TakeTheLightAsTheViewSeesIt)
{
    // Red are the lights on the view's side, green those to the left of it, blue those across.
    const std::vector<Vector3> lights = {kUp, tilted(45, 0), tilted(45, 90), tilted(45, 180),
                                         tilted(45, 270)};
    // Five numbers per view, in the order of the lights. A light at azimuth 290 seen from 200 lies
    // 90 degrees to the left, hence the third number, 1, which is green.
    FlakeBtf flakes = makeFlakes({0, 15}, lights, {-1, 0, 1, 2, -1, /**/ -1, 0, 1, 2, -1});
    const struct
    {
        const char* name;
        Vector3 light, view;
        float ior, roughScale;
        int channel; ///< none when negative
    } cases[] = {
        {"on the view's side", tilted(45, 200), tilted(15, 200), 1, 1, 0},
        {"to the left", tilted(45, 290), tilted(15, 200), 1, 1, 1},
        {"to the right, where there are no flakes", tilted(45, 110), tilted(15, 200), 1, 1, -1},
        {"any azimuth, seen along the normal", tilted(45, 110), kUp, 1, 1, 0},
        // The half vector leans by 30 degrees, and by 15 when it was measured.
        {"measured between other directions", tilted(60, 70), kUp, 1, 2, 2},
        {"which never left the coat", tilted(80), tilted(80, 10), 1.5f, 0.5f, -1},
    };
    // Where roughScale is 2, light and view lie 30 degrees to each side of the half vector. Its
    // tilt of 30 becomes 15, which puts the light at 15 + 30 = 45 and the view at 15 - 30 = -15,
    // on opposite sides of the normal: blue.
    for (const auto& [name, light, view, ior, roughScale, channel] : cases) {
        flakes.roughScale = roughScale;
        const auto color = evalFlakeBtf(flakes, light, view, 0, 0, ior);
        // A negative channel matches no k, so all three must be near 0.
        for (int k = 0; k < 3; ++k)
            EXPECT_NEAR(color[k], k == channel ? 1 : 0, 0.03f) << name << ", channel " << k;
    }
}

} // namespace
} // namespace zel::decode::carpaint
