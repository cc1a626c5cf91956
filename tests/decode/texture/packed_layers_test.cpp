// Volumes and stacks for shaders with packed textures.

#include <gtest/gtest.h>

#include "loaded_textures.h"
#include "support/captured_log.h"
#include "support/coated_stack.h"

namespace zel::decode {
namespace {

using Messages = std::vector<std::string>;
using Names = std::vector<std::string>;

// Loads volumes below three kinds of coats and checks that clearcoatTex appears when the normals
// are tilted or the coat is rough, even if its normals are flat everywhere.
TEST(PackedLayers, AVolumeHasTheTextureOfACoatThatIsRoughOrNotFlat)
{
    // Coats of volumes are the same everywhere, unless they are layers.
    const test::TestTexture flat{.values = {0, 0, 1}}, tilted{.values = {0.6f, 0, 0.8f}},
        flatMap{.width = 2, .values = {0, 0, 1, 0, 0, 1}, .sizeMM = 20};
    const struct
    {
        const char* name;
        test::TestTexture normal;
        bool isRough;
        Names textures;
        Messages messages;
    } cases[] = {
        {"smooth and flat", flat, false, {"SigmaS", "SigmaA", "PhaseFuncG"}, {}},
        {"smooth", tilted, false, {"SigmaS", "SigmaA", "PhaseFuncG", "clearcoatTex"}, {}},
        {"rough",
         flatMap,
         true,
         {"SigmaS", "SigmaA", "PhaseFuncG", "clearcoatTex"},
         {"warning: Rough coating is missing its Gaussian texture"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        const auto addVolume = [&](const test::GroupBuilder& holder, const char* name) {
            const auto volume = holder.group(name, "Volumetric");
            material.set(volume, "SigmaA", {.values = {1, 2, 3}, .colorSpec = "400,500,600 nm"});
            material.set(volume, "SigmaS", {.values = {4, 4, 4}, .colorSpec = "400,500,600 nm"});
            material.set(volume, "PhaseFuncG", {.values = {0.25f}});
        };
        // A rough coat needs a specular model of its own, so it is written as a layer above the
        // volume: operand 0 sums up reflection and transmission, operand 1 is the volume. A smooth
        // coat is a filter with the volume as its input.
        if (c.isRough) {
            const auto layers =
                test::addOperandsOf(material.addRepresentation("LayeringOperator", "Volumetric"));
            const auto coat = test::addOperandsOf(layers.group("0", "SummationOperator")
                                                      .set("Version", {1, 8, 0})
                                                      .set("RepresentationClass", "SVBSDF"));
            const auto specular = coat.group("0", "GGXSpecularModel");
            specular.set("Variant", "Ross2005").set("Fresnel", true).set("FresnelVariant", "SimpleFresnel");
            const auto transmission = coat.group("1", "RefractiveDiracTransmissionModel");
            material.set(transmission, "Normal", c.normal);
            material.set(transmission, "IOR", {.values = {1.5f}});
            addVolume(layers, "1");
        } else {
            const auto coat = material.addRepresentation("ClearCoatFilter", "Volumetric");
            coat.set("TransmissionVariant", "");
            material.set(coat, "Normal", c.normal);
            material.set(coat, "IOR", {.values = {1.5f}});
            addVolume(coat, "@Input");
        }
        // Has to exist before loading, as the warning is logged there.
        test::CapturedLog log;
        const auto decoder = loadTextures(builder, TargetSystem::PackedGlsl);
        EXPECT_EQ(log.take(), c.messages);
        ASSERT_TRUE(decoder);
        EXPECT_EQ(namesOf(*decoder), c.textures);
        const uint64_t width = c.normal.width;
        // The volume's own parameters are constants, so the decoder takes its size from the
        // normals of the coat: 2 texels and 20 mm in the rough case.
        EXPECT_EQ(decoder->getWidthPixel(), static_cast<int64_t>(width));
        EXPECT_EQ(decoder->getWidthMM(), c.normal.sizeMM);
        // Without a coat texture, the last entry would be a parameter of the volume.
        if (c.textures.size() < 4)
            continue;
        const TextureEntry& entry = decoder->textures().back();
        const base::Texture<base::half>& layers = levelOf(entry);
        // A rough coat adds a second layer to the texture. The loop below reads the first layer,
        // which has the normal in three channels and the IOR of 1.5 in the fourth.
        EXPECT_EQ(layers.extents(), (base::ImageExtents{width, 1, c.isRough ? 2u : 1u, 4}));
        EXPECT_EQ(entry.widthMM, c.normal.sizeMM);
        for (uint64_t x = 0; x < width; ++x)
            for (uint64_t channel = 0; channel < 4; ++channel)
                EXPECT_EQ(layers.pixel(x, 0)[channel],
                          base::half(channel < 3 ? c.normal.values[3 * x + channel] : 1.5f));
    }
}

// Layers of a stack are decoded one by one, with the coat as layer 0 and the base as layer 1. The
// coat has no textures, so its description is what tells how it transmits light.
TEST(PackedLayers, OnlyTheBaseOfAStackHasTextures)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    test::addCoatedStack(material, "RefractiveDiracTransmissionModel");
    const auto stack = loadTextures(builder, TargetSystem::PackedGlsl);
    ASSERT_TRUE(stack);
    ASSERT_EQ(stack->getNumLayers(), 2);
    const auto coat = stack->createLayerDecoder(0, nullptr), base = stack->createLayerDecoder(1, nullptr);
    // Creating a layer's decoder can fail on its own, even though the stack was loaded, so both
    // are checked before use.
    ASSERT_TRUE(coat && base);
    EXPECT_EQ(namesOf(*coat), Names());
    EXPECT_EQ(coat->description().transmissionModel, base::TransmissionModelType::RefractiveDirac);
    EXPECT_EQ(namesOf(*base), Names{"svbrdfTex"});
}

} // namespace
} // namespace zel::decode
