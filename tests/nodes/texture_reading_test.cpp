/*
 * Checks that stored arrays of any axis order become textures with rows, columns, slices and
 * channels in fixed places. Most data are filled with their own positions, so a misplaced value
 * shows where it came from. The tests go from single arrays over data that must be refused to
 * whole mip maps, whose levels take the layout from their parent.
 */
#include "nodes/texture_reading.h"

#include <numeric>

#include <gtest/gtest.h>

#include "nodes/resource_nodes.h"
#include "nodes/texture_layout.h"
#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using base::ImageExtents;
using test::Extents;
using test::OpenedFile;
using test::ZelFileBuilder;
using Strings = std::vector<std::string>;

// Each value is its index in storage. The start value of type hsize_t keeps the product in that
// type. The arrays here have at most 120 values, which a float holds exactly.
std::vector<float> countUp(const Extents& extents)
{
    std::vector<float> values(std::accumulate(extents.begin(), extents.end(), hsize_t{1}, std::multiplies()));
    std::iota(values.begin(), values.end(), 0.0f);
    return values;
}

TEST(TextureReading, StoredAxesComeInAnyOrder)
{
    // Extents are listed with the slowest axis first, sizes as width, height, depth and channels.
    // Flattening turns slices into channels, so 5 slices of 4 channels give depth 1 and 20
    // channels. The layout is what the file states, the meaning is how it must be understood; they
    // differ where the names are not usable, as with "U" twice or three names for four axes.
    const struct
    {
        const char* name;
        Extents extents;
        Strings layout;
        std::string meaning; ///< of each stored axis: row, column, slice or channel
        bool flatten;
        ImageExtents size;
    } cases[] = {
        {"channels alone", {4}, {}, "c", false, {1, 1, 1, 4}},
        {"rows and columns", {2, 3}, {}, "yx", false, {3, 2, 1, 1}},
        {"no names", {2, 3, 4}, {}, "yxc", false, {3, 2, 1, 4}},
        {"columns first", {2, 3, 4}, {"U", "V", "R,G,B,Alpha"}, "xyc", false, {2, 3, 1, 4}},
        {"planes", {4, 2, 3}, {"R,G,B,Alpha", "V", "U"}, "cyx", false, {3, 2, 1, 4}},
        {"slices without names", {5, 2, 3, 4}, {}, "zyxc", false, {3, 2, 5, 4}},
        {"slices without names, flattened", {5, 2, 3, 4}, {}, "zyxc", true, {3, 2, 1, 20}},
        {"angles first", {5, 2, 3, 4}, {"Angles", "V", "U", "Params"}, "zyxc", false, {3, 2, 5, 4}},
        {"angles in each texel", {2, 3, 5, 4}, {"V", "U", "Angles", "Params"}, "yxzc", false, {3, 2, 5, 4}},
        {"angles in each texel, flattened",
         {2, 3, 5, 4},
         {"V", "U", "Angles", "Params"},
         "yxzc",
         true,
         {3, 2, 1, 20}},
        {"everything moved", {3, 5, 4, 2}, {"U", "Angles", "Params", "V"}, "xzcy", false, {3, 2, 5, 4}},
        {"a single slice, flattened", {1, 2, 3, 4}, {}, "zyxc", true, {3, 2, 1, 4}},
        // Names that can't be true count as none.
        {"columns twice", {2, 3, 4}, {"U", "U", "V"}, "yxc", false, {3, 2, 1, 4}},
        {"a name missing", {5, 2, 3, 4}, {"U", "V", "Params"}, "zyxc", false, {3, 2, 5, 4}},
        // Other data than pictures are taken as they lie.
        {"neither rows nor columns",
         {2, 3, 5, 4},
         {"ThetaH", "ThetaD", "PhiD", "R,G,B"},
         "yxzc",
         false,
         {3, 2, 5, 4}},
    };
    ZelFileBuilder builder;
    for (const auto& [name, extents, layout, meaning, flatten, size] : cases) {
        const auto resource = builder.group(name, "Data").set("Data", countUp(extents), extents);
        // The cases without names get no layout in the file at all.
        if (!layout.empty())
            resource.list("Layout", layout);
    }
    OpenedFile file(builder);
    for (const auto& [name, extents, layout, meaning, flatten, size] : cases) {
        SCOPED_TRACE(name);
        const auto& resource = file.get(name);
        const auto texture = readTexture(resource, 0, flatten);
        ASSERT_TRUE(texture);
        // Must hold before the loops below, which index the texture by the expected size.
        ASSERT_EQ(texture->extents(), size);
        // The extents asked for on their own have to agree with those of the texture that is read.
        EXPECT_EQ(getTextureExtents(resource, 0, flatten), size);
        EXPECT_EQ(getWidthPixel(resource), static_cast<int32_t>(size.width));
        EXPECT_EQ(getHeightPixel(resource), static_cast<int32_t>(size.height));

        // Each stored value is its own position. Flattened, slices follow each other within a texel.
        const uint64_t channelsOfSlice =
            flatten && meaning.find('z') != meaning.npos ? extents[meaning.find('c')] : size.channels;
        uint64_t numMisplaced = 0;
        for (uint64_t z = 0; z < size.depth; ++z)
            for (uint64_t y = 0; y < size.height; ++y)
                for (uint64_t x = 0; x < size.width; ++x)
                    for (uint64_t c = 0; c < size.channels; ++c) {
                        // Builds the index in storage axis by axis, the last axis running fastest.
                        // For "everything moved" with extents {3, 5, 4, 2}, x = 1, z = 2, c = 3
                        // and y = 1 give ((1 * 5 + 2) * 4 + 3) * 2 + 1 = 63.
                        uint64_t position = 0;
                        for (size_t axis = 0; axis < extents.size(); ++axis) {
                            const uint64_t coordinate = meaning[axis] == 'x'   ? x
                                                        : meaning[axis] == 'y' ? y
                                                        : meaning[axis] == 'z' ? z + c / channelsOfSlice
                                                                               : c % channelsOfSlice;
                            position = position * extents[axis] + coordinate;
                        }
                        // Counted rather than checked one by one, so that a wrong order gives one
                        // failure for each case instead of one for each value.
                        numMisplaced += texture->pixel(x, y, z)[c] != static_cast<float>(position);
                    }
        EXPECT_EQ(numMisplaced, 0);
    }
}

