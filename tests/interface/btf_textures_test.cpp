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
#include "support/btf.h"
#include "support/captured_log.h"
#include "support/opened_file.h"

namespace zel::interface {
namespace {

using brdf::Vector3;
using decode::DiskPoint;
using test::TestBtf;
using Color = std::array<float, 3>;
using Texture = base::Texture<float>;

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
    for (int i = 0; i < (hasFactorsForEachView ? 3 * kNumViews : 3); ++i) {
        const hsize_t numComponents = i % 3 == 0 ? 8 : 4;
        const hsize_t numRows = hasFactorsForEachView ? kNumLights : kNumViews * kNumLights;
        btf.factors.push_back({test::makeMatrix(numRows, numComponents, static_cast<float>(i)),
                               test::makeMatrix(kWidth * kHeight, numComponents, i + 0.5f)});
    }
    return btf;
}

/// What a shader has of a BTF, with the colours that it makes of it.
struct Shader
{
    explicit Shader(const TextureDecoder& decoder)
    {
        char name[64];
        for (int i = 0; i < decoder.getNumTextures(); ++i) {
            decoder.getTextureName(i, name, sizeof name);
            int width, height, depth, channels, type;
            EXPECT_TRUE(decoder.getTextureSize(i, 0, width, height, depth, channels, type)) << name;
            EXPECT_EQ(type, 0) << name;
            Texture& texture = textures[name];
            texture.setSize(width, height, depth, channels);
            EXPECT_TRUE(decoder.getTextureData(i, 0, 4, texture.data())) << name;
        }
        for (int i = 0; i < decoder.getNumProperties(); ++i) {
            decoder.getPropertyName(i, name, sizeof name);
            auto& value = properties[name];
            value.resize(decoder.getPropertyNumElems(i));
            EXPECT_EQ(decoder.getPropertySize(i), 4 * value.size()) << name;
            decoder.getProperty(i, value.data(), 0, decoder.getPropertySize(i));
        }
        decoder.getBtfRepresentationVariant(name, sizeof name);
        isSqrtY = std::string_view(name) == "SqrtY";
    }

    int number(const char* property) const { return std::bit_cast<int>(properties.at(property).at(0)); }

    /// The three directions around a point, and their weights.
    struct Directions
    {
        std::array<int, 3> indices;
        const float* weights;
    };
    static Directions lookUp(const Texture& table, DiskPoint point, int count,
                             const uint64_t (&indexPlace)[2], const uint64_t (&weightPlace)[2])
    {
        const auto x = static_cast<uint64_t>(point.u * static_cast<float>(table.width()));
        const auto y = static_cast<uint64_t>(point.v * static_cast<float>(table.width()));
        const float* places = table.pixel(x, y + indexPlace[0], indexPlace[1]);
        const auto indexOf = [&](int i) { return static_cast<int>(places[i] * static_cast<float>(count)); };
        return {{indexOf(0), indexOf(1), indexOf(2)}, table.pixel(x, y + weightPlace[0], weightPlace[1])};
    }

    Color toColor(const Color& channels) const
    {
        const auto& matrix = properties.at("m33_yuv2rgb");
        Color color{};
        for (int channel = 0; channel < 3; ++channel)
            for (int i = 0; i < 3; ++i)
                color[i] += matrix[3 * channel + i] * channels[channel];
        return color;
    }

    std::map<std::string, Texture> textures;
    std::map<std::string, std::vector<float>> properties;
    bool isSqrtY;
};

/// Groups of four components lie `numGroups` layers behind each other, from those layers on.
float multiply(const Texture& a, std::array<uint64_t, 3> placeA, const Texture& b,
               std::array<uint64_t, 3> placeB, uint64_t numGroups)
{
    float sum = 0;
    for (uint64_t group = 0; group < numGroups; ++group)
        for (int i = 0; i < 4; ++i)
            sum += a.pixel(placeA[0], placeA[1], placeA[2] + group)[i] *
                   b.pixel(placeB[0], placeB[1], placeB[2] + group)[i];
    return sum;
}

constexpr const char* kSpatial[] = {"SpatialComponentsY", "SpatialComponentsU", "SpatialComponentsV"};
constexpr const char* kAngular[] = {"AngularComponentsY", "AngularComponentsU", "AngularComponentsV"};
constexpr const char* kRawAngular[] = {"AngularComponentsBdiY", "AngularComponentsBdiU",
                                       "AngularComponentsBdiV"};

struct Texel
{
    uint64_t x, y, tile;
};

Color shadeDfmf(const Shader& shader, const Texel& texel, DiskPoint light, DiskPoint view)
{
    const Texture& table = shader.textures.at("AngularIplIndicesWeightsLightView");
    const auto lights = Shader::lookUp(table, light, kNumLights, {0, 0}, {0, 1});
    const auto views = Shader::lookUp(table, view, kNumViews, {0, 2}, {0, 3});
    Color sum{};
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) {
            Color channels;
            for (int channel = 0; channel < 3; ++channel) {
                const Texture& angular = shader.textures.at(kRawAngular[channel]);
                const uint64_t numLayers =
                    channel == 0 ? static_cast<uint64_t>(shader.number("i_num_components") / 4) : 1;
                channels[channel] = multiply(
                    angular,
                    {static_cast<uint64_t>(lights.indices[j]), static_cast<uint64_t>(views.indices[i]), 0},
                    shader.textures.at(kSpatial[channel]), {texel.x, texel.y, texel.tile * numLayers},
                    angular.depth());
            }
            if (shader.isSqrtY) {
                channels[0] *= channels[0];
                channels[1] *= channels[0];
                channels[2] *= channels[0];
            }
            for (int channel = 0; channel < 3; ++channel)
                sum[channel] += views.weights[i] * lights.weights[j] * channels[channel];
        }
    return shader.toColor(sum);
}

