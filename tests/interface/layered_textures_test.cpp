// Stacks and volumes as hosts get them: a decoder for each layer.

#include "interface/decoded_textures.h"
#include "support/captured_log.h"
#include "support/material_builder.h"
#include "support/stored_representations.h"

namespace zel::interface {
namespace {

using test::CapturedLog;
using test::GroupBuilder;
using test::MaterialBuilder;
using test::ZelFileBuilder;
using Messages = std::vector<std::string>;
using Values = std::vector<float>;

// Decoders report this class with "org.zelmd." in front.
constexpr char kRefractive[] = "RefractiveDiracTransmissionModel";

// The index is the name of a group and so is text. What an operand holds depends on its parent:
// here "0" of an SVBRDF takes the colour, but "0" of an SVBSDF takes the lobes.
GroupBuilder operand(const GroupBuilder& representation, const char* index)
{
    return representation.group("@Operands").group(index);
}

/// Colours that a host wants in another space, from another corner.
void addBase(MaterialBuilder& material, const GroupBuilder& parent, const char* name)
{
    // The four texels all differ, so that a wrong origin or a missing colour conversion changes
    // the result.
    const auto svbrdf = test::addSvbrdf(parent, name);
    material.set(operand(svbrdf, "0"), "Color",
                 {.width = 2,
                  .height = 2,
                  .values = {0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f, 0.9f, 1.0f, 0.0f, 0.5f},
                  .sizeMM = 20,
                  .colorSpec = "sRGB,E",
                  .origin = "TOP_LEFT"});
    material.set(operand(svbrdf, "1"), "Lobes", {.values = {0.3f}});
}

// Asks a decoder for one of its texts, chosen by a pointer to the method. If the call writes
// nothing, "none" is returned.
std::string textOf(const TextureDecoder& decoder, bool (TextureDecoder::*answer)(char*, int) const)
{
    char text[64] = "none";
    (decoder.*answer)(text, sizeof text);
    return text;
}

// The result is empty if the stack has no layer of this index.
Decoder createLayer(const Decoder& stack, int index)
{
    return Decoder(stack->createLayerDecoder(index));
}

// Builds alpha over displacement over two layers. The stack itself must offer only the textures of
// the two filters, and each layer only its own.
TEST(LayeredTextures, EachLayerHasADecoderOfItsOwn)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto alpha = material.addRepresentation("TransparencyFilter", "TransmissiveLayered");
    material.set(alpha, "Alpha", {.values = {0.5f}});
    // The filters are nested through "@Input", so the decoder has to pass through both before it
    // reaches the layers.
    const auto height = alpha.group("@Input", "DisplacementFilter");
    material.set(height, "Height", {.width = 2, .values = {1, 2}, .sizeMM = 30});
    const auto layers = test::addOperands(height.group("@Input", "LayeringOperator"));
    const auto coat = test::addSvbsdf(layers, "0", kRefractive);
    material.set(operand(coat, "0"), "Lobes", {.width = 2, .values = {0.1f, 0.2f}, .sizeMM = 40});
    material.set(operand(coat, "1"), "IOR", {.values = {1.5f}});
    addBase(material, layers, "1");

    // Neither the colour space nor the origin is that of the stored colours, so both have to be
    // converted, also in the layers.
    Decoder stack = decode(builder, "sRGB,D65", 1);
    ASSERT_TRUE(stack);
    EXPECT_EQ(textOf(*stack, &TextureDecoder::getRepresentationClass), "TransmissiveLayered");
    EXPECT_TRUE(stack->hasAlphaTransparency() && stack->hasDisplacement());
    const Textures whole = readTextures(*stack);
    ASSERT_EQ(whole.size(), 2u);
    EXPECT_EQ(whole[0].first, "Alpha");
    EXPECT_EQ(whole[1].first, "Height");
    EXPECT_EQ(whole[1].second.values, (Values{1, 2}));
    ASSERT_EQ(stack->getNumLayers(), 2);
    CapturedLog log;
    // The nearest indices on either side of the valid 0 and 1.
    for (const int index : {-1, 2}) {
        EXPECT_FALSE(createLayer(stack, index)) << index;
        EXPECT_EQ(log.take(), Messages{"error: zel::decoding::v1_9::TextureDecoder::createLayerDecoder(): "
                                       "TextureDecoder creation failed"});
    }
    const Decoder top = createLayer(stack, 0);
    const Decoder base = createLayer(stack, 1);
    // The layers are read only after the stack is gone, so they must not depend on it.
    stack.reset();

