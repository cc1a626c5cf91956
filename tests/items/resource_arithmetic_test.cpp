/*
 * Checks the arithmetic of resources and the uniform colors read from them. Small textures and
 * constants are made in the code, an operation changes its left operand in place, and the tests
 * then look at the texels of single levels, the size, the channel and the color specification.
 * Refused operations have to leave the left operand as it was.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "items/made_resource.h"
#include "items/uniform_color.h"

namespace zel::items {
namespace {

using base::TextureChannel;
using nodes::ResourceOperation;

ResourcePointer makeValue(const Floats& values)
{
    return makeConstantResource(values, TextureChannel::Lobe);
}

TEST(ResourceArithmetic, CombinesEveryLevel)
{
    // A function and not one shared texture, because combine() writes into its left operand. The
    // coarse level holds 2, the mean of 1 and 3.
    const auto pyramid = [] { return makeTexture({{{2, 1, 1, {1, 3}}, {1, 1, 1, {2}}}}, {10, 10}); };
    // The coarse results show how levels pair up: a right operand without level 1 supplies the
    // mean of its texels, 2 + (10 + 20) / 2 = 17. With a right texture twice as wide, the left one
    // is repeated to cover 20 mm: {1, 3, 1, 3} + {10, 20, 30, 40} gives {11, 23, 31, 43}, and at
    // level 1 {2, 2} + {15, 35} gives {17, 37}.
    const struct
    {
        const char* name;
        ResourcePointer a, b;
        ResourceOperation::Value operation;
        // Texels of level 0 and level 1. Where the left operand's level 1 is as large as its level
        // 0, the result still halves it, from four texels to two.
        Floats fine, coarse;
        double widthMM = 10;
    } cases[] = {
        {"texture times constant", pyramid(), makeValue({2}), ResourceOperation::Multiply, {2, 6}, {4}},
        {"constant minus texture", makeValue({2}), pyramid(), ResourceOperation::Subtract, {1, -1}, {0}},
        {"by nothing",
         pyramid(),
         makeValue({0}),
         ResourceOperation::Divide,
         {INFINITY, INFINITY},
         {INFINITY}},
        {"one channel times two",
         pyramid(),
         makeValue({10, 20}),
         ResourceOperation::Multiply,
         {10, 20, 30, 60},
         {20, 40}},
        {"a texture without the coarser level",
         pyramid(),
         makeTexture({{{2, 1, 1, {10, 20}}}}, {10, 10}),
         ResourceOperation::Add,
         {11, 23},
         {17}},
        {"levels that don't get smaller",
         makeTexture({{{4, 1, 1, {1, 1, 1, 1}}, {4, 1, 1, {3, 3, 3, 3}}}}, {10, 10}),
         makeValue({2}),
         ResourceOperation::Multiply,
         {2, 2, 2, 2},
         {6, 6}},
        {"a texture twice as wide",
         pyramid(),
         makeTexture({{{4, 1, 1, {10, 20, 30, 40}}}}, {20, 10}),
         ResourceOperation::Add,
         {11, 23, 31, 43},
         {17, 37},
         20},
        {"a coarse texture twice as wide",
         pyramid(),
         makeTexture({{{2, 1, 1, {10, 20}}}}, {20, 10}),
         ResourceOperation::Add,
         {13.5f, 20.5f, 21, 23},
         {12, 22},
         20},
    };
    for (const auto& test : cases) {
        ASSERT_TRUE(test.a->combine(*test.b, test.operation)) << test.name;
        EXPECT_EQ(valuesOf(test.a->loadTexture({})), test.fine) << test.name;
        EXPECT_EQ(valuesOf(test.a->loadTexture({.level = 1})), test.coarse) << test.name;
        // Holds for a constant on the left too: it turns into a texture and takes over the width
        // of the right operand.
        EXPECT_TRUE(test.a->isTexture) << test.name;
        EXPECT_EQ(test.a->widthMM, test.widthMM) << test.name;
    }
}

TEST(ResourceArithmetic, RefusalsChangeNothing)
{
    // Sides multiply when a row meets a column: 65536 x 65536 is 4294967296 texels, and 65536 x
    // 2048 is 134217728 texels for about 2.2 million stored, some 62 for each.
    const auto row = makeTexture({{{65536, 1, 1, Floats(65536, 1.0f)}}});
    const struct
    {
        const char* name;
        ResourcePointer other;
        ResourceOperation::Value operation;
    } cases[] = {
        {"four thousand million texels", makeTexture({{{1, 65536, 1, Floats(65536, 1.0f)}}}),
         ResourceOperation::Multiply},
        {"60 texels for each that is stored", makeTexture({{{1024, 2048, 1, Floats(1024 * 2048, 1.0f)}}}),
         ResourceOperation::Multiply},
        {"planes across each other",
         makeTexture({{{65536, 1, 1, Floats(65536, 1.0f)}}, {{1, 1024, 1, Floats(1024, 1.0f)}}}),
         ResourceOperation::Multiply},
        {"ten thousand channels", makeValue(Floats(10000, 1.0f)), ResourceOperation::Multiply},
        {"no arithmetic", makeValue({1}), ResourceOperation::Lookup},
        {"no data", std::make_shared<Resource>(), ResourceOperation::Add},
    };
    for (const auto& test : cases) {
        EXPECT_FALSE(row->combine(*test.other, test.operation)) << test.name;
        // The cases share one row, so a refusal that had already altered it would show here and
        // spoil the next case.
        EXPECT_EQ(row->getLevelExtent(0), (base::ImageExtents{65536, 1, 1, 1})) << test.name;
    }
    EXPECT_THROW(row->multiply(Resource()), std::runtime_error);
    EXPECT_THROW(row->divide(Resource()), std::runtime_error);
}

TEST(ResourceArithmetic, OnlyOwnTexelsChangeInPlace)
{
    const auto resource = makeTexture({{{1, 1, 2, {1, 3}}, {1, 1, 2, {2, 6}}}});
    const float* texels = resource->loadTexture({})->data();
    resource->divideByConstant(4);
    EXPECT_EQ(resource->loadTexture({})->data(), texels);

    Resource copy(*resource);
    // Dividing by 0.5 doubles the copy at both levels, and none of it may show in the original.
    copy.divideByConstant(0.5f);
    EXPECT_EQ(valuesOf(resource->loadTexture({})), (Floats{0.25f, 0.75f}));
    EXPECT_EQ(valuesOf(copy.loadTexture({})), (Floats{0.5f, 1.5f}));
    EXPECT_EQ(valuesOf(copy.loadTexture({.level = 1})), (Floats{1, 3}));
}

TEST(ResourceArithmetic, ColorsMeetInTheTexturesSpecification)
{
    const auto& srgb = color::defaultSrgbColorSpec();
    const auto& xyz = color::defaultXyzColorSpec();
    const auto white = [](const color::ColorSpecPointer& spec) {
        auto color = makeConstantResource(Floats{1, 1, 1}, TextureChannel::Color);
        color->setColorSpec(spec);
        return color;
    };
    const auto texture = makeTexture({{{1, 1, 3, {0.25f, 0.5f, 1}}}}, {}, TextureChannel::Color, xyz);
    const auto product = white(srgb);
    // The constant is on the left, yet the result takes the XYZ specification of the texture, so
    // it is the constant that gets converted.
    ASSERT_TRUE(product->combine(*texture, ResourceOperation::Multiply));
    EXPECT_EQ(product->colorSpec(), xyz);
    const TexturePointer texel = product->loadTexture({});
    // White is (1, 1, 1) in both.
    EXPECT_NEAR(texel->data()[0], 0.25f, 1e-5f);
    EXPECT_NEAR(texel->data()[2], 1.0f, 1e-5f);

    const auto scaled = makeValue({2});
    ASSERT_TRUE(scaled->combine(*white(srgb), ResourceOperation::Multiply));
    EXPECT_EQ(scaled->channel, TextureChannel::Color);
    EXPECT_EQ(UniformColor(*scaled).values(), (Floats{2, 2, 2}));
}

TEST(ResourceArithmetic, StatisticsTakeTheirLevelAndBearNan)
{
    // Extremes come from the finest level and skip NaN, so 3 is the maximum although a coarser
    // level holds 6. Means come from the coarsest level of each plane, (4 + 6 - 5) / 3, which the
    // NaN doesn't reach.
    const auto resource = makeTexture({{{2, 1, 2, {NAN, 1, 2, 3}}, {1, 1, 2, {4, 6}}}, {{1, 1, 1, {-5}}}});
    EXPECT_EQ(resource->minValue(), -5);
    EXPECT_EQ(resource->maxValue(), 3);
    EXPECT_NEAR(resource->meanValue(), 5.0f / 3.0f, 1e-6f);
    EXPECT_EQ(resource->channelMeans(), (Floats{4, 6, -5}));
    resource->scaleValues(0.5f);
    EXPECT_EQ(resource->channelMeans(), (Floats{2, 3, -2.5f}));
    EXPECT_TRUE(makeValue({1, NAN})->differsFrom(1));
    EXPECT_FALSE(makeValue({1, 1})->differsFrom(1));
    EXPECT_TRUE(std::isnan(Resource().meanValue()));
    EXPECT_EQ(Resource().minValue(), std::numeric_limits<float>::max());
}

TEST(UniformColor, TakesOneColorThatFitsItsSpecification)
{
    const auto& srgb = color::defaultSrgbColorSpec();
    // The last one is refused for being a texture, though it has a single texel and the right
    // number of channels.
    const struct
    {
        const char* message;
        ResourcePointer resource;
    } refused[] = {
        {"Resource without color spec cannot be loaded into UniformColor object", makeValue({1, 1, 1})},
        {"Color spec and channel count do not match in resource",
         makeTexture({{{1, 1, 1, {1}}}}, {}, TextureChannel::Color, srgb)},
        {"Non uniform resource cannot be loaded into UniformColor object",
         makeTexture({{{1, 1, 3, {1, 1, 1}}}}, {}, TextureChannel::Color, srgb)},
    };
    for (const auto& [message, resource] : refused)
        try {
            const UniformColor color(*resource);
            ADD_FAILURE() << "accepted, though: " << message;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), message);
        }
    EXPECT_EQ(UniformColor(srgb, 0.5f).values(), (Floats{0.5f, 0.5f, 0.5f}));
    EXPECT_THROW(UniformColor(Floats{1}, srgb), std::runtime_error);
}

} // namespace
} // namespace zel::items
