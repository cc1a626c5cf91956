/*
 * Checks the textures and properties made from car paints, above all where shaders take bytes
 * instead of halves. The fixture writes a paint without flakes, which a test can change or extend
 * before it calls load. Loading the same paint for two target systems allows a test to undo the
 * encoding of the bytes, as a shader would, and to compare the result with the halves. Other tests
 * cover color values that bytes can't hold and an unknown target system.
 */
#include "decode/texture/car_paint_textures.h"

#include <cmath>
#include <numeric>

#include <gtest/gtest.h>

#include "loaded_textures.h"
#include "support/captured_log.h"
#include "support/car_paint.h"

namespace zel::decode {
namespace {

using base::half;

class CarPaintTexturesTest : public testing::Test
{
protected:
    /// Two patches of 4 x 2 texels, below five lights.
    void addFlakes()
    {
        // Two patches of 2 rows, 4 columns and 3 channels make 48 values, which rise in steps of
        // 1/32 up to 47/32. The first three are then replaced by two negative numbers and a 2, so
        // that the range has outliers at both ends.
        std::vector<half> patches(2 * 2 * 4 * 3);
        for (size_t i = 0; i < patches.size(); ++i)
            patches[i] = half(static_cast<float>(i) / 32);
        const std::vector<half> extremes = {half(-0.02f), half(2.0f), half(-1.0f)};
        std::copy(extremes.begin(), extremes.end(), patches.begin());
        paint_.flakes.set("Views", {0.0f, 0.0f, 1.0f}, {1, 3})
            .set("Lights",
                 {0.0f, 0.0f, 1.0f, 0.8f, 0.0f, 0.6f, 0.0f, 0.8f, 0.6f, -0.8f, 0.0f, 0.6f, 0.0f, -0.8f, 0.6f},
                 {5, 3})
            .set("Patches", patches, {2, 2, 4, 3})
            .set("SynthSize", {2, 1})
            .set("SynthMap", {2, 1, 0, 1, /**/ 2, 1, 1, 0, /**/ 2, 1, 1, 1, /**/ 0, 0, /**/ 0, 0});
    }

    /// Null after a refusal.
    std::unique_ptr<TextureDecoder> load(TargetSystem system)
    {
        // Opens what the builder holds at this moment, so changes to the paint must come before
        // the call. The file is gone when the decoder is returned.
        test::OpenedFile file(builder_);
        auto decoder = createTextureDecoderByKey("CarPaint");
        auto& node = file.representation();
        return decoder->loadFromNode(
                   node, {color::defaultSrgbColorSpec(), base::TextureOrigin::TopLeft, system}, nullptr)
                   ? std::move(decoder)
                   : nullptr;
    }

