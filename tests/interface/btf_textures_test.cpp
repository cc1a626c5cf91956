/*
 * Runs the shaders for factorized BTFs as C++ and compares them with the CPU decoder. The GLSL
 * files are included into this namespace, where their uniforms become global variables;
 * setUniforms fills these from a TextureDecoder and has to run before a shader function is called.
 * BTFs are made in memory by makeBtf and opened like files. Further tests check the sizes and
 * padding of the textures through Shader, and that textures made from the factors of a CPU decoder
 * equal those made from the file.
 */
#include <zel/decoding/cpu_decoder.h>
#include <zel/decoding/texture_decoder.h>

#include <bit>
#include <cmath>
#include <map>
#include <random>

#include <gtest/gtest.h>

#include "base/image.h"
#include "decode/cpu/mat_fac_cpu.h"
#include "decode/directions/disk_point.h"
#include "decode/texture/btf_textures.h"
#include "interface/owned.h"
#include "interface/shader_inputs.h"
#include "support/btf.h"
#include "support/captured_log.h"
#include "support/opened_file.h"

namespace zel::interface::factorized_btf {

using namespace test::glsl;

// clang-format off
#include "directions.glsl"
#include "btf.glsl"
#include "dfmf.glsl"
#include "dpvf.glsl"
// clang-format on

namespace {

using test::TestBtf;
using Texture = base::Texture<float>;

// The rings of directions are made with one less than these counts, while the factors have a row
// for each of the full 9 views and 7 lights.
constexpr int kNumViews = 9, kNumLights = 7;
constexpr int kWidth = 8, kHeight = 4; ///< of what is stored

/// Eight components of Y, four for the hues.
TestBtf makeBtf(std::string_view typeKey, std::string_view variant)
{
    TestBtf btf{.typeKey = typeKey,
                .views = test::makeRing(kNumViews - 1, 1.4f),
                .lights = test::makeRing(kNumLights - 1, 1.2f),
                .width = kWidth,
                .height = kHeight,
                .variant = variant,
                .decorrelatingTransform = {1, 0.5f, 0.25f, 0, 1, 0.5f, -0.5f, 0, 1}};
    const bool hasFactorsForEachView = typeKey == "Dpvf";
    // The factors come in threes, Y first and then the two hues. With factors for each view there
    // are 3 x 9 = 27 of them, and index 3 is the Y of the second view.
    for (int i = 0; i < (hasFactorsForEachView ? 3 * kNumViews : 3); ++i) {
        const hsize_t numComponents = i % 3 == 0 ? 8 : 4;
        // A factor for one view has a row for each light, 7 in all; a factor shared by the views
        // has one for each pair, 9 x 7 = 63.
        const hsize_t numRows = hasFactorsForEachView ? kNumLights : kNumViews * kNumLights;
        btf.factors.push_back({test::makeMatrix(numRows, numComponents, static_cast<float>(i)),
                               test::makeMatrix(kWidth * kHeight, numComponents, i + 0.5f)});
    }
    return btf;
}

/// What a shader has of a BTF.
struct Shader
{
    // Copies the textures and properties, so that a Shader can outlive its decoder. The tests
    // below rely on this when they pass a temporary one.
    explicit Shader(const TextureDecoder& decoder)
    {
        char name[64];
        for (int i = 0; i < decoder.getNumTextures(); ++i) {
            decoder.getTextureName(i, name, sizeof name);
            int width, height, depth, channels, type;
            EXPECT_TRUE(decoder.getTextureSize(i, 0, width, height, depth, channels, type)) << name;
            EXPECT_EQ(type, 0) << name;
            Texture& texture = textures[name];
            // The size has to be set first, as the decoder writes straight into the memory of the
            // texture.
            texture.setSize(width, height, depth, channels);
            EXPECT_TRUE(decoder.getTextureData(i, 0, 4, texture.data())) << name;
        }
        for (int i = 0; i < decoder.getNumProperties(); ++i) {
            decoder.getPropertyName(i, name, sizeof name);
            auto& value = properties[name];
            value.resize(decoder.getPropertyNumElems(i));
            // Properties are kept as raw words of four bytes, whether they are floats or integers.
            // This check ensures that the buffer, sized by the number of elements, holds all the
            // bytes that are read next.
            EXPECT_EQ(decoder.getPropertySize(i), 4 * value.size()) << name;
            decoder.getProperty(i, value.data(), 0, decoder.getPropertySize(i));
        }
    }