Color shadeDpvf(const Shader& shader, const Texel& texel, DiskPoint light, DiskPoint view)
{
    const Texture& table = shader.textures.at("AngularIplLookupWeights");
    const auto views = Shader::lookUp(table, view, kNumViews, {0, 0}, {table.width(), 0});
    Color sum{};
    for (int channel = 0; channel < 3; ++channel)
        for (int i = 0; i < 3; ++i) {
            const uint64_t numGroups = channel == 0 ? 2 : 1;
            const uint64_t layer = views.indices[i] * numGroups;
            sum[channel] +=
                views.weights[i] *
                multiply(shader.textures.at(kAngular[channel]),
                         {static_cast<uint64_t>(light.u * 14), static_cast<uint64_t>(light.v * 14), layer},
                         shader.textures.at(kSpatial[channel]), {texel.x, texel.y, layer}, numGroups);
        }
    return shader.toColor(sum);
}

Vector3 directionOf(const DiskPoint& point)
{
    const float x = 2 * point.u - 1, y = 2 * point.v - 1;
    const float z = (1 - x * x - y * y) / (1 + x * x + y * y);
    return {x * (1 + z), y * (1 + z), z};
}

TEST(BtfTextures, ShadersGetWhatTheCPUDecoderEvaluates)
{
    // Two by two tiles make a surface of three by three.
    constexpr int kMap[3][3] = {{0, 1, 2}, {3, 1, 0}, {2, 2, 3}};
    constexpr uint64_t kTileWidth = kWidth / 2, kTileHeight = kHeight / 2;
    const struct
    {
        const char *typeKey, *variant;
        bool hasTiles;
    } cases[] = {{"Dfmf", "", false}, {"Dfmf", "SqrtY", false}, {"Dfmf", "", true}, {"Dpvf", "", false}};
    for (const auto& [typeKey, variant, hasTiles] : cases) {
        TestBtf btf = makeBtf(typeKey, variant);
        if (hasTiles) {
            btf.width = 3 * kTileWidth;
            btf.height = 3 * kTileHeight;
        }
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        const test::GroupBuilder representation = addBtf(material, btf);
        if (hasTiles) {
            representation.set("TileWidthPixel", static_cast<int>(kTileWidth))
                .set("TileHeightPixel", static_cast<int>(kTileHeight))
                .set("NumTilesX", 2)
                .set("NumTilesY", 2);
            material.group()
                .group("@Resources/Map", "Data")
                .set("Data", std::vector<int32_t>(&kMap[0][0], &kMap[0][0] + 9), {3, 3});
            representation.group("@Resources/SynthLUT", "ResourceLookupOperator")
                .list("ResourceLocations", {"Map"});
        }
        test::OpenedFile file(builder);
        for (const int origin : {0, 1}) {
            SCOPED_TRACE(std::string(typeKey) + variant + (hasTiles ? " tiles" : "") + ", origin " +
                         std::to_string(origin));
            const Owned<CPUDecoder> evaluator(CPUDecoder::create(firstRepresentation(file), "XYZ,E", origin));
            const Owned<TextureDecoder> decoder(
                TextureDecoder::create(firstRepresentation(file), "XYZ,E", origin, 0));
            ASSERT_TRUE(evaluator && decoder);
            const Shader shader(*decoder);

            std::mt19937 random(1);
            for (int i = 0; i < 200; ++i) {
                const int x = static_cast<int>(random() % btf.width),
                          y = static_cast<int>(random() % btf.height);
                const DiskPoint view{0.2f + static_cast<float>(random() % 1000) * 0.0006f,
                                     0.2f + static_cast<float>(random() % 1000) * 0.0006f};
                // The lights that the textures hold. Other cells' centres lie between two of the finer table.
                const int cells[] = {4, 5, 6, 7, 8, 9};
                const DiskPoint light{(cells[random() % 6] + 0.5f) / 14, (cells[random() % 6] + 0.5f) / 14};

                Texel texel{static_cast<uint64_t>(x), static_cast<uint64_t>(y), 0};
                if (hasTiles) {
                    const uint64_t row = texel.y / kTileHeight;
                    texel = {x % kTileWidth, y % kTileHeight,
                             static_cast<uint64_t>(kMap[origin == 0 ? row : 2 - row][x / kTileWidth])};
                }
                const Color shaded = btf.typeKey == "Dfmf" ? shadeDfmf(shader, texel, light, view)
                                                           : shadeDpvf(shader, texel, light, view);

                // Evaluation centres texels on their corners.
                const float position[] = {(static_cast<float>(x) + 0.25f) / btf.width,
                                          (static_cast<float>(y) + (origin == 0 ? 0.25f : 0.75f)) /
                                              btf.height};
                const Vector3 toLight = directionOf(light), toView = directionOf(view);
                Color color;
                evaluator->eval(color.data(), nullptr, &toLight.x, &toView.x, position);
                for (int c = 0; c < 3; ++c)
                    ASSERT_NEAR(shaded[c], color[c], 0.004f * std::max(1.0f, std::abs(color[c])))
                        << "channel " << c << " of " << x << ", " << y;
            }
        }
    }
}

