/*
 * Checks the textures through which shaders look up three directions and their weights for each
 * cell of a hemisphere table. Floats hold the indices first and the weights after them, as layers
 * or as further rows; bytes need two parts for the indices. Numbers that the chosen format can't
 * hold must raise an exception.
 */
#include "decode/texture/lookup_index_texture.h"

#include <gtest/gtest.h>

namespace zel::decode {
namespace {

/// Two by two cells, of which the last one has a record.
HemisphereLerpLUT makeTable(int32_t index)
{
    return {.rows = {{0, 0, 0}, {1, 1, 0}},
            .records = {{{1, 2, index}, {0.5f, 0.25f, 0.125f}}},
            .resolution = 2,
            .samples = std::vector<DiskPoint>(4)};
}

TEST(LookupIndexTexture, HasIndicesAndThenWeights)
{
    for (const bool isArray : {false, true}) {
        const auto texture =
            makeLookupIndexTexture(makeTable(3), {.hasPositions = isArray, .isArray = isArray}).at(0);
        EXPECT_EQ(texture->extents(),
                  isArray ? (base::ImageExtents{2, 2, 2, 3}) : (base::ImageExtents{2, 4, 1, 3}));
        const auto* indices = texture->pixel(1, 1);
        const auto* weights = isArray ? texture->pixel(1, 1, 1) : texture->pixel(1, 3);
        for (int i = 0; i < 3; ++i) {
            // Positions are texel centers among the 4 samples: index 1 becomes 1.5 / 4 = 0.375.
            EXPECT_EQ(indices[i], isArray ? (static_cast<float>(i) + 1.5f) / 4 : static_cast<float>(i + 1));
            EXPECT_EQ(weights[i], 0.5f / static_cast<float>(1 << i));
            // Steps back by three channels to the texel on the left, whose cell has no record.
            EXPECT_EQ(weights[i - 3], 0) << "outside the runs";
        }
    }
}

TEST(LookupIndexTexture, IsSharedByDecodersThatHaveEqualOnes)
{
    const auto first = makeLookupIndexTexture(makeTable(3), {});
    // Compares pointers to the levels, so equal texels in a second texture would not be enough.
    EXPECT_EQ(makeLookupIndexTexture(makeTable(3), {}), first);
    EXPECT_NE(makeLookupIndexTexture(makeTable(0), {}), first);
}

TEST(LookupIndexTexture, BlendsTheOnlyDirectionWithItself)
{
    // Without samples and records the cells refer to direction 0 three times, with a third of the
    // weight each.
    const auto texture = makeLookupIndexTexture({.resolution = 2}, {}).at(0);
    EXPECT_EQ(texture->pixel(1, 1)[2], 0);
    EXPECT_NEAR(texture->pixel(0, 2)[1], 1 / 3.0f, 1e-3f);
}

TEST(LookupIndexTexture, CountsAsFarAsFloats)
{
    try {
        // 2^24 + 1 is the first whole number that a float can't hold; it would turn into its
        // neighbor 2^24.
        makeLookupIndexTexture(makeTable(16777217), {});
        FAIL();
    } catch (const std::runtime_error& failure) {
        EXPECT_STREQ(failure.what(), "Conversion from direction index to Scalar failed: 16777217 <> 16777216 "
                                     "(16777216.000000)");
    }
}

TEST(LookupIndexTexture, SplitsNumbersIntoBytes)
{
    // Halves would make 4096 of it.
    const auto texture = makeByteLookupIndexTexture(makeTable(0x1001)).at(0);
    EXPECT_EQ(texture->extents(), (base::ImageExtents{2, 6, 1, 3}));
    // The rows hold the low bytes, the high bytes and the weights. 0x1001 splits into 0x01 and
    // 0x10, and 127.5, 63.75 and 31.875 are rounded down.
    const int rows[][3] = {
        {1, 2, 0x01}, {0, 0, 0x10}, {127, 63, 31}}; // a half, a quarter and an eighth of 255
    for (int part = 0; part < 3; ++part)
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(texture->pixel(1, 2 * part + 1)[i], rows[part][i]) << part << ", " << i;
            EXPECT_EQ(texture->pixel(0, 2 * part + 1)[i], 0) << "outside the runs";
        }
    // One more than two bytes can hold.
    EXPECT_THROW(makeByteLookupIndexTexture(makeTable(0x10000)), std::runtime_error);
}

} // namespace
} // namespace zel::decode
