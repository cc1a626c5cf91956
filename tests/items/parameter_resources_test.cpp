/*
 * Checks how parameters of a representation become resources and textures that can be computed
 * with: defaults for missing ones, products split into texture and factor, colour conversion, and
 * textures of different sizes brought to one placement. The placement tests work in two steps, as
 * the code under test does: findCommonPlacement() chooses a size for all, and the texture getters
 * then fit each resource to it. The last tests cover storing a result, which may shrink to a
 * constant, and the median of an image.
 */
#include "items/parameter_resources.h"

#include <cmath>

#include <gtest/gtest.h>

#include "items/made_resource.h"

namespace zel::items {
namespace {

using base::TextureChannel;
using base::TextureOrigin;
using nodes::ResourceOperation;
using P = RepresentationParameter;

TEST(ParameterResources, MissingOnesTakeTheirDefaults)
{
    // Answers 2 for any parameter, so the default for the lobes must have two channels.
    const ChannelCounter twoLobes = [](P) { return 2; };
    const struct
    {
        P parameter;
        MissingParameter missing;
        Floats values;
    } cases[] = {
        {P::DiffuseNormal, {}, {0, 0, 1}},
        {P::SpecularAmount, {}, {1}},
        {P::SpecularColor, {}, {1, 1, 1}},
        {P::SpecularLobes, {.countModelChannels = twoLobes}, {0.5f, 0.5f}},
        {P::SpecularLobes, {.inCoat = true, .numChannels = 1}, {0}},
    };
    // The item has no resources, so each lookup below falls back on a default. Lobes default to
    // 0.5 per channel of the model, but to 0 in a coat.
    const ZelRepresentationItem item(RepresentationKind::SpecularModel, {1, 0, 0});
    for (const auto& [parameter, missing, values] : cases) {
        const auto resource = getParameterResource(&item, parameter, ResourceCopies::Shared, missing);
        EXPECT_EQ(valuesOf(resource->loadTexture({})), values) << nodes::getParameterDisplayText(parameter);
        EXPECT_FALSE(resource->isTexture);
    }
    // Without an item, and without a description of what to do when the parameter is missing,
    // there is nothing to take a default from. A colour of four channels has no default either.
    EXPECT_THROW(getParameterResource(nullptr, P::SpecularLobes), std::runtime_error);
    EXPECT_THROW(makeDefaultParameterResource(P::DiffuseColor, false, 4), std::runtime_error);
}

TEST(ParameterResources, AProductIsTakenApart)
{
    const auto makeValue = [](float value) {
        return makeConstantResource({&value, 1}, TextureChannel::Color);
    };
    const auto texture = makeTexture({{{2, 1, 1, {1, 2}}}}, {10, 10}, TextureChannel::Color);
    ZelRepresentationItem item(RepresentationKind::DiffuseModel, {1, 0, 0});
    item.setKeyedResource(P::DiffuseColor, texture, makeValue(3));
    ZelResourceItem* product = item.getKeyedChild(P::DiffuseColor);
    // setKeyedResource() takes one resource and one factor, so the third operand is appended by
    // hand. The constants 3 and 5 are then gathered into a single factor of 15.
    product->appendOperand(std::make_unique<ZelResourceItem>(makeValue(5)));

    const auto both = getParameterResourceAndFactor(&item, P::DiffuseColor);
    EXPECT_EQ(valuesOf(both.resource->loadTexture({})), (Floats{1, 2}));
    EXPECT_NE(both.resource, texture) << "the caller may change it";
    ASSERT_TRUE(both.factor);
    EXPECT_EQ(both.factor->meanValue(), 15);

    // The factor is stored first, so operand 1 is the texture. With it switched off only constants
    // remain, and their product 3 * 5 = 15 is the resource itself, without a factor.
    product->operands()[1]->enabled = false;
    const auto constant = getParameterResourceAndFactor(&item, P::DiffuseColor);
    EXPECT_EQ(constant.resource->meanValue(), 15);
    EXPECT_FALSE(constant.factor);
}

TEST(ParameterResources, SharedColorsAreConvertedOnce)
{
    const auto& xyz = color::defaultXyzColorSpec();
    // One white texel with its channels split over two planes, two in the first and one in the
    // second.
    const auto white = makeTexture({{{1, 1, 2, {1, 1}}}, {{1, 1, 1, {1}}}}, {}, TextureChannel::Color,
                                   color::defaultSrgbColorSpec());
    ZelRepresentationItem item(RepresentationKind::SpecularModel, {1, 0, 0});
    item.setKeyedResource(P::DiffuseColor, white);
    item.setKeyedResource(P::SpecularColor, white);
    // Has to be the same object in all calls: it is what lets the second parameter find the result
    // of the first.
    ConvertedResources converted;
    for (const P parameter : {P::DiffuseColor, P::SpecularColor, P::SheenColor})
        convertChildResourcesToColorSpec(&item, parameter, xyz, converted);

    const ResourcePointer result = item.getKeyedChild(P::DiffuseColor)->resource();
    EXPECT_EQ(getChildColorSpec(&item, P::SpecularColor), xyz);
    // The item has no sheen colour. Converting it does nothing, and its specification is still
    // reported as sRGB.
    EXPECT_EQ(getChildColorSpec(&item, P::SheenColor), color::defaultSrgbColorSpec());
    // Equal pointers show that the shared resource was converted once and is still shared.
    EXPECT_EQ(item.getKeyedChild(P::SpecularColor)->resource(), result);
    // White is (1, 1, 1) in both, though it came from two planes.
    for (const float value : valuesOf(result->loadTexture({})))
        EXPECT_NEAR(value, 1, 1e-5f);
    // The conversion puts a new resource into the item; the original may be in use elsewhere and
    // stays as it was.
    EXPECT_EQ(white->colorSpec(), color::defaultSrgbColorSpec());
}

TEST(ParameterResources, TintedColorsKeepTheirColorInAnotherSpecification)
{
    const auto& srgb = color::defaultSrgbColorSpec();
    // Channel by channel, (1, 0.5, 0) times (0, 1, 0.25) is (0, 0.5, 0). Such a product depends on
    // the specification it is taken in, so converting both operands separately and multiplying
    // afterwards would give another colour.
    const auto orange = makeTexture({{{1, 1, 3, {1, 0.5f, 0}}}}, {10, 10}, TextureChannel::Color, srgb);
    const auto green = makeConstantResource(Floats{0, 1, 0.25f}, TextureChannel::Color);
    green->setColorSpec(srgb);
    ZelRepresentationItem item(RepresentationKind::DiffuseModel, {1, 0, 0});
    item.setKeyedResource(P::DiffuseColor, orange, green);
    ConvertedResources converted;
    convertChildResourcesToColorSpec(&item, P::DiffuseColor, color::defaultXyzColorSpec(), converted);

    const ResourcePointer result = item.getKeyedChild(P::DiffuseColor)->getResource();
    EXPECT_EQ(result->colorSpec(), color::defaultXyzColorSpec());
    // Loaded back in sRGB, where the expected product is known.
    const Floats back = valuesOf(result->loadTexture({.colorSpec = srgb}));
    for (int channel = 0; channel < 3; ++channel)
        EXPECT_NEAR(back[channel], channel == 1 ? 0.5f : 0, 1e-5f);
}

TEST(ParameterResources, TexturesMeetAtTheLargestSize)
{
    const auto small = makeTexture({{{2, 1, 1, {1, 2}}}}, {10, 10});
    const auto large = makeTexture({{{4, 1, 2, {1, 1, 2, 2, 3, 3, 4, 4}}}}, {20, 5});
    const auto constant = makeConstantResource(Floats{7}, TextureChannel::Lobe);
    // The null and the constant have no size to contribute. The two textures are 2 texels on 10 by
    // 10 mm and 4 texels on 20 by 5 mm, so width and height are each taken from whichever is
    // larger.
    const ResourcePointer resources[] = {nullptr, constant, small, large};
    const CommonPlacement common = findCommonPlacement(resources);
    EXPECT_EQ(common.size.width, 4u);
    EXPECT_EQ(common.sizeMM.height, 10);
    EXPECT_EQ(common.origin, TextureOrigin::TopLeft);
    EXPECT_TRUE(findCommonPlacement({resources, 2}).origin.empty());
    // Each is small, but the common size would be 65536 * 65536, or 2^32 texels.
    const ResourcePointer across[] = {makeTexture({{{65536, 1, 1, Floats(65536)}}}),
                                      makeTexture({{{1, 65536, 1, Floats(65536)}}})};
    EXPECT_THROW(findCommonPlacement(across), std::runtime_error);

    // The small texture covers 10 mm and the common width is 20 mm, so it repeats: 1, 2 becomes 1,
    // 2, 1, 2.
    const TexelWalk walk = getTextureFromResourceItem(small.get(), common, 1);
    EXPECT_EQ(valuesOf(walk.texture), (Floats{1, 2, 1, 2}));
    EXPECT_EQ(walk.stride, 1u);
    // A stride of 0 keeps the walk on the one texel of a constant, so it needn't be expanded. The
    // scaled getter does expand it, to all four texels.
    EXPECT_EQ(getTextureFromResourceItem(constant.get(), common).stride, 0u);
    EXPECT_EQ(valuesOf(getTextureFromResourceItemScaled(constant.get(), common)), (Floats{7, 7, 7, 7}));
    EXPECT_EQ(getTextureFromResourceItem(nullptr, common).texels(), nullptr);
    EXPECT_TRUE(getTextureFromResourceItemScaled(nullptr, common).isEmpty());
    // The texture has two channels and three are asked for. The next check uses a resource that
    // holds no data.
    EXPECT_THROW(getTextureFromResourceItem(large.get(), common, 3), std::runtime_error);
    EXPECT_THROW(getTextureFromResourceItem(std::make_unique<Resource>().get(), common), std::runtime_error);
}

TEST(ParameterResources, FineTexturesThatRepeatKeepTheirDetail)
{
    struct Row
    {
        uint64_t width;
        double widthMM;
    };
    // The small texture's density decides the width: 4 texels on 5 mm need 8 on 10 mm. At 1024
    // texels on 1 mm, 100 mm would need 102,400, but the answer stops at 2048, or at 4096 if the
    // large one has that many. 512 on 50 mm would ask for 1024, near enough to 1000 to leave it. A
    // single texel has no detail to keep, and without a known size the larger texel count wins.
    const struct
    {
        const char* name;
        Row small, large;
        uint32_t width;
    } cases[] = {
        {"one density", {100, 10}, {200, 20}, 200},
        {"nearly one density", {512, 50}, {1000, 100}, 1000},
        {"twice as fine", {4, 5}, {4, 10}, 8},
        {"too fine to keep all", {1024, 1}, {1024, 100}, 2048},
        {"a large one that takes enough already", {1024, 1}, {4096, 100}, 4096},
        {"a single texel", {1, 1}, {2, 100}, 2},
        {"no known size", {64, 0}, {2, 100}, 64},
    };
    for (const auto& [name, small, large, width] : cases) {
        const auto make = [](const Row& row) {
            // Height is one texel on 10 mm for both, so only the width can differ.
            return makeTexture({{{row.width, 1, 1, Floats(row.width)}}}, {row.widthMM, 10});
        };
        EXPECT_EQ(findCommonPlacement(std::array{make(small), make(large)}).size.width, width) << name;
    }
}

TEST(ParameterResources, AStoredTextureMayCollapse)
{
    const auto makeImage = [](float second) {
        base::Texture<float> image(2, 1, 1, 1);
        image.data()[0] = 1;
        image.data()[1] = second;
        return image;
    };
    // The tolerance lies between the two differences: 0.00004 collapses into one texel, 0.0001
    // doesn't. Without permission to collapse, even the smaller difference is stored.
    const struct
    {
        float second;
        bool collapses;
        Floats stored;
    } cases[] = {{1.00004f, true, {1}}, {1.00004f, false, {1, 1.00004f}}, {1.0001f, true, {1, 1.0001f}}};
    for (const auto& [second, collapses, stored] : cases) {
        Resource resource;
        storeTextureInResource(resource, makeImage(second), {10, 5}, TextureOrigin::TopLeft, collapses);
        EXPECT_EQ(valuesOf(resource.loadTexture({})), stored) << second;
        EXPECT_EQ(resource.isTexture, stored.size() > 1) << second;
        // A constant covers no area, so the size and origin passed in are dropped when the image
        // collapses.
        EXPECT_EQ(resource.widthMM, resource.isTexture ? 10 : 0) << second;
        EXPECT_EQ(resource.textureOrigin.empty(), !resource.isTexture) << second;
    }
    // NaN equals nothing, and an empty image has no value to be constant, so neither may collapse.
    EXPECT_FALSE(isConstantImage(makeImage(NAN)));
    EXPECT_FALSE(isConstantImage({}));
}

TEST(ParameterResources, TheMedianIsTheUpperOfTwo)
{
    const auto median = [](const Floats& values) {
        base::Texture<float> image;
        // The values are pairs, as the image has two channels, and the width is therefore half
        // their number. The zeros in the second channel must not influence the median.
        image.assignFromBuffer(values.size() / 2, 1, 1, 2, values.data());
        return medianOfImage(image);
    };
    // The first channel is 4, 1, 3, 2. Sorted, the middle two are 2 and 3, and the upper is taken.
    EXPECT_EQ(median({4, 0, 1, 0, 3, 0, 2, 0}), 3);
    // A NaN has no place in an order, yet the answer must still be 3, the upper of 1 and 3.
    EXPECT_EQ(median({NAN, 0, 1, 0, 3, 0}), 3);
}

} // namespace
} // namespace zel::items
