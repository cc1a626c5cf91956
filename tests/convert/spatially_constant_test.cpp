/*
 * Reduces textures to one constant value and checks which texels count towards it. The first test
 * sends a whole material through convertRepresentation and reads the results from the copy it
 * returns; the other two call reduceResourceToConstant, which changes the resource it is given.
 * Transparency weighs the texels of colours and lobes, so what can't be seen has no influence.
 */
#include "convert/spatially_constant.h"

#include <cmath>

#include <gtest/gtest.h>

#include "convert/made_material.h"
#include "convert/representation_conversion.h"
#include "support/recording_listener.h"

namespace zel::convert {
namespace {

using base::RepresentationConversion;
using items::Floats;

constexpr items::SizeMM kSize{10, 10};

/// A row of texels.
items::ResourcePointer makeRow(P parameter, uint64_t numChannels, const Floats& values,
                               items::SizeMM size = kSize)
{
    // The number of values must be a multiple of numChannels, as the width is their quotient: six
    // values in three channels make two texels.
    return items::makeTexture({{{values.size() / numChannels, 1, numChannels, values}}}, size,
                              nodes::textureChannelOfParameter(parameter));
}

Floats valuesOf(const ZelRepresentationItem& item, P parameter)
{
    return items::valuesOf(item.getKeyedChild(parameter, true)->resource()->loadTexture({}));
}

TEST(SpatiallyConstant, EachTextureBecomesWhatCanBeSeenOfIt)
{
    const MadeMaterial material;
    const auto set = [](ZelRepresentationItem* part, P parameter, uint64_t numChannels,
                        const Floats& values) {
        return part->setKeyedResource(parameter, makeRow(parameter, numChannels, values));
    };
    set(material.item.get(), P::TransparencyAlpha, 1, {0, 0.25f, 0.75f});
    set(material.diffuse, P::DiffuseColor, 3, {NAN, 1, 1, 1, 0, 0.5f, 1, 1, 0.5f});
    set(material.diffuse, P::DiffuseNormal, 3, {1, 0, 0, 0, 1, 0});
    set(material.specular, P::SpecularLobes, 1, {0.5f, 1});
    set(material.specular, P::AnisotropicRotation, 1, {1, 2});
    set(material.specular, P::SpecularColor, 3, {1, 2, 3, 4, 5, 6})->enabled = false;
    // A texture without a size in millimetres is left as it is, so both values are expected again
    // below.
    const Floats withoutSize{0.25f, 0.75f};
    material.specular->setKeyedResource(P::SpecularFresnel, makeRow(P::SpecularFresnel, 1, withoutSize, {}));

    test::RecordingListener listener;
    const auto converted =
        convertRepresentation(material.item.get(), {RepresentationConversion::SvToUniform}, &listener);
    ASSERT_TRUE(converted);
    // The alpha texels 0, 0.25 and 0.75 weigh the colour: green is 0.25 * 0 + 0.75 * 1 = 0.75, and
    // the NaN lies in the texel of weight 0, from which it must not spread. The normal and the
    // switched-off colour end up disabled, with neutral values instead of means.
    const struct
    {
        P parameter;
        Floats values;
        bool isEnabled = true;
    } cases[] = {
        {P::TransparencyAlpha, {0.5f}},
        {P::DiffuseColor, {1, 0.75f, 0.5f}},
        {P::DiffuseNormal, {0, 0, 1}, false},
        {P::SpecularLobes, {0.9375f}}, // below 1/12 and 7/12 of alpha, which has three texels
        {P::AnisotropicRotation, {0}},
        {P::SpecularColor, {1, 1, 1}, false},
        {P::SpecularFresnel, withoutSize},
    };
    for (const auto& [parameter, values, isEnabled] : cases) {
        const auto name = nodes::getParameterDisplayText(parameter);
        EXPECT_EQ(valuesOf(*converted, parameter), values) << name;
        EXPECT_EQ(converted->getKeyedChild(parameter, true)->isEnabled(), isEnabled) << name;
    }
    const items::ResourcePointer color = converted->getKeyedChild(P::DiffuseColor, true)->resource();
    EXPECT_FALSE(color->isTexture || color->widthMM || color->heightMM || color->textureOrigin.isListed());
    EXPECT_EQ(valuesOf(*material.item, P::TransparencyAlpha).size(), 3u) << "the original stays";
    // The six steps match the six textures that have a size.
    for (size_t i = 0; i < 6; ++i)
        EXPECT_EQ(listener.fractions.at(i), (i + 1) / 6.0);
}

TEST(SpatiallyConstant, CutOutsStayOpaque)
{
    // If enough texels are opaque the result is 1, otherwise the mean of those that aren't holes.
    // Four of five suffice; three of five don't and give (3 + 0.5 + 0.5) / 5 = 0.8.
    const std::pair<Floats, float> cases[] = {
        {{1, 1, 1, 1, 0.5f}, 1},       // 80 % are opaque
        {{1, 1, 1, 0.5f, 0.5f}, 0.8f}, // 60 %
        {{1, 0.02f, 0.5f}, 0.75f},     // a hole doesn't count
        {{0, 0.02f, NAN}, 0},          // nothing else is there
    };
    for (const auto& [values, expected] : cases) {
        const auto alpha = makeRow(P::TransparencyAlpha, 1, values);
        reduceResourceToConstant(*alpha, P::TransparencyAlpha, nullptr);
        EXPECT_FLOAT_EQ(alpha->meanValue(), expected) << values[0];
    }
}

TEST(SpatiallyConstant, WithoutAlphaOrAnythingVisibleItIsThePlainMean)
{
    // Made anew for each case, because the reduction overwrites it.
    const auto color = [] { return makeRow(P::DiffuseColor, 3, {0, 0.25f, 1, 1, 0.25f, 0}); };
    const auto hidden = makeRow(P::TransparencyAlpha, 1, {0, 0});
    // Without alpha both texels count equally, so red is (0 + 1) / 2 = 0.5. An alpha of 0
    // everywhere leaves nothing to weigh, and black is expected.
    const std::pair<const items::Resource*, Floats> cases[] = {{nullptr, {0.5f, 0.25f, 0.5f}},
                                                               {hidden.get(), {0, 0, 0}}};
    for (const auto& [alpha, values] : cases) {
        const auto resource = color();
        reduceResourceToConstant(*resource, P::DiffuseColor, alpha);
        EXPECT_EQ(items::valuesOf(resource->loadTexture({})), values);
    }
}

} // namespace
} // namespace zel::convert
