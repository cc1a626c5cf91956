/*
 * Reads the tables of view and light directions and the variant of a representation from small
 * files built in memory. Each test adds groups to a builder, opens the result and reads
 * representations by name. The cases settle which of several places wins, which columns may be
 * absent, and when a reader throws instead of returning nothing.
 */
#include "nodes/btf_tables.h"

#include <gtest/gtest.h>

#include "support/opened_file.h"

namespace zel::nodes {
namespace {

using base::BtfRepresentationVariant;
using test::GroupBuilder;
using test::OpenedFile;
using test::ZelFileBuilder;
using Floats = std::vector<float>;
using Integers = std::vector<int32_t>;

TEST(BtfTables, DirectionsComeFromTheFirstTableThatExists)
{
    ZelFileBuilder builder;
    // The camera number of the first row marks which table was read, as the tables are otherwise
    // alike.
    const auto addViews = [](const GroupBuilder& group, const char* name, int32_t camera) {
        group.table(name,
                    {{"CameraID", Integers{camera, 7}}, {"Theta", Floats{0.5f, 1}}, {"Phi", Floats{2, 3}}});
    };
    // Each representation drops the place that won in the one before: "Views" goes before "views",
    // and "views" in the representation goes before the one in its metadata.
    const auto current = builder.group("current", "Dfmf");
    addViews(current, "Views", 1);
    addViews(current, "views", 2);
    const auto older = builder.group("older", "Dfmf");
    addViews(older, "views", 2);
    addViews(older.group("@MetaData", "RepresentationInfo"), "views", 3);
    addViews(builder.group("oldest", "Dfmf").group("@MetaData", "RepresentationInfo"), "views", 3);
    builder.group("empty", "Dfmf")
        .table("Views", {{"CameraID", Integers{}}, {"Theta", Floats{}}, {"Phi", Floats{}}});
    builder.group("none", "Dfmf");
    OpenedFile file(builder);

    const struct
    {
        const char* name;
        int32_t camera;
    } cases[] = {{"current", 1}, {"older", 2}, {"oldest", 3}};
    for (const auto& [name, camera] : cases) {
        const auto views = readBtfViewTable(file.get<ZelRepresentationNode>(name));
        ASSERT_EQ(views.size(), 2) << name;
        EXPECT_EQ(views[0].cameraId, camera) << name;
        EXPECT_EQ(views[1].theta, 1) << name;
        EXPECT_EQ(views[1].phi, 3) << name;
        // There is no column for the rotation, so it has to come out as 0.
        EXPECT_EQ(views[1].rotation, 0) << name;
    }
    // A table without rows and a missing table both give an empty result, not an exception.
    EXPECT_TRUE(readBtfViewTable(file.get<ZelRepresentationNode>("empty")).empty());
    EXPECT_TRUE(readBtfViewTable(file.get<ZelRepresentationNode>("none")).empty());
}

TEST(BtfTables, LightsMayLackSomeColumnsButHaveNoOtherTypes)
{
    ZelFileBuilder builder;
    // The columns stand in another order than the fields they fill, so they have to be matched by
    // name.
    const std::vector<GroupBuilder::Column> required = {
        {"Phi", Floats{3}}, {"Theta", Floats{2}}, {"LampID", Integers{1}}};
    // The optional columns go in front of the required ones, so that a reader that relied on
    // positions would fail. The argument is a copy, which leaves the caller's list alone.
    const auto with = [&](std::vector<GroupBuilder::Column> others) {
        others.insert(others.end(), required.begin(), required.end());
        return others;
    };
    builder.group("few", "Dfmf").table("Lights", required);
    builder.group("all", "Dfmf")
        .table("Lights", with({{"LLSAngle", Floats{6}}, {"LLSID", Integers{5}}, {"Rotation", Floats{4}}}));
    // An optional column may be absent, but once it is there its type counts: identifiers stored
    // as floats are an error.
    builder.group("other type", "Dfmf").table("Lights", with({{"LLSID", Floats{5}}}));
    builder.group("incomplete", "Dfmf").table("Lights", {{"LampID", Integers{1}}, {"Theta", Floats{2}}});
    // Here "Lights" is a plain number and not a table, which must throw instead of passing for a
    // missing table.
    builder.group("no table", "Dfmf").set("Lights", 1);
    OpenedFile file(builder);

    const auto read = [&](const char* name) {
        return readBtfLightTable(file.get<ZelRepresentationNode>(name));
    };
    const auto few = read("few"), all = read("all");
    ASSERT_EQ(few.size(), 1);
    ASSERT_EQ(all.size(), 1);
    // The three absent columns leave zeros.
    EXPECT_EQ(
        std::tie(few[0].lampId, few[0].theta, few[0].phi, few[0].rotation, few[0].llsId, few[0].llsAngle),
        std::tuple(1, 2, 3, 0, 0, 0));
    EXPECT_EQ(
        std::tie(all[0].lampId, all[0].theta, all[0].phi, all[0].rotation, all[0].llsId, all[0].llsAngle),
        std::tuple(1, 2, 3, 4, 5, 6));
    for (const char* name : {"other type", "incomplete", "no table"})
        EXPECT_THROW(read(name), std::runtime_error) << name;
}

TEST(BtfTables, OlderFilesNameTheVariantByItsColors)
{
    ZelFileBuilder builder;
    // Returns the representation and not its metadata, because the variant is set on the former
    // while the color specification belongs to the latter.
    const auto add = [&](const char* name, const char* colorSpec) {
        const auto representation = builder.group(name, "Dfmf");
        representation.group("@MetaData", "RepresentationInfo")
            .set("RColorSpec", std::string_view(colorSpec));
        return representation;
    };
    // A stated variant goes before the colors: this one is SqrtY although its colors are sRGB.
    add("stated", "sRGB").set("Variant", std::string_view("SqrtY"));
    add("stated as none", "YUVg").set("Variant", std::string_view(""));
    // Without a stated variant "yuvG" means SqrtY, while the plain "YUV" below gives the default
    // variant.
    add("older", "yuvG");
    add("others", "YUV");
    OpenedFile file(builder);
    const struct
    {
        const char* name;
        BtfRepresentationVariant variant;
    } cases[] = {{"stated", BtfRepresentationVariant::SqrtY},
                 {"stated as none", {}},
                 {"older", BtfRepresentationVariant::SqrtY},
                 {"others", {}}};
    for (const auto& [name, variant] : cases)
        EXPECT_EQ(readRepresentationVariant(file.get<ZelRepresentationNode>(name)), variant) << name;
}

} // namespace
} // namespace zel::nodes
