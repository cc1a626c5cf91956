/*
 * Checks the resampling of spectra to other wavelengths, the making of wavelength grids and the
 * weights for sums over a spectrum. Resampling follows a natural cubic spline, with a Gaussian
 * filter first when the target is coarser than the source, and gives zero outside the range of two
 * or more samples. Unusable wavelengths yield an empty result instead of an exception, so callers
 * have to check for emptiness.
 */
#include "color/spectral_resampling.h"

#include <cmath>

#include <gtest/gtest.h>

namespace zel::color {
namespace {

using Floats = std::vector<float>;
const float kNan = std::nanf("");

Floats resampled(const Floats& wavelengths, const Floats& values, const Floats& grid)
{
    return makeSpectrumOnGrid({wavelengths, values}, grid).values;
}

void expectNear(const Floats& actual, const Floats& expected, float tolerance, const char* name)
{
    ASSERT_EQ(actual.size(), expected.size()) << name;
    for (size_t i = 0; i < actual.size(); ++i)
        EXPECT_NEAR(actual[i], expected[i], tolerance) << name << ", value " << i;
}

TEST(SpectralResampling, FollowsTheNaturalCubicSpline)
{
    // Through (0, 0), (1, 1) and (2, 0) the second derivative at 1 is -3, so 1/2 + 3/16 lies halfway.
    const struct
    {
        const char* name;
        // Results follow the order of the grid, repeats included, while the source may come in any
        // order. The ends of the range count as inside: 0 and 2 give their samples, -0.1 and 2.1
        // give zero. A single sample has no range and holds everywhere.
        Floats wavelengths, values, grid, expected;
    } cases[] = {
        {"between samples", {0, 1, 2}, {0, 1, 0}, {0.5f, 1.5f}, {0.6875f, 0.6875f}},
        {"outside the range", {0, 1, 2}, {3, 1, 4}, {-0.1f, 0, 2, 2.1f}, {0, 3, 4, 0}},
        {"source out of order", {1, 2, 0}, {1, 0, 0}, {0.5f, 1.5f}, {0.6875f, 0.6875f}},
        {"targets out of order and repeated",
         {0, 1, 2},
         {0, 1, 0},
         {1.5f, 1, 1.5f, 0.5f},
         {0.6875f, 1, 0.6875f, 0.6875f}},
        {"a single sample is constant", {550}, {0.3f}, {400, 550, 700}, {0.3f, 0.3f, 0.3f}},
        {"two samples are a line", {400, 500}, {1, 2}, {425, 475}, {1.25f, 1.75f}},
    };
    for (const auto& c : cases)
        expectNear(resampled(c.wavelengths, c.values, c.grid), c.expected, 1e-6f, c.name);
}

TEST(SpectralResampling, FiltersBeforeACoarserTarget)
{
    // From steps of 5 nm to 10 nm the Gaussian's sigma is 2/3 of a sample, cut at 4 samples.
    const auto weight = [](float distance) { return std::exp(-1.125f * distance * distance); };
    const float sum = 1 + 2 * (weight(1) + weight(2) + weight(3) + weight(4));
    const Floats source = makeWavelengthGrid(380, 780, 5);
    Floats impulse(source.size());
    impulse[24] = 1; // 500 nm
    // Entries 7 to 13 are 470 to 530 nm. Targets lie two samples apart, so 490 sees the impulse at
    // distance 2 and 480 at distance 4, while 470, at distance 6, is past the cut. The odd
    // distances count in the sum alone.
    const Floats filtered = resampled(source, impulse, makeWavelengthGrid(400, 700, 10));
    expectNear({filtered.begin() + 7, filtered.begin() + 14},
               {0, weight(4) / sum, weight(2) / sum, 1 / sum, weight(2) / sum, weight(4) / sum, 0}, 1e-6f,
               "impulse");

    // At 380 and 780 half of the filter finds no samples, and the result must not darken there.
    const Floats constant(source.size(), 0.5f);
    expectNear(resampled(source, constant, {380, 580, 780}), {0.5f, 0.5f, 0.5f}, 1e-6f, "up to the ends");
}

TEST(SpectralResampling, DropsSpectraWithoutUsableWavelengths)
{
    const struct
    {
        const char* name;
        Floats wavelengths, grid;
    } cases[] = {
        {"source repeated", {400, 500, 400}, {450}},      {"source not a number", {400, kNan, 500}, {450}},
        {"source infinite", {400, INFINITY, 500}, {450}}, {"no target", {400, 450, 500}, {}},
        {"target not a number", {400, 450, 500}, {kNan}},
    };
    // An unusable list of wavelengths empties the whole result, and all three ways in agree on it.
    for (const auto& c : cases) {
        EXPECT_TRUE(resampled(c.wavelengths, {1, 2, 3}, c.grid).empty()) << c.name;
        EXPECT_TRUE(makeSpectrumArrayOnGrid({c.wavelengths, FloatMatrix::Ones(2, 3)}, c.grid).empty())
            << c.name;
        EXPECT_FALSE(SpectralResampler(c.wavelengths, c.grid).isValid()) << c.name;
    }
}

TEST(SpectralResampling, ResamplesTensOfThousandsOfWavelengths)
{
    const Floats source = makeWavelengthGrid(300, 1100, 800.0f / 65535);
    ASSERT_EQ(source.size(), 65536u);
    // A full matrix from source to target would hold 65536 * 32768 = 2^31 floats, or 8 GiB. The
    // targets keep 1 nm from the ends, where a lopsided filter could bend the line.
    const Floats target = makeWavelengthGrid(301, 1099, 798.0f / 32767);
    expectNear(resampled(source, source, target), target, 1e-3f, "a line stays a line");
}

TEST(WavelengthGrid, IsEvenWithBothEnds)
{
    EXPECT_EQ(makeWavelengthGrid(400, 430, 10), (Floats{400, 410, 420, 430}));
    EXPECT_EQ(makeWavelengthGrid(400, 401, 10), (Floats{400, 401}));
    // The last of these asks for about 1e30 values, which is refused before any are made.
    for (const auto& [start, end, step] :
         {std::array{500.0f, 500.0f, 1.0f}, {500, 400, 1}, {400, kNan, 1}, {400, 500, 0}, {0, 1e30f, 1}})
        EXPECT_TRUE(makeWavelengthGrid(start, end, step).empty()) << start << " " << end << " " << step;
}

TEST(WavelengthGrid, OfTwoSets)
{
    const auto grid = makeWavelengthGrid;
    const struct
    {
        const char* name;
        // The result spans the overlap at the finer of the two steps: 400 to 700 by 10 and 500 to
        // 800 by 20 meet in 500 to 700 by 10. A set inside the other and at least as fine is kept,
        // merely sorted. A forced step gives way to a finer one, and sets that share a single end
        // have no overlap.
        Floats first, second;
        std::optional<float> forcedStep;
        Floats expected;
    } cases[] = {
        {"first inside, as fine", grid(400, 700, 10), grid(380, 780, 10), {}, grid(400, 700, 10)},
        {"second inside, finer", grid(380, 780, 10), grid(400, 700, 5), {}, grid(400, 700, 5)},
        {"inside, but coarser", grid(400, 700, 10), grid(380, 780, 5), {}, grid(400, 700, 5)},
        {"overlap", grid(400, 700, 10), grid(500, 800, 20), {}, grid(500, 700, 10)},
        {"out of order", {500, 400, 450}, grid(380, 780, 50), {}, {400, 450, 500}},
        {"one wavelength", {550}, grid(380, 780, 5), {}, {550}},
        {"forced", grid(400, 700, 10), grid(380, 780, 5), 1.0f, grid(400, 700, 1)},
        {"forced, but one is finer", grid(400, 700, 10), grid(380, 780, 0.5f), 1.0f, grid(400, 700, 0.5f)},
        {"apart", grid(400, 500, 10), grid(600, 700, 10), {}, {}},
        {"touching", grid(400, 500, 10), grid(500, 700, 10), {}, {}},
        {"repeated wavelength", {400, 400, 500}, grid(380, 780, 5), {}, {}},
        {"none", {}, grid(380, 780, 5), {}, {}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(makeCommonWavelengthGrid(c.first, c.second, c.forcedStep), c.expected) << c.name;
}

TEST(SpectralWeighting, GivesEndsTheFullDistanceToTheirNeighbour)
{
    const FloatMatrix curves{{1, 1, 1}, {1, 2, 3}};
    // A middle wavelength gets half the distance between its neighbours, here (430 - 400) / 2 =
    // 15, and the ends get 10 and 20. The weights multiply the curves, one column per curve, as in
    // 20 * 3 = 60.
    EXPECT_EQ(makeSpectralWeightingMatrix({{400, 410, 430}, curves}, false),
              (FloatMatrix{{10, 10}, {15, 30}, {20, 60}}));
    EXPECT_EQ(makeSpectralWeightingMatrix({{430, 400, 410}, curves}, false),
              (FloatMatrix{{20, 20}, {10, 20}, {15, 45}}));
    // With the flag set, the weights 10, 15 and 20 all become 15, which is their mean.
    EXPECT_EQ(makeSpectralWeightingMatrix({{400, 410, 430}, curves}, true),
              (FloatMatrix{{15, 15}, {15, 30}, {15, 45}}));
    EXPECT_EQ(makeSpectralWeightingMatrix({{550}, FloatMatrix{{2}}}, true), (FloatMatrix{{2}}));
}

} // namespace
} // namespace zel::color
