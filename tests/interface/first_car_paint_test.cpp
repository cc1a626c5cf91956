#include <zel/decoding/cpu_decoder.h>
#include <zel/decoding/texture_decoder.h>

#include <algorithm>
#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "decode/carpaint/brdf_evaluation.h"
#include "decode/carpaint/flake_evaluation.h"
#include "interface/decoded_textures.h"
#include "interface/shader_inputs.h"
#include "support/car_paint.h"
#include "support/opened_file.h"

namespace zel::interface {
namespace {

using namespace decode::carpaint;

class FirstCarPaint : public testing::Test
{
protected:
    float draw() { return static_cast<float>(random_() % 256) / 256; }
    Vector3 drawDirection()
    {
        const float tilt = 1.5f * draw(), turn = 6 * draw();
        return {std::sin(tilt) * std::cos(turn), std::sin(tilt) * std::sin(turn), std::cos(tilt)};
    }

    /// Lobes below glass, and flakes seen along the normal and at 45 degrees, below a ring of eight lights
    /// and one in its middle.
    void addPaint()
    {
        const auto paint = test::addFirstCarPaint(material_);
        paint.coat.set("BinderIOR", 1.5f);
        std::vector<float> table(4 * 3 * 5 * 3);
        std::ranges::generate(table, [&] { return draw(); });
        paint.table.set("Data", table, {4, 3, 5, 3});
        std::vector<float> lights = {0, 0, 1};
        for (int i = 0; i < 8; ++i)
            lights.insert(lights.end(), {0.9f * std::cos(static_cast<float>(i) * 0.7853982f),
                                         0.9f * std::sin(static_cast<float>(i) * 0.7853982f), 0.4358899f});
        std::vector<Imath::half> patches(5 * 2 * 4 * 3);
        std::ranges::generate(patches, [&] { return Imath::half(draw()); });
        std::vector<int32_t> map;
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
        const auto presets = material_.group()
                                 .group("@Melidus", "Collection<MelidusTool>")
                                 .group("melidus.edit", "MelidusEdit");
        presets.group("Presets", "Collection<Preset>")
            .set("DefaultPreset", "Rougher")
            .group("Rougher", "Preset")
            .set("Rough_Scale", 1.25f)
            .set("Spatial_Scale", 2.0f)
            .set("BRDF_Scale", 0.5f)
            .set("Flake_Scale", 0.75f);
    }

