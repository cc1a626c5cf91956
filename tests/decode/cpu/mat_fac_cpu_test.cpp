/*
 * Tests the decoder of factorized BTFs with matrices whose products are known in advance. A
 * channel is the product of a row of u, chosen by the directions, and a row of sxv, chosen by the
 * texel. The test data therefore carry texel numbers or places of directions, and the colour read
 * back tells which rows were used. Helpers write such a BTF to a file and load it through the
 * registry. Covered are texel positions, tile maps, blending, stored configurations and refusals.
 */
#include "decode/cpu/mat_fac_cpu.h"

#include <cmath>
#include <functional>
#include <limits>

#include <gtest/gtest.h>

#include "decode/cpu/decoder_registry.h"
#include "evaluated_color.h"
#include "support/btf.h"
#include "support/captured_log.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using test::TestBtf;
using test::TestMatrix;

constexpr auto kTopLeft = base::TextureOrigin::TopLeft;
constexpr auto kBottomLeft = base::TextureOrigin::BottomLeft;

/// The decoder that the registry has for the material; its colours are its channels. The representation may
/// get more than `btf` says.
std::unique_ptr<MatFacCPU>
decode(const TestBtf& btf, base::TextureOrigin::Value origin = kTopLeft,
       const std::function<void(test::MaterialBuilder&, const test::GroupBuilder&)>& add = {})
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    const test::GroupBuilder representation = addBtf(material, btf);
    if (add)
        add(material, representation);
    // The opened file goes away when this function returns, so the decoder has to hold what later
    // evaluations need.
    test::OpenedFile file(builder);
    auto decoder =
        createAndLoadCPUDecoder(&file.representation(), color::defaultXyzColorSpec(), origin, nullptr);
    // A failed load stays null here, which the test of refusals relies on.
    return std::unique_ptr<MatFacCPU>(dynamic_cast<MatFacCPU*>(decoder.release()));
}

/// Seen and lit from above alone. Each texel has its column as Y, its row as C1 and 1 as C2.
TestBtf makeNumberedTexels(int32_t width, int32_t height)
{
    // With {value, 7, 7, 7} as a texel's row, the product is value * 1 + 7 * 0 + 7 * 0 + 7 * 0.
    // Mixing up the components would bring in a 7.
    const TestMatrix one{1, {1, 0, 0, 0}};
    TestBtf btf{.views = {{0}, {0}}, .lights = {{0}, {0}}, .width = width, .height = height};
    btf.factors.assign(3, {one, {static_cast<hsize_t>(width * height), {}}});
    // The rows run along x first: texel (x, y) is row y * width + x.
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            for (int channel = 0; channel < 3; ++channel)
                for (const int32_t value : {std::array{x, y, 1}[channel], 7, 7, 7})
                    btf.factors[channel].sxv.values.push_back(static_cast<float>(value));
    return btf;
}

TEST(MatFacCPU, PositionsWrapAndTakeTheNearestTexelCorner)
{
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    const struct
    {
        TexelPosition position;
        float column, row, rowFromBelow;
    } cases[] = {
        {{0.0f, 0.0f}, 0, 0, 0},   {{1.0f, 1.0f}, 0, 0, 0},   {{-0.25f, 0.25f}, 3, 2, 6},
        {{0.36f, 0.45f}, 1, 4, 4}, {{0.38f, 0.55f}, 2, 4, 4}, {{0.9f, 0.9375f}, 0, 0, 1},
        {{kNaN, -kNaN}, 0, 0, 0},  {{1e30f, 0.5f}, 0, 4, 4},
    };
    const TestBtf btf = makeNumberedTexels(4, 8);
    const auto decoder = decode(btf);
    const auto fromBelow = decode(btf, kBottomLeft);
    ASSERT_TRUE(decoder && fromBelow);
    for (const auto& [position, column, row, rowFromBelow] : cases) {
        EXPECT_EQ(eval(*decoder, position), (Color{column, row, 1})) << position.u << " " << position.v;
        EXPECT_EQ(eval(*fromBelow, position), (Color{column, rowFromBelow, 1}))
            << position.u << " " << position.v;
    }
}

/// Gives a Dfmf four by two tiles of 64 x 64 texels, which a map puts together.
auto addTiles(const std::vector<int32_t>& map, test::Extents extents, int32_t tileWidth = 64)
{
    // Captures copies, so the function doesn't depend on the lifetime of the map passed in.
    return [=](test::MaterialBuilder& material, const test::GroupBuilder& representation) {
        // With 64 texels a tile, the stored tiles take 4 * 64 = 256 by 2 * 64 = 128 texels, the
        // size of the factors that the tests pass along.
        representation.set("TileWidthPixel", tileWidth)
            .set("TileHeightPixel", 64)
            .set("NumTilesX", 4)
            .set("NumTilesY", 2);
        // The map is a resource of the material, and the representation refers to it by name.
        material.group().group("@Resources/Map", "Data").set("Data", map, extents);
        representation.group("@Resources/SynthLUT", "ResourceLookupOperator")
            .list("ResourceLocations", {"Map"});
    };
}

