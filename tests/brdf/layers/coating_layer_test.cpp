/*
 * Checks how a coating layer is read from a stored item or set up from textures, what it refuses,
 * and how its texture cache adapts maps to common settings. A layer is filled by load() or setUp()
 * first; its getters and configureTextureCache() then work on what these left. The getters take a
 * choice of what to return when a texture is absent: null or a default. The cache is also tested
 * alone, with settings changed between queries.
 */
#include "brdf/layers/coating_layer.h"

#include <array>

#include <gtest/gtest.h>

namespace zel::brdf {
namespace {

using base::SpecularModelType;
using base::SpecularModelVariant;
using base::TextureChannel;
using base::TransmissionModelType;
using items::makeConstantResource;
using items::RepresentationKind;
using items::Resource;
using items::ResourcePointer;
using items::ZelRepresentationItem;
using P = items::RepresentationParameter;

constexpr auto kNull = MissingCoatTexture::Null;
constexpr auto kDefault = MissingCoatTexture::Default;

ResourcePointer makeValue(float value)
{
    return makeConstantResource({&value, 1}, TextureChannel::Ior);
}

std::shared_ptr<ZelRepresentationItem> makeFilter(const wchar_t* transmission)
{
    // An item of the older version 1.1.0, in which one filter node describes the whole coat.
    auto filter = std::make_shared<ZelRepresentationItem>(RepresentationKind::ClearCoatFilter,
                                                          container::Version{1, 1, 0});
    filter->parameters["TransmissionModel"] = std::wstring(transmission);
    return filter;
}

TEST(CoatingLayer, AFilterBecomesALayerOfTwoModels)
{
    const auto filter = makeFilter(L"RefractiveDirac");
    CoatingLayer layer;
    ASSERT_TRUE(layer.load(filter, color::defaultSrgbColorSpec()));
    // The layer does not keep the filter as it was: its item is already in the form of version
    // 1.8.0.
    EXPECT_EQ(layer.item()->version, (container::Version{1, 8, 0}));
    // Without a stored index the number falls back to 1, while the texture is null when null is
    // asked for.
    EXPECT_EQ(layer.getIor(), 1.0f);
    EXPECT_FALSE(layer.getIorTexture(kNull));
    EXPECT_FALSE(layer.hasNormalMap());
    EXPECT_FALSE(layer.getTransmissionColorTexture(kDefault)) << "a smooth coat has no colour";

    filter->setKeyedResource(P::ClearCoatIor, makeValue(1.5f));
    // Loading again replaces what the layer held, so the index added to the filter shows up in the
    // same object.
    ASSERT_TRUE(layer.load(filter, color::defaultSrgbColorSpec()));
    EXPECT_EQ(layer.getIor(), 1.5f);
}

TEST(CoatingLayer, RefusesWhatIsNoCoat)
{
    CoatingLayer layer;
    // A refusal is a return value of false, not an exception, even for a null item.
    EXPECT_FALSE(layer.load(nullptr, color::defaultSrgbColorSpec()));
    EXPECT_FALSE(layer.load(makeFilter(L""), color::defaultSrgbColorSpec()));
    EXPECT_FALSE(layer.load(makeFilter(L"GGX"), color::defaultSrgbColorSpec()))
        << "rough below, smooth above";
    // A sum of the right version, but with a reflection alone. Without a transmission it is no
    // coat.
    const auto sum = std::make_shared<ZelRepresentationItem>(RepresentationKind::AdditionOperator,
                                                             container::Version{1, 8, 0});
    sum->appendChild(
        std::make_unique<ZelRepresentationItem>(RepresentationKind::SpecularModel, sum->version));
    EXPECT_FALSE(layer.load(sum, color::defaultSrgbColorSpec()));
}

TEST(CoatingLayer, ARoughCoatSharesOneDefaultLobe)
{
    CoatingLayer layer;
    layer.setUp({TransmissionModelType::GGX, {}, SpecularModelType::GGX, SpecularModelVariant::Ross2005, {}},
                {.ior = makeValue(1.4f)}, color::defaultSrgbColorSpec());
    // Reflection and transmission are both rough here but no lobe was given. They have to use the
    // very same default texture, not two equal ones.
    EXPECT_EQ(layer.getCoatLobeTexture(), layer.getSpecularLobeTexture(kNull));
    EXPECT_EQ(layer.getCoatLobeTexture()->meanValue(), 0.0f);
    // A rough coat has a colour of three channels even when null is asked for, unlike the smooth
    // coat above.
    EXPECT_EQ(layer.getTransmissionColorTexture(kNull)->getNumChannels(), 3u);
    CoatingLayer again;
    EXPECT_TRUE(again.load(layer.item(), color::defaultSrgbColorSpec())) << "what is written can be read";
}

TEST(CoatingLayer, RefusesMapsThatBecomeHugeTogether)
{
    // Across each other, two long narrow maps would be 4 billion texels.
    const auto makeMap = [](uint64_t width, uint64_t height, uint64_t numChannels) {
        auto map = std::make_shared<Resource>();
        map->isTexture = true;
        map->planes.push_back(
            {std::make_shared<items::MipChain>(1, base::Texture<float>(width, height, 1, numChannels)),
             {},
             {}});
        return map;
    };
    CoatingLayer layer;
    layer.setUp({TransmissionModelType::RefractiveDirac, {}, {}, {}, {}},
                {.normal = makeMap(65536, 1, 3), .ior = makeMap(1, 65536, 1)}, color::defaultSrgbColorSpec());
    // Without a pixel size the maps keep their own sizes of 65536 texels, which is accepted. This
    // shows that the refusal below comes from bringing them to one size, 65536 * 65536 texels.
    layer.configureTextureCache({});
    EXPECT_THROW(layer.configureTextureCache({.pixelSize = items::PixelSize()}), std::runtime_error);
}

TEST(TextureCache, AdaptsOnceAndDropsWhatNoLongerFits)
{
    auto texture = std::make_shared<Resource>();
    texture->isTexture = true;
    texture->channel = TextureChannel::Lobe;
    texture->widthMM = texture->heightMM = 10;
    texture->textureOrigin = base::TextureOrigin::TopLeft;
    // Two rows are the least for which a change of origin moves anything.
    texture->planes.push_back(
        {std::make_shared<items::MipChain>(1, base::Texture<float>(1, 2, 1, 1)), {}, {}});
    // Two items share one resource, to tell a cache that goes by the data from one that goes by
    // the item.
    const items::ZelResourceItem first(texture), second(texture), value(makeValue(1.5f));

    TextureCache cache;
    EXPECT_EQ(cache.getTexture(&first), texture) << "nothing has to change";
    cache.setSettings({.origin = base::TextureOrigin::BottomLeft});
    const ResourcePointer flipped = cache.getTexture(&first);
    EXPECT_EQ(flipped->textureOrigin, base::TextureOrigin::BottomLeft);
    EXPECT_EQ(cache.getTexture(&second), flipped) << "the same data are adapted once";
    // A uniform value has no rows to flip, so it is handed out as it is under these settings.
    EXPECT_EQ(cache.getTexture(&value), value.resource());

    // With uniform values no longer kept, a single number also has to become a map of the
    // requested 4 by 4 pixels.
    cache.setSettings({.origin = base::TextureOrigin::BottomLeft,
                       .pixelSize = items::PixelSize{4, 4},
                       .keepUniformValues = false});
    const ResourcePointer expanded = cache.getTexture(&value);
    EXPECT_TRUE(expanded->isTexture);
    EXPECT_EQ(expanded->maxWidthPixel(), 4u);
    EXPECT_EQ(expanded->widthMM, 10);
    // The flipped map of 1 by 2 texels no longer fits the new size and has to be made anew. The
    // test still holds the old one, so its address cannot be reused and the comparison is
    // reliable.
    EXPECT_NE(cache.getTexture(&first), flipped);
}

} // namespace
} // namespace zel::brdf