    test::ZelFileBuilder builder_;
    test::MaterialBuilder material_{builder_};

private:
    std::mt19937 random_{1};
};

/// The patches of the atlas, counted by their cells, and the rest as texture_decoder.h tells shaders to read
/// it.
FlakeBtf readFlakes(const ShaderInputs& shader)
{
    FlakeBtf flakes;
    flakes.views.resize(shader.read<int32_t>("btf_num_view_dirs").at(0));
    flakes.lights.resize(shader.read<int32_t>("btf_num_light_dirs").at(0));
    flakes.viewPolarAngles = {0, 2 * std::atan(2 * shader.read<float>("btf_view_parab_dist").at(0))};
    flakes.roughScale = shader.read<float>("btf_rough_scale").at(0);
    flakes.spatialScale = shader.read<float>("btf_spatial_scale").at(0);

    const base::Texture<float> atlas = shader.readTexture(1);
    const std::vector<int32_t> patchSize = shader.read<int32_t>("btf_patch_size");
    const uint64_t width = patchSize.at(0), height = patchSize.at(1);
    const uint64_t numColumns = atlas.width() / width, numRows = atlas.height() / height;
    flakes.patches = {width, height, numColumns * numRows, 3};
    for (uint64_t y = 0; y < numRows * height; ++y)
        for (uint64_t x = 0; x < numColumns * width; ++x)
            std::copy_n(atlas.pixel(x, y), 3,
                        flakes.patches.pixel(x % width, y % height, y / height * numColumns + x / width));

    const base::Texture<float> map = shader.readTexture(2, 0, 6);
    const std::vector<int32_t> tiles = shader.read<int32_t>("btf_synth_size");
    flakes.synthTilesX = tiles.at(0);
    flakes.synthTilesY = tiles.at(1);
    const uint64_t numTiles = flakes.synthTilesX * flakes.synthTilesY;
    for (uint64_t i = 0; i < flakes.views.size() * flakes.lights.size(); ++i) {
        flakes.synthEntries.push_back(flakes.synthMap.size());
        for (uint64_t tile = 0; tile < numTiles; ++tile) {
            const float* cell = map.pixel(i % map.width(), i / map.width() * numTiles + tile);
            flakes.synthMap.push_back(static_cast<int32_t>(std::lround(255 * cell[0])) +
                                      static_cast<int32_t>(numColumns) *
                                          static_cast<int32_t>(std::lround(255 * cell[1])));
        }
    }

    const base::Texture<float> cells = shader.readTexture(3);
    const auto size = static_cast<int32_t>(cells.width());
    decode::HemisphereLerpLUT table{.resolution = size};
    for (int32_t y = 0; y < size; ++y) {
        table.rows.push_back({0, size, y * size});
        for (int32_t x = 0; x < size; ++x) {
            const float *indices = cells.pixel(x, y), *weights = cells.pixel(x, y + size);
            table.records.push_back({{static_cast<int32_t>(indices[0]), static_cast<int32_t>(indices[1]),
                                      static_cast<int32_t>(indices[2])},
                                     {weights[0], weights[1], weights[2]}});
        }
    }
    flakes.lightLut = std::make_shared<const decode::HemisphereLerpLUT>(std::move(table));
    return flakes;
}

CarPaintData readPaint(const ShaderInputs& shader)
{
    CarPaintData paint;
    paint.binderIor = shader.read<float>("IOR").at(0);
    paint.diffuse = shader.read<float>("CT_diffuse").at(0);
    const auto coefficients = shader.read<float>("CT_coeffs"), spreads = shader.read<float>("CT_spreads"),
               f0s = shader.read<float>("CT_F0s");
    for (size_t i = 0; i < coefficients.size(); ++i)
        paint.lobes.push_back({coefficients[i], spreads[i], f0s[i]});
    const base::Texture<float> colors = shader.readTexture(0);
    paint.table = {colors.depth(), colors.height(), colors.width(), 3};
    for (uint64_t z = 0; z < colors.depth(); ++z)
        for (uint64_t y = 0; y < colors.height(); ++y)
            for (uint64_t x = 0; x < colors.width(); ++x)
                std::copy_n(colors.pixel(x, y, z), 3, paint.table.pixel(z, y, x));
    paint.flakes = readFlakes(shader);
    return paint;
}

TEST_F(FirstCarPaint, GivesShadersWhatTheCPUDecoderEvaluates)
{
    addPaint();
    test::OpenedFile file(builder_, true);
    for (const char* colorSpace : {"sRGB,E", "XYZ,E"})
        for (const int origin : {0, 1}) {
            SCOPED_TRACE(std::string(colorSpace) + ", origin " + std::to_string(origin));
            const Owned<CPUDecoder> evaluating(
                CPUDecoder::create(firstRepresentation(file), colorSpace, origin));
            const Owned<TextureDecoder> textures(
                TextureDecoder::create(firstRepresentation(file), colorSpace, origin, 0));
            ASSERT_TRUE(evaluating && textures);
            EXPECT_TRUE(textures->hasFlakes());
            EXPECT_TRUE(textures->hasClearCoat());
            EXPECT_EQ(textures->getWidthPixel(), 12);
            const ShaderInputs shader(*textures);
            const CarPaintData paint = readPaint(shader);
            const float brdfScale = shader.read<float>("brdf_scale").at(0);
            const float flakeScale = shader.read<float>("flake_scale").at(0);
            for (int i = 0; i < 200; ++i) {
                const Vector3 light = drawDirection(), view = drawDirection();
                const float position[] = {8 * draw() - 4 + 0.003f, 8 * draw() - 4 + 0.003f};
                float expected[3];
                evaluating->eval(expected, nullptr, &light.x, &view.x, position);
                const auto color = interpolateCarPaintBrdfTable(paint.table, light, view);
                const float value = evalCpaBrdf(paint, light, view) * brdfScale;
                const auto flakes = evalFlakeBtf(paint.flakes, light, view, position[0],
                                                 origin == 0 ? position[1] : -position[1], paint.binderIor);
                for (int c = 0; c < 3; ++c)
                    EXPECT_NEAR(color[c] * value + flakes[c] * flakeScale, expected[c],
                                2e-3f * (1 + std::abs(expected[c])))
                        << i;
            }
        }
}

TEST_F(FirstCarPaint, HasBlackTexturesInPlaceOfFlakes)
{
    test::addFirstCarPaint(material_);
    test::OpenedFile file(builder_, true);
    const Owned<TextureDecoder> textures(TextureDecoder::create(firstRepresentation(file), "sRGB,E", 0, 0));
    ASSERT_TRUE(textures);
    EXPECT_EQ(textures->getNumTextures(), 4);
    EXPECT_FALSE(textures->hasFlakes());
    EXPECT_FALSE(textures->hasClearCoat());
    const ShaderInputs shader(*textures);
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
} // namespace zel::interface