TEST(MatFacCPU, TilesArePutTogetherToALargerTexture)
{
    TestBtf btf = makeNumberedTexels(256, 128);
    // The factors keep their 256 by 128 texels, while the representation states the size that the
    // map gives: 10 by 3 cells of 64.
    btf.width = 640;
    btf.height = 192;
    std::vector<int32_t> map(30);
    map[11] = 5; // the second cell of the second row
    const auto decoder = decode(btf, kTopLeft, addTiles(map, {10, 3}));
    ASSERT_TRUE(decoder);
    // Texel (70, 74) is (6, 10) within its cell. Tile 5 is column 1 and row 1 of the stored tiles,
    // so it starts at (64, 64) and gives (70, 74). The two places after it lie in cells of tile 0,
    // at (6, 10) and (63, 63).
    EXPECT_EQ(eval(*decoder, {70.0f / 640, 74.0f / 192}), (Color{70, 74, 1}));
    EXPECT_EQ(eval(*decoder, {70.0f / 640, 10.0f / 192}), (Color{6, 10, 1}));
    EXPECT_EQ(eval(*decoder, {639.0f / 640, 191.0f / 192}), (Color{63, 63, 1}));

    // A stored configuration comes as the tiles lie in the file, 256 by 128, and not put together.
    // Pixel (200, 3) has Y = 200 there; in the larger texture it would be 200 - 3 * 64 = 8.
    std::vector<float> image(256 * 128 * 3), alpha(256 * 128);
    ASSERT_TRUE(
        decoder->renderCaptureConfiguration({{"CameraID", 1}, {"LampID", 1}}, image.data(), alpha.data()));
    EXPECT_EQ(image[3 * (3 * 256 + 200)], 200);
}

TEST(MatFacCPU, BlendsMeasuredDirections)
{
    // Y is the view's place on the disk from left to right and C1 the light's, so that the parts of three
    // directions give the place between them.
    const auto views = test::makeRing(8, 1.4f);
    const auto lights = test::makeRing(6, 1.2f);
    const auto placeOf = [](const test::TestDirections& directions, size_t i) {
        return projectToUnitDisk(directions.thetas[i], directions.phis[i]).u;
    };
    for (const char* typeKey : {"Dfmf", "Dpvf"})
        for (const char* variant : {"", "SqrtY"}) {
            const bool isSqrtY = std::string_view(variant) == "SqrtY";
            TestBtf btf{.typeKey = typeKey, .views = views, .lights = lights, .variant = variant};
            std::vector<test::TestFactors> factors;
            // The ring of 8 yields nine directions and the ring of 6 seven.
            for (size_t view = 0; view < 9; ++view) {
                TestMatrix rows[3] = {{7, {}}, {7, {}}, {7, {}}};
                for (size_t light = 0; light < 7; ++light) {
                    const float y = placeOf(views, view);
                    const float c1 = placeOf(lights, light);
                    // With SqrtY the file holds the root of Y and the other channels divided by Y.
                    // The decoder has to square the first and multiply the others by the result:
                    // c1 / y becomes c1 again, and 0.5 becomes 0.5 * y. The division needs y above
                    // zero, so no view may lie on the left rim of the disk.
                    const float values[] = {isSqrtY ? std::sqrt(y) : y, isSqrtY ? c1 / y : c1, 0.5f};
                    // The value is the fourth component, where the texel's row {9, 9, 9, 1} has
                    // its 1. The nines have to meet the zeros.
                    for (int channel = 0; channel < 3; ++channel)
                        rows[channel].values.insert(rows[channel].values.end(), {0, 0, 0, values[channel]});
                }
                for (const TestMatrix& channel : rows)
                    factors.push_back({channel, {1, {9, 9, 9, 1}}});
            }
            // A Dfmf has one matrix per channel for all views, so the rows of the nine views are
            // joined to 9 * 7 = 63, with the lights of a view side by side. A Dpvf keeps its 9 * 3
            // = 27 pairs of factors, three channels for each view.
            if (btf.typeKey == "Dfmf")
                for (size_t i = 3; i < factors.size(); ++i) {
                    TestMatrix& all = factors[i % 3].u;
                    all.numRows += 7;
                    all.values.insert(all.values.end(), factors[i].u.values.begin(),
                                      factors[i].u.values.end());
                }
            // A copy is cut to three, because the check of a stored view below still needs all 27
            // entries.
            btf.factors = factors;
            if (btf.typeKey == "Dfmf")
                btf.factors.resize(3);

            const auto decoder = decode(btf);
            ASSERT_TRUE(decoder);
            // Two unit vectors that match no measured direction, so the result has to be blended.
            const Vector3 light = Vector3{0.3f, 0.2f, 0.932738f};
            const Vector3 view = Vector3{-0.4f, 0.5f, 0.768115f};
            const Color color = eval(*decoder, {}, light, view);
            const float y = projectToUnitDisk(view).u;
            // A cell of the tables is 1 / 512 wide.
            EXPECT_NEAR(color[0], y, 0.001f) << typeKey << variant;
            EXPECT_NEAR(color[1], projectToUnitDisk(light).u, 0.001f) << typeKey << variant;
            EXPECT_NEAR(color[2], isSqrtY ? 0.5f * y : 0.5f, 0.001f) << typeKey << variant;

            // Light from below the horizon or with a NaN gives black, while eval still demands an
            // alpha of 1.
            for (const Vector3& below : {Vector3{0, 0, -1}, Vector3{0.6f, 0, -0.8f},
                                         Vector3{0, std::numeric_limits<float>::quiet_NaN(), 1}})
                EXPECT_EQ(eval(*decoder, {}, below, view), Color{}) << typeKey << variant;

            Color stored{};
            EXPECT_TRUE(decoder->renderCaptureConfiguration({{"cameraid", 3}, {"lampid", 7}}, stored.data(),
                                                            nullptr));
            // Camera 3 is view 2, whose first channel is entry 2 * 3. Y doesn't depend on the
            // lamp, so the value of the first light, at index 3, serves for lamp 7 too. With SqrtY
            // this is the root as stored, not squared.
            EXPECT_FLOAT_EQ(stored[0], factors[2 * 3].u.values[3]) << typeKey << variant;
            // The IDs run from 1 to 9 and from 1 to 7. Three pairs lie just outside, and the last
            // number fits no integer.
            for (const auto& [camera, lamp] : {std::pair{0.0, 1.0}, {10.0, 1.0}, {1.0, 8.0}, {1.0, -1e30}})
                EXPECT_FALSE(decoder->renderCaptureConfiguration({{"CameraID", camera}, {"LampID", lamp}},
                                                                 stored.data(), nullptr));
        }
}