    // Takes the bits of the first word as an integer; converting the float by value would give
    // another number. A property that doesn't exist throws.
    int number(const char* property) const { return std::bit_cast<int>(properties.at(property).at(0)); }

    std::map<std::string, Texture> textures;
    std::map<std::string, std::vector<float>> properties;
};

void setUniforms(const TextureDecoder& decoder, bool hasTiles)
{
    const ShaderInputs inputs(decoder);
    inputs.set("SpatialComponentsY", SpatialComponentsY);
    inputs.set("SpatialComponentsU", SpatialComponentsU);
    inputs.set("SpatialComponentsV", SpatialComponentsV);
    inputs.set("m33_yuv2rgb", m33_yuv2rgb);
    // The uniforms are globals that outlive a case, so the map of an earlier BTF with tiles is
    // cleared before one without tiles is drawn.
    SynthMap = {};
    if (hasTiles)
        inputs.set("SynthMap", SynthMap);
    sizePixel = {decoder.getWidthPixel(), decoder.getHeightPixel()};
    char name[64];
    // The variant has to be compared before the next call, which writes the type into the same
    // buffer.
    isSqrtY = decoder.getBtfRepresentationVariant(name, sizeof name) && std::string_view(name) == "SqrtY";

    decoder.getBtfRepresentationType(name, sizeof name);
    if (std::string_view(name) == "org.zelmd.Dfmf") {
        // A Dfmf also has a texture AngularComponentsY, but the shader tested here gets its
        // angular factors from the Bdi textures.
        inputs.set("AngularIplIndicesWeightsLightView", AngularIplIndicesWeightsLightView);
        inputs.set("AngularComponentsBdiY", AngularComponentsBdiY);
        inputs.set("AngularComponentsBdiU", AngularComponentsBdiU);
        inputs.set("AngularComponentsBdiV", AngularComponentsBdiV);
        inputs.set("i_num_components", i_num_components);
    } else {
        inputs.set("AngularIplLookupWeights", AngularIplLookupWeights);
        inputs.set("AngularComponentsY", AngularComponentsY);
        inputs.set("AngularComponentsU", AngularComponentsU);
        inputs.set("AngularComponentsV", AngularComponentsV);
        inputs.set("i_num_view_factors", i_num_view_factors);
    }
}

/// Of a point on the disk with the radius 1.
vec3 directionOf(vec2 point)
{
    // The result has length 1 for any point: (0.5, 0) gives z = 0.75 / 1.25 = 0.6 and x = 0.5 x
    // 1.6 = 0.8. The centre of the disk is the normal, and its edge is the horizon, where z is 0.
    const float z = (1 - dot(point, point)) / (1 + dot(point, point));
    return {point * (1 + z), z};
}

TEST(BtfTextures, ShadersDrawByTheHeaderWhatTheCPUDecoderEvaluates)
{
    // Two by two tiles make a surface of three by three.
    constexpr int kTileWidth = kWidth / 2, kTileHeight = kHeight / 2;
    // Each number picks one of the four stored tiles for a place in the three by three surface, so
    // tiles are repeated and get new neighbours.
    const std::vector<int32_t> map = {0, 1, 2, /**/ 3, 1, 0, /**/ 2, 2, 3};
    const struct
    {
        const char *typeKey, *variant;
        bool hasTiles;
        const char* origin = "TOP_LEFT";
    } cases[] = {{"Dfmf", "", false},
                 {"Dfmf", "SqrtY", false},
                 {"Dfmf", "", true},
                 {"Dfmf", "", true, "BOTTOM_LEFT"},
                 {"Dpvf", "", false}};
    for (const auto& [typeKey, variant, hasTiles, storedOrigin] : cases) {
        TestBtf btf = makeBtf(typeKey, variant);
        btf.origin = storedOrigin;
        if (hasTiles) {
            // Only the size of the surface grows, to 12 x 6 pixels. The factors still have the 8 x
            // 4 = 32 rows of the stored tiles, and the map leads from one to the other.
            btf.width = 3 * kTileWidth;
            btf.height = 3 * kTileHeight;
        }
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        const test::GroupBuilder representation = addBtf(material, btf);
        if (hasTiles) {
            representation.set("TileWidthPixel", kTileWidth)
                .set("TileHeightPixel", kTileHeight)
                .set("NumTilesX", 2)
                .set("NumTilesY", 2);
            material.group().group("@Resources/Map", "Data").set("Data", map, {3, 3});
            representation.group("@Resources/SynthLUT", "ResourceLookupOperator")
                .list("ResourceLocations", {"Map"});
        }
        test::OpenedFile file(builder);
        for (const int origin : {0, 1}) {
            SCOPED_TRACE(std::string(typeKey) + variant + (hasTiles ? " tiles " : " ") + storedOrigin +
                         ", origin " + std::to_string(origin));
            const Owned<CPUDecoder> evaluator(CPUDecoder::create(firstRepresentation(file), "XYZ,E", origin));
            const Owned<TextureDecoder> decoder(
                TextureDecoder::create(firstRepresentation(file), "XYZ,E", origin, 0));
            ASSERT_TRUE(evaluator && decoder);
            setUniforms(*decoder, hasTiles);
            // The shader's origin is relative to how the data are stored, so data that start at
            // the bottom swap the two values: BOTTOM_LEFT with origin 0 gives 1.
            textureOrigin = storedOrigin == std::string_view("TOP_LEFT") ? origin : 1 - origin;

            // A fixed seed makes failures repeatable, and starting anew here gives both origins
            // the same samples.
            std::mt19937 random(1);
            const auto draw = [&](int count) { return static_cast<int>(random() % count); };
            // The lights have odd multiples of 1/14 from -5/14 to 5/14 as coordinates, which are
            // centres in a grid of 14 cells from -1 to 1.
            for (int i = 0; i < 200; ++i) {
                // Lights that the textures of a Dpvf hold. Between them, these are blended.
                const vec3 light = directionOf(vec2(2 * draw(6) - 5, 2 * draw(6) - 5) / 14);
                // Coordinates stay within 500 / 830 = 0.602, so even a corner is only 0.852 from
                // the centre and the view stays above the horizon, with z at least 0.158.
                const vec3 view = directionOf(vec2(draw(1000) - 500, draw(1000) - 500) / 830);
                // The 0.3 keeps places off round coordinates such as 0.5, where shader and decoder
                // could round to different texels.
                const vec2 place((draw(4000) + 0.3f) / 1000, (draw(4000) + 0.3f) / 1000);
                vec3 expected;
                // The decoder reads and writes plain floats through the address of x, which needs
                // the members of the vectors to lie next to each other.
                evaluator->eval(&expected.x, nullptr, &light.x, &view.x, &place.x);
                const vec3 color = (btf.typeKey == "Dfmf" ? reflectDfmf : reflectDpvf)(light, view, place);
                // The bound is absolute up to a value of 1 and relative above it: 0.5 may be off
                // by 0.004, and 5 by 0.02. The first mismatch ends the test, as the samples after
                // it would mostly repeat the message.
                for (int c = 0; c < 3; ++c)
                    ASSERT_NEAR(color[c], expected[c], 0.004f * std::max(1.0f, std::abs(expected[c])))
                        << "channel " << c << " at " << place.x << ", " << place.y;
            }
        }
    }
}

TEST(BtfTextures, HaveRoomForWhatShadersExpect)
{
    // The builder and the file are gone when this returns, so the decoder has to live on without
    // them. A failed creation comes back as null.
    const auto decode = [](const TestBtf& btf) {
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        addBtf(material, btf);
        test::OpenedFile file(builder);
        return Owned<TextureDecoder>(TextureDecoder::create(firstRepresentation(file), "XYZ,E", 0, 0));
    };
    const auto extentsOf = [](const Shader& shader, const char* name) {
        const base::ImageExtents& extents = shader.textures.at(name).extents();
        return std::array{extents.width, extents.height, extents.depth, extents.channels};
    };
    using Extents = std::array<uint64_t, 4>;

    const Shader dfmf(*decode(makeBtf("Dfmf", "")));
    EXPECT_EQ(dfmf.textures.size(), 10u);
    // 36 components in groups of four channels make the 9 slices expected below, although the BTF
    // has just 8 for Y. These fill the first two slices, and the rest is padding that must be
    // zero.
    EXPECT_EQ(dfmf.number("i_num_components"), 36);
    EXPECT_EQ(dfmf.number("i_num_comp_tiles_x"), 3);
    EXPECT_EQ(extentsOf(dfmf, "SpatialComponentsY"), (Extents{kWidth, kHeight, 9, 4}));
    EXPECT_EQ(extentsOf(dfmf, "AngularComponentsY"), (Extents{42, 42, 196, 4}));
    // This texture isn't padded: 8 components make two slices, with lights across and views down.
    EXPECT_EQ(extentsOf(dfmf, "AngularComponentsBdiY"), (Extents{kNumLights, kNumViews, 2, 4}));
    EXPECT_EQ(*dfmf.textures.at("SpatialComponentsY").pixel(0, 0, 2), 0); // the third of two groups

    // Every view has as many components as the first: what a later one lacks is zero.
    TestBtf btf = makeBtf("Dpvf", "");
    // The Y of the second view gets 6 components where the first view has 8.
    btf.factors[3] = {test::makeMatrix(kNumLights, 6, 0), test::makeMatrix(kWidth * kHeight, 6, 0)};
    const Shader dpvf(*decode(btf));
    EXPECT_EQ(dpvf.textures.size(), 7u);
    EXPECT_EQ(dpvf.number("i_num_view_factors"), kNumViews);
    EXPECT_EQ(extentsOf(dpvf, "AngularIplLookupWeights"), (Extents{512, 1024, 1, 3}));
    EXPECT_EQ(extentsOf(dpvf, "SpatialComponentsY"), (Extents{kWidth, kHeight, 2 * kNumViews, 4}));
    EXPECT_NE(*dpvf.textures.at("SpatialComponentsY").pixel(0, 0, 2), 0);
    // With two slices a view, the second view has slices 2 and 3. Its 6 components fill just one
    // group of four, and the second group is expected to begin with zero.
    EXPECT_EQ(*dpvf.textures.at("SpatialComponentsY").pixel(0, 0, 3), 0);

    btf = makeBtf("Dfmf", "");
    // One of the hues gets 3 components, which is less than a single group of four.
    btf.factors[1] = {test::makeMatrix(kNumViews * kNumLights, 3, 0),
                      test::makeMatrix(kWidth * kHeight, 3, 0)};
    // Has to exist before the decoder is created, or the message would be missed.
    test::CapturedLog log;
    EXPECT_EQ(decode(btf), nullptr);
    EXPECT_EQ(log.take().back(),
              "error: zel::decoding::v1_9::TextureDecoder::create(): Less than 4 components not allowed");
}

template <class Evaluator, class Textures, class Node>
void expectTexturesFromItsFactors(const char* typeKey)
{
    SCOPED_TRACE(typeKey);
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    addBtf(material, makeBtf(typeKey, ""));
    test::OpenedFile file(builder);
    auto& node = file.get<Node>("@Materials/Fabric/@Representations/0");
    // The same target is used for all three loads. The factors taken from the evaluator are used
    // for `shared`, so they must have been loaded for the same colours and origin as `fromFile`.
    const decode::TextureTarget target{color::defaultXyzColorSpec(), base::TextureOrigin::BottomLeft};
    Evaluator evaluator;
    Textures fromFile(decode::RepresentationClass::FactorizedBtf),
        shared(decode::RepresentationClass::FactorizedBtf);
    // The evaluator has to be loaded first, since `shared` takes its factors from it.
    ASSERT_TRUE(evaluator.loadFromNode(node, target.colorSpec, target.origin, nullptr));
    ASSERT_TRUE(fromFile.loadFromNode(node, target, nullptr));
    ASSERT_TRUE(shared.loadWithFactors(node, evaluator.factors(), target, nullptr));

    // Copies the first level as half floats, which are then compared exactly; an entry that holds
    // another type throws.
    const auto valuesOf = [](const decode::TextureEntry& entry) {
        const auto& level = *std::get<decode::TextureLevels<base::half>>(entry.levels).front();
        return std::vector<base::half>(level.data(), level.dataEnd());
    };
    EXPECT_EQ(shared.properties(), fromFile.properties());
    // Stops here if the counts differ, because the loop uses one index for both lists.
    ASSERT_EQ(shared.textures().size(), fromFile.textures().size());
    for (size_t i = 0; i < shared.textures().size(); ++i)
        EXPECT_EQ(valuesOf(shared.textures()[i]), valuesOf(fromFile.textures()[i])) << i;
}

TEST(BtfTextures, ComeFromTheFactorsOfACPUDecoderToo)
{
    // The key decides which kind of BTF is written, so it has to match the three types.
    expectTexturesFromItsFactors<decode::DfmfCPU, decode::DfmfTextures, container::ZelDfmfNode>("Dfmf");
    expectTexturesFromItsFactors<decode::DpvfCPU, decode::DpvfTextures, container::ZelDpvfNode>("Dpvf");
}

} // namespace
} // namespace zel::interface::factorized_btf
