/*
 * Exercises the image container: when a new size clears it, which sizes it refuses and in what
 * state a failure leaves it, then conversion to float, copying of channels and flipping. makeImage
 * and valuesOf translate between images and flat lists, in which the channels of a pixel are
 * neighbours, so most expectations are plain lists.
 */
#include "base/image.h"

#include <algorithm>
#include <new>
#include <numeric>
#include <stdexcept>
#include <vector>

#include <gtest/gtest.h>

namespace zel::base {
namespace {

// All four extents are zero, which is what an image without values reports.
const ImageExtents kNothing{};

// The list must hold as many values as the extents multiply to; nothing here checks that.
template <class T>
Image<T> makeImage(const ImageExtents& extents, const std::vector<T>& values)
{
    Image<T> image;
    image.setSizeAndCopy(extents, values.data());
    return image;
}

template <class T>
std::vector<T> valuesOf(const Image<T>& image)
{
    return {image.data(), image.dataEnd()};
}

template <class T>
class ImageOf : public testing::Test
{
};
using ValueTypes = testing::Types<float, half, unsigned char, int>;
TYPED_TEST_SUITE(ImageOf, ValueTypes);

TYPED_TEST(ImageOf, IsClearedByAChangeOfExtentsOnly)
{
    // Small enough to come from a block that was just given back with other contents.
    Image<TypeParam> image(3, 2, 2, 3);
    std::fill(image.data(), image.dataEnd(), TypeParam(7));
    // The same extents again: the 36 values (3 * 2 * 2 * 3) have to survive.
    image.setSize(3, 2, 2, 3);
    EXPECT_EQ(std::count(image.data(), image.dataEnd(), TypeParam(7)), 36);
    // Still 36 values, but in another shape, and that alone must clear them.
    image.setSize(2, 3, 2, 3);
    EXPECT_EQ(std::count(image.data(), image.dataEnd(), TypeParam(0)), 36);
    // One extent of zero makes the others zero too.
    image.setSize(0, 5, 1, 3);
    EXPECT_EQ(image.extents(), kNothing);
    EXPECT_TRUE(image.isEmpty());
}

TEST(Image, RefusesOnlyExtentsThatAllExceedTheirLimitsOrOverflow)
{
    // One extent may be very large as long as the others are small; a refusal takes all four
    // together or a product that overflows.
    EXPECT_EQ(Image<float>(100000, 1, 1, 1).numValues(), 100000);
    EXPECT_EQ(Image<unsigned char>(65537, 1, 1, 1025).numValues(), 65537 * 1025);

    Image<float> image(2, 1, 1, 1);
    // In the last two the product wraps to 0, and a factor of 3 leaves it there, so a check of the
    // final product alone would take them for empty images.
    const ImageExtents refused[] = {
        {65537, 65537, 65537, 1025},
        {uint64_t(1) << 32, uint64_t(1) << 32, 1, 1}, // the product is 0 in 64 bits
        {uint64_t(1) << 32, uint64_t(1) << 32, 1, 3},
    };
    for (const ImageExtents& extents : refused) {
        EXPECT_THROW(image.setSize(extents), std::runtime_error) << extents.width << " x " << extents.height;
        // A refused size leaves the image as it was, unlike the failed allocation in the next
        // test.
        EXPECT_EQ(image.numValues(), 2);
        EXPECT_FALSE(image.isEmpty());
    }
}

TEST(Image, IsEmptyAfterAFailedAllocationSoThatARetryFailsToo)
{
    Image<float> image(2, 1, 1, 1);
    // Equal extents make setSize keep what is there. Had the first failure left the new extents
    // behind, the second attempt would find nothing to change and succeed without memory.
    for (int attempt = 0; attempt < 2; ++attempt) {
        // The number of values fits 64 bits, the number of bytes does not.
        EXPECT_THROW(image.setSize(uint64_t(1) << 62, 1, 1, 3), std::bad_alloc);
        EXPECT_TRUE(image.isEmpty());
        EXPECT_EQ(image.extents(), kNothing);
    }
}

TEST(Image, ConvertsToFloatPlainlyOrNormalized)
{
    const auto bytes = makeImage<unsigned char>({3, 1, 1, 1}, {0, 51, 255});
    EXPECT_EQ(valuesOf(bytes.toFloatImage(0)), (std::vector{0.0f, 51.0f, 255.0f}));
    EXPECT_EQ(valuesOf(bytes.toFloatImage(1)), (std::vector{0.0f, 0.2f, 1.0f}));
    // Only 1 asks for normalized values (51 / 255 = 0.2); 0 and 2 both convert plainly.
    EXPECT_EQ(valuesOf(bytes.toFloatImage(2)), (std::vector{0.0f, 51.0f, 255.0f}));

    // The smallest int is written as a difference because 2147483648 does not fit an int.
    // Normalized it must give -1 exactly, just as its neighbour does.
    const auto integers = makeImage<int>({2, 2, 1, 1}, {-2147483647 - 1, 0, 2147483647, -2147483647});
    EXPECT_EQ(valuesOf(integers.toFloatImage(1)), (std::vector{-1.0f, 0.0f, 1.0f, -1.0f}));
    // A float has 24 significant bits, so 2147483647 rounds up to 2147483648.
    EXPECT_EQ(valuesOf(integers.toFloatImage(0)),
              (std::vector{-2147483648.0f, 0.0f, 2147483648.0f, -2147483648.0f}));

    const auto halves = makeImage<half>({1, 2, 1, 1}, {half(0.5f), half(-65504.0f)});
    EXPECT_EQ(valuesOf(halves.toFloatImage(1)), (std::vector{0.5f, -65504.0f}));
    EXPECT_EQ(halves.toFloatImage(1).extents(), halves.extents());
}

TEST(Image, CopiesRunsOfChannelsFromPixelToPixel)
{
    const auto source = makeImage<int>({2, 1, 1, 3}, {10, 11, 12, 20, 21, 22});
    Image<int> destination(1, 2, 1, 4);
    // Two channels, from channel 1 of the source to channel 2 of the destination. Pixels are
    // matched by their order, so 2 x 1 may go to 1 x 2.
    copyImageChannels(destination, 2, 1, 2, source);
    EXPECT_EQ(valuesOf(destination), (std::vector{0, 0, 11, 12, 0, 0, 21, 22}));

    // 3 + 2 exceeds the 4 channels of the destination; in the next call 2 + 2 exceeds the 3 of the
    // source.
    EXPECT_THROW(copyImageChannels(destination, 3, 1, 2, source), std::invalid_argument);
    EXPECT_THROW(copyImageChannels(destination, 0, 2, 2, source), std::invalid_argument);
    // Three pixels cannot be filled from two. An empty destination is accepted, even though it has
    // no channel 0.
    Image<int> larger(3, 1, 1, 4);
    EXPECT_THROW(copyImageChannels(larger, 0, 0, 1, source), std::invalid_argument);
    Image<int> empty;
    EXPECT_NO_THROW(copyImageChannels(empty, 0, 0, 1, source));
}

TEST(Image, FlipsTheRowsOfEachSlice)
{
    // Odd heights have a middle row that stays in place, even ones have none.
    for (const uint64_t height : {1, 2, 3, 4}) {
        Image<float> image(2, height, 2, 3);
        // Each value occurs once, so a row from the wrong place or slice is noticed. A row has 2 *
        // 3 = 6 values.
        std::iota(image.data(), image.dataEnd(), 0.0f);
        const Image<float> original = image;
        flipImageVertically(image);
        for (uint64_t slice = 0; slice < 2; ++slice)
            for (uint64_t y = 0; y < height; ++y)
                EXPECT_TRUE(std::equal(image.pixel(0, y, slice), image.pixel(0, y, slice) + 6,
                                       original.pixel(0, height - 1 - y, slice)))
                    << "height " << height << ", slice " << slice << ", row " << y;
    }
}

} // namespace
} // namespace zel::base
