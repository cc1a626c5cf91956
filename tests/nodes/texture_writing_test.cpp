/*
 * Checks how textures get into resource nodes: the order in which their values are stored, the
 * class that the node takes, what a refused write leaves behind, and which names of dimensions are
 * accepted. A test describes its nodes with a ZelFileBuilder, opens the result as an OpenedFile,
 * calls a writer on a node and then asks the reading functions about the same path. The tables of
 * cases state extents in two orders: ImageExtents as columns, rows, slices and channels, and
 * stored extents as the data lists its dimensions. Several tests write to one node repeatedly, so
 * the order of their steps matters.
 */
#include "nodes/texture_writing.h"

#include <numeric>

#include <gtest/gtest.h>

#include "nodes/resource_nodes.h"
#include "nodes/texture_layout.h"
#include "nodes/texture_reading.h"
#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using base::ImageExtents;
using container::ZelResourceNode;
using test::OpenedFile;
using test::ZelFileBuilder;
using Texture = base::Texture<float>;
using Extents = std::vector<uint64_t>;
using Names = std::vector<std::wstring>;

// Every texel and channel gets its own number, so that swapped axes show up as wrong values:
// extents {3, 2, 1, 4} give 0 to 23.
Texture countUp(const ImageExtents& extents, float first = 0)
{
    Texture texture(extents);
    std::iota(texture.data(), texture.dataEnd(), first);
    return texture;
}

// Keeps the order in memory, which makes a comparison of two results sensitive to order as well as
// to values.
std::vector<float> valuesOf(const Texture& texture)
{
    return {texture.data(), texture.dataEnd()};
}

// Lists what the data itself reports, independent of any names in a layout. The result is empty
// where there are no dimensions, as for a mip map without levels.
Extents storedExtents(const ZelResourceNode& resource)
{
    Extents extents;
    for (size_t i = 0; i < getDataNumDims(resource); ++i)
        extents.push_back(getDataDimExtent(resource, i));
    return extents;
}

// Position decides as well as names. With "Angles" last, the 5 slices go to the dimension called
// "Params" and the 4 channels to "Angles". Three names can't describe four dimensions, so "slices
// under other names" ends up in the same order as a case without names.
TEST(TextureWriting, TexturesReadBackInWhateverOrderTheyAreStored)
{
    const struct
    {
        const char* name;
        // Empty means that the resource gets no "Layout" at all.
        std::vector<std::string> layout;
        ImageExtents size;
        // Further extents split the channels into two dimensions and select
        // writeTextureWithAxisOrder. Their product is the number of channels: 5 * 4 = 20.
        Extents furtherExtents, stored;
    } cases[] = {
        {"no names", {}, {3, 2, 1, 4}, {}, {2, 3, 4}},
        {"columns first", {"U", "V", "R,G,B,Alpha"}, {3, 2, 1, 4}, {}, {3, 2, 4}},
        {"planes", {"R,G,B,Alpha", "V", "U"}, {3, 2, 1, 4}, {}, {4, 2, 3}},
        {"slices", {}, {3, 2, 5, 4}, {}, {5, 2, 3, 4}},
        {"slices under other names", {"U", "V", "R,G,B"}, {3, 2, 5, 4}, {}, {5, 2, 3, 4}},
        {"angles last", {"U", "V", "Params", "Angles"}, {3, 2, 5, 4}, {}, {3, 2, 5, 4}},
        {"angles as channels", {"Angles", "V", "U", "Params"}, {3, 2, 1, 20}, {5, 4}, {5, 2, 3, 4}},
        {"angles as channels, columns first",
         {"U", "Angles", "Params", "V"},
         {3, 2, 1, 20},
         {5, 4},
         {3, 5, 4, 2}},
    };
    for (const bool isMipMap : {false, true}) {
        ZelFileBuilder builder;
        for (const auto& expected : cases) {
            const auto resource = builder.group(expected.name, isMipMap ? "MipMap" : "Data");
            if (!expected.layout.empty())
                resource.list("Layout", expected.layout);
        }
        OpenedFile file(builder);
        for (const auto& [name, layout, size, furtherExtents, stored] : cases) {
            SCOPED_TRACE(std::string(name) + (isMipMap ? " in a mip map" : ""));
            // The two levels have equal extents and values here, as only level 0 is read back
            // below.
            const std::vector<Texture> levels(isMipMap ? 2 : 1, countUp(size));
            auto& resource = file.get(name);
            // Compares addresses: the class already suits the data, so the very same node has to
            // come back.
            EXPECT_EQ(furtherExtents.empty()
                          ? writeTexture(resource, levels, true, false)
                          : writeTextureWithAxisOrder(resource, levels, furtherExtents, false),
                      &resource);
            EXPECT_EQ(storedExtents(resource), stored);
            // The last argument has to match the writer: split channels are to be joined again, so
            // that 5 angles of 4 values read as 20 channels.
            const auto texture = readTexture(resource, 0, !furtherExtents.empty());
            // Stops the test, since the lines below dereference the texture.
            ASSERT_TRUE(texture);
            EXPECT_EQ(texture->extents(), size);
            EXPECT_EQ(valuesOf(*texture), valuesOf(levels[0]));
        }
    }
}

