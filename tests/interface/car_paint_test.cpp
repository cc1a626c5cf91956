#include <zel/decoding/cpu_decoder.h>
#include <zel/decoding/texture_decoder.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include <gtest/gtest.h>

#include "decode/carpaint2/brdf_evaluation.h"
#include "decode/carpaint2/flake_evaluation.h"
#include "interface/owned.h"
#include "interface/shader_inputs.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace zel::interface {
namespace {

using namespace decode::carpaint2;
using test::MaterialBuilder;
using test::TestTexture;

std::vector<float> draw(std::mt19937& random, size_t count)
{
    std::vector<float> values(count);
    std::ranges::generate(values, [&] { return static_cast<float>(random() % 256) / 256; });
    return values;
}

/// Two lobes below glass, and flakes for three of eight flake angles at two of four incidences.
void addPaint(MaterialBuilder& material)
{
    std::mt19937 random(1);
    const auto paint = test::addCarPaint(material, "GGXSpecularModel", true);
    material.set(paint.whole, "IOR", {.values = {1.5f}});
    material.set(paint.table, "Data",
                 {.width = 4, .height = 3, .values = draw(random, 36), .sizeMM = 8, .colorSpec = "sRGB,E"});
    material.set(paint.diffuse, "Color", {.values = {0.25f}});
    material.setEach(paint.specular, "Color", {{.values = {0.5f}}, {.values = {1}}});
    material.setEach(paint.specular, "Lobes", {{.values = {0.25f}}, {.values = {0.5f}}});
    material.setEach(paint.specular, "Fresnel", {{.values = {0.25f}}, {.values = {0.125f}}});
    std::vector<TestTexture> patches;
    for (int i = 0; i < 3; ++i)
        patches.push_back({.width = 8,
                           .height = 4,
                           .values = draw(random, 96),
                           .sizeMM = 8,
                           .colorSpec = "sRGB,E",
                           .origin = "TOP_LEFT"});
    const auto flakes = test::addFlakes(material, paint, 8, {2, 0, 1, /**/ 1, -1, -1}, 2, patches);
    flakes.set("NumThetaI", 4);
}

/// A paint as a shader finds it.
class ShaderPaint : public ShaderInputs
{
public:
    explicit ShaderPaint(const TextureDecoder& decoder) : ShaderInputs(decoder)
    {
        paint.model = CarPaintBRDF::Model::GGX;
        paint.diffuse = read<float>("CT_diffuse").at(0);
        const auto coefficients = read<float>("CT_coeffs"), f0s = read<float>("CT_F0s"),
                   roughnesses = read<float>("CT_spreads");
        for (size_t i = 0; i < coefficients.size(); ++i)
            paint.lobes.push_back({coefficients[i], roughnesses[i], f0s[i]});
        paint.colorTable = readTexture(0);
        const base::Texture<float> patches = readTexture(1);
        paint.flakes.patches = {patches.width(), patches.height(), patches.depth(), patches.channels()};
        base::convertFloatToHalf(patches.data(), paint.flakes.patches.data(), patches.numValues());
        paint.flakes.numThetaF = read<int32_t>("num_thetaF").at(0);
        paint.flakes.numThetaI = read<int32_t>("num_thetaI").at(0);
        paint.flakes.table.resize(patches.depth());
        std::iota(paint.flakes.table.begin(), paint.flakes.table.end(), 0);
        const auto starts = read<int32_t>("thetaFI_sliceLUT");
        paint.flakes.rowStarts.assign(starts.begin(), starts.begin() + read<int32_t>("max_thetaI").at(0) + 1);
        ior = read<float>("IOR").at(0);
    }