    // The order of these three members matters: each one is initialized from the one before it.
    test::ZelFileBuilder builder_;
    test::MaterialBuilder material_{builder_};
    test::FirstCarPaintNodes paint_ = test::addFirstCarPaint(material_);
};

std::vector<std::string> getNames(const TextureDecoder& decoder)
{
    std::vector<std::string> names;
    for (const auto& [name, value] : decoder.properties())
        names.push_back(name);
    return names;
}

TEST_F(CarPaintTexturesTest, AreBytesWhereShadersTakeNothingElse)
{
    addFlakes();
    test::CapturedLog log;
    const auto halves = load(TargetSystem::PackedGlsl), bytes = load(TargetSystem::WebGl);
    EXPECT_EQ(log.take(), std::vector<std::string>());
    ASSERT_TRUE(halves && bytes);
    EXPECT_EQ(getNames(*bytes),
              (std::vector<std::string>{
                  "BRDFcolors_phid_slices", "CT_F0s", "CT_coeffs", "CT_diffuse", "CT_spreads", "IOR",
                  "NUM_MIP_LEVELS", "brdf_scale", "btf_max", "btf_min", "btf_mip_offsets",
                  "btf_num_light_dirs", "btf_num_view_dirs", "btf_patch_size", "btf_patchtex_size",
                  "btf_synth_size", "btf_synthtex_size", "btf_view_parab_dist", "flake_scale"}));

    // What a shader makes of the atlas' bytes: the levels lie where it is told.
    const auto& offsets = getProperty<std::vector<float>>(*bytes, "btf_mip_offsets");
    const float least = getProperty<float>(*bytes, "btf_min"), most = getProperty<float>(*bytes, "btf_max");
    const base::Texture<unsigned char>& atlas = levelOf<unsigned char>(bytes->textures().at(1));
    ASSERT_EQ(getProperty<int32_t>(*bytes, "NUM_MIP_LEVELS"), 3);
    for (size_t level = 0; level < 3; ++level) {
        const base::Texture<half>& expected = levelOf<half>(halves->textures().at(1), level);
        for (uint64_t y = 0; y < 4; ++y)
            for (uint64_t x = 0; x < 16; ++x)
                for (int i = 0; i < 3; ++i) {
                    // The offsets are pairs of x and y, one pair for each level. A byte stands for
                    // the square root of the position between btf_min and btf_max, so it has to be
                    // squared: 51 gives 0.2 and thus 4 % of the range. Outliers were cut off at
                    // these limits, hence the clamp of the expected value.
                    const unsigned char byte =
                        atlas.pixel(x + static_cast<uint64_t>(offsets[2 * level]),
                                    y + static_cast<uint64_t>(offsets[2 * level + 1]))[i];
                    const float root = static_cast<float>(byte) / 255;
                    EXPECT_NEAR(root * root * (most - least) + least,
                                std::clamp<float>(expected.pixel(x, y)[i], least, most), 0.006f)
                        << level << ": " << x << ", " << y << ", " << i;
                }
    }

    const base::Texture<unsigned char>& lights = levelOf<unsigned char>(bytes->textures().at(3));
    const base::Texture<half>& expectedLights = levelOf<half>(halves->textures().at(3));
    for (const uint64_t x : {300, 512, 700})
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(lights.pixel(x, 600)[i], expectedLights.pixel(x, 600)[i]);
            // Both textures consist of parts of 1024 rows. Row 600 of the weights is 1024 + 600 =
            // 1624 among the halves, but 2 * 1024 + 600 = 2648 among the bytes, which have one
            // more part in between. Weights are rounded down when they become bytes.
            EXPECT_EQ(lights.pixel(x, 2648)[i], std::floor(255 * expectedLights.pixel(x, 1624)[i]));
        }
}

TEST_F(CarPaintTexturesTest, KeepColorsWithinBytes)
{
    // The scale ends just above 3: 3 becomes 254, 1.5 becomes 127 and 1 becomes 84, while 3.1 and
    // 70000 both end at 255. Negative numbers, negative infinity and NaN become 0.
    const std::vector<float> values = {3, 1.5f, 0, /**/ 3.1f, -0.02f, NAN, /**/ 70000, -INFINITY, 1};
    paint_.table.set("Data", values, {1, 1, 3, 3}); // three phi D
    const auto bytes = load(TargetSystem::Ios);
    ASSERT_TRUE(bytes);
    EXPECT_EQ(bytes->textures().size(), 1u) << "there are no flakes";
    EXPECT_EQ(getProperty<float>(*bytes, "BRDFcolors_phid_slices"), 3);
    const base::Texture<unsigned char>& colors = levelOf<unsigned char>(bytes->textures().at(0));
    // The three slices lie below each other, one row for each.
    EXPECT_EQ(colors.extents(), (base::ImageExtents{1, 3, 1, 3}));
    EXPECT_EQ(std::vector<int>(colors.data(), colors.dataEnd()),
              (std::vector<int>{254, 127, 0, /**/ 255, 0, 0, /**/ 255, 0, 84}));
    EXPECT_EQ(load(TargetSystem::WebGl)->textures().size(), 4u);
}

TEST_F(CarPaintTexturesTest, KnowFourKindsOfShaders)
{
    test::CapturedLog log;
    EXPECT_FALSE(load(static_cast<TargetSystem>(4)));
    EXPECT_EQ(log.take(), std::vector<std::string>{"error: Not implemented yet"});
}

} // namespace
} // namespace zel::decode