// One node passes through all the steps, each starting from what the step before left, so the
// table covers changes between classes and not just writes to fresh nodes.
TEST(TextureWriting, ResourcesChangeTheirClassWithTheirData)
{
    ZelFileBuilder builder;
    for (const char* around : {"ResourceCollection", "ResourceEnumeration"}) {
        const auto resources = builder.group(around, around);
        // The middle child is the one rewritten, so that a node that lost its place among its
        // siblings would be noticed.
        for (const char* name : {"0", "1", "2"})
            resources.group(name, "Data").set("Data", 1.0f);
    }
    OpenedFile file(builder);

    const std::vector<Texture> texel{countUp({1, 1, 1, 3})};
    const std::vector<Texture> mips{countUp({4, 2, 1, 1}), countUp({2, 1, 1, 1})};
    // A single texel is Data of {1, 1, 3} as a texture but a Uniform of {3} otherwise. The 4 by 2
    // level stays Data even when isTexture is false, and no levels at all make an empty mip map.
    const struct
    {
        std::span<const Texture> levels;
        bool isTexture;
        ResourceKind kind;
        Extents stored;
    } steps[] = {
        {texel, true, ResourceKind::Data, {1, 1, 3}},
        {texel, false, ResourceKind::Uniform, {3}},
        {mips, true, ResourceKind::MipMap, {2, 4, 1}},
        {{mips.data(), 1}, false, ResourceKind::Data, {2, 4, 1}},
        {{}, true, ResourceKind::MipMap, {}},
    };
    for (const std::string around : {"ResourceCollection", "ResourceEnumeration"}) {
        for (const auto& [levels, isTexture, kind, stored] : steps) {
            // The node is looked up by its path in each step, because a change of class may leave
            // an older reference behind.
            ZelResourceNode* written = writeTexture(file.get(around + "/1"), levels, isTexture, false);
            ASSERT_NE(written, nullptr);
            EXPECT_EQ(written, &file.get(around + "/1"));
            EXPECT_EQ(getResourceKind(*written), kind);
            EXPECT_EQ(storedExtents(*written), stored);
        }
        EXPECT_EQ(file.get(around).listChildNames(), (std::vector<std::string>{"0", "1", "2"}));
    }
}

