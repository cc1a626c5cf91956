/*
 * Checks how the nodes of an opened file name, count, find and remove their children, and how
 * paths lead from one node to another. A test describes a file with ZelFileBuilder, has the
 * fixture open it, and compares the answers with literal names and with node pointers, so two ways
 * to one place must yield the same object.
 */
#include <gtest/gtest.h>

#include "support/captured_log.h"
#include "support/opened_tree.h"

namespace zel::container {
namespace {

using test::CapturedLog;
using test::GroupBuilder;
using test::ZelFileBuilder;

using Names = std::vector<std::string>;

class NodeTree : public test::OpenedTree
{
};
INSTANTIATE_OPENED_TREE(NodeTree);

TEST_P(NodeTree, ChildrenAreTheMemberGroupsByNameOrByCreation)
{
    ZelFileBuilder builder;
    const GroupBuilder list = builder.group("list");
    for (const char* name : {"2", "10", "B", "a", "1"})
        list.group(name).group("inner");
    // Datasets must not take up positions: "15" would sort between "10" and "2", and "C" between
    // "B" and "a".
    list.set("15", 1.0f).set("C", "text");

    const ZelBaseNode& node = *open(builder).getChild("list");
    EXPECT_EQ(node.getNumChildren(), 5);
    EXPECT_EQ(node.listChildNames(), (Names{"1", "10", "2", "B", "a"}));
    Names byName, byCreation;
    // Runs one past the five children, where the name is empty.
    for (size_t i = 0; i < 6; ++i) {
        byName.push_back(node.getChildName(i));
        byCreation.push_back(node.getChildName(i, true));
    }
    EXPECT_EQ(byName, (Names{"1", "10", "2", "B", "a", ""}));
    EXPECT_EQ(byCreation, (Names{"2", "10", "B", "a", "1", ""}));
    // Position 3 counts by name; by creation it would be "a".
    EXPECT_EQ(node.getChildByIndex(3), node.getChild("B"));
    EXPECT_EQ(node.getChildByIndex(5), nullptr);
    EXPECT_EQ(node.getChild("C"), nullptr) << "a dataset is no child";
    EXPECT_EQ(node.getChild("b"), nullptr);
    EXPECT_FALSE(node.hasChild("C"));
    EXPECT_TRUE(node.hasChild("B"));
}

TEST_P(NodeTree, PathsLeadUpAndDown)
{
    ZelFileBuilder builder;
    builder.group("x/y/z");
    builder.group("x/w");
    ZelRegularNode& root = open(builder);
    ZelBaseNode* x = root.getChild("x");
    ZelBaseNode* y = x->getChild("y");

    // Empty steps and "." are skipped and a backslash separates like a slash, yet "/" alone finds
    // nothing, nor does a step above the root or one through a missing group.
    const struct
    {
        ZelBaseNode* start;
        const char* path;
        ZelBaseNode* end;
    } cases[] = {
        {&root, "", &root},
        {&root, "/x//y/", y},
        {&root, "x\\y", y},
        {y, "../w", x->getChild("w")},
        {x, "y/..", x},
        {x, "./y/.", y},
        {&root, "..", nullptr},
        {&root, "/", nullptr},
        {&root, "x/missing/y", nullptr},
    };
    for (const auto& [start, path, end] : cases)
        EXPECT_EQ(start->resolveRelativePath(path), end) << path;

    EXPECT_EQ(y->getPath(), "/x/y");
    EXPECT_EQ(root.getPath(), "");
    // Counts steps upwards: y lies two below the root, so 3 is already past it.
    EXPECT_EQ(y->getAncestor(0), y);
    EXPECT_EQ(y->getAncestor(2), &root);
    EXPECT_EQ(y->getAncestor(3), nullptr);
    EXPECT_TRUE(x->isSelfOrAncestorOf(y));
    EXPECT_FALSE(y->isSelfOrAncestorOf(x));

    // HDF5 would follow these.
    EXPECT_EQ(root.getChild("x/y"), nullptr);
    EXPECT_EQ(x->getChild("."), nullptr);
    EXPECT_EQ(x->getChild("/"), nullptr);
}

TEST_P(NodeTree, SoftLinksAreSecondNames)
{
    ZelFileBuilder builder;
    builder.softLink("another", "first").group("first").set("number", 1.0f);
    // "third" leads to another link, so the group is two links away from it. "lost" has no target,
    // so it gets neither a name nor a position below.
    builder.softLink("lost", "/nowhere").group("list").softLink("third", "/another");
    ZelRegularNode& root = open(builder);
    EXPECT_EQ(root.listChildNames(), (Names{"another", "first", "list"}));
    EXPECT_EQ(root.getNumChildren(), 3);
    EXPECT_EQ(root.getChildByIndex(0), root.getChild("another"));
    for (const char* path : {"first", "another", "list/third"}) {
        const ZelBaseNode* node = root.resolveRelativePath(path);
        ASSERT_NE(node, nullptr) << path;
        EXPECT_EQ(node->getDatasetNumElements("number"), 1) << path;
    }
    // Takes away the link alone; the group stays under its own name.
    EXPECT_TRUE(root.removeChild("another"));
    EXPECT_EQ(root.listChildNames(), (Names{"first", "list"}));
    EXPECT_EQ(root.getChild("first")->getPath(), "/first");
}

} // namespace
} // namespace zel::container