TEST(TextureReading, WhatCannotBeATextureIsRefused)
{
    ZelFileBuilder builder;
    const Extents five{2, 3, 2, 2, 4};
    builder.group("five axes", "Data").set("Data", countUp(five), five);
    // An extent of 0 leaves no values, though the array has three axes like a valid picture.
    builder.group("no columns", "Data").set("Data", std::vector<float>(), {2, 0, 3});
    builder.group("no data", "Data");
    builder.group("text", "Data").set("Data", "text");
    builder.group("uniform", "Uniform").set("Data", {1.0f, 2.0f});
    builder.group("collection/0", "Data").set("Data", 1.0f);
    OpenedFile file(builder);

    // Five axes are too many to keep apart, but flattened all axes after rows and columns become
    // channels: 2 * 2 * 4 = 16.
    EXPECT_FALSE(readTexture(file.get("five axes"), 0, false));
    const auto flattened = readTexture(file.get("five axes"), 0, true);
    ASSERT_TRUE(flattened);
    EXPECT_EQ(flattened->extents(), (ImageExtents{3, 2, 1, 16}));

    for (const char* name : {"no columns", "no data", "text", "uniform"})
        for (const bool flatten : {false, true})
            EXPECT_FALSE(readTexture(file.get(name), 0, flatten)) << name;
    EXPECT_FALSE(readTexture(file.get("five axes"), 1, true)) << "data have one level";

    // One value short of the 3 * 2 * 16 = 96 needed. The call must refuse before it writes
    // anything, so the memory still holds -1 throughout.
    std::vector<float> values(95, -1.0f);
    EXPECT_FALSE(readTexture(file.get("five axes"), 0, true, values)) << "too little memory";
    EXPECT_EQ(values, std::vector<float>(95, -1.0f));
}

TEST(TextureReading, LevelsShareTheLayoutOfTheirMipMap)
{
    ZelFileBuilder builder;
    // The layout stands at the mip map, and the levels have none of their own.
    const auto mipMap = builder.group("mips", "MipMap").list("Layout", {"U", "V", "Height"});
    mipMap.group("0", "Data").set("Data", countUp({4, 2, 1}), {4, 2, 1});
    // Stored as half floats, but read as float like the other level.
    mipMap.group("1", "Data").set("Data", std::vector{Imath::half(0.5f), Imath::half(-2.0f)}, {2, 1, 1});
    // The levels start at "1"; without a level "0" the whole mip map is refused.
    builder.group("broken", "MipMap").group("1", "Data").set("Data", {1.0f, 2.0f}, {1, 2});
    builder.group("none", "MipMap");
    const auto list = builder.group("list", "ResourceEnumeration");
    list.group("0", "Data").set("Data", countUp({1, 2, 1}), {1, 2, 1});
    list.group("1", "TrichromaticColor").set("Values", {1.0f, 2.0f, 3.0f});
    builder.group("uniform", "Uniform").set("Data", {1.0f, 2.0f, 3.0f, 4.0f});
    OpenedFile file(builder);

    const auto levels = readMipLevels(file.get("mips"), true);
    ASSERT_TRUE(levels);
    ASSERT_EQ(levels->size(), 2);
    // Columns come first in the file, so the value at column u and row v is 2 * u + v. The first
    // row is therefore 0, 2, 4, 6 and the second 1, 3, 5, 7.
    EXPECT_EQ((*levels)[0].extents(), (ImageExtents{4, 2, 1, 1}));
    EXPECT_EQ(std::vector((*levels)[0].data(), (*levels)[0].dataEnd()),
              (std::vector<float>{0, 2, 4, 6, 1, 3, 5, 7}));
    // The layout of the parent makes {2, 1, 1} two columns; read as rows first it would be 1 wide
    // and 2 high.
    EXPECT_EQ((*levels)[1].extents(), (ImageExtents{2, 1, 1, 1}));
    EXPECT_EQ(std::vector((*levels)[1].data(), (*levels)[1].dataEnd()), (std::vector<float>{0.5f, -2.0f}));
    EXPECT_FALSE(readTexture(file.get("mips"), 2, true));
    EXPECT_FALSE(readTexture(file.get("mips"), -1, true));

    EXPECT_FALSE(readMipLevels(file.get("broken"), true));
    // A mip map without levels is no failure: the result is there, but empty.
    EXPECT_EQ(readMipLevels(file.get("none"), true)->size(), 0);
    const auto members = readMipLevels(file.get("list"), true);
    ASSERT_TRUE(members);
    // The members of a list are read like levels, though they need not be of one kind: the colour
    // becomes a single texel with three channels.
    EXPECT_EQ((*members)[0].extents(), (ImageExtents{2, 1, 1, 1}));
    EXPECT_EQ((*members)[1].extents(), (ImageExtents{1, 1, 1, 3}));
    // A uniform resource counts as one level of one texel, with its values as the channels.
    const auto texel = readMipLevels(file.get("uniform"), false);
    ASSERT_TRUE(texel);
    EXPECT_EQ(texel->at(0).extents(), (ImageExtents{1, 1, 1, 4}));
}

} // namespace
} // namespace zel::nodes
