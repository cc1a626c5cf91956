/*
 * Checks the CPU preview renderer against a decoder with constant output, so that the expected
 * numbers follow from geometry and blending alone. The first test reads the recorded calls to see
 * which positions, light and view a frame leads to. The second compares blended pixels for several
 * kinds of transparency, and the third covers strides that are too small and a missing image.
 */
#include "decode/cpu/preview_rendering.h"

#include <cmath>

#include <gtest/gtest.h>

#include "observing_decoder.h"

namespace zel::decode {
namespace {

using base::TextureOrigin;
using Floats = std::vector<float>;

TEST(PreviewRendering, ShowsThePartOfTheSurfaceThatIsAskedForBelowItsLamp)
{
    // Four by two pixels: the lamp's square is the middle, so that its corners' centres lie at +-0.5.
    const struct
    {
        TextureOrigin origin;
        // Two rows of 5 mm have their centres at 2.5 and 7.5 mm, which over a height of 20 mm
        // gives v = 0.125 and 0.375. With the origin at the bottom the frame starts 10 mm below
        // zero: (2.5 - 10) / 20 = -0.375.
        float firstV, lastV, firstY;
    } cases[] = {
        {TextureOrigin::TopLeft, 0.125f, 0.375f, 0.5f},
        // Rows go up, and the same part of the surface ends at the top.
        {TextureOrigin::BottomLeft, -0.375f, -0.125f, -0.5f},
    };
    for (const auto& [origin, firstV, lastV, firstY] : cases) {
        SCOPED_TRACE(origin.narrowName());
        const ObservingDecoder decoder({1, 1}, {10, 20}, origin);
        // Five floats per pixel leave two behind the three channels; the -1 shows whether they
        // stay untouched.
        Floats image(4 * 2 * 5, -1.0f);
        Floats alpha(4 * 2);
        renderPreviewImage(decoder, {image.data(), 5}, {alpha.data(), 1}, {},
                           {4, 2, 20.0f, 10.0f, TextureOrigin::TopLeft});
        // One call for each pixel. It is asserted because front() and back() of an empty vector
        // are undefined.
        ASSERT_EQ(decoder.calls.size(), 8);
        const auto& first = decoder.calls.front();
        const auto& last = decoder.calls.back();
        EXPECT_EQ(first.position.u, 0.25f) << "20 mm show 10 mm twice";
        EXPECT_EQ(last.position.u, 1.75f);
        EXPECT_EQ(first.position.v, firstV);
        EXPECT_EQ(last.position.v, lastV);
        EXPECT_EQ(first.view.z, 1.0f);
        // From (-1.5, y, 0) to the lamp at (0, 0, 1).
        const float length = std::sqrt(1.5f * 1.5f + 0.5f * 0.5f + 1.0f);
        EXPECT_NEAR(first.light.x, 1.5f / length, 1e-6f);
        EXPECT_NEAR(first.light.y, -firstY / length, 1e-6f);
        EXPECT_NEAR(first.light.z, 1.0f / length, 1e-6f);
        EXPECT_EQ(image[0], 0.0f);
        EXPECT_EQ(image[3], -1.0f) << "between pixels";
        EXPECT_EQ(alpha, Floats(8, 1.0f));
    }
}

TEST(PreviewRendering, OnlyASeeThroughMaterialShowsTheCheckerboard)
{
    // In a single pixel the checkerboard is lit from straight above: 0.75, or dark where rows go up.
    const struct
    {
        const char* name;
        float alpha, transmission;
        TextureOrigin origin;
        bool composite;
        // The share of the background is squared: alpha 0.5 leaves (1 - 0.5)^2 = 0.25 of the
        // checkerboard's 0.75, so 0.1 + 0.1875 = 0.2875. Transmission adds its own square times
        // 0.75 and doesn't dim the colour.
        float color, alphaOut;
    } cases[] = {
        {"opaque", 1, 0, TextureOrigin::TopLeft, true, 0.2f, 1},
        {"half there", 0.5f, 0, TextureOrigin::TopLeft, true, 0.5f * 0.2f + 0.25f * 0.75f, 1},
        {"half there, on its own", 0.5f, 0, TextureOrigin::TopLeft, false, 0.2f, 0.5f},
        {"half there, rows go up", 0.5f, 0, TextureOrigin::BottomLeft, true, 0.5f * 0.2f, 1},
        {"glass", 1, 0.5f, TextureOrigin::TopLeft, true, 0.2f + 0.25f * 0.75f, 1},
        {"piece of glass", 0.5f, 0.5f, TextureOrigin::TopLeft, true,
         0.5f * (0.2f + 0.25f * 0.75f) + 0.25f * 0.75f, 1},
    };
    for (const auto& c : cases) {
        ObservingDecoder decoder({1, 1}, {0, 0}, c.origin);
        decoder.color = 0.2f;
        decoder.alpha = c.alpha;
        decoder.transmission = c.transmission;
        // One interleaved pixel: alpha starts at the fourth float, and both views step by 4.
        Floats pixel(4);
        computePreviewImage(decoder, {pixel.data(), 4}, {pixel.data() + 3, 4}, c.composite,
                            {1, 1, 5, 5, TextureOrigin::TopLeft});
        EXPECT_FLOAT_EQ(pixel[0], c.color) << c.name;
        EXPECT_EQ(pixel[3], c.alphaOut) << c.name;
    }
}

TEST(PreviewRendering, PixelsHaveRoomForTheirChannels)
{
    const ObservingDecoder decoder({1, 1}, {0, 0}, TextureOrigin::TopLeft);
    Floats pixel(3);
    const PreviewFrame frame{1, 1, 5, 5, TextureOrigin::TopLeft};
    // Three channels don't fit into a stride of 2, neither for the image nor for the optional
    // fourth argument.
    EXPECT_THROW(renderPreviewImage(decoder, {pixel.data(), 2}, {}, {}, frame), std::runtime_error);
    EXPECT_THROW(renderPreviewImage(decoder, {pixel.data(), 3}, {}, {pixel.data(), 2}, frame),
                 std::runtime_error);
    // Without a colour buffer nothing is evaluated, and the alpha stride of 0 doesn't throw.
    renderPreviewImage(decoder, {}, {pixel.data(), 0}, {}, frame);
    EXPECT_TRUE(decoder.calls.empty()) << "no image";
}

} // namespace
} // namespace zel::decode