    CarPaintBRDF paint;
    float ior;
};

TEST(CarPaint, ShadersGetWhatTheCPUDecoderEvaluates)
{
    test::ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addPaint(material);
    test::OpenedFile file(builder, true);
    auto* representation = firstRepresentation(file);
    const auto glass =
        brdf::createClearCoatTransmissionModel(base::TransmissionModelType::RefractiveDirac,
                                               base::TransmissionModelVariant::NoSolidAngleCompression);

    for (const char* colorSpace : {"sRGB,E", "XYZ,E"})
        for (const int origin : {0, 1}) {
            SCOPED_TRACE(std::string(colorSpace) + ", origin " + std::to_string(origin));
            const Owned<CPUDecoder> evaluating(CPUDecoder::create(representation, colorSpace, origin));
            const Owned<TextureDecoder> textures(
                TextureDecoder::create(representation, colorSpace, origin, 0));
            ASSERT_TRUE(evaluating && textures);
            EXPECT_EQ(textures->getNumTextures(), 3);
            EXPECT_TRUE(textures->hasFlakes());
            EXPECT_TRUE(textures->hasClearCoat());
            const ShaderPaint shader(*textures);

            std::mt19937 random(2);
            for (int i = 0; i < 200; ++i) {
                const auto values = draw(random, 6);
                const auto directionOf = [](float tilt, float turn) {
                    return Vector3{std::sin(1.5f * tilt) * std::cos(6.0f * turn),
                                   std::sin(1.5f * tilt) * std::sin(6.0f * turn), std::cos(1.5f * tilt)};
                };
                const Vector3 light = directionOf(values[0], values[1]);
                const Vector3 view = directionOf(values[2], values[3]);
                const float position[] = {8 * values[4] - 4 + 0.003f, 8 * values[5] - 4 + 0.003f};
                float expected[3], color[3], flakes[3];
                evaluating->eval(expected, nullptr, &light.x, &view.x, position);

                const InnerDirections inner = enterCoat({{0, 0, 1}, shader.ior, glass.get()}, light, view);
                evalCpa2Brdf(shader.paint, inner, 1, color, 3u);
                if (origin == 0) {
                    evalFlakeBtf(shader.paint.flakes, inner, position[0], position[1], flakes, 3u);
                } else {
                    // The rows as they are stored, and the position counted from there.
                    CarPaintFlakeData upright = shader.paint.flakes;
                    const auto& patches = shader.paint.flakes.patches;
                    for (uint64_t slice = 0; slice < patches.depth(); ++slice)
                        for (uint64_t y = 0; y < patches.height(); ++y)
                            std::copy_n(patches.pixel(0, patches.height() - 1 - y, slice),
                                        patches.width() * patches.channels(),
                                        upright.patches.pixel(0, y, slice));
                    evalFlakeBtf(upright, inner, position[0], -position[1], flakes, 3u);
                }
                for (int c = 0; c < 3; ++c)
                    EXPECT_NEAR(color[c] + flakes[c], expected[c], 2e-3f * (1 + expected[c])) << i;
            }
        }
}

TEST(CarPaint, LevelsOfFlakesAreBlurred)
{
    test::ZelFileBuilder builder;
    MaterialBuilder material(builder);
    addPaint(material);
    test::OpenedFile file(builder, true);
    const Owned<TextureDecoder> textures(TextureDecoder::create(firstRepresentation(file), "sRGB,E", 0, 0));
    ASSERT_TRUE(textures);
    ASSERT_EQ(textures->getTextureNumMipLevels(1), 2); // 8 x 4 and 4 x 2 texels
    const ShaderPaint shader(*textures);
    const base::Texture<float> full = shader.readTexture(1), half = shader.readTexture(1, 1);
    float sum = 0;
    const auto weightOf = [](int i, int j) { return std::exp(-2.0f * static_cast<float>(i * i + j * j)); };
    for (uint64_t slice = 0; slice < 4; ++slice)
        for (int y = 0; y < 2; ++y)
            for (int x = 0; x < 4; ++x) {
                float value = sum = 0;
                for (int j = -1; j <= 1; ++j)
                    for (int i = -1; i <= 1; ++i) {
                        sum += weightOf(i, j);
                        value +=
                            weightOf(i, j) * full.pixel(std::abs(2 * x + i), std::abs(2 * y + j), slice)[1];
                    }
                EXPECT_NEAR(half.pixel(x, y, slice)[1], value / sum, 1e-3f);
            }
}

} // namespace
} // namespace zel::interface
