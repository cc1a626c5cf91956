/*
 * Loads what the channels of a BTF share: the colour transform, the counts of directions and the
 * tables that interpolate between directions. Each test writes a small BTF, opens the file and
 * calls loadHemisphereLerpLUTs, which fills a MatFac and returns whether it succeeded. The first
 * load stores the tables in the file and the next one reads them there; if the file can't be
 * written, they are still built for the caller.
 */
#include "decode/btf/mat_fac.h"

#include <numeric>

#include <gtest/gtest.h>

#include "support/btf.h"
#include "support/captured_log.h"
#include "support/opened_file.h"

namespace zel::decode {
namespace {

using Floats = std::vector<float>;
using Messages = std::vector<std::string>;

constexpr char kNode[] = "@Materials/Fabric/@Representations/0";
constexpr auto kTopLeft = base::TextureOrigin::TopLeft;

test::TestBtf makeBtf(const test::TestDirections& directions)
{
    test::TestBtf btf{.views = directions, .lights = directions};
    // One row is far less than the 81 pairs of 9 views and 9 lights used below, and loading
    // succeeds all the same, so the shapes of the factors don't matter here.
    btf.factors.assign(3, {test::makeMatrix(1, 4, 0), test::makeMatrix(1, 4, 0)});
    return btf;
}

TEST(MatFac, TheFileSaysWhatTheChannelsAre)
{
    const Floats stored = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    const Floats other = {2, 0, 0, 0, 3, 0, 0, 1, 4};
    // Brightness, and the two colour differences of BT.709.
    const Floats yuvToRgb = {1, 1, 1, 0, -0.21482f, 2.12798f, 1.28033f, -0.38059f, 0};
    // The nine numbers above go by columns: a brightness of 1 adds 1, 1 and 1 to red, green and
    // blue, and the first difference adds 0, -0.21482 and 2.12798.
    const auto& xyz = color::defaultXyzColorSpec();
    const struct
    {
        const char* colorSpec;
        Floats decorrelatingTransform;
        color::ColorSpecPointer target;
        // Empty when loading must fail. The matrix of the specification named yuv replaces the
        // stored transform. Under YUV2 the stored one stays, and without one the BT.709 matrix is
        // used, although the file has a matrix for YUV2 too.
        Floats transform;
    } cases[] = {
        {"yuv", stored, xyz, other}, {"YUV2", stored, xyz, stored},
        {"", stored, xyz, stored},   {"YUV2", {}, color::defaultSrgbColorSpec(), yuvToRgb},
        {"", {}, xyz, {}},
    };
    for (const auto& [colorSpec, decorrelatingTransform, target, transform] : cases) {
        const std::string name = std::string("colour specification '") + colorSpec + "', " +
                                 std::to_string(decorrelatingTransform.size()) + " numbers";
        test::ZelFileBuilder builder;
        test::MaterialBuilder material(builder);
        test::TestBtf btf = makeBtf({{0}, {0}});
        btf.decorrelatingTransform = decorrelatingTransform;
        addBtf(material, btf);
        if (*colorSpec) {
            builder.group("@ColorSpecs", "Collection<ColorSpec>")
                .group(colorSpec, "ColorSpec")
                .group("@ColorMatrices", "Regular")
                .set("XYZ", other, {3, 3});
            // The specification is linked from the first factor alone, which is enough for it to
            // be found.
            material.group()
                .group("@Resources/Factors0")
                .link("ColorSpec", "$(COLORSPECS)/" + std::string(colorSpec));
        }
        test::OpenedFile file(builder);
        test::CapturedLog log;
        MatFac loaded;
        EXPECT_EQ(loadHemisphereLerpLUTs(loaded, file.get<nodes::ZelChunkedDataNode>(kNode), *target,
                                         kTopLeft, nullptr),
                  !transform.empty())
            << name;
        EXPECT_EQ(log.take(),
                  transform.empty() ? Messages{"error: Representation has no color spec"} : Messages{})
            << name;
        for (size_t i = 0; i < transform.size(); ++i)
            EXPECT_NEAR(loaded.decorrelatingTransform[i], transform[i], 1e-4f) << name << ": " << i;
    }
}

TEST(MatFac, DirectionTablesAreStoredForTheNextLoad)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    test::TestBtf btf = makeBtf(test::makeRing(8, 1.0f));
    btf.variant = "Other";
    addBtf(material, btf);
    test::OpenedFile file(builder);
    const auto load = [&](base::TextureOrigin::Value origin) {
        MatFac loaded;
        EXPECT_TRUE(loadHemisphereLerpLUTs(loaded, file.get<nodes::ZelChunkedDataNode>(kNode),
                                           *color::defaultXyzColorSpec(), origin, nullptr));
        return loaded;
    };
    const MatFac built = load(kTopLeft);
    EXPECT_EQ(built.numViews, 9);
    EXPECT_EQ(built.numLights, 9);
    EXPECT_FALSE(built.flipV);
    EXPECT_TRUE(built.variant.empty());

    // Sums the weights in a cell near the edge of the grid. For views they still make 1 there; for
    // lights they fade out, so little is left.
    const auto totalNearHorizon = [](const HemisphereLerpLUT& table) {
        const auto& weights = lookupDiskGridCell(table, {0.99f, 0.5f}).weights;
        return std::accumulate(weights.begin(), weights.end(), 0.0f);
    };
    EXPECT_NEAR(totalNearHorizon(*built.viewLUT), 1.0f, 1e-5f);
    EXPECT_LT(totalNearHorizon(*built.lightLUT), 0.1f);

    // Put into both stored tables by hand. If the next load reports it, the tables were read and
    // not built again.
    const int32_t mark = 7;
    auto& tables = file.get<container::ZelBaseNode>(std::string(kNode) + "/@HemisphereLUTs");
    for (const char* name : {"ViewHemisphere", "LightHemisphere"})
        ASSERT_TRUE(tables.getChild(name)->writeDataset("InterpolationType", &mark));
    // flipV follows the origin passed here, even though the tables are the stored ones.
    const MatFac read = load(base::TextureOrigin::BottomLeft);
    EXPECT_EQ(read.viewLUT->interpolationType, mark);
    EXPECT_EQ(read.lightLUT->interpolationType, mark);
    EXPECT_EQ(totalNearHorizon(*read.lightLUT), totalNearHorizon(*built.lightLUT));
    EXPECT_TRUE(read.flipV);
}

TEST(MatFac, FilesThatCantBeWrittenNeedNoDirectionTables)
{
    test::ZelFileBuilder builder;
    test::MaterialBuilder material(builder);
    addBtf(material, makeBtf(test::makeRing(8, 1.0f)));
    test::OpenedFile file(builder, true);
    // Must exist before the load, to catch any complaint about tables that couldn't be stored.
    test::CapturedLog log;
    MatFac loaded;
    EXPECT_TRUE(loadHemisphereLerpLUTs(loaded, file.get<nodes::ZelChunkedDataNode>(kNode),
                                       *color::defaultXyzColorSpec(), kTopLeft, nullptr));
    EXPECT_FALSE(loaded.viewLUT->records.empty());
    EXPECT_EQ(log.take(), Messages());
}

} // namespace
} // namespace zel::decode
