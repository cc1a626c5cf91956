/*
 * Checks the sizes in pixels and millimetres that a representation reports, and whether it varies
 * over the surface. One material holds the resources and ten representations, numbered as in the
 * table of expected values. Depending on the class, a size comes from textures, flake patches,
 * layers or metadata, and the classes differ in which source wins. Later representations link to
 * earlier ones, so a change to one can move the expected values of another.
 */
#include "nodes/representation_size.h"

#include <gtest/gtest.h>

#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;

void addLookup(const GroupBuilder& representation, const char* name,
               const std::vector<std::string>& locations)
{
    representation.group("@Resources", "Collection<ResourceOperator>")
        .group(name, "ResourceLookupOperator")
        .list("ResourceLocations", locations);
}

// Absolute, because it serves both as the target of links inside the file and as the path for
// opening a node in the test.
const std::string kAll = "/@Materials/m/@Representations/";

GroupBuilder addOperands(const GroupBuilder& representation)
{
    return representation.group("@Operands", "Enumeration<Representation>");
}

GroupBuilder addMetaData(const GroupBuilder& representation)
{
    return representation.group("@MetaData", "RepresentationInfo");
}

TEST(RepresentationSize, FollowsTheRuleOfItsClass)
{
    ZelFileBuilder builder;
    const auto material = builder.group("@Materials", "Collection<Material>").group("m", "Material");
    const auto resources = material.group("@Resources", "ResourceCollection");
    // The extents are rows and then columns: this is 8 pixels wide and 2 high.
    resources.group("wide", "Data")
        .set("Data", Floats(16), {2, 8})
        .set("WidthMM", 4.0f)
        .set("HeightMM", 1.0f);
    resources.group("high", "Data").set("Data", Floats(18), {6, 3}).set("HeightMM", 3.0f);
    resources.group("CARPAINT", "Data").set("WidthMM", 70.0f).set("HeightMM", 50.0f);
    resources.group("one", "Uniform").set("Data", 1.0f);
    const auto all = material.group("@Representations", "Enumeration<Representation>");

    const auto svbrdf = all.group("0", "Svbrdf");
    addLookup(svbrdf, "Height", {"wide", "nowhere"});
    addLookup(addOperands(svbrdf).group("0", "GGXSpecularModel"), "Color", {"high"});
    // Each side takes the largest value on offer. The height is 12 from here, above the 6 rows of
    // "high", but the width stays 4 mm from "wide", above the 2 mm stated here.
    addMetaData(svbrdf).set("WidthMM", 2.0f).set("HeightPixel", 12);

    const auto uniform = all.group("1", "Svbrdf");
    addLookup(uniform, "Height", {"one"});

    // The class text makes this a car paint in spite of its type, and its 70 by 50 mm come from
    // the material's resource "CARPAINT", which no lookup names.
    const auto paint2 = all.group("2", "SummationOperator").set("RepresentationClass", "CarPaint2");
    addLookup(paint2, "Data", {"one"});

    const auto paint = all.group("3", "Carpaint");
    const auto flakes = addOperands(paint).group("0", "CarpaintFlakes");
    // The pixels are patches times patch size: 8 * 32 = 256 wide and 4 * 64 = 256 high. The width
    // is 8 * 2.5 = 20 mm, and the 9 mm height comes from the metadata.
    flakes.set("SynthSize", {8, 4}).set("PatchesWidthMM", 2.5f);
    flakes.set("Patches", Floats(2 * 64 * 32 * 3), {2, 64, 32, 3});
    addMetaData(paint).set("WidthMM", 1.0f).set("HeightMM", 9.0f).set("WidthPixel", 5);

    // 65536 * 65536 does not fit 32 bits, so the width has to stop at 2147483647 instead of
    // wrapping to 0.
    const auto endless = all.group("4", "Carpaint");
    addOperands(endless)
        .group("0", "CarpaintFlakes")
        .set("SynthSize", {65536, 2147483647})
        .set("Patches", Floats(65536), {1, 1, 65536, 1});

    const auto bare = all.group("5", "Carpaint");
    addOperands(bare).group("0", "ClearCoatFilter");
    // Without flakes the pixel height remains 0 although 5 is stated here, while the 9 mm are
    // used.
    addMetaData(bare).set("HeightMM", 9.0f).set("HeightPixel", 5);

    // The last layer leads back to the node that has it.
    const auto layers = addOperands(all.group("6", "Layered"));
    // The layers offer 8 by 12 and 256 by 256 pixels, and the larger sizes win. The link back to
    // "6" must neither add anything nor recurse without end.
    layers.group("0", "Lookup<Representation>").link("LookupDestination", kAll + "0");
    layers.group("1", "Lookup<Representation>").link("LookupDestination", kAll + "3");
    layers.group("2", "Lookup<Representation>").link("LookupDestination", kAll + "6");

    const auto stated = all.group("7", "Layered");
    addOperands(stated).group("0", "Lookup<Representation>").link("LookupDestination", kAll + "0");
    // Stating one millimetre size shuts out both sizes of the layer: 30 and 0 are expected, not 30
    // and 3. The pixels still come from the layer.
    addMetaData(stated).set("WidthMM", 30.0f);

    const auto btf = all.group("8", "Dpvf");
    btf.group("@Resources", "Collection<ResourceOperator>")
        .group("Chunks", "ChunkLookupOperator")
        .table("ChannelChunkPairs", {{"Channel", std::vector{0, 0}}, {"Chunk", std::vector{1, 0}}})
        .list("ResourceLocations", {"wide", "high"});
    addMetaData(btf).set("WidthMM", 5.0f).set("HeightMM", 6.0f).set("WidthPixel", 7);
    all.group("9", "Bdi");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        int32_t widthPixel, heightPixel;
        float widthMM, heightMM;
        bool isSpatiallyVarying;
    } cases[] = {
        {"0", 8, 12, 4, 3, true},
        {"1", 1, 1, 0, 0, false},
        {"2", 1, 1, 70, 50, false},
        {"3", 256, 256, 20, 9, false},
        {"4", 2147483647, 2147483647, 0, 0, false},
        {"5", 0, 0, 0, 9, false},
        {"6", 256, 256, 20, 9, false},
        {"7", 8, 12, 30, 0, false},
        {"8", 3, 6, 5, 3, true},
        {"9", 0, 0, 0, 0, false},
    };
    for (const auto& [name, widthPixel, heightPixel, widthMM, heightMM, isVarying] : cases) {
        SCOPED_TRACE(name);
        const auto& node = file.get<ZelRepresentationNode>(kAll + name);
        EXPECT_EQ(getWidthPixel(node), widthPixel);
        EXPECT_EQ(getHeightPixel(node), heightPixel);
        EXPECT_EQ(getWidthMM(node), widthMM);
        EXPECT_EQ(getHeightMM(node), heightMM);
        EXPECT_EQ(isSpatiallyVarying(node), isVarying);
    }
}

} // namespace
} // namespace zel::nodes
