/*
 * Holds the GLSL code for car paint, compiled here as C++, against the CPU decoder. The fixture
 * writes a material with random but repeatable contents, and a TextureDecoder turns it into shader
 * inputs. setUniforms() copies these into the globals that the GLSL functions read, after which
 * reflectFirstCarPaint() has to agree with CPUDecoder::eval(). The globals outlive a decoder, so
 * they must be set again for each new one before anything is shaded. The smaller tests read the
 * shader inputs directly.
 */
#include <zel/decoding/cpu_decoder.h>
#include <zel/decoding/texture_decoder.h>

#include <algorithm>
#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "interface/decoded_textures.h"
#include "interface/shader_inputs.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace zel::interface::first_car_paint {

using namespace test::glsl;

// These have to stand before the includes, since the preprocessor only replaces names in the text
// that follows.
#define HIGHLIGHT CookTorrance
#define FRESNEL Schlick1994
#define COAT RefractiveDiracNoSolidAngleCompression
// clang-format off
#include "fresnel.glsl"
#include "highlights.glsl"
#include "coats.glsl"
#include "directions.glsl"
#include "paint.glsl"
#include "first_car_paint.glsl"
// clang-format on

namespace {

class FirstCarPaint : public testing::Test
{
protected:
    // Gives multiples of 1/256 from 0 to 255/256. These are exact as float and as half, so storing
    // the patches as half loses nothing.
    float draw() { return static_cast<float>(random_() % 256) / 256; }
    vec3 drawDirection()
    {
        // The tilt stays below 1.5 radians, about 86 degrees, so that z is positive and directions
        // never reach the horizon. The turn stays just short of a full circle.
        const float tilt = 1.5f * draw(), turn = 6 * draw();
        return {std::sin(tilt) * std::cos(turn), std::sin(tilt) * std::sin(turn), std::cos(tilt)};
    }

    /// Lobes below glass, and flakes seen along the normal and at 45 degrees, below a ring of eight lights
    /// and one in its middle.
    void addPaint()
    {
        const auto paint = test::addFirstCarPaint(material_);
        paint.coat.set("BinderIOR", 1.5f);
        // The number of values has to match the extents given with them below, here 180.
        std::vector<float> table(4 * 3 * 5 * 3);
        std::ranges::generate(table, [&] { return draw(); });
        paint.table.set("Data", table, {4, 3, 5, 3});
        // The light in the middle comes first. The others are 45 degrees apart, and since 0.9
        // squared and 0.4358899 squared add up to 1, they have unit length. That makes 9 rows of
        // 3.
        std::vector<float> lights = {0, 0, 1};
        for (int i = 0; i < 8; ++i)
            lights.insert(lights.end(), {0.9f * std::cos(static_cast<float>(i) * 0.7853982f),
                                         0.9f * std::sin(static_cast<float>(i) * 0.7853982f), 0.4358899f});
        std::vector<Imath::half> patches(5 * 2 * 4 * 3);
        std::ranges::generate(patches, [&] { return Imath::half(draw()); });
        std::vector<int32_t> map;
        // One entry for each pair of 2 views and 9 lights. An entry is its size, 3 by 2, followed
        // by 6 patch indices below 5. Entry 7 has the size 0 by 0 and no indices, so that the
        // entries differ in length and a reader has to step over each by its own size.
        for (int entry = 0; entry < 18; ++entry) {
            const bool isEmpty = entry == 7;
            map.insert(map.end(), {isEmpty ? 0 : 3, isEmpty ? 0 : 2});
            for (int tile = 0; tile < (isEmpty ? 0 : 6); ++tile)
                map.push_back(static_cast<int32_t>(random_() % 5));
        }
        paint.flakes.set("Views", {0.0f, 0.0f, 1.0f, std::sqrt(0.5f), 0.0f, std::sqrt(0.5f)}, {2, 3})
            .set("Lights", lights, {9, 3})
            .set("Patches", patches, {5, 2, 4, 3})
            .set("SynthSize", {3, 2})
            .set("SynthMap", map);
        addPreset().set("Spatial_Scale", 2.0f).set("BRDF_Scale", 0.5f).set("Flake_Scale", 0.75f);
    }

    /// With what somebody has changed in a material editor.
    test::GroupBuilder addPreset()
    {
        // The preset counts through DefaultPreset, which has to carry the same name as the group.
        return material_.group()
            .group("@Melidus", "Collection<MelidusTool>")
            .group("melidus.edit", "MelidusEdit")
            .group("Presets", "Collection<Preset>")
            .set("DefaultPreset", "Edited")
            .group("Edited", "Preset");
    }

