/*
 * Checks creating, replacing and removing children of an open tree. Each test opens a built file
 * through the fixture, changes it with createChild and removeChild, and then looks at names,
 * positions, old handles or the size of the file. Refused calls return null or false and must
 * leave the tree as it was, which the tests confirm by looking at the children afterwards.
 */
#include <gtest/gtest.h>

#include "container/node_editing.h"
#include "support/captured_log.h"
#include "support/opened_tree.h"

namespace zel::container {
namespace {

using test::ZelFileBuilder;

using Names = std::vector<std::string>;
constexpr std::string_view kRegular = ZelRegularNode::key;

class NodeEditing : public test::OpenedTree
{
};
INSTANTIATE_OPENED_TREE(NodeEditing);

TEST_P(NodeEditing, NamesOfNewChildrenAreCleanedBeforeAnythingElse)
{
    ZelFileBuilder builder;
    builder.group("default/0").set("Data", 1.0f);
    ZelRegularNode& root = open(builder);
    // The slash becomes "_" before the name is looked up. Taken as a path, "default/0" together
    // with the request to replace would have wiped the existing node and its "Data".
    const ZelBaseNode* created = root.createChild("default/0", kRegular, true);
    ASSERT_TRUE(created);
    EXPECT_EQ(created->name(), "default_0");
    EXPECT_TRUE(root.createChild("a\\b/c", kRegular, false));
    EXPECT_TRUE(root.hasChild("a_b_c"));
    EXPECT_TRUE(root.getChild("default")->getChild("0")->hasDataset("Data"));
    EXPECT_EQ(root.createChild("", kRegular, true), nullptr);
    EXPECT_EQ(root.createChild(".", kRegular, true), nullptr);
}

TEST_P(NodeEditing, AChildIsReplacedOnlyWhenAsked)
{
    ZelFileBuilder builder;
    builder.group("x").set("Data", 1.0f).group("inner");
    ZelRegularNode& root = open(builder);
    ZelBaseNode* old = root.getChild("x");
    ZelBaseNode* inner = old->getChild("inner");
    EXPECT_EQ(root.createChild("x", kRegular, false), nullptr);
    // The key is unknown and replacing is allowed, so the key has to be checked before the old
    // child is removed. Otherwise "x" would be lost with nothing in its place.
    EXPECT_EQ(root.createChild("x", "org.zelmd.Tomorrow", true), nullptr);
    EXPECT_EQ(root.createChild("y", "org.zelmd.Tomorrow", true), nullptr);
    EXPECT_EQ(root.getChild("x"), old);
    EXPECT_TRUE(old->hasDataset("Data"));
    EXPECT_EQ(root.getNumChildren(), 1);

    ZelBaseNode* replacement = root.createChild("x", kRegular, true);
    EXPECT_EQ(root.getChild("x"), replacement);
    EXPECT_FALSE(replacement->hasDataset("Data"));
    // Hosts may still hold handles on what is gone.
    for (ZelBaseNode* removed : {old, inner}) {
        // Both nodes must answer as empty ones, with no path and no way to add children. This
        // includes "inner", which went only because its parent was replaced.
        EXPECT_FALSE(removed->hasDataset("Data"));
        EXPECT_EQ(removed->getNumChildren(), 0);
        EXPECT_EQ(removed->getChild("inner"), nullptr);
        EXPECT_EQ(removed->getPath(), "");
        EXPECT_EQ(removed->createChild("new", kRegular, true), nullptr);
        EXPECT_FALSE(removed->removeChild("inner"));
    }
}

TEST_P(NodeEditing, PositionsFollowEveryChange)
{
    ZelFileBuilder builder;
    for (const char* name : {"b", "d", "a"})
        builder.group("list").group(name);
    ZelBaseNode& list = *open(builder).getChild("list");
    const auto names = [&](bool byCreationOrder) {
        Names names;
        for (size_t i = 0; i < list.getNumChildren(); ++i) {
            // A position must mean the same child whether it is asked for by name or by node, in
            // either order.
            names.push_back(list.getChildName(i, byCreationOrder));
            EXPECT_EQ(list.getChildByIndex(i, byCreationOrder), list.getChild(names.back()));
        }
        return names;
    };
    EXPECT_EQ(names(true), (Names{"b", "d", "a"}));
    EXPECT_EQ(names(false), (Names{"a", "b", "d"}));
    // From b, d, a in creation order, adding "c" at the end and removing "b" leaves d, a, c. By
    // name the same children are a, c, d.
    list.createChild("c", kRegular, false);
    EXPECT_TRUE(list.removeChild("b"));
    EXPECT_FALSE(list.removeChild("b"));
    EXPECT_EQ(names(true), (Names{"d", "a", "c"}));
    EXPECT_EQ(names(false), (Names{"a", "c", "d"}));
    EXPECT_EQ(list.listChildNames(), (Names{"a", "c", "d"}));
}

TEST_P(NodeEditing, NothingChangesInAReadOnlyFile)
{
    ZelFileBuilder builder;
    builder.group("x");
    ZelRegularNode& root = open(builder, true);
    test::CapturedLog log;
    EXPECT_EQ(root.createChild("y", kRegular, true), nullptr);
    EXPECT_FALSE(root.removeChild("x"));
    // One warning for each of the two refused calls, with the same text for creating and removing.
    EXPECT_EQ(log.take(), Names(2, "warning: File is read-only. No data written or removed."));
    EXPECT_TRUE(root.hasChild("x"));
}

TEST_P(NodeEditing, TheSpaceOfRemovedNodesIsUsedAgain)
{
    ZelRegularNode& root = open(ZelFileBuilder());
    // 1 << 18 floats of 4 bytes make 1 MiB. Ten rounds write 10 MiB in all, but each round
    // replaces the "x" of the one before, so a file below 3 MiB shows that freed space was used
    // again.
    const std::vector<float> megabyte(1 << 18);
    const uint64_t extents[] = {megabyte.size()};
    for (int i = 0; i < 10; ++i) {
        ZelBaseNode* inner = root.createChild("x", kRegular, true)->createChild("inner", kRegular, true);
        // Uncompressed, as files of other programs may be.
        ASSERT_TRUE(inner->writeDataset("Data", megabyte.data(), extents));
    }
    // The file has to be closed before its size is taken, as data may be written and space given
    // back only on closing.
    file_.reset();
    EXPECT_LT(file_size(path()), 3 << 20);
}

} // namespace
} // namespace zel::container
