/*
 * Runs the car paint shader as C++ and compares it with the CPU decoder, for paints with different
 * highlights and coats. The GLSL files are included into this namespace, and the functions that a
 * shader would fix by #defines are looked up in `chosen`, so one build of the shader serves all
 * paints. A test writes a paint with addPaint, sets `chosen` and then the uniforms, and only then
 * calls reflectCarPaint. Another test recomputes the smaller level of the flake texture by hand.
 */
#include <zel/decoding/cpu_decoder.h>
#include <zel/decoding/texture_decoder.h>

#include <algorithm>
#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "interface/owned.h"
#include "interface/shader_inputs.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace zel::interface::car_paint {

using namespace test::glsl;
using test::MaterialBuilder;
using test::TestTexture;

// clang-format off
#include "fresnel.glsl"
#include "highlights.glsl"
#include "coats.glsl"
// clang-format on

/// What a shader chooses by its #defines.
struct ModelFunctions
{
    float (*highlight)(vec3, vec3, vec3, vec2);
    Coat (*coat)(vec3, vec3, vec3, float); ///< null without a coat
};
// Has to be declared before the shaders below are included, as the macros put its members into
// their code, and has to be set before a shader function is called.
ModelFunctions chosen;
#define HIGHLIGHT chosen.highlight
#define FRESNEL Schlick1994
#define COAT chosen.coat
// clang-format off
#include "directions.glsl"
#include "paint.glsl"
#include "car_paint.glsl"
// clang-format on