    ASSERT_TRUE(top);
    EXPECT_EQ(textOf(*top, &TextureDecoder::getRepresentationClass), "SVBSDF");
    char profile[64];
    int version = 0;
    EXPECT_TRUE(top->getRepresentationCompatibilityProfile(profile, sizeof profile, version));
    EXPECT_STREQ(profile, "ZelSvbsdfGGXDirac");
    EXPECT_EQ(textOf(*top, &TextureDecoder::getTransmissionModelType),
              "org.zelmd.RefractiveDiracTransmissionModel");
    EXPECT_EQ(textOf(*top, &TextureDecoder::getBrdfSpecularModelType), "org.zelmd.GGXSpecularModel");
    // A layer is not a stack, so asking it for layers ends here.
    EXPECT_EQ(top->getNumLayers(), 0);
    // The layer has taken over the origin that was asked of the stack.
    EXPECT_EQ(top->getTargetTextureOrigin(), 1);
    // The width comes from the coat's own lobes, not from the 30 mm of the height above it.
    EXPECT_EQ(top->getWidthMM(), 40);
    // The order counts, as the textures are compared by position. The file sets only the
    // refractive index and the lobes of the coat; the other three are defaults that the decoder
    // fills in.
    const std::pair<const char*, Values> expected[] = {
        {"IOR", {1.5f}},
        {"Normal", {0, 0, 1}},
        {"TransmissionColor", {1, 1, 1}}, // white in the space of the host
        {"SpecularRoughness", {0.1f, 0.2f}},
        {"InternalReflectionAmount", {0}},
    };
    const Textures ofCoat = readTextures(*top);
    // Has to stop the test on a mismatch, since the loop indexes both lists with one counter.
    ASSERT_EQ(ofCoat.size(), std::size(expected));
    for (size_t i = 0; i < ofCoat.size(); ++i) {
        EXPECT_EQ(ofCoat[i].first, expected[i].first);
        EXPECT_EQ(ofCoat[i].second.values, expected[i].second) << ofCoat[i].first;
    }

    // The same base layer, stored as a representation of its own and decoded with the same
    // arguments. Reading it from the stack must give equal names, extents, values and widths, in
    // the same order.
    ZelFileBuilder alone;
    MaterialBuilder sameMaterial(alone);
    addBase(sameMaterial, sameMaterial.group().group("@Representations", "Enumeration<Representation>"), "0");
    const Decoder svbrdf = decode(alone, "sRGB,D65", 1);
    ASSERT_TRUE(base && svbrdf);
    EXPECT_EQ(readTextures(*base), readTextures(*svbrdf));
}

// Two coats with different refractive indices, 1.5 in the upper layer and 1.25 in the lower, show
// that neither takes the place of the other.
TEST(LayeredTextures, ABaseLayerKeepsACoatOfItsOwn)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto layers =
        test::addOperands(material.addRepresentation("LayeringOperator", "TransmissiveLayered"));
    material.set(operand(test::addSvbsdf(layers, "0", kRefractive), "1"), "IOR", {.values = {1.5f}});
    const auto lowerCoat = test::addClearCoat(layers, "1", "SVBRDF", true);
    material.set(lowerCoat, "IOR", {.values = {1.25f}});
    addBase(material, lowerCoat, "@Input");
    const Decoder stack = decode(builder);
    ASSERT_TRUE(stack);
    EXPECT_EQ(findTexture(*createLayer(stack, 0), "IOR").values, Values{1.5f});
    // In the upper layer the coat is the layer itself and its index is called IOR. Here it belongs
    // to the material below it and goes by another name.
    EXPECT_EQ(findTexture(*createLayer(stack, 1), "ClearcoatIOR").values, Values{1.25f});
}