TEST(MatFacCPU, RefusesWhatItCouldNotEvaluate)
{
    const auto refuse = [](const TestBtf& btf, const auto& add, const char* record) {
        test::CapturedLog log;
        EXPECT_EQ(decode(btf, kTopLeft, add), nullptr) << record;
        // The whole log is compared, so a refusal must leave this one record and no other.
        EXPECT_EQ(log.take(), std::vector<std::string>{record});
    };
    const auto nothing = [](test::MaterialBuilder&, const test::GroupBuilder&) {};
    const TestBtf btf = makeNumberedTexels(256, 128);
    constexpr char kUncovered[] = "error: Corrupt Zel structure: 'SynthLUT' leaves texels without a tile";
    // Tiles are numbered from 0 to 7, so 8 and -1 name none. A map three cells wide covers 192 of
    // 256 texels, and tiles of width 0 cover nothing.
    refuse(btf, addTiles({0, 0, 0, 0, 0, 0, 0, 8}, {4, 2}), kUncovered);
    refuse(btf, addTiles({0, 0, 0, 0, 0, 0, 0, -1}, {4, 2}), kUncovered);
    refuse(btf, addTiles({0, 0, 0, 0, 0, 0}, {3, 2}), kUncovered);
    refuse(btf, addTiles({0, 0, 0, 0, 0, 0, 0, 0}, {4, 2}, 0), kUncovered);
    refuse(btf, addTiles({0, 0}, {2}), "error: Corrupt Zel structure: expected 2D dataset 'SynthLUT'");
    // Four tiles of 65 are 260 wide and need 260 * 128 = 33280 texels, more than the 256 * 128 =
    // 32768 stored.
    refuse(btf, addTiles({0, 0, 0, 0, 0, 0, 0, 0}, {4, 2}, 65),
           "error: ZelDfmfNode corrupt: factors are missing or too small");

    TestBtf other = btf;
    other.width = 0;
    refuse(other, nothing, "error: ZelDfmfNode corrupt");
    other = makeNumberedTexels(2, 2);
    // Just the last channel has three components, so a check of the first one alone wouldn't
    // notice.
    other.factors[2] = {{1, {1, 0, 0}}, test::makeMatrix(4, 3, 0)};
    refuse(other, nothing, "error: Less than 4 components not allowed");
}

} // namespace
} // namespace zel::decode
