/*
 * Checks how a texture decoder fills its entries from resources and uniform colours, and which
 * requests it turns down. The filling tests call the fill methods directly, on a decoder that is
 * set up without any material, and then look at the stored levels. The refusal test takes the
 * whole way instead: it builds a small material tree, picks a decoder by key and compares the
 * logged reason.
 */
#include "decode/texture/texture_decoder.h"

#include <gtest/gtest.h>

#include "decode/texture/decoder_registry.h"
#include "support/captured_log.h"

namespace zel::decode {
namespace {

using base::half;
using Messages = std::vector<std::string>;

/// Opens what decoders use to fill their textures.
struct Filling final : TextureDecoder
{
    // The setup has to come before any filling, as it fixes the colour space and origin that the
    // textures are converted to. Bottom left is the opposite of what makeHeights gives, so the
    // rows get turned around.
    Filling() : TextureDecoder(RepresentationClass())
    {
        setup({}, {}, color::defaultXyzColorSpec(), base::TextureOrigin::BottomLeft);
    }
    using TextureDecoder::addResourceTexture;
    using TextureDecoder::fillTextureFromUniformColor;
};

// Starts from a constant and puts a map of two rows in place of its level, 1 above 70000. The
// second value lies above 65504, the largest finite half, so the two storage kinds give different
// results.
std::shared_ptr<items::Resource> makeHeights()
{
    const auto heights = items::makeConstantResource({{1, 2}}, base::TextureChannel::Height);
    auto levels = std::make_shared<items::MipChain>(1);
    const float values[] = {1, 70000};
    levels->front().assignFromBuffer(1, 2, 1, 1, values);
    heights->planes.front().levels = std::move(levels);
    heights->isTexture = true;
    heights->widthMM = 10;
    heights->textureOrigin = base::TextureOrigin::TopLeft;
    return heights;
}

TEST(TextureDecoder, FillsTexturesFromResources)
{
    Filling decoder;
    const auto heights = makeHeights();
    decoder.addResourceTexture(heights, "Height");
    // The same resource is changed between the two calls, so only the storage kind can explain why
    // the second texture has halves.
    heights->storageKind = items::Resource::StorageKind::Half;
    decoder.addResourceTexture(heights, "Half height");

    ASSERT_EQ(decoder.textures().size(), 2u);
    const TextureEntry& texture = decoder.textures()[0];
    EXPECT_EQ(texture.name, "Height");
    EXPECT_EQ(texture.widthMM, 10);
    EXPECT_EQ(texture.sampler.minFilter, TextureSampler::LinearMipmapLinear);
    const auto& floats = std::get<TextureLevels<float>>(texture.levels);
    ASSERT_EQ(floats.size(), 1u);
    // The lower source row comes first because the decoder's origin is bottom left.
    EXPECT_EQ(floats[0]->data()[0], 70000);
    const auto& halves = std::get<TextureLevels<half>>(decoder.textures()[1].levels);
    ASSERT_EQ(halves.size(), 1u);
    // Here 70000 becomes infinity; it isn't limited to 65504 as in the packed array.
    EXPECT_TRUE(halves[0]->data()[0].isInfinity());
    EXPECT_EQ(halves[0]->data()[1], half(1.0f));

    // A resource without planes has nothing to fill a texture from, which is an exception and not
    // just a logged message.
    EXPECT_THROW(decoder.addResourceTexture(std::make_shared<items::Resource>(), "Nothing"),
                 std::runtime_error);
}

TEST(TextureDecoder, FillsATexelFromAColor)
{
    Filling decoder;
    TextureEntry entry;
    // A width left over from before, which has to be reset to 0, since a uniform colour has no
    // size.
    entry.widthMM = 5;
    const items::UniformColor white({1, 1, 1}, color::defaultSrgbColorSpec());
    decoder.fillTextureFromUniformColor(entry, white, "SigmaS");
    EXPECT_EQ(entry.name, "SigmaS");
    EXPECT_EQ(entry.widthMM, 0);
    const auto& levels = std::get<TextureLevels<float>>(entry.levels);
    ASSERT_EQ(levels.size(), 1u);
    EXPECT_EQ(levels[0]->extents(), (base::ImageExtents{1, 1, 1, 3}));
    // The colour goes from sRGB to the decoder's XYZ. The tolerance allows for rounding in that
    // conversion.
    for (int c = 0; c < 3; ++c)
        EXPECT_NEAR(levels[0]->data()[c], 1, 1e-5f) << "white is white in both";
}

TEST(SvbrdfTextures, RefuseOtherClassesAndTargets)
{
    // Each case has one thing wrong: a key for another class, an origin that isn't set, or a
    // target system that isn't supported. A single message is expected, so the rest of each
    // request must be acceptable.
    const struct
    {
        const char* key;
        base::TextureOrigin origin;
        TargetSystem system;
        const char* reason;
    } cases[] = {
        {"EnergyPreservingSVBRDF",
         base::TextureOrigin::TopLeft,
         {},
         "Unsupported representation (class SVBRDF, version 1.0.0)!"},
        {"SVBRDF", {}, {}, "Invalid value for texture origin argument"},
        {"SVBRDF", base::TextureOrigin::TopLeft, TargetSystem::WebGl,
         "Invalid or unsupported target system ID"},
    };
    for (const auto& c : cases) {
        // Built anew for each case because the decoder takes ownership. The plain pointers below
        // point into this tree and are used only before the material is moved away.
        auto material = std::make_unique<items::ZelMaterialItem>();
        auto* svbrdf = material->appendRepresentation(std::make_unique<items::ZelRepresentationItem>(
            items::RepresentationKind::Svbrdf, container::Version{1, 0, 0}));
        svbrdf->representationClass = RepresentationClass::Svbrdf;
        auto* specular = svbrdf->appendChild(std::make_unique<items::ZelRepresentationItem>(
            items::RepresentationKind::SpecularModel, container::Version{1, 0, 0}));
        // The model needs its parameters, or else a message about them could take the place of the
        // expected one.
        specular->parameters["Model"] = std::wstring(L"Ward");
        specular->parameters["Variant"] = std::wstring(L"Ward1992");
        specular->parameters["Normalized"] = true;
        specular->parameters["Anisotropic"] = specular->parameters["Fresnel"] = false;
        test::CapturedLog log;
        EXPECT_FALSE(createTextureDecoderByKey(c.key)->createFromItem(
            std::move(material), {color::defaultSrgbColorSpec(), c.origin, c.system}, nullptr));
        EXPECT_EQ(log.take(), Messages{std::string("error: ") + c.reason});
    }
}

} // namespace
} // namespace zel::decode
