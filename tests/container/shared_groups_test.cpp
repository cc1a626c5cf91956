/*
 * Checks edits in files where hard or soft links give one group several names. Each way to a
 * shared group has a node with its own path and parent, while the content belongs to the one HDF5
 * group, so a change made through one node has to show through the others. The tests hold on to
 * nodes across edits, since a node must stay usable, or report that it is detached, after links
 * around it go. Some reopen the file at the end to compare the stored state with what the nodes
 * said.
 */
#include <gtest/gtest.h>

#include "container/node_editing.h"
#include "container/node_paths.h"
#include "support/captured_log.h"
#include "support/opened_tree.h"

namespace zel::container {
namespace {

using test::ZelFileBuilder;

using Names = std::vector<std::string>;
constexpr std::string_view kRegular = ZelRegularNode::key;

/// Edits of files in which several links lead to one group.
class SharedGroupEditing : public test::OpenedTree
{
};
INSTANTIATE_OPENED_TREE(SharedGroupEditing);

// Returns the names in order of position and checks on the way that position and name lead to the
// same node. Calling it after an edit therefore also tests that the two lookups still agree.
Names listByPosition(const ZelBaseNode& node)
{
    Names names;
    for (size_t i = 0; i < node.getNumChildren(); ++i) {
        names.push_back(node.getChildName(i));
        EXPECT_EQ(node.getChildByIndex(i), node.getChild(names.back()));
    }
    return names;
}

TEST_P(SharedGroupEditing, FindsEachNameWhereItIs)
{
    ZelFileBuilder builder;
    builder.group("a/x").set("Data", 1.0f);
    builder.group("b").hardLink("other", builder.group("a/x"));
    // A second "x", unrelated to a/x. Since b also holds a/x as "other", a child has to be found
    // by its link in this parent and not by a name the group has elsewhere.
    builder.group("b/x").set("Own", 1.0f);
    test::CapturedLog log;
    ZelRegularNode& root = open(builder);
    // Parentheses pick the constructor that repeats a record: none when the parameter is true, two
    // equal ones when it is false.
    EXPECT_EQ(log.take(), Names(GetParam() ? 0 : 2,
                                "warning: Multiple-linked node found. Parent pointer will be invalid.\n"));
    ZelBaseNode* b = root.getChild("b");
    EXPECT_EQ(listByPosition(*b), (Names{"other", "x"}));
    EXPECT_TRUE(b->getChild("x")->hasDataset("Own"));
    ZelBaseNode* other = b->getChild("other");
    // The ids agree because both names lead to one HDF5 group, though the paths differ.
    EXPECT_EQ(other->id(), root.resolveRelativePath("a/x")->id());
    EXPECT_EQ(other->getPath(), "/b/other");
    EXPECT_EQ(other->parent(), b);

    // One hard link remains, so the data does too. Removing b takes the last one, and the node
    // that is still held must then answer as detached.
    EXPECT_TRUE(root.removeChild("a"));
    EXPECT_TRUE(other->hasDataset("Data"));
    EXPECT_TRUE(root.removeChild("b"));
    EXPECT_EQ(other->parent(), nullptr);
    EXPECT_FALSE(other->hasDataset("Data"));
}

TEST_P(SharedGroupEditing, ShowsOnEveryWayToTheGroup)
{
    ZelFileBuilder builder;
    builder.group("a/shared/0");
    builder.group("a/shared/1");
    builder.group("b").hardLink("shared", builder.group("a/shared"));
    ZelRegularNode& root = open(builder);
    ZelBaseNode* one = root.resolveRelativePath("a/shared");
    ZelBaseNode* other = root.resolveRelativePath("b/shared");
    EXPECT_EQ(listByPosition(*one), (Names{"0", "1"}));
    EXPECT_EQ(listByPosition(*other), (Names{"0", "1"}));

    EXPECT_TRUE(one->removeChild("0"));
    EXPECT_FALSE(other->hasChild("0"));
    EXPECT_TRUE(other->createChild("2", kRegular, false));
    EXPECT_EQ(listByPosition(*one), (Names{"1", "2"}));
    EXPECT_TRUE(one->removeChild("2"));
    // Already removed through the other node, so there is nothing left to remove here.
    EXPECT_FALSE(other->removeChild("2"));
    // A move within the same parent is a rename.
    EXPECT_TRUE(one->moveChild("1", one, "5", false, false));
    EXPECT_EQ(listByPosition(*one), Names{"5"});
    EXPECT_EQ(listByPosition(*other), Names{"5"});
}

TEST_P(SharedGroupEditing, KeepsPositionsWhereLinksLedBack)
{
    ZelFileBuilder builder;
    builder.group("a").hardLink("x", builder.group("b"));
    builder.group("b").hardLink("back", builder.group("a")).group("z");
    ZelRegularNode& root = open(builder);
    ZelBaseNode* b = root.resolveRelativePath("a/x");
    // Seen from a/x, "back" leads to a, which is above it. Such a link is left out, or walking
    // down would never end, so "z" has position 0.
    EXPECT_EQ(listByPosition(*b), Names{"z"});
    // The node moves along with its link: the same object is returned, now directly below the root
    // and no longer inside a.
    ASSERT_EQ(root.getChild("a")->moveChild("x", &root, "c", false, false), b);
    b->removeChild("back");
    EXPECT_EQ(listByPosition(*b), Names{"z"});
}

TEST_P(SharedGroupEditing, LeavesTheOtherNames)
{
    ZelFileBuilder builder;
    builder.group("a/shared");
    builder.group("b").hardLink("shared", builder.group("a/shared"));
    // Both parents of this one go at once.
    builder.group("c").hardLink("last", builder.group("c/inner/last"));
    ZelRegularNode& root = open(builder);
    ZelBaseNode* shared = root.resolveRelativePath("b/shared");
    // Moves and then removes the name that came from a. The node reached through b must keep its
    // own path and must still be movable by it.
    EXPECT_TRUE(root.getChild("a")->moveChild("shared", &root, "new", false, false));
    EXPECT_TRUE(root.removeChild("new"));
    EXPECT_EQ(shared->getPath(), "/b/shared");
    EXPECT_EQ(moveTo(shared, &root, "moved", false), shared);

    ZelBaseNode* last = root.resolveRelativePath("c/inner/last");
    EXPECT_TRUE(root.removeChild("c"));
    // Both links went with c, so no other name is left to fall back on.
    EXPECT_EQ(last->getPath(), "");
    EXPECT_EQ(last->parent(), nullptr);
}

TEST_P(SharedGroupEditing, GoesOnWhenTheFirstLinkIsGone)
{
    ZelFileBuilder builder;
    builder.group("a/shared/0");
    builder.group("b").hardLink("shared", builder.group("a/shared"));
    ZelRegularNode& root = open(builder);
    ZelBaseNode* shared = root.resolveRelativePath("b/shared");
    EXPECT_TRUE(root.removeChild("a"));
    const float values[] = {1, 2};
    // The second write has another extent than the first, so it must replace the dataset; the two
    // elements are checked after reopening.
    for (const uint64_t extent : {1, 2})
        EXPECT_TRUE(shared->writeDataset("Data", values, std::span(&extent, 1)));
    EXPECT_TRUE(shared->createChild("1", kRegular, false));
    // The fourth argument lets the move replace the "0" that is already there.
    EXPECT_TRUE(shared->moveChild("1", shared, "0", true, false));
    EXPECT_TRUE(shared->moveChild("0", &root, "moved", false, false));
    EXPECT_EQ(listByPosition(reopen()), (Names{"b", "moved"}));
    EXPECT_EQ(file_->root()->resolveRelativePath("b/shared")->getDatasetNumElements("Data"), 2);
}

TEST_P(SharedGroupEditing, LinksFollowANewOrderOnEveryWay)
{
    ZelFileBuilder builder;
    const auto list = builder.group("a/list", "Enumeration<Regular>");
    list.group("0").group("inner").set("Data", 1.0f);
    list.group("1").link("neighbour", "/a/list/0/inner");
    builder.group("b").hardLink("list", list).link("shown", "/a/list/0/inner");
    for (const char* way : {"a/list", "b/list"}) {
        // Opened afresh for each way, as a second swap of the same file would restore the old
        // order.
        const ZelRegularNode& root = open(builder);
        // Swaps the two children, so the group that was /a/list/0 is now /a/list/1, and both links
        // to its inner group have to be rewritten.
        EXPECT_TRUE(reorderLinkedChildren(*root.resolveRelativePath(way), std::vector<uint64_t>{1, 0}));
        // "neighbour" belonged to child 1, which is why it is now looked up in a/list/0.
        for (const auto& [holder, name] : {std::pair("b", "shown"), std::pair("a/list/0", "neighbour")}) {
            const ZelBaseNode* shown = resolveLinkDataset(*root.resolveRelativePath(holder), name);
            ASSERT_TRUE(shown) << way;
            EXPECT_EQ(shown->getPath(), "/a/list/1/inner") << way;
            EXPECT_TRUE(shown->hasDataset("Data")) << way;
        }
    }
}

TEST_P(SharedGroupEditing, SoftLinksFollowWhatTakesAPlace)
{
    ZelFileBuilder builder;
    builder.group("old/inner");
    builder.group("new").set("number", 1.0f);
    // Soft links store a path, not a group, so whatever stands at /old decides where they lead.
    builder.softLink("another", "/old").softLink("deep", "/old/inner");
    ZelRegularNode& root = open(builder);
    const Names all{"another", "deep", "new", "old"};
    EXPECT_EQ(listByPosition(root), all);
    EXPECT_FALSE(root.moveChild("another", &root, "old", true, false)) << "it would lead to itself";
    EXPECT_FALSE(root.moveChild("old", root.getChild("deep"), "x", false, false)) << "it would be in itself";
    // The refused moves must leave the file as it was, even the one that was allowed to replace
    // "old".
    EXPECT_EQ(listByPosition(root), all);

    EXPECT_TRUE(root.moveChild("old", root.getChild("new"), "moved", false, false));
    // With /old vacant both links lead nowhere and drop out of the list; they return once
    // something stands there again.
    EXPECT_EQ(listByPosition(root), Names{"new"});
    EXPECT_TRUE(root.getChild("new")->moveChild("moved", &root, "old", false, false));
    EXPECT_EQ(listByPosition(root), all);

    EXPECT_TRUE(root.moveChild("new", &root, "old", true, false));
    // "another" now shows the former "new". That group has no "inner", so "deep" stays hidden.
    EXPECT_EQ(listByPosition(root), (Names{"another", "old"}));
    EXPECT_EQ(root.getChild("another")->getDatasetNumElements("number"), 1);
    EXPECT_TRUE(root.removeChild("old"));
    EXPECT_EQ(listByPosition(root), Names{});
    EXPECT_EQ(listByPosition(reopen()), Names{});
}

} // namespace
} // namespace zel::container