// The coefficients are stored at 3 wavelengths and asked for at 5, so they have to be
// interpolated, and each wavelength becomes a channel.
TEST(LayeredTextures, AVolumeIsThreeTexelsAndItsRefractiveIndex)
{
    ZelFileBuilder builder;
    MaterialBuilder material(builder);
    const auto coat = material.addRepresentation("ClearCoatFilter", "Volumetric");
    coat.set("TransmissionVariant", "");
    material.set(coat, "IOR", {.values = {1.5f}});
    // The volume is the input of the coat, so the decoder has to report the two together.
    const auto volume = coat.group("@Input", "Volumetric");
    material.set(volume, "SigmaA", {.values = {1, 2, 3}, .colorSpec = "400,500,600 nm"});
    material.set(volume, "SigmaS", {.values = {4, 4, 4}, .colorSpec = "400,500,600 nm"});
    material.set(volume, "PhaseFuncG", {.values = {0.25f}});

    test::OpenedFile file(builder);
    const Values wavelengths = {400, 450, 500, 550, 600};
    const Decoder decoder(
        TextureDecoder::createSpectral(firstRepresentation(file), wavelengths.data(), 5, 0, 0));
    ASSERT_TRUE(decoder);
    EXPECT_TRUE(decoder->hasClearCoat());
    EXPECT_EQ(textOf(*decoder, &TextureDecoder::getClearCoatTransmissionModelType),
              "org.zelmd.RefractiveDiracTransmissionModel");
    // SigmaA is 1 at 400 nm and 2 at 500 nm, which makes 1.5 at 450 nm, and likewise 2.5 at 550
    // nm. The scattering is the same everywhere and stays 4. The order is the decoder's, not that
    // of the file. Widths are left out here and so have to be read as 0.
    const Textures expected = {{"SigmaS", {{1, 1, 1, 5}, {4, 4, 4, 4, 4}}},
                               {"SigmaA", {{1, 1, 1, 5}, {1, 1.5f, 2, 2.5f, 3}}},
                               {"PhaseFuncG", {{1, 1, 1, 1}, {0.25f}}}};
    EXPECT_EQ(readTextures(*decoder), expected);
    float ior = 0;
    char name[8];
    // The refractive index of the coat is a single number and is offered as a property; the list
    // of textures above does not have it.
    EXPECT_EQ(decoder->getNumProperties(), 1);
    EXPECT_TRUE(decoder->getPropertyName(0, name, sizeof name));
    EXPECT_STREQ(name, "IOR");
    // The last argument is the size of the buffer in bytes.
    EXPECT_TRUE(decoder->getProperty(0, &ior, 0, sizeof ior));
    EXPECT_EQ(ior, 1.5f);
}

TEST(LayeredTextures, TellWhyThereAreNone)
{
    // Each case is a material, a texture origin and the first message expected. The last two build
    // the same material and differ only in the origin. As exactly one reason may be logged, they
    // also show that the origin is checked before the contents.
    const struct
    {
        // A plain function pointer, so the lambdas below cannot capture anything.
        void (*build)(MaterialBuilder&);
        int origin;
        const char* reason;
    } cases[] = {
        // It would be its own base layer.
        {[](auto& material) {
             // A sum stands where the layers should be, under a representation that claims to be
             // layered.
             const auto operands =
                 test::addOperands(material.addRepresentation("SummationOperator", "TransmissiveLayered"));
             operands.group("0", "LambertDiffuseModel");
             operands.group("1", "GGXSpecularModel");
         },
         0, "Layering operator is missing!"},
        {[](auto& material) {
             test::addSvbsdf(material.group().group("@Representations", "Enumeration<Representation>"), "0",
                             kRefractive);
         },
         0, "Unsupported representation (class SVBSDF, version 1.9.0 not supported as root representation)!"},
        {[](auto& material) { material.addRepresentation("Volumetric", "Volumetric"); }, 0,
         "Resource item is not a color!"},
        {[](auto& material) { material.addRepresentation("Volumetric", "Volumetric"); }, 2,
         "Invalid value for texture origin argument"},
    };
    for (const auto& c : cases) {
        ZelFileBuilder builder;
        MaterialBuilder material(builder);
        c.build(material);
        // Made anew for each case, and only after the material is built, so that it holds just the
        // messages of decode().
        CapturedLog log;
        EXPECT_FALSE(decode(builder, "sRGB,E", c.origin)) << c.reason;
        // The reason comes first, then the general failure of create(), and nothing else may be
        // logged.
        EXPECT_EQ(log.take(),
                  (Messages{std::string("error: ") + c.reason, "error: zel::decoding::v1_9::TextureDecoder::"
                                                               "create(): TextureDecoder creation failed"}));
    }
}

} // namespace
} // namespace zel::interface
