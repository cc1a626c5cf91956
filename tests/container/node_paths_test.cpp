/*
 * Checks how paths between nodes are written and followed: macros such as $(MATERIAL) are expanded
 * for the node that holds the path, paths to a target are made, link datasets are read and
 * written, and chains of successors are walked. Most tests share the small material tree of
 * MaterialFile and run over a table of cases. The files are opened from an image in memory, except
 * where links have to be written, which uses a file in a temporary folder.
 */
#include "container/node_paths.h"

#include <gtest/gtest.h>

#include "container/zel_file.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

using test::ZelFileBuilder;

/// A material with a resource and a look-up inside two nested representations.
struct MaterialFile : ZelFileBuilder
{
    MaterialFile()
    {
        // The "@" in a name stands for the prefix "org.zelmd.", as the path in kInner shows.
        group("@ColorSpecs", "Collection<ColorSpec>").group("sRGB", "ColorSpec");
        const auto material = group("@Materials", "Collection<Material>").group("M", "Material");
        material.group("@Resources", "ResourceCollection").group("tex", "Data");
        // Two representations lie inside each other, "0" and "inner", so that the topmost one and
        // the nearest one differ. "lookup" is below both but is no representation itself.
        material.group("@Representations", "Enumeration<Representation>")
            .group("0", "Layered")
            .group("inner", "Svbrdf")
            .group("lookup", "ResourceLookupOperator");
    }
};
constexpr char kInner[] = "/org.zelmd.Materials/M/org.zelmd.Representations/0/inner";

TEST(NodePaths, MacrosExpandAsTheHolderSeesThem)
{
    const auto image = MaterialFile().image();
    const ZelFile file(image.data(), image.size(), true);
    const std::string materials = "/org.zelmd.Materials";
    const struct
    {
        // The holder decides what a macro means. Seen from "inner", $(REPRESENTATION) is "inner"
        // itself and $(TOP_REPRESENTATION) is "0". An empty holder path stands for the root, which
        // has no material or representation around it.
        const char *holder, *path;
        std::string expanded;
        // False if a macro found no node to stand for. It then stays in the text as written, while
        // others in the same path are still expanded: "$(REPRESENTATION)$(COLORSPECS)" becomes
        // "$(REPRESENTATION)/org.zelmd.ColorSpecs". A path without macros counts as whole.
        bool isWhole;
    } cases[] = {
        {kInner, "$(MATERIAL_RESOURCES)/tex", materials + "/M/org.zelmd.Resources/tex", true},
        {kInner, "$(MATERIAL)/x/$(MATERIAL)", materials + "/M/x" + "/" + materials + "/M", true},
        {kInner, "$(REPRESENTATION)", kInner, true},
        {kInner, "$(TOP_REPRESENTATION)/x", materials + "/M/org.zelmd.Representations/0/x", true},
        {kInner, "$(MATERIAL_REPRESENTATIONS)", materials + "/M/org.zelmd.Representations", true},
        {"/org.zelmd.Materials/M", "$(MATERIAL)", materials + "/M", true},
        {"", "$(MATERIALS)$(DEVICESPECS)", materials + "/org.zelmd.DeviceSpecs", true},
        {"", "$(MATERIAL_RESOURCES)/tex", "$(MATERIAL_RESOURCES)/tex", false},
        {"", "$(REPRESENTATION)$(COLORSPECS)", "$(REPRESENTATION)/org.zelmd.ColorSpecs", false},
        {"", "plain", "plain", true},
    };
    for (const auto& [holder, path, expanded, isWhole] : cases) {
        std::string text = path;
        EXPECT_EQ(expandPathMacros(*file.root()->resolveRelativePath(holder), text), isWhole) << path;
        EXPECT_EQ(text, expanded) << path;
    }
}

TEST(NodePaths, MadePathsBeginAtTheNearestAnchor)
{
    const auto image = MaterialFile().image();
    const ZelFile file(image.data(), image.size(), false);
    const struct
    {
        const char* target;
        // For "lookup" below the holder, a relative path gives "./lookup", and macros alone give
        // "$(REPRESENTATION)/lookup". A target elsewhere gets no "./" even if a relative path is
        // asked for: "sRGB" starts at $(COLORSPECS), and the texture without macros gets its full
        // path.
        bool isRelative, usesMacros;
        const char* path;
    } cases[] = {
        {"/org.zelmd.Materials/M/org.zelmd.Resources/tex", false, true, "$(MATERIAL_RESOURCES)/tex"},
        {"/org.zelmd.Materials/M/org.zelmd.Resources/tex", true, false,
         "/org.zelmd.Materials/M/org.zelmd.Resources/tex"},
        {"/org.zelmd.ColorSpecs/sRGB", true, true, "$(COLORSPECS)/sRGB"},
        {"/org.zelmd.Materials/M/org.zelmd.Representations/0", false, true, "$(TOP_REPRESENTATION)"},
        {"/org.zelmd.Materials/M/org.zelmd.Representations/0/inner/lookup", false, true,
         "$(REPRESENTATION)/lookup"},
        {"/org.zelmd.Materials/M/org.zelmd.Representations/0/inner/lookup", true, true, "./lookup"},
        {"", true, true, ""},
    };
    ZelBaseNode* holder = file.root()->resolveRelativePath(kInner);
    for (const auto& [target, isRelative, usesMacros, path] : cases)
        EXPECT_EQ(makeLocationPath(*holder, file.root()->resolveRelativePath(target), isRelative, usesMacros),
                  path)
            << target;
    // A missing target gives an empty path, the same as the root does.
    EXPECT_EQ(makeLocationPath(*holder, nullptr, true, true), "");
}