    test::ZelFileBuilder builder_;
    // Built from builder_, which therefore has to be declared first.
    test::MaterialBuilder material_{builder_};

private:
    std::mt19937 random_{1};
};

// Fills the globals of the included GLSL code from the decoder. Each name given as text has to be
// the name under which the decoder offers that input.
void setUniforms(const TextureDecoder& decoder)
{
    const ShaderInputs inputs(decoder);
    inputs.set("IOR", IOR);
    inputs.set("CT_diffuse", CT_diffuse);
    inputs.set("CT_coeffs", CT_coeffs);
    inputs.set("CT_spreads", CT_spreads);
    inputs.set("CT_F0s", CT_F0s);
    inputs.set("btf_patch_size", btf_patch_size);
    inputs.set("btf_synth_size", btf_synth_size);
    inputs.set("btf_num_light_dirs", btf_num_light_dirs);
    inputs.set("btf_num_view_dirs", btf_num_view_dirs);
    inputs.set("brdf_scale", brdf_scale);
    inputs.set("flake_scale", flake_scale);
    inputs.set("btf_spatial_scale", btf_spatial_scale);
    inputs.set("btf_view_parab_dist", btf_view_parab_dist);
    inputs.set("BRDFcolors", BRDFcolors);
    inputs.set("BTFpatches", BTFpatches);
    inputs.set("BTFsynth", BTFsynth);
    inputs.set("BTFLightIndicesAndWeights", BTFLightIndicesAndWeights);
    textureOrigin = decoder.getTargetTextureOrigin();
}

TEST_F(FirstCarPaint, IsDrawnByTheHeaderAsTheCPUDecoderEvaluatesIt)
{
    addPaint();
    test::OpenedFile file(builder_, true);
    // Both colour spaces and both origins are tried, with the same origin for the two decoders,
    // because the place on the surface means the same to both only then.
    for (const char* colorSpace : {"sRGB,E", "XYZ,E"})
        for (const int origin : {0, 1}) {
            SCOPED_TRACE(std::string(colorSpace) + ", origin " + std::to_string(origin));
            const Owned<CPUDecoder> evaluating(
                CPUDecoder::create(firstRepresentation(file), colorSpace, origin));
            const Owned<TextureDecoder> textures(
                TextureDecoder::create(firstRepresentation(file), colorSpace, origin, 0));
            // Has to come before the first use of either decoder, as creation may return null.
            ASSERT_TRUE(evaluating && textures);
            EXPECT_TRUE(textures->hasFlakes());
            EXPECT_TRUE(textures->hasClearCoat());
            // 3 tiles across, from SynthSize, times 4 pixels for each patch.
            EXPECT_EQ(textures->getWidthPixel(), 12);
            setUniforms(*textures);
            for (int i = 0; i < 200; ++i) {
                // The first view is straight from above, but for a rounding error.
                const vec3 light = drawDirection(), view = i > 0 ? drawDirection() : vec3(0, 0, 0.99999994f);
                // Without the 0.003 the coordinates would be multiples of 1/32, and round places
                // such as 0 could lie right on an edge, where a rounding error sends the two
                // evaluations to different texels.
                const vec2 place(8 * draw() - 4 + 0.003f, 8 * draw() - 4 + 0.003f);
                vec3 expected;
                // Vectors go in and out as bare floats, by the address of their first component,
                // so the components have to lie next to each other.
                evaluating->eval(&expected.x, nullptr, &light.x, &view.x, &place.x);
                const vec3 color = reflectFirstCarPaint(light, view, place);
                // The tolerance is absolute near zero and relative for bright colours: 0.002 at 0,
                // and 0.01 at 4.
                for (int c = 0; c < 3; ++c)
                    EXPECT_NEAR(color[c], expected[c], 2e-3f * (1 + std::abs(expected[c]))) << i;
            }
        }
}

TEST_F(FirstCarPaint, TellsShadersWhetherItWasEdited)
{
    test::addFirstCarPaint(material_);
    // Neither value is the plain 1 or 0 of an unedited paint, so a default cannot pass for them.
    addPreset().set("Rough_Scale", 1.25f).set("Hue_Rot", 30.0f);
    test::OpenedFile file(builder_, true);
    const Owned<TextureDecoder> textures(TextureDecoder::create(firstRepresentation(file), "sRGB,E", 0, 0));
    ASSERT_TRUE(textures);
    EXPECT_EQ(ShaderInputs(*textures).read<float>("btf_rough_scale"), std::vector{1.25f});
    EXPECT_EQ(ShaderInputs(*textures).read<float>("hue_rot"), std::vector{30.0f});
}

TEST_F(FirstCarPaint, HasBlackTexturesInPlaceOfFlakes)
{
    test::addFirstCarPaint(material_);
    test::OpenedFile file(builder_, true);
    const Owned<TextureDecoder> textures(TextureDecoder::create(firstRepresentation(file), "sRGB,E", 0, 0));
    ASSERT_TRUE(textures);
    // The count includes the placeholders, so a shader can bind its samplers whether or not there
    // are flakes.
    EXPECT_EQ(textures->getNumTextures(), 4);
    EXPECT_FALSE(textures->hasFlakes());
    EXPECT_FALSE(textures->hasClearCoat());
    const ShaderInputs shader(*textures);
    // Textures 1 and 2 are the placeholders: a single texel with three channels each.
    for (const int texture : {1, 2}) {
        const base::Texture<float> black = shader.readTexture(texture, 0, texture == 2 ? 6 : 0);
        EXPECT_EQ(black.extents(), (base::ImageExtents{1, 1, 1, 3}));
        EXPECT_EQ(black.data()[0], 0);
    }
    EXPECT_TRUE(shader.read<int32_t>("btf_patchtex_size").empty());
    EXPECT_EQ(shader.read<int32_t>("btf_synth_size"), (std::vector<int32_t>{0, 0}));
    EXPECT_EQ(shader.read<float>("btf_view_parab_dist"), (std::vector<float>{1}));
}

} // namespace
} // namespace zel::interface::first_car_paint
