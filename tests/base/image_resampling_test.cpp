/*
 * Checks area averaging, bilinear sampling, and the resizing that draws on both. Sources and
 * expected results are written as one number per pixel, and makeImage spreads that number over the
 * channels by multiplying it. expectPixels builds the expected image in the same way, with the
 * channel count of the result, so one table of numbers serves for images of 1, 2, 3, 4 and 7
 * channels.
 */
#include "base/image_resampling.h"

#include <cmath>
#include <limits>
#include <vector>

#include <gtest/gtest.h>

namespace zel::base {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

/// Channel c of each pixel is the pixel's value times c + 1.
Image<float> makeImage(uint64_t width, uint64_t height, const std::vector<float>& pixels,
                       uint64_t channels = 1)
{
    // The number of slices follows from the number of pixels: 8 pixels of 2 x 2 make 2 slices.
    // Width and height must not be 0, as they divide here.
    Image<float> image(width, height, pixels.size() / (width * height), channels);
    // The channels of a pixel lie next to each other: with 3 channels a pixel of 5 is stored as 5,
    // 10, 15.
    for (uint64_t i = 0; i < image.numValues(); ++i)
        image.data()[i] = pixels[i / channels] * static_cast<float>(i % channels + 1);
    return image;
}

void expectPixels(const Image<float>& image, uint64_t width, uint64_t height,
                  const std::vector<float>& pixels)
{
    const Image<float> expected = makeImage(width, height, pixels, image.channels());
    // Equal extents are asserted before the loop, which reads both images by the number of values
    // of the first.
    ASSERT_EQ(image.extents(), expected.extents());
    for (uint64_t i = 0; i < image.numValues(); ++i) {
        const float actual = image.data()[i];
        const float wanted = expected.data()[i];
        // A NaN must be met by a NaN. Where a number is wanted, a NaN fails as well, since its
        // comparison with the tolerance is false.
        EXPECT_TRUE(std::isnan(wanted) ? std::isnan(actual) : std::abs(actual - wanted) < 1e-5f)
            << "value " << i << " is " << actual << " instead of " << wanted;
    }
}

// Channel counts with loops of their own, and two without.
constexpr uint64_t kChannelCounts[] = {1, 2, 3, 4, 7};

// One line of texels and what it becomes. Each case runs along a row and along a column, so both
// directions have to agree.
struct Axis
{
    const char* name;
    std::vector<float> source;
    uint64_t region; // as large as the source unless stated
    std::vector<float> expected;
};

TEST(ImageResampling, AveragesTheCoveredArea)
{
    // Four texels on three pixels give 4/3 texels to each: the first is (3 + 6 / 3) / (4/3) =
    // 3.75. A region larger than the source goes on from its start: {1, 2, 6} over 4 is read as 1,
    // 2, 6, 1, which gives 1.5 and 3.5. Likewise {1, 5} over 5 adds up to 13, and 13 / 5 = 2.6. An
    // empty region gives zeros instead of a division by zero.
    const Axis cases[] = {
        {"halves", {1, 3, 5, 11}, 4, {2, 8}},
        {"texels split by 1 : 1/3 and 2/3 : 2/3", {3, 6, 9, 12}, 4, {3.75f, 7.5f, 11.25f}},
        {"enlarged, the middle one half of each", {2, 4}, 2, {2, 3, 4}},
        {"NaN stays where it is", {kNan, 1, 2, 3}, 4, {kNan, 2.5f}},
        {"a region that repeats the source", {1, 2, 6}, 4, {1.5f, 3.5f}},
        {"a region of two periods and a half", {1, 5}, 5, {2.6f}},
        {"a region within the source", {1, 2, 6}, 2, {1, 2}},
        {"an empty region", {1, 2}, 0, {0, 0, 0}},
    };
    for (const auto& [name, source, region, expected] : cases)
        for (const uint64_t channels : kChannelCounts) {
            SCOPED_TRACE(testing::Message() << name << ", " << channels << " channels");
            Image<float> result;
            resampleImageAreaAverage(makeImage(source.size(), 1, source, channels), expected.size(), 1,
                                     result, region, 1);
            expectPixels(result, expected.size(), 1, expected);
            // The result still has the shape of the row here, so this call also has to give it new
            // extents.
            resampleImageAreaAverage(makeImage(1, source.size(), source, channels), 1, expected.size(),
                                     result, 1, region);
            expectPixels(result, 1, expected.size(), expected);
        }
}

TEST(ImageResampling, AveragesEachSliceInBothDirections)
{
    // The corner pixel covers 4/3 x 4/3 texels, with the weights 1, 1/3, 1/3 and 1/9.
    Image<float> result;
    // Without a region the whole source is covered. The corner pixel comes to 35, the sum of the
    // weighted texels divided by the covered area of 16/9.
    resampleImageAreaAverage(makeImage(4, 4, {16, 32, 0, 0, 64, 128, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}), 3, 3,
                             result);
    EXPECT_NEAR(*result.pixel(0, 0), (16 + 32 / 3.0 + 64 / 3.0 + 128 / 9.0) / (16 / 9.0), 1e-5);

    // Two slices of 2 x 2 shrink to one pixel each; their means of 2.5 and 25 show that no slice
    // leaks into the other.
    resampleImageAreaAverage(makeImage(2, 2, {1, 2, 3, 4, 10, 20, 30, 40}), 1, 1, result);
    expectPixels(result, 1, 1, {2.5f, 25.0f});
}

TEST(ImageResampling, KeepsAConstantAtEverySize)
{
    // The weights of a pixel have to add up to the area it covers. At a width of 4094 a pixel
    // covers 4095/4094 texels, so the texel borders drift slowly through the pixels, and rounding
    // errors that pile up would show.
    const Image<float> white = makeImage(4095, 1, std::vector<float>(4095, 1.0f));
    for (const uint64_t width : {1, 7, 1000, 2047, 4094}) {
        Image<float> result;
        resampleImageAreaAverage(white, width, 1, result);
        for (uint64_t x = 0; x < width; ++x)
            ASSERT_NEAR(*result.pixel(x, 0), 1.0f, 1e-6f) << "pixel " << x << " of " << width;
    }
}

TEST(ImageResampling, SamplesBetweenTexelsAndBeyondTheEdges)
{
    // Texel i lies at position i: 1.25 gives 10 + 0.25 * (20 - 10) = 12.5. With wrapping, 3.25
    // lies between the last texel and the first, 40 - 0.25 * 40 = 30, and -13.75 is the same as
    // 2.25, which gives 25. -1e-30 is the delicate one: adding 4 rounds to exactly 4 in a float,
    // which has to lead to the first texel and not past the end.
    const struct
    {
        float position;
        float clamped;
        float wrapped;
    } cases[] = {
        {0, 0, 0},          {1.25f, 12.5f, 12.5f}, {3, 40, 40},     {3.25f, 40, 30},
        {4, 40, 0},         {-0.5f, 0, 20},        {-1e-30f, 0, 0}, {9.5f, 40, 15},
        {-13.75f, 0, 25},   {4e9f, 40, 0}, // beyond 32 bits, and a multiple of 4 as the next two are
        {kInfinity, 40, 0}, {-kInfinity, 0, 0},    {kNan, 0, 0},
    };
    const Image<float> columns = makeImage(4, 1, {0, 10, 20, 40});
    const Image<float> rows = makeImage(1, 4, {0, 10, 20, 40});
    for (const auto& [position, clamped, wrapped] : cases)
        for (const bool wrap : {false, true}) {
            // No case expects -1, so an output that was not written is noticed.
            float alongX = -1;
            float alongY = -1;
            sampleImageBilinear(columns, position, 0, &alongX, wrap, false);
            sampleImageBilinear(rows, 0, position, &alongY, false, wrap);
            EXPECT_FLOAT_EQ(alongX, wrap ? wrapped : clamped) << "x = " << position << ", wrap " << wrap;
            EXPECT_FLOAT_EQ(alongY, wrap ? wrapped : clamped) << "y = " << position << ", wrap " << wrap;
        }
}

TEST(ImageResampling, SamplesTheAskedChannelsOfASlice)
{
    for (const uint64_t channels : kChannelCounts)
        for (uint64_t limit = 0; limit <= channels + 1; ++limit) {
            // Slice 0 holds zeros only, so reading the wrong slice would give 0 instead of 56 (3 +
            // 2 + 27 + 24).
            const Image<float> image = makeImage(2, 2, {0, 0, 0, 0, 16, 32, 48, 128}, channels);
            // One value more than there are channels, to catch a write past the last channel when
            // the limit exceeds their number.
            std::vector<float> output(channels + 1, -1.0f);
            sampleImageBilinear(image, 0.25f, 0.75f, output.data(), true, false, limit, 1);
            // 3/16 of 16, 1/16 of 32, 9/16 of 48 and 3/16 of 128
            for (uint64_t k = 0; k < output.size(); ++k)
                EXPECT_EQ(output[k],
                          k < std::min(channels, limit) ? 56.0f * static_cast<float>(k + 1) : -1.0f)
                    << "channel " << k << " of " << channels << " with limit " << limit;
        }

    float output = 5;
    // An image without pixels leaves the output as it was.
    sampleImageBilinear(Image<float>(), 0, 0, &output, true, true);
    EXPECT_EQ(output, 5);
}

TEST(ImageResampling, ResizesByTheWayTheSizesChange)
{
    const std::vector<float> pair = {4, 8};
    // Reading at 0.25 gives 4 + 0.25 * 4 = 5, and positions beyond the last texel stay at 8. Where
    // one axis shrinks and the other grows, the shrinking one is averaged first: {0, 2, 4, 8}
    // becomes {1, 6}. That is then read at 0.5 and 1.5 along the same axis, hence 3.5 and 6 rather
    // than 1 and 6.
    const struct
    {
        const char* name;
        Image<float> source;
        uint64_t width, height;
        std::vector<float> expected;
    } cases[] = {
        {"the same size, with every slice", makeImage(2, 1, {1, 2, 3, 4}), 2, 1, {1, 2, 3, 4}},
        {"smaller, with every slice", makeImage(2, 1, {1, 2, 3, 4}), 1, 1, {1.5f, 3.5f}},
        {"larger: read at 0.25, 0.75, 1.25 and 1.75", makeImage(2, 1, pair, 3), 4, 1, {5, 7, 8, 8}},
        {"larger, with every slice", makeImage(1, 1, {1, 2}), 2, 1, {1, 1, 2, 2}},
        {"narrower and higher: 1 and 6 first", makeImage(4, 1, {0, 2, 4, 8}), 2, 2, {3.5f, 6, 3.5f, 6}},
        {"wider and lower: 1 and 6 first", makeImage(1, 4, {0, 2, 4, 8}), 2, 2, {3.5f, 3.5f, 6, 6}},
        {"nothing", makeImage(2, 1, pair), 0, 1, {}},
    };
    for (const auto& [name, source, width, height, expected] : cases) {
        SCOPED_TRACE(name);
        // Starts with one pixel, so that the case without a width has something to remove.
        Image<float> result(1, 1, 1, 1);
        resizeImage(source, width, height, result);
        // makeImage would divide by the width of 0, so this case cannot go through expectPixels.
        if (expected.empty())
            EXPECT_TRUE(result.isEmpty());
        else
            expectPixels(result, width, height, expected);
    }
}

} // namespace
} // namespace zel::base
