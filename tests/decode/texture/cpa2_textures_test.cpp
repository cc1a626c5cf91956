/*
 * Checks which textures and scales a CPA2 car paint gets for each target system. The helper writes
 * one paint with a color table, a coat and a single flake texture, and the tests vary the target
 * system and the normals of the coat. Shaders with packed textures are told how often the textures
 * repeat and get no coat normals when these are flat. Target systems without such shaders have to
 * be refused, with an error in the log.
 */
#include "decode/texture/cpa2_textures.h"

#include <gtest/gtest.h>

#include "loaded_textures.h"
#include "support/captured_log.h"
#include "support/car_paint.h"

namespace zel::decode {
namespace {

using Floats = std::vector<float>;
using test::TestTexture;

std::unique_ptr<TextureDecoder> load(TargetSystem system,
                                     const TestTexture& coatNormals = {.values = {0, 0, 1}})
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const auto paint = test::addCarPaint(material, "GGXSpecularModel", true);
    // The 60 mm of this table are the size that the repeat counts in the tests refer to.
    material.set(paint.table, "Data",
                 {.width = 2, .values = {1, 0.5f, 0.25f, 0, 0, 0}, .sizeMM = 60, .colorSpec = "sRGB,E"});
    material.set(paint.diffuse, "Color", {.values = {0.25f}});
    material.setEach(paint.specular, "Color", {{.values = {1}}});
    material.setEach(paint.specular, "Lobes", {{.values = {0.3f}}});
    material.setEach(paint.specular, "Fresnel", {{.values = {0.04f}}});
    material.set(paint.whole, "IOR", {.values = {1.5f}});
    material.set(paint.whole, "Normal", coatNormals);
    test::addFlakes(material, paint, 8, {0}, 1,
                    {{.width = 2,
                      .height = 2,
                      .values = std::vector<float>(12, 0.5f),
                      .sizeMM = 20,
                      .colorSpec = "sRGB,E",
                      .origin = "TOP_LEFT"}});
    return loadTextures(builder, system);
}

TEST(Cpa2Textures, TellShadersForPackedTexturesHowOftenTheyRepeat)
{
    // The second texel is tilted but has unit length, so this coat is not flat. At 30 mm it is
    // half as wide as the color table.
    const TestTexture bumpy{.width = 2, .values = {0, 0, 1, 0.6f, 0, 0.8f}, .sizeMM = 30};

    const auto separate = load(TargetSystem::SeparateTextures);
    ASSERT_TRUE(separate);
    EXPECT_EQ(separate->textures().size(), 3);
    EXPECT_FALSE(separate->properties().contains("brdf_scale"));

    // A flat coat needs no texture there.
    const auto flat = load(TargetSystem::PackedGlsl);
    ASSERT_TRUE(flat);
    EXPECT_EQ(flat->textures().size(), 2);
    EXPECT_FALSE(flat->properties().contains("cc_uv_scale"));
    // The flakes measure 20 mm, so they repeat 60 / 20 = 3 times; the bumpy coat below repeats 60
    // / 30 = 2 times.
    EXPECT_EQ(getProperty<Floats>(*flat, "flakes_uv_scale"), (Floats{3, 3}));
    EXPECT_EQ(getProperty<float>(*flat, "brdf_scale"), 1);
    EXPECT_EQ(getProperty<float>(*flat, "clearcoat_scale"), 1);
    EXPECT_NEAR(getProperty<float>(*flat, "btf_lightsigma_sqr"), 0.0385531f, 1e-6f); // (pi / 16)^2

    const auto packed = load(TargetSystem::PackedGlsl, bumpy);
    ASSERT_TRUE(packed);
    ASSERT_EQ(packed->textures().size(), 3);
    EXPECT_EQ(packed->textures()[2].name, "ClearcoatNormal");
    EXPECT_EQ(getProperty<Floats>(*packed, "cc_uv_scale"), (Floats{2, 2}));
}

TEST(Cpa2Textures, RefuseWhatNoShaderTakes)
{
    test::CapturedLog log;
    for (const TargetSystem system : {TargetSystem::WebGl, TargetSystem::Ios}) {
        EXPECT_FALSE(load(system));
        // Taking the messages also empties the log, so each round sees its own error alone.
        EXPECT_EQ(log.take(), std::vector<std::string>{"error: TargetSystem not supported"});
    }
    EXPECT_FALSE(load(static_cast<TargetSystem>(4)));
    EXPECT_EQ(log.take(), std::vector<std::string>{"error: Not implemented yet"});
}

} // namespace
} // namespace zel::decode