TEST(NodePaths, LinksNameAChildOrBeginAtTheRoot)
{
    MaterialFile builder;
    builder.group("a/b");
    // "y" has no slash and names a child of "x". "a/b" has one and begins at the root, so it finds
    // "/a/b" and not the "a/b" below "x/y". "untagged" holds the same text as "child" but is a
    // plain string and no link, so it is not followed.
    builder.group("x")
        .link("child", "y")
        .link("path", "a/b")
        .link("macro", "$(COLORSPECS)/sRGB")
        .link("dead", "/a/c")
        .link("self", ".")
        .set("untagged", "y")
        .group("y/a/b");
    const auto image = builder.image();
    const ZelFile file(image.data(), image.size(), false);
    const ZelBaseNode& x = *file.root()->getChild("x");
    const std::pair<const char*, const char*> cases[] = {
        {"child", "/x/y"},   {"path", "/a/b"},  {"macro", "/org.zelmd.ColorSpecs/sRGB"},
        {"self", "/x"},      {"dead", nullptr}, {"untagged", nullptr},
        {"missing", nullptr}};
    for (const auto& [name, target] : cases)
        EXPECT_EQ(resolveLinkDataset(x, name), target ? file.root()->resolveRelativePath(target) : nullptr)
            << name;
    // The third argument is the path to use if the dataset does not exist.
    EXPECT_EQ(resolveLinkDataset(x, "missing", "y"), x.getChild("y"));
}

TEST(NodePaths, LinksAreWrittenForTheirHolder)
{
    const test::TemporaryFolder folder;
    const ZelFile file(MaterialFile().save(folder / "links.zel"), false, false);
    ZelBaseNode& inner = *file.root()->resolveRelativePath(kInner);
    const ZelBaseNode* sRgb = file.root()->resolveRelativePath("/org.zelmd.ColorSpecs/sRGB");

    setColorSpecLink(inner, sRgb);
    // A null target leaves the link of the line before as it is, which the checks below confirm.
    setColorSpecLink(inner, nullptr);
    std::string path;
    EXPECT_TRUE(readLinkDataset(inner, "ColorSpec", path));
    EXPECT_EQ(path, "$(COLORSPECS)/sRGB");
    EXPECT_EQ(resolveLinkDataset(inner, "ColorSpec"), sRgb);

    // An empty path removes the dataset instead of storing an empty link.
    EXPECT_TRUE(writeLinkDataset(inner, "ColorSpec", ""));
    EXPECT_FALSE(inner.hasDataset("ColorSpec"));
}

TEST(NodePaths, SuccessorsAreFollowedAsFarAsTheLibraryKnowsThem)
{
    ZelFileBuilder builder;
    // Each node links to its successor from the root. Without a version the dataset
    // "MinSDKVersion" is left out altogether, which is not the same as a version of zero.
    const auto add = [&](const char* name, const char* next, std::initializer_list<int32_t> version) {
        const auto node = builder.group(name).link("NodeSupersededBy", std::string("/") + next);
        if (version.size() > 0)
            node.set("MinSDKVersion", version);
    };
    add("a", "b", {});
    add("b", "c", {1, 5, 0});
    add("c", "c", {2, 0, 0});
    add("unversioned", "a", {});
    add("here", "there", {1, 0, 0});
    add("there", "here", {1, 0, 0});
    const auto image = builder.image();
    const ZelFile file(image.data(), image.size(), false);
    const struct
    {
        const char *start, *end;
        // The version needed is that of the successor. With 1.9.0, "a" leads to "b", which needs
        // 1.5.0, and stops there because "c" needs 2.0.0. With 1.4.9 even "b" is too new.
        // "unversioned" stays where it is, since its successor "a" states no version. "c" names
        // itself and ends the chain.
        Version version;
    } cases[] = {
        {"a", "b", {1, 9, 0}},        {"a", "c", {2, 0, 0}},
        {"a", "a", {1, 4, 9}},        {"unversioned", "unversioned", {1, 9, 0}},
        {"here", "there", {1, 9, 0}}, // a circle ends before it closes
    };
    for (const auto& [start, end, version] : cases)
        EXPECT_EQ(getSupersedingNode(file.root()->getChild(start), version)->name(), end) << start;
    EXPECT_EQ(getSupersedingNode(nullptr, {}), nullptr);
}

} // namespace
} // namespace zel::container