TEST(BtfTextures, HaveRoomForWhatShadersExpect)
{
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
    EXPECT_EQ(dfmf.number("i_num_components"), 36);
    EXPECT_EQ(dfmf.number("i_num_comp_tiles_x"), 3);
    EXPECT_EQ(extentsOf(dfmf, "SpatialComponentsY"), (Extents{kWidth, kHeight, 9, 4}));
    EXPECT_EQ(extentsOf(dfmf, "AngularComponentsY"), (Extents{42, 42, 196, 4}));
    EXPECT_EQ(extentsOf(dfmf, "AngularComponentsBdiY"), (Extents{kNumLights, kNumViews, 2, 4}));
    EXPECT_EQ(*dfmf.textures.at("SpatialComponentsY").pixel(0, 0, 2), 0); // the third of two groups

    // Every view has as many components as the first: what a later one lacks is zero.
    TestBtf btf = makeBtf("Dpvf", "");
    btf.factors[3] = {test::makeMatrix(kNumLights, 6, 0), test::makeMatrix(kWidth * kHeight, 6, 0)};
    const Shader dpvf(*decode(btf));
    EXPECT_EQ(dpvf.textures.size(), 7u);
    EXPECT_EQ(dpvf.number("i_num_view_factors"), kNumViews);
    EXPECT_EQ(extentsOf(dpvf, "AngularIplLookupWeights"), (Extents{512, 1024, 1, 3}));
    EXPECT_EQ(extentsOf(dpvf, "SpatialComponentsY"), (Extents{kWidth, kHeight, 2 * kNumViews, 4}));
    EXPECT_NE(*dpvf.textures.at("SpatialComponentsY").pixel(0, 0, 2), 0);
    EXPECT_EQ(*dpvf.textures.at("SpatialComponentsY").pixel(0, 0, 3), 0);

    btf = makeBtf("Dfmf", "");
    btf.factors[1] = {test::makeMatrix(kNumViews * kNumLights, 3, 0),
                      test::makeMatrix(kWidth * kHeight, 3, 0)};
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
    const decode::TextureTarget target{color::defaultXyzColorSpec(), base::TextureOrigin::BottomLeft};
    Evaluator evaluator;
    Textures fromFile(decode::RepresentationClass::FactorizedBtf),
        shared(decode::RepresentationClass::FactorizedBtf);
    ASSERT_TRUE(evaluator.loadFromNode(node, target.colorSpec, target.origin, nullptr));
    ASSERT_TRUE(fromFile.loadFromNode(node, target, nullptr));
    ASSERT_TRUE(shared.loadWithFactors(node, evaluator.factors(), target, nullptr));

    const auto valuesOf = [](const decode::TextureEntry& entry) {
        const auto& level = *std::get<decode::TextureLevels<base::half>>(entry.levels).front();
        return std::vector<base::half>(level.data(), level.dataEnd());
    };
    EXPECT_EQ(shared.properties(), fromFile.properties());
    ASSERT_EQ(shared.textures().size(), fromFile.textures().size());
    for (size_t i = 0; i < shared.textures().size(); ++i)
        EXPECT_EQ(valuesOf(shared.textures()[i]), valuesOf(fromFile.textures()[i])) << i;
}

TEST(BtfTextures, ComeFromTheFactorsOfACPUDecoderToo)
{
    expectTexturesFromItsFactors<decode::DfmfCPU, decode::DfmfTextures, container::ZelDfmfNode>("Dfmf");
    expectTexturesFromItsFactors<decode::DpvfCPU, decode::DpvfTextures, container::ZelDpvfNode>("Dpvf");
}

} // namespace
} // namespace zel::interface
