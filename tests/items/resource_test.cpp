#include "items/resource.h"

#include <gtest/gtest.h>

namespace zel::items {
namespace {

using base::Texture;
using base::TextureChannel;
using base::TextureOrigin;
using nodes::ResourceOperation;
using Floats = std::vector<float>;

struct Level
{
    uint64_t width, height, channels;
    Floats values;
};

/// One plane for each list of levels.
ResourcePointer makeTexture(const std::vector<std::vector<Level>>& planes, SizeMM size = {},
                            TextureChannel channel = TextureChannel::Lobe)
{
    auto resource = std::make_shared<Resource>();
    resource->isTexture = true;
    resource->channel = channel;
    resource->widthMM = size.width;
    resource->heightMM = size.height;
    resource->textureOrigin = TextureOrigin::TopLeft;
    for (const auto& levels : planes) {
        auto chain = std::make_shared<MipChain>();
        for (const Level& level : levels)
            chain->emplace_back().assignFromBuffer(level.width, level.height, 1, level.channels,
                                                   level.values.data());
        resource->planes.push_back({std::move(chain), {}, {}});
    }
    return resource;
}

Floats valuesOf(const TexturePointer& texture)
{
    return texture ? Floats(texture->data(), texture->data() + texture->numValues()) : Floats{-1.0f};
}

const Floats kRefused{-1.0f};

TEST(Resource, LoadsATextureAsItIsWanted)
{
    const auto square = makeTexture({{{2, 2, 1, {1, 2, 3, 4}}, {1, 1, 1, {2.5f}}}}, {10, 10});
    const auto planes = makeTexture({{{2, 1, 2, {1, 2, 3, 4}}}, {{2, 1, 1, {5, 6}}}});
    struct Case
    {
        const char* name;
        const Resource& resource;
        TextureRequest request;
        Floats values;
    };
    const std::vector<Case> cases = {
        {"as stored", *square, {}, {1, 2, 3, 4}},
        {"the coarser level", *square, {.level = 1}, {2.5f}},
        {"no such level", *square, {.level = 2}, kRefused},
        {"from the other corner", *square, {.origin = TextureOrigin::BottomLeft}, {3, 4, 1, 2}},
        {"halved", *square, {.extents = base::ImageExtents{1, 1, 1, 1}}, {2.5f}},
        {"one channel for three",
         *square,
         {.level = 1, .extents = base::ImageExtents{1, 1, 1, 3}},
         {2.5f, 2.5f, 2.5f}},
        {"repeated",
         *square,
         {.extents = base::ImageExtents{4, 2, 1, 1}, .sizeMM = SizeMM{20, 10}},
         {1, 2, 1, 2, 3, 4, 3, 4}},
        {"cropped", *square, {.extents = base::ImageExtents{1, 2, 1, 1}, .sizeMM = SizeMM{5, 10}}, {1, 3}},
        {"planes as channels", *planes, {}, {1, 2, 5, 3, 4, 6}},
        {"too few channels", *planes, {.extents = base::ImageExtents{2, 1, 1, 2}}, kRefused},
    };
    for (const auto& test : cases)
        EXPECT_EQ(valuesOf(test.resource.loadTexture(test.request)), test.values) << test.name;
    EXPECT_EQ(square->loadTexture({}).get(), &square->planes[0].levels->front()) << "nothing is copied";
}

TEST(Resource, ConvertsColorsWhileItTurnsRowsAround)
{
    const auto red = makeTexture({{{1, 2, 3, {1, 0, 0, 0, 0, 0}}}}, {10, 10}, TextureChannel::Color);
    red->setColorSpec(color::defaultSrgbColorSpec());
    const Floats xyz = valuesOf(
        red->loadTexture({.origin = TextureOrigin::BottomLeft, .colorSpec = color::defaultXyzColorSpec()}));
    ASSERT_EQ(xyz.size(), 6u);
    EXPECT_EQ(xyz[1], 0.0f);
    EXPECT_NEAR(xyz[4], 0.256225f, 1e-5f); // the luminance of the red primary under an equal-energy white
}

TEST(Resource, SamplesWrapAroundAndRepeatASingleChannel)
{
    const auto row = makeTexture({{{4, 1, 1, {1, 2, 3, 4}}}});
    const struct
    {
        double u;
        bool bilinear;
        float value;
    } cases[] = {{0.3, false, 2}, {1.3, false, 2}, {-0.3, false, 3}, {0.375, true, 2}, {0.0, true, 2.5f}};
    for (const auto& [u, bilinear, value] : cases) {
        std::array<float, 3> values;
        EXPECT_TRUE(row->sampleAt(values, {u, 0.5}, {}, bilinear)) << u;
        EXPECT_EQ(values[0], value) << u;
        EXPECT_EQ(values[2], value) << u;
    }
}

TEST(Resource, CombinesAllLevelsOrNone)
{
    const auto pyramid = [] { return makeTexture({{{2, 1, 1, {1, 3}}, {1, 1, 1, {2}}}}, {10, 10}); };
    const auto two = makeConstantResource(std::array{2.0f}, TextureChannel::Lobe);
    const struct
    {
        const char* name;
        ResourcePointer a, b;
        ResourceOperation::Value operation;
        Floats fine, coarse;
    } cases[] = {
        {"texture times constant", pyramid(), two, ResourceOperation::Multiply, {2, 6}, {4}},
        {"constant minus texture",
         std::make_shared<Resource>(*two),
         pyramid(),
         ResourceOperation::Subtract,
         {1, -1},
         {0}},
        {"a texture without the coarser level",
         pyramid(),
         makeTexture({{{2, 1, 1, {10, 20}}}}, {10, 10}),
         ResourceOperation::Add,
         {11, 23},
         {17}},
    };
    for (const auto& test : cases) {
        ASSERT_TRUE(test.a->combine(*test.b, test.operation)) << test.name;
        EXPECT_EQ(valuesOf(test.a->loadTexture({})), test.fine) << test.name;
        EXPECT_EQ(valuesOf(test.a->loadTexture({.level = 1})), test.coarse) << test.name;
        EXPECT_TRUE(test.a->isTexture) << test.name;
        EXPECT_EQ(test.a->widthMM, 10) << test.name;
    }

    const auto wide = makeTexture({{{65536, 1, 1, Floats(65536, 1.0f)}}});
    const auto high = makeTexture({{{1, 65536, 1, Floats(65536, 1.0f)}}});
    EXPECT_FALSE(wide->combine(*high, ResourceOperation::Multiply)) << "four thousand million texels";
    EXPECT_EQ(wide->maxHeightPixel(), 1u);
    EXPECT_FALSE(wide->combine(*two, ResourceOperation::Lookup));
}

} // namespace
} // namespace zel::items