namespace {

// Gives multiples of 1/256 from 0 up to 255/256, so 1 is never reached. The generator moves on
// with each call, so changing the order or size of calls changes the values that follow.
std::vector<float> draw(std::mt19937& random, size_t count)
{
    std::vector<float> values(count);
    std::ranges::generate(values, [&] { return static_cast<float>(random() % 256) / 256; });
    return values;
}

struct PaintCase
{
    const char* name;
    const char* model;
    ModelFunctions functions;
    int numThetaI;
    const char* flakeOrigin;
};
// The first paint also serves the test of the blurred levels, which relies on its flakes having
// four slices.
const PaintCase kPaints[] = {
    {"GGX below glass",
     "GGXSpecularModel",
     {GGXWalter2007, RefractiveDiracNoSolidAngleCompression},
     4,
     "TOP_LEFT"},
    {"Cook-Torrance below a thin coat",
     "CookTorranceSpecularModel",
     {CookTorrance, NonRefractiveDirac},
     8,
     "TOP_LEFT"},
    {"GGX without a coat", "GGXSpecularModel", {GGXWalter2007, nullptr}, 8, "BOTTOM_LEFT"},
};

/// Two lobes, and flakes for three of eight flake angles at two of the incidences.
void addPaint(MaterialBuilder& material, const PaintCase& paintCase)
{
    std::mt19937 random(1);
    const auto paint = test::addCarPaint(material, paintCase.model, paintCase.functions.coat);
    if (paintCase.functions.coat) {
        material.set(paint.whole, "IOR", {.values = {1.5f}});
        // Derived from the function that the shader will call, so that the file and the shader
        // agree about refraction.
        paint.whole.set("NoRefraction", paintCase.functions.coat == NonRefractiveDirac);
    }
    // 4 x 3 texels with three channels need the 36 values.
    material.set(paint.table, "Data",
                 {.width = 4, .height = 3, .values = draw(random, 36), .sizeMM = 8, .colorSpec = "sRGB,E"});
    material.set(paint.diffuse, "Color", {.values = {0.25f}});
    // Cook-Torrance takes colour, spread and F0 of a lobe as three values of one parameter, while
    // GGX has a parameter for each. The numbers are the same in both branches: 0.5, 0.25, 0.25 and
    // 1, 0.5, 0.125.
    if (paintCase.functions.highlight == CookTorrance) {
        material.setEach(paint.specular, "Lobes",
                         {{.values = {0.5f, 0.25f, 0.25f}}, {.values = {1, 0.5f, 0.125f}}});
    } else {
        material.setEach(paint.specular, "Color", {{.values = {0.5f}}, {.values = {1}}});
        material.setEach(paint.specular, "Lobes", {{.values = {0.25f}}, {.values = {0.5f}}});
        material.setEach(paint.specular, "Fresnel", {{.values = {0.25f}}, {.values = {0.125f}}});
    }
    std::vector<TestTexture> patches;
    for (int i = 0; i < 3; ++i)
        patches.push_back({.width = 8,
                           .height = 4,
                           .values = draw(random, 96),
                           .sizeMM = 8,
                           .colorSpec = "sRGB,E",
                           .origin = paintCase.flakeOrigin});
    // The entries 0 to 2 are indices of the three patches, and -1 stands where there is no patch.
    // Patch 1 is used twice, so four entries lead to flakes.
    const auto flakes = test::addFlakes(material, paint, 8, {2, 0, 1, /**/ 1, -1, -1}, 2, patches);
    flakes.set("NumThetaI", paintCase.numThetaI);
}

/// `tilt` and `turn` are between 0 and 1.
vec3 directionOf(float tilt, float turn)
{
    // The tilt stays below 1.5 radians, or 86 degrees, so directions never reach the horizon. The
    // turn stays below 6 radians, just short of a full circle.
    return {std::sin(1.5f * tilt) * std::cos(6.0f * turn), std::sin(1.5f * tilt) * std::sin(6.0f * turn),
            std::cos(1.5f * tilt)};
}

// Fills the global variables that the included shaders read, so it has to run again for each new
// decoder before anything is drawn.
void setUniforms(const TextureDecoder& decoder)
{
    const ShaderInputs inputs(decoder);
    inputs.set("IOR", IOR);
    inputs.set("CT_diffuse", CT_diffuse);
    inputs.set("CT_coeffs", CT_coeffs);
    inputs.set("CT_spreads", CT_spreads);
    inputs.set("CT_F0s", CT_F0s);
    inputs.set("num_thetaF", num_thetaF);
    inputs.set("num_thetaI", num_thetaI);
    inputs.set("max_thetaI", max_thetaI);
    inputs.set("thetaFI_sliceLUT", thetaFI_sliceLUT);
    inputs.set("BRDFcolors", BRDFcolors);
    inputs.set("BTFflakes", BTFflakes);
}

TEST(CarPaint, ShadersDrawByTheHeaderWhatTheCPUDecoderEvaluates)
{
    for (const PaintCase& paint : kPaints) {
        test::ZelFileBuilder builder;
        MaterialBuilder material(builder);
        addPaint(material, paint);
        test::OpenedFile file(builder, true);
        // Must match the model and coat just written to the file, or the shader would draw another
        // paint than the decoder evaluates.
        chosen = paint.functions;
        for (const char* colorSpace : {"sRGB,E", "XYZ,E"})
            for (const int origin : {0, 1}) {
                SCOPED_TRACE(std::string(paint.name) + ", " + colorSpace + ", origin " +
                             std::to_string(origin));
                const Owned<CPUDecoder> evaluating(
                    CPUDecoder::create(firstRepresentation(file), colorSpace, origin));
                const Owned<TextureDecoder> textures(
                    TextureDecoder::create(firstRepresentation(file), colorSpace, origin, 0));
                ASSERT_TRUE(evaluating && textures);
                // A coat adds one texture to the two that each paint has.
                EXPECT_EQ(textures->getNumTextures(), paint.functions.coat ? 3 : 2);
                EXPECT_TRUE(textures->hasFlakes());
                EXPECT_EQ(textures->hasClearCoat(), paint.functions.coat != nullptr);
                setUniforms(*textures);
                // As the shader's origin is relative to the stored flakes, patches that start at
                // the bottom swap 0 and 1.
                textureOrigin = paint.flakeOrigin == std::string("TOP_LEFT") ? origin : 1 - origin;

                // Starting anew here gives each colour space and origin the same directions and
                // places.
                std::mt19937 random(2);
                for (int i = 0; i < 200; ++i) {
                    const auto values = draw(random, 6);
                    const vec3 light = directionOf(values[0], values[1]);
                    const vec3 view = directionOf(values[2], values[3]);
                    // Without the offset, places would be multiples of 1/32 and often fall exactly
                    // on a border between the flake texels, which are 1 mm wide. There, shader and
                    // decoder could round to different sides.
                    const vec2 place(8 * values[4] - 4 + 0.003f, 8 * values[5] - 4 + 0.003f);
                    vec3 expected;
                    evaluating->eval(&expected.x, nullptr, &light.x, &view.x, &place.x);
                    const vec3 color = reflectCarPaint(light, view, vec3(0, 0, 1), place, 0);
                    // The bound grows with the value: 0.002 for black and 0.01 for a value of 4.
                    for (int c = 0; c < 3; ++c)
                        EXPECT_NEAR(color[c], expected[c], 2e-3f * (1 + expected[c])) << i;
                }
            }
    }
}

TEST(CarPaint, LevelsOfFlakesAreBlurred)
{
    test::ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addPaint(material, kPaints[0]);
    test::OpenedFile file(builder, true);
    const Owned<TextureDecoder> textures(TextureDecoder::create(firstRepresentation(file), "sRGB,E", 0, 0));
    ASSERT_TRUE(textures);
    ASSERT_EQ(textures->getTextureNumMipLevels(1), 2); // 8 x 4 and 4 x 2 texels
    const ShaderInputs shader(*textures);
    const base::Texture<float> full = shader.readTexture(1), half = shader.readTexture(1, 1);
    float sum = 0;
    // A Gaussian over three by three texels: 1 in the middle, 0.135 beside it and 0.018 at the
    // corners.
    const auto weightOf = [](int i, int j) { return std::exp(-2.0f * static_cast<float>(i * i + j * j)); };
    for (uint64_t slice = 0; slice < 4; ++slice)
        for (int y = 0; y < 2; ++y)
            for (int x = 0; x < 4; ++x) {
                // Both sums start again for each texel of the smaller level.
                float value = sum = 0;
                for (int j = -1; j <= 1; ++j)
                    for (int i = -1; i <= 1; ++i) {
                        sum += weightOf(i, j);
                        // Texel x of the smaller level is centred on 2x of the full one. At the
                        // near edges abs mirrors the index, so -1 reads texel 1; at the far edges
                        // 2 x 3 + 1 = 7 and 2 x 1 + 1 = 3 are still inside 8 x 4.
                        value +=
                            weightOf(i, j) * full.pixel(std::abs(2 * x + i), std::abs(2 * y + j), slice)[1];
                    }
                // Dividing by the sum of the weights, about 1.61, keeps the brightness of an even
                // area unchanged.
                EXPECT_NEAR(half.pixel(x, y, slice)[1], value / sum, 1e-3f);
            }
}

} // namespace
} // namespace zel::interface::car_paint