// Children called "1" and "2" aren't nodes here but a dangling link or a dataset, which
// listChildNames doesn't report. The write has to fail even for "2", though two levels need only
// "0" and "1".
TEST(TextureWriting, NamesThatNoChildHasButOtherThingsHoldAreLeftToThem)
{
    ZelFileBuilder builder;
    for (const char* held : {"1", "2"})
        for (const bool isLink : {true, false}) {
            const auto mipMap = builder.group(std::string(isLink ? "link" : "dataset") + held, "MipMap");
            mipMap.group("0", "Data").set("Data", 1.0f);
            isLink ? mipMap.softLink(held, "nowhere") : mipMap.set(held, 1.0f);
        }
    builder.group("texel", "Uniform").set("Data", 1.0f);
    // The link stands beside the node, under a name that starts with the node's own. Writing two
    // levels to "texel" is expected to fail and to keep its value.
    builder.softLink("texel.1", "nowhere");
    OpenedFile file(builder);
    const std::vector<Texture> levels{countUp({2, 1, 1, 1}), countUp({1, 1, 1, 1})};
    for (const std::string name : {"link1", "link2", "dataset1", "dataset2"}) {
        EXPECT_FALSE(writeTexture(file.get(name), levels, true, false)) << name;
        EXPECT_EQ(file.get(name).listChildNames(), std::vector<std::string>{"0"}) << name;
        EXPECT_EQ(getScalar(file.get(name)), 1.0f) << name;
    }
    EXPECT_FALSE(writeTexture(file.get("texel"), levels, true, false));
    EXPECT_EQ(getScalar(file.get("texel")), 1.0f);
}

// Both nodes read back 1, but only the Data node reports half precision. A mip map's values can
// thus be rounded without isHalfPrecision telling so.
TEST(TextureWriting, HalfPrecisionIsATagOrARounding)
{
    ZelFileBuilder builder;
    builder.group("one", "Data");
    builder.group("two", "MipMap");
    OpenedFile file(builder);

    // 1 + 2^-12 lies between two 16-bit floats, of which 1 is the nearer.
    const std::vector<Texture> levels(2, countUp({1, 1, 1, 1}, 1 + 1.0f / 4096));
    ASSERT_TRUE(writeTexture(file.get("one"), {levels.data(), 1}, true, true));
    ASSERT_TRUE(writeTexture(file.get("two"), levels, true, true));
    EXPECT_TRUE(isHalfPrecision(file.get("one")));
    EXPECT_FALSE(isHalfPrecision(file.get("two")));
    EXPECT_EQ(getScalar(file.get("one")), 1.0f);
    EXPECT_EQ(getScalar(file.get("two")), 1.0f);

    // Writing at full precision has to remove the tag again. A float holds 1 + 2^-12 exactly, so
    // the comparison needs no tolerance.
    ASSERT_TRUE(writeTexture(file.get("one"), {levels.data(), 1}, true, false));
    EXPECT_FALSE(isHalfPrecision(file.get("one")));
    EXPECT_EQ(getScalar(file.get("one")), 1 + 1.0f / 4096);
}

