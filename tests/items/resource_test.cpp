/*
 * Checks how a resource hands out its texels: as whole textures, as single samples and as windows
 * of a surface. Textures are built in memory from planes, each a list of levels given as width,
 * height, channels and values. Results are compared as flat lists in which channels run fastest,
 * then columns, then rows; kRefused stands for a texture that didn't come. Merging planes and
 * taking textures can change the resource itself, so a test that needs the earlier values reads
 * them first.
 */
#include "items/resource.h"

#include <cmath>

#include <gtest/gtest.h>

#include "items/made_resource.h"
#include "support/captured_log.h"

namespace zel::items {
namespace {

using base::ImageExtents;
using base::TextureChannel;
using base::TextureOrigin;

TEST(Resource, LoadsATextureAsItIsWanted)
{
    // The coarser level is the mean of the finer one, (1 + 2 + 3 + 4) / 4 = 2.5, so the case
    // "halved" holds whether the level is picked or computed.
    const auto square = makeTexture({{{2, 2, 1, {1, 2, 3, 4}}, {1, 1, 1, {2.5f}}}}, {10, 10});
    const auto planes = makeTexture({{{2, 1, 2, {1, 2, 3, 4}}}, {{2, 1, 1, {5, 6}}}});
    const auto angles = makeTexture({{{2, 1, 1, {0, 6}}}}, {10, 10}, TextureChannel::AnisoRotation);
    const auto row = makeTexture({{{2, 1, 1, {1, 2}}}}, {10, 10});
    // A negative or infinite size counts as none, so a wanted size in millimetres neither repeats
    // nor crops this texture.
    const auto unsized = makeTexture({{{2, 1, 1, {1, 2}}}}, {-10, INFINITY});
    const struct
    {
        const char* name;
        // Refers to one of the textures above, which have to outlive the table.
        const Resource& resource;
        // The size says how much of the surface is wanted, the extents how finely it is drawn. The
        // square is 10 mm wide: 20 mm in 4 texels give 1 2 1 2 for the first row, and 5 mm in 1
        // texel give its left column, 1 and 3. With 20 by 20 mm in the stored 2 by 2 texels, each
        // texel covers a whole repeat and becomes 2.5. At 1e300 mm no integer holds the number of
        // repeats, and the means of the rows, 1.5 and 3.5, must still come out.
        TextureRequest request;
        // Angles keep a stored value: 0 and 6 shrink to 6, not to 3, which would be a direction
        // that isn't there. Channels of several planes are interleaved per texel, so 1 2 and 5
        // make the first texel, 3 4 and 6 the second.
        Floats values;
    } cases[] = {
        {"as stored", *square, {}, {1, 2, 3, 4}},
        {"the coarser level", *square, {.level = 1}, {2.5f}},
        {"no such level", *square, {.level = 2, .extents = ImageExtents{1, 1, 1, 1}}, kRefused},
        {"from the other corner", *square, {.origin = TextureOrigin::BottomLeft}, {3, 4, 1, 2}},
        {"halved", *square, {.extents = ImageExtents{1, 1, 1, 1}}, {2.5f}},
        {"no texels", *square, {.extents = ImageExtents{0, 1, 1, 1}}, kRefused},
        {"one channel for three",
         *square,
         {.level = 1, .extents = ImageExtents{2, 1, 1, 3}},
         {2.5f, 2.5f, 2.5f, 2.5f, 2.5f, 2.5f}},
        {"repeated",
         *square,
         {.extents = ImageExtents{4, 2, 1, 1}, .sizeMM = SizeMM{20, 10}},
         {1, 2, 1, 2, 3, 4, 3, 4}},
        {"repeated from the other corner",
         *square,
         {.origin = TextureOrigin::BottomLeft, .extents = ImageExtents{2, 3, 1, 1}, .sizeMM = SizeMM{10, 15}},
         {3, 4, 1, 2, 3, 4}},
        {"repeated, then as small as before", *square, {.sizeMM = SizeMM{20, 20}}, {2.5f, 2.5f, 2.5f, 2.5f}},
        {"repeated for ever", *square, {.sizeMM = SizeMM{1e300, 10}}, {1.5f, 1.5f, 3.5f, 3.5f}},
        {"a single row for ever",
         *row,
         {.extents = ImageExtents{1, 1, 1, 1}, .sizeMM = SizeMM{10, 1e300}},
         {1.5f}},
        {"cropped", *square, {.extents = ImageExtents{1, 2, 1, 1}, .sizeMM = SizeMM{5, 10}}, {1, 3}},
        {"a size that is none", *unsized, {.sizeMM = SizeMM{20, 10}}, {1, 2}},
        {"angles don't mix when they shrink", *angles, {.extents = ImageExtents{1, 1, 1, 1}}, {6}},
        {"nor when they grow", *angles, {.extents = ImageExtents{4, 1, 1, 1}}, {0, 0, 6, 6}},
        {"planes as channels", *planes, {}, {1, 2, 5, 3, 4, 6}},
        {"too few channels", *planes, {.extents = ImageExtents{2, 1, 1, 2}}, kRefused},
    };
    for (const auto& test : cases)
        EXPECT_EQ(valuesOf(test.resource.loadTexture(test.request)), test.values) << test.name;
    // Compares addresses, since a copy would have equal values, too.
    EXPECT_EQ(square->loadTexture({}).get(), &square->planes[0].levels->front()) << "nothing is copied";
}

TEST(Resource, ConvertsColorsWhileItTurnsRowsAround)
{
    const auto red = makeTexture({{{1, 2, 3, {1, 0, 0, 0, 0, 0}}}}, {10, 10}, TextureChannel::Color,
                                 color::defaultSrgbColorSpec());
    // Red lies above black, so from the bottom black comes first and the luminance of red moves
    // from index 1 to 3 + 1 = 4.
    const Floats xyz = valuesOf(
        red->loadTexture({.origin = TextureOrigin::BottomLeft, .colorSpec = color::defaultXyzColorSpec()}));
    ASSERT_EQ(xyz.size(), 6u);
    EXPECT_EQ(xyz[1], 0.0f);
    EXPECT_NEAR(xyz[4], 0.256225f, 1e-5f); // the luminance of the red primary under an equal-energy white
    // Naming the specification that the texels already have must leave them exact, hence no
    // tolerance.
    const Floats same = valuesOf(red->loadTexture({.colorSpec = color::defaultSrgbColorSpec()}));
    EXPECT_EQ(same, (Floats{1, 0, 0, 0, 0, 0}));
}

TEST(Resource, SpectraGrowAsTheirColorsDo)
{
    const auto spec = color::makeSpectralColorSpec(Floats{450, 500, 550, 600}, "spectral");
    // Two texels of four wavelengths each; after the conversion a texel has three values, and the
    // extents wanted below count those three, not the stored four.
    const auto spectra =
        makeTexture({{{2, 1, 4, {1, 0, 0, 0.5f, 0, 0.25f, 1, 0}}}}, {10, 10}, TextureChannel::Color, spec);
    const Floats small = valuesOf(spectra->loadTexture({.colorSpec = color::defaultXyzColorSpec()}));
    const Floats large = valuesOf(spectra->loadTexture(
        {.extents = ImageExtents{4, 1, 1, 3}, .colorSpec = color::defaultXyzColorSpec()}));
    ASSERT_EQ(large.size(), 12u);
    for (int c = 0; c < 3; ++c) {
        // The first of four texels is 0.75 of the first color and 0.25 of the second, which fits
        // the position 0.5 * 2 / 4 = 0.25. The last one, at 3.5 * 2 / 4 = 1.75, is the second
        // color alone: growing doesn't wrap around to the first.
        EXPECT_NEAR(large[c], 0.75f * small[c] + 0.25f * small[3 + c], 1e-6f) << c;
        EXPECT_NEAR(large[9 + c], small[3 + c], 1e-6f) << c;
    }
}

TEST(Resource, TexelsThatNobodyElseHoldsAreChangedInPlace)
{
    const struct
    {
        const char* name;
        // With three rows the middle one has no partner to change places with, yet it has to be
        // converted like the others, and only once. With two rows each has a partner.
        uint64_t height;
        color::ColorSpecPointer target;
        base::TextureOrigin origin;
    } cases[] = {
        {"nothing changes", 3, nullptr, {}},
        {"reversed", 3, nullptr, TextureOrigin::BottomLeft},
        {"converted", 3, color::defaultXyzColorSpec(), {}},
        {"converted and reversed, odd", 3, color::defaultXyzColorSpec(), TextureOrigin::BottomLeft},
        {"converted and reversed, even", 2, color::defaultXyzColorSpec(), TextureOrigin::BottomLeft},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Floats values(2 * test.height * 3);
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = static_cast<float>(i);
        ResourcePointer resource =
            makeTexture({{{2, test.height, 3, values}, {1, 1, 3, {0, 0, 0}}}}, {10, 10},
                        TextureChannel::Color, color::defaultSrgbColorSpec());
        const TextureRequest request{.origin = test.origin, .colorSpec = test.target};
        // Loading leaves the resource as it is, so this serves as the yardstick for the calls of
        // takeTexture below.
        const Floats expected = valuesOf(resource->loadTexture(request));

        // A copied resource shares its levels with the first one, so there are two things to hold:
        // the resource and the levels. Each of the next two calls leaves one of them held
        // elsewhere, and the values must survive.
        auto copy = std::make_shared<Resource>(*resource);
        EXPECT_EQ(valuesOf(takeTexture(copy, request)), expected);
        EXPECT_EQ(valuesOf(copy->loadTexture({})), values) << "the resource is still held";
        EXPECT_EQ(valuesOf(takeTexture(std::make_shared<Resource>(*copy), request)), expected);
        EXPECT_EQ(valuesOf(copy->loadTexture({})), values) << "its levels are still held";

        // Noted before the resource is moved away, to tell afterwards whether its memory was used
        // again.
        const float* const texels = resource->planes.front().levels->front().data();
        // Without this the copy would still hold the levels, and they couldn't be changed in
        // place.
        copy.reset();
        const TexturePointer taken = takeTexture(std::move(resource), request);
        EXPECT_EQ(taken->data(), texels);
        EXPECT_EQ(valuesOf(taken), expected);
    }
}

TEST(Resource, PlanesAcrossEachOtherAreNotMerged)
{
    // Each plane is just 256 KiB, but a common grid would be 65536 * 65536 = 2^32 texels of two
    // channels, 32 GiB as floats. Both ways to merge have to refuse before they ask for that
    // memory.
    const uint64_t length = 65536;
    const auto crossed =
        makeTexture({{{length, 1, 1, Floats(length)}}, {{1, length, 1, Floats(length)}}}, {10, 10});
    EXPECT_FALSE(crossed->loadTexture({}));
    EXPECT_FALSE(crossed->mergePlanes());
}

TEST(Resource, ColorsWithoutAFittingSpecificationPassAndThoseWithoutARouteFail)
{
    const auto spectral = [](const Floats& wavelengths) {
        return color::makeSpectralColorSpec(wavelengths, "spectral");
    };
    const std::string warning = " channels) has a non-matching color spec (";
    constexpr float kRedLuminance = 0.256225f;
    const struct
    {
        const char* name;
        Floats texel;
        color::ColorSpecPointer spec;
        // Where the texel passes unconverted this is simply its second value, such as 0 for {1, 0,
        // 0}.
        float second; ///< the luminance where the texel is converted
        std::vector<std::string> log;
    } cases[] = {
        {"no specification", {1, 0, 0}, nullptr, 0, {}},
        {"four channels with three named",
         {1, 2, 0, 0},
         color::defaultSrgbColorSpec(),
         2,
         {"warning: Resource (4" + warning + "3 channels)"}},
        {"three channels with one named",
         {1, 0, 0},
         spectral({500}),
         kRedLuminance,
         {"warning: Resource (3" + warning + "1 channels), assuming sRGB,E instead"}},
        {"three times the same wavelength", {1, 0, 0}, spectral({500, 500, 500}), kRefused[0], {}},
    };
    for (const auto& test : cases) {
        // Starts before the texture is made. Color is read twice below, once as a texture and once
        // as a sample, and both together may warn no more often than the table says.
        test::CapturedLog log;
        const auto color =
            makeTexture({{{1, 1, test.texel.size(), test.texel}}}, {}, TextureChannel::Color, test.spec);
        const auto target = color::defaultXyzColorSpec();
        const TexturePointer texture = color->loadTexture({.colorSpec = target});
        Floats sample(test.texel.size());
        const bool isSampled = color->sampleColorAt(sample, {}, {}, target);
        EXPECT_NEAR(texture ? texture->data()[1] : kRefused[0], test.second, 1e-5f) << test.name;
        EXPECT_NEAR(isSampled ? sample[1] : kRefused[0], test.second, 1e-5f) << test.name;
        EXPECT_EQ(log.take(), test.log) << test.name;
    }
}

TEST(Resource, SamplesWrapAroundAndRepeatASingleChannel)
{
    const auto row = makeTexture({{{4, 1, 1, {1, 2, 3, 4}}}});
    const struct
    {
        double u;
        bool bilinear;
        // The first case is 0.3 * 4 = 1.2, thus texel 1 with the value 2; -0.3 wraps to 0.7 and
        // gives texel 2. Bilinear samples count from texel centers: 0.375 is the center of texel
        // 1, and 0 lies halfway between the last and the first, (4 + 1) / 2 = 2.5. NaN and
        // infinity act like 0.
        float value;
    } cases[] = {{0.3, false, 2},   {1.3, false, 2}, {-0.3, false, 3},      {0.375, true, 2},
                 {0.0, true, 2.5f}, {NAN, false, 1}, {INFINITY, true, 2.5f}};
    for (const auto& [u, bilinear, value] : cases) {
        std::array<float, 3> values;
        EXPECT_TRUE(row->sampleAt(values, {u, 0.5, 7}, {}, bilinear)) << u;
        EXPECT_EQ(values[0], value) << u;
        EXPECT_EQ(values[2], value) << u;
    }
    const auto column = makeTexture({{{1, 4, 1, {1, 2, 3, 4}}}});
    float value = 0;
    // Seen from the bottom, 0.1 falls into the last stored row.
    EXPECT_TRUE(column->sampleAt({&value, 1}, {0, 0.1}, TextureOrigin::BottomLeft, false));
    EXPECT_EQ(value, 4);
    const auto pair = makeTexture({{{1, 1, 2, {1, 2}}}});
    std::array<float, 3> values;
    EXPECT_FALSE(pair->sampleAt(values, {}, {}, false)) << "two channels aren't three";
}

TEST(Resource, FilteredSamplesTakeTheLevelThatFitsTheStep)
{
    const std::vector<MadeLevel> levels = {{4, 1, 1, {0, 0, 8, 8}}, {2, 1, 1, {0, 8}}, {1, 1, 1, {4}}};
    const auto step = makeTexture({levels});
    const auto angles = makeTexture({levels}, {}, TextureChannel::AnisoRotation);
    const struct
    {
        double stepTexels;
        // At a step of 2 * sqrt(2) texels the level is log2 = 1.5, halfway between 0 in the second
        // level and 4 in the third, so values give 2. Angles aren't blended between levels and
        // give 0. Tiny steps and NaN take the finest level, huge ones the coarsest.
        float value, angle;
    } cases[] = {{0.01, 0, 0}, {2, 0, 0}, {2 * std::sqrt(2), 2, 0}, {4, 4, 4}, {1e9, 4, 4}, {NAN, 0, 0}};
    for (const auto& [stepTexels, value, angle] : cases) {
        float sample = -1;
        EXPECT_TRUE(step->sampleFiltered({&sample, 1}, {0.25, 0.5}, {stepTexels / 4, 0}, {}, {}));
        EXPECT_NEAR(sample, value, 1e-6f) << stepTexels;
        EXPECT_TRUE(angles->sampleFiltered({&sample, 1}, {0.25, 0.5}, {stepTexels / 4, 0}, {}, {}));
        EXPECT_EQ(sample, angle) << stepTexels;
    }
}

TEST(Resource, DrawsAWindowOfTheSurface)
{
    const std::vector<std::vector<MadeLevel>> planes = {{{2, 1, 1, {1, 3}}}};
    const struct
    {
        const char* name;
        SizeMM texture;
        double offsetMM;
        // A window texel is 20 / 4 = 5 mm wide, just like a texel of the sized texture, so an
        // offset of 5 mm shifts the row by one. Stretched over the window, the first texel lies a
        // quarter texel before the center of the 1 and mixes with the 3 that wraps around: 0.75 *
        // 1 + 0.25 * 3 = 1.5.
        Floats values;
    } cases[] = {
        {"twice the texture", {10, 10}, 0, {1, 3, 1, 3}},
        {"a texel further", {10, 10}, 5, {3, 1, 3, 1}},
        {"without a size it spans the window", {}, 0, {1.5f, 1.5f, 2.5f, 2.5f}},
    };
    for (const auto& [name, size, offset, values] : cases) {
        base::Texture<float> window;
        ASSERT_TRUE(makeTexture(planes, size)->renderToTexture(window, {}, {4, 1}, {20, 10}, {offset, 0}));
        EXPECT_EQ(valuesOf(window), values) << name;
    }
}

TEST(Resource, MergedPlanesGiveTheSameTextures)
{
    // The 7 is not the mean of 1 and 2, so it shows that a stored level is kept. The second plane
    // has no such level and gets (3 + 5) / 2 = 4 and (4 + 8) / 2 = 6.
    const auto resource = makeTexture({{{2, 1, 1, {1, 2}}, {1, 1, 1, {7}}}, {{2, 1, 2, {3, 4, 5, 8}}}});
    const Floats fine = valuesOf(resource->loadTexture({}));
    ASSERT_TRUE(resource->mergePlanes());
    EXPECT_EQ(resource->planes.size(), 1u);
    EXPECT_EQ(valuesOf(resource->loadTexture({})), fine);
    EXPECT_EQ(valuesOf(resource->loadTexture({.level = 1})), (Floats{7, 4, 6}))
        << "the mean of the other plane";
}

TEST(Resource, MergingDrawsSmallerPlanesAsTheyRepeat)
{
    // The smaller plane is drawn at the centers of the larger one's texels and wraps: the first
    // gets 0.75 * 0 + 0.25 * 1 = 0.25, the last 0.75 * 1 + 0.25 * 0 = 0.75. Clamped edges would
    // give 0 and 1.
    const auto resource = makeTexture({{{4, 1, 1, {1, 2, 3, 4}}}, {{2, 1, 1, {0, 1}}}}, {10, 10});
    ASSERT_TRUE(resource->mergePlanes());
    EXPECT_EQ(valuesOf(resource->loadTexture({})), (Floats{1, 0.25f, 2, 0.25f, 3, 0.75f, 4, 0.75f}));
}

} // namespace
} // namespace zel::items
