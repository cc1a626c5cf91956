/*
 * Checks that copying a node takes along its whole subtree, with values, links and attributes, and
 * leaves the source as it was. The tests build a file, open it through the fixture, copy with
 * copyChild, and compare source and copy as text made by describe(). What describe() leaves out,
 * such as floats and attributes, is read separately. Most checks look at the open tree first and
 * then at a reopened file, so that the nodes in memory and the stored groups must agree.
 */
#include <array>

#include <gtest/gtest.h>

#include "support/captured_log.h"
#include "support/opened_tree.h"

namespace zel::container {
namespace {

using test::CapturedLog;
using test::ZelFileBuilder;
using Names = std::vector<std::string>;

/// The tree below a node with the values in it: "a{text=...}(child child)".
std::string describe(const ZelBaseNode& node)
{
    // The first 10 characters are the prefix "org.zelmd.", so "org.zelmd.Svbrdf" shows as
    // "Svbrdf". A key shorter than that would make substr throw.
    std::string text = node.name() + ":" + std::string(node.typeKey().substr(10)) + "{";
    for (const std::string& name : node.listDatasetNames()) {
        Names texts;
        // Only the first string goes into the description: {"one", "two"} shows as "texts=one". A
        // dataset that yields no strings still shows its name, with nothing after the "=".
        node.readStringListDataset(name, texts);
        text += name + "=" + (texts.empty() ? "" : texts.front()) + " ";
    }
    text += "}(";
    // Children come in creation order, so a copy that sorted them by name would give another text.
    // The recursion has no guard against circles and relies on the tree not following a hard link
    // back up, such as "b/up" below, without end.
    for (size_t i = 0; i < node.getNumChildren(); ++i)
        text += describe(*node.getChildByIndex(i, true)) + " ";
    return text + ")";
}

void addTextAttribute(hid_t group, const char* name, const char* text)
{
    // H5T_C_S1 is a predefined type that cannot be altered, so a copy of it gets the variable
    // length.
    const Hdf5Handle type(H5Tcopy(H5T_C_S1)), space(H5Screate(H5S_SCALAR));
    H5Tset_size(type, H5T_VARIABLE);
    const Hdf5Handle attribute(H5Acreate2(group, name, type, space, H5P_DEFAULT, H5P_DEFAULT));
    // For text of variable length HDF5 expects the address of the char pointer, not the characters
    // themselves.
    requireHdf5(H5Awrite(attribute, type, &text));
}

std::string readTextAttribute(hid_t group, const char* name)
{
    const Hdf5Handle attribute(H5Aopen(group, name, H5P_DEFAULT));
    const Hdf5Handle type(H5Aget_type(attribute)), space(H5Aget_space(attribute));
    char* text = nullptr;
    requireHdf5(H5Aread(attribute, type, &text));
    const std::string copy = text;
    // HDF5 allocated the text while reading. It is given back here, after the copy into a
    // std::string and while type and space are still open, as both are needed to find the memory.
    H5Dvlen_reclaim(type, space, H5P_DEFAULT, &text);
    return copy;
}

class NodeCopying : public test::OpenedTree
{
};
INSTANTIATE_OPENED_TREE(NodeCopying);

TEST_P(NodeCopying, TakesAllAlongInItsOrder)
{
    ZelFileBuilder builder;
    const auto source = builder.group("from/source", "Svbrdf").list("texts", {"one", "two"});
    // The children are made as z, a, later, b, which is not their order by name, so a lost
    // creation order shows up in the comparison.
    source.group("z", "MipMap").group("0", "Data").set("Data", {1.0f, 2.0f});
    source.group("a").attribute("other", "program").set("text", "plain");
    source.group("later").attribute("zel.type", "org.zelmd.OfALaterLibrary");
    // "b/a" is a second name for the group "a", and "b/up" leads back to the source itself. A copy
    // that followed hard links blindly would double the first and never finish the second.
    source.group("b").hardLink("a", source.group("a"));
    source.group("b").hardLink("up", source);
    addTextAttribute(source.id(), "note", "a text of variable length");
    ZelRegularNode& root = open(builder);
    CapturedLog log;
    ZelBaseNode& from = *root.getChild("from");
    // Taken before the two refused copies, so the comparisons below also show that these changed
    // nothing.
    const std::string before = describe(*from.getChild("source"));
    EXPECT_EQ(from.copyChild("source", from, "source"), nullptr) << "taken";
    EXPECT_EQ(from.copyChild("missing", from, "copy"), nullptr);

    ZelBaseNode* copy = from.copyChild("source", root, "copy");
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(copy->getPath(), "/copy");
    // The description begins with the node's own name, the one expected difference. Cutting the 4
    // characters of "copy" and putting "source" in front makes the texts comparable.
    const auto renamed = [](std::string text) { return "source" + text.substr(4); };
    EXPECT_EQ(renamed(describe(*copy)), before);
    copy->getChild("a")->writeStringDataset("text", {"new"});
    EXPECT_EQ(describe(*from.getChild("source")), before) << "its own values";
    // With the source gone before the file is reopened, whatever is read below must belong to the
    // copy.
    ASSERT_TRUE(from.removeChild("source"));

    ZelRegularNode& reopened = reopen();
    const ZelBaseNode& stored = *reopened.getChild("copy");
    std::string text;
    // The text was written through "a" and is read through "b/a", which works only if both names
    // still lead to one group in the copy.
    EXPECT_TRUE(stored.resolveRelativePath("b/a")->readLatin1StringDataset("text", text));
    EXPECT_EQ(text, "new") << "still one group";
    EXPECT_EQ(readTextAttribute(stored.group(), "note"), "a text of variable length");
    EXPECT_GT(H5Aexists(stored.getChild("a")->group(), "other"), 0);
    EXPECT_GT(H5Aexists(stored.getChild("later")->group(), "zel.type"), 0);
    float values[2] = {};
    // describe() shows no floats, so the numbers are checked here.
    EXPECT_TRUE(stored.resolveRelativePath("z/0")->readFloatDataset("Data", values, 2));
    EXPECT_EQ(values[1], 2.0f);
}

TEST_P(NodeCopying, SoftLinksGoOnFromWhereTheyAreNow)
{
    ZelFileBuilder builder;
    builder.group("source/wool");
    builder.group("source").softLink("relative", "wool").softLink("absolute", "/source/wool");
    ZelRegularNode& root = open(builder);
    const ZelBaseNode& copy = *root.copyChild("source", root, "copy");
    // The first round looks at the open tree, the second at the file read back. In both,
    // "relative" has to find the wool inside the copy, while "absolute" still leads to the one in
    // the source.
    for (const bool isReopened : {false, true}) {
        const ZelBaseNode& now = isReopened ? *reopen().getChild("copy") : copy;
        ASSERT_EQ(now.getNumChildren(), 3) << isReopened;
        EXPECT_EQ(now.getChild("relative")->id(), now.getChild("wool")->id()) << isReopened;
        EXPECT_EQ(now.getChild("absolute")->id(), now.resolveRelativePath("../source/wool")->id())
            << isReopened;
    }
}

TEST_P(NodeCopying, ValuesAreSharedUntilOneSideChanges)
{
    ZelFileBuilder builder;
    builder.group("source").set("Data", {1.0f, 2.0f});
    ZelRegularNode& root = open(builder);
    ZelBaseNode& source = *root.getChild("source");
    ZelBaseNode& copy = *root.copyChild("source", root, "copy");
    const auto read = [](const ZelBaseNode& node) {
        std::array<float, 2> values{};
        node.readFloatDataset("Data", values.data(), values.size());
        return values;
    };
    using Values = std::array<float, 2>;
    const Values changed{3, 4};
    // A null pointer with the extents of the existing dataset succeeds and keeps the values {1,
    // 2}. Only the write with real data after it may part the copy from its source.
    EXPECT_TRUE(copy.writeDataset("Data", static_cast<const float*>(nullptr), {{2}})) << "as they are";
    EXPECT_EQ(read(copy), (Values{1, 2}));
    EXPECT_TRUE(copy.writeDataset("Data", changed.data(), {{2}}));
    EXPECT_EQ(read(copy), changed);
    EXPECT_EQ(read(source), (Values{1, 2}));
}

/// HDF5 itself would run out of stack.
TEST_P(NodeCopying, GoesNoDeeperThanTheTree)
{
    // The chain has 12,000 groups named "x" below "source". Each step swaps the builder for that
    // of the new child, so the depth costs no recursion here either.
    ZelFileBuilder builder;
    auto group = std::make_unique<test::GroupBuilder>(builder.group("source"));
    for (int depth = 0; depth < 12'000; ++depth)
        group = std::make_unique<test::GroupBuilder>(group->group("x"));
    CapturedLog log;
    ZelRegularNode& root = open(builder);
    const ZelBaseNode* copy = root.copyChild("source", root, "copy");
    ASSERT_NE(copy, nullptr);
    EXPECT_NE(copy->resolveRelativePath("x/x/x"), nullptr);
}

} // namespace
} // namespace zel::container