TEST(TextureWriting, FailuresLeaveWhatWasThere)
{
    ZelFileBuilder builder;
    const auto mips = builder.group("mips", "MipMap").set("WidthMM", 2.0f);
    mips.group("0", "Data").set("Data", {1.0f, 2.0f}, {1, 2});
    mips.group("1", "Data").set("Data", 3.0f);
    builder.group("uniform", "Uniform").set("Data", 1.0f);

    // The first level of the broken pair is valid, so a writer that checked levels only as it
    // stored them would already have replaced level 0.
    const std::vector<Texture> sound(3, countUp({2, 2, 1, 1})), broken{countUp({2, 2, 1, 1}), Texture()};
    const std::vector<Texture> slices(1, countUp({2, 2, 3, 2}));
    OpenedFile file(builder), readOnly(builder, true);
    EXPECT_FALSE(writeTexture(file.get("mips"), broken, true, false));
    EXPECT_FALSE(writeTexture(readOnly.get("mips"), sound, true, false));
    EXPECT_FALSE(writeTexture(file.get("uniform"), broken, true, false));
    EXPECT_FALSE(writeTexture(readOnly.get("uniform"), sound, true, false));
    // A texel has 2 channels, or 6 values over its 3 slices, and neither makes 5.
    EXPECT_FALSE(writeTextureWithAxisOrder(file.get("uniform"), slices, {{5}}, false))
        << "not as many values";
    // Here the count does fit, as 2 * 3 = 6 values for each texel, but the 3 belongs to slices and
    // not to channels, so it is refused too.
    EXPECT_FALSE(writeTextureWithAxisOrder(file.get("uniform"), slices, {{2, 3}}, false)) << "not the slices";
    for (OpenedFile* opened : {&file, &readOnly}) {
        EXPECT_EQ(getScalar(opened->get("uniform")), 1.0f);
        EXPECT_EQ(readMipLevels(opened->get("mips"), false)->size(), 2);
        EXPECT_EQ(valuesOf(*readTexture(opened->get("mips"), 0, false)), (std::vector<float>{1, 2}));
    }

    // What succeeds changes the levels alone.
    auto& mipMap = file.get("mips");
    // Three levels replace two: "2" is added, the node stays the same, and its width of 2 mm
    // survives.
    EXPECT_EQ(writeTexture(mipMap, sound, true, false), &mipMap);
    EXPECT_EQ(mipMap.listChildNames(), (std::vector<std::string>{"0", "1", "2"}));
    EXPECT_EQ(getWidthMM(mipMap), 2.0f);
}

// Names are sorted to fit the stored dimensions instead of the data being rearranged to fit the
// names: {U, V, Params} for 2 rows of 3 columns is stored as {V, U, Params}.
TEST(TextureWriting, NamesNeverMoveTheData)
{
    ZelFileBuilder builder;
    const auto columnsFirst =
        builder.group("around", "ResourceCollection").list("Layout", {"U", "V", "Height"});
    // Has no layout of its own, so writing an empty one uncovers the collection's names again,
    // with "Height" last.
    columnsFirst.group("inherits", "Data").set("Data", std::vector<float>(6), {3, 2, 1});
    builder.group("plain", "Data").set("Data", std::vector<float>(6), {2, 3, 1});
    builder.group("slices", "Data").set("Data", std::vector<float>(30), {5, 2, 3, 1});
    builder.group("uniform", "Uniform").set("Data", 1.0f);
    OpenedFile file(builder);

    // The order of the cases counts: a refused one expects the names that the case before it
    // stored. The uniform accepts names and yet has none afterwards.
    const struct
    {
        const char* name;
        Names names;
        bool isWritten;
        Names stored;
    } cases[] = {
        {"plain", {L"U", L"V", L"Params"}, true, {L"V", L"U", L"Params"}},
        {"plain", {L"Params", L"U", L"V"}, true, {L"V", L"U", L"Params"}},
        {"plain", {L"V", L"U"}, false, {L"V", L"U", L"Params"}},
        {"plain", {}, true, {}},
        {"around/inherits", {L"V", L"U", L"Alpha"}, true, {L"U", L"V", L"Alpha"}},
        {"around/inherits", {}, true, {L"U", L"V", L"Height"}},
        {"slices", {L"V", L"U", L"Angles", L"Params"}, true, {L"Angles", L"V", L"U", L"Params"}},
        {"slices", {L"ThetaH", L"ThetaD", L"PhiD", L"R,G,B"}, false, {L"Angles", L"V", L"U", L"Params"}},
        {"uniform", {L"V", L"U", L"Params"}, true, {}},
    };
    for (const auto& [name, names, isWritten, stored] : cases) {
        auto& resource = file.get(name);
        // Taken before the write and compared after it, which shows that new names didn't change
        // what any dimension means.
        const auto order = readDimensions(resource);
        EXPECT_EQ(writeLayout(resource, names), isWritten) << name;
        EXPECT_EQ(readLayout(resource), stored) << name;
        EXPECT_EQ(readDimensions(resource), order) << name;
    }
}

} // namespace
} // namespace zel::nodes
