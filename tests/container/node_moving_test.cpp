/*
 * Checks moving children between nodes and keeping numbered lists in order. The builder gives
 * children an "origin" dataset with their first name, and listOrigins() reads it back, so a result
 * such as "0 was 2" tells which node ended up under which name. Most tests compare the open tree
 * and then the reopened file with the same expectation. Refusals are checked by their return
 * value, by the captured log and by what is still in place.
 */
#include "container/node_editing.h"

#include <gtest/gtest.h>

#include "support/captured_log.h"
#include "support/opened_tree.h"

namespace zel::container {
namespace {

using test::CapturedLog;
using test::GroupBuilder;
using test::ZelFileBuilder;

using Names = std::vector<std::string>;

/// Each child of `node` by name, with the name that it had when the file was built.
Names listOrigins(const ZelBaseNode& node)
{
    // The names come sorted as text. The origin starts empty for each child, so one without the
    // dataset shows as "x was " and cannot inherit the text of its neighbour.
    Names origins;
    for (const std::string& name : node.listChildNames()) {
        std::string origin;
        node.getChild(name)->readLatin1StringDataset("origin", origin);
        origins.push_back(name + " was " + origin);
    }
    return origins;
}

void addChildren(const GroupBuilder& list, const Names& names)
{
    for (const std::string& name : names)
        list.group(name).set("origin", name);
}

class NodeMoving : public test::OpenedTree
{
};
INSTANTIATE_OPENED_TREE(NodeMoving);

TEST_P(NodeMoving, RenumberingClosesGapsAndLosesNothing)
{
    // Numbers are ordered by value and not as text: from "2", "10", "7" the new order is 2, 7, 10,
    // while text order would put "10" first. In an enumeration, names that are no plain number,
    // such as "x" or "01", get a number too and are not dropped. A collection is renumbered only
    // if its names are numbers: "3", "5" become 0 and 1, but "3", "x" stay, as do the children of
    // a regular node.
    const struct
    {
        const char* typeKey;
        Names before, after;
        bool isList;
    } cases[] = {
        {"Enumeration<Regular>", {"2", "10", "7"}, {"0 was 2", "1 was 7", "2 was 10"}, true},
        {"Enumeration<Regular>", {"0", "x", "2"}, {"0 was 0", "1 was x", "2 was 2"}, true},
        {"Enumeration<Regular>", {"01", "0", "1"}, {"0 was 0", "1 was 01", "2 was 1"}, true},
        {"Enumeration<Regular>", {"x", "y", "1"}, {"0 was x", "1 was y", "2 was 1"}, true},
        {"Collection<Regular>", {"3", "5"}, {"0 was 3", "1 was 5"}, true},
        {"Collection<Regular>", {"3", "x"}, {"3 was 3", "x was x"}, false},
        {"Regular", {"3"}, {"3 was 3"}, false},
    };
    for (const auto& [typeKey, before, after, isList] : cases) {
        ZelFileBuilder builder;
        addChildren(builder.group("list", typeKey), before);
        ZelBaseNode& list = *open(builder).getChild("list");
        // The return value tells whether the node counts as a list, not whether something changed.
        EXPECT_EQ(renumberEnumerationChildren(list), isList) << after[0];
        EXPECT_EQ(listOrigins(list), after);
        EXPECT_EQ(listOrigins(*reopen().getChild("list")), after);
    }
}

TEST_P(NodeMoving, ReorderingKeepsExactlyTheListedChildren)
{
    const struct
    {
        const char* typeKey;
        // The entry at position i is the old number of the child that becomes i: {2, 0, 1} gives
        // "0 was 2", "1 was 0", "2 was 1". Child 3 is not listed and is removed. A number given
        // twice, or one beyond the last child such as 4, refuses the whole order before the first
        // change.
        std::vector<uint64_t> order;
        bool isDone;
        Names after;
    } cases[] = {
        {"Enumeration<Regular>", {2, 0, 1}, true, {"0 was 2", "1 was 0", "2 was 1"}},
        {"Enumeration<Regular>", {3, 2, 1, 0}, true, {"0 was 3", "1 was 2", "2 was 1", "3 was 0"}},
        {"Enumeration<Regular>", {0, 1, 2, 3}, true, {"0 was 0", "1 was 1", "2 was 2", "3 was 3"}},
        {"Enumeration<Regular>", {1}, true, {"0 was 1"}},
        {"Enumeration<Regular>", {0, 0, 1}, false, {"0 was 0", "1 was 1", "2 was 2", "3 was 3"}},
        {"Enumeration<Regular>", {0, 4}, false, {"0 was 0", "1 was 1", "2 was 2", "3 was 3"}},
        {"Regular", {1, 0}, false, {"0 was 0", "1 was 1", "2 was 2", "3 was 3"}},
    };
    for (const auto& [typeKey, order, isDone, after] : cases) {
        ZelFileBuilder builder;
        addChildren(builder.group("list", typeKey), {"0", "1", "2", "3"});
        ZelBaseNode& list = *open(builder).getChild("list");
        // {3, 2, 1, 0} is the hard case, as every target name is still taken by a child that has
        // to move itself.
        EXPECT_EQ(reorderEnumerationChildren(list, order), isDone) << testing::PrintToString(order);
        EXPECT_EQ(listOrigins(list), after) << testing::PrintToString(order);
        EXPECT_EQ(listOrigins(*reopen().getChild("list")), after) << testing::PrintToString(order);
    }
}

TEST_P(NodeMoving, ListsTakeOnlyTheirNextNumber)
{
    ZelFileBuilder builder;
    addChildren(builder.group("list", "Enumeration<Regular>"), {"0", "1", "2"});
    addChildren(builder.group("from"), {"a", "b", "c", "d"});
    ZelRegularNode& root = open(builder);
    ZelBaseNode* list = root.getChild("list");
    ZelBaseNode* from = root.getChild("from");
    CapturedLog log;
    const std::string refusal = "warning: Nothing copied: Invalid target name for copying into enumeration. "
                                "Do not specify any target "
                                "name for automatic generation.";
    // The list holds 0, 1 and 2, so only "3" would be free to take. "4" leaves a gap, "03" is not
    // the plain spelling of 3, and "x" is no number.
    for (const char* name : {"4", "03", "x"}) {
        EXPECT_EQ(from->moveChild("a", list, name, false, false), nullptr) << name;
        EXPECT_EQ(log.take(), Names{refusal}) << name;
    }
    // The number exceeds the largest 64-bit value, about 1.8e19. Callers have to expect this
    // exception in addition to a null result.
    EXPECT_THROW(from->moveChild("a", list, "99999999999999999999", false, false), std::out_of_range);
    ZelBaseNode* a = from->getChild("a");
    // An empty name asks for the next number, here 3. The node itself moves, so the pointer got
    // before stays valid and only its path changes.
    EXPECT_EQ(from->moveChild("a", list, "", false, false), a);
    EXPECT_EQ(a->getPath(), "/list/3");
    // "4" was refused above and is right now, since "a" has become 3.
    EXPECT_NE(from->moveChild("b", list, "4", false, false), nullptr);
    // Without leave to replace, a taken number is refused, and no message is logged: the next
    // check of the log finds only the one about "gone".
    EXPECT_EQ(from->moveChild("c", list, "0", false, false), nullptr) << "taken";
    EXPECT_NE(from->moveChild("c", list, "0", true, false), nullptr);
    EXPECT_EQ(from->moveChild("gone", list, "", false, false), nullptr);
    EXPECT_EQ(log.take(), Names{"warning: No child with name 'gone' found! Nothing moved."});
    const Names after{"0 was c", "1 was 1", "2 was 2", "3 was a", "4 was b"};
    EXPECT_EQ(listOrigins(*list), after);
    EXPECT_EQ(from->listChildNames(), Names{"d"});
    EXPECT_EQ(listOrigins(*reopen().getChild("list")), after);
}

TEST_P(NodeMoving, NothingMovesIntoItselfOrOntoWhatHoldsIt)
{
    ZelFileBuilder builder;
    builder.group("a/b/c").set("origin", "c");
    // "other/shared" and "other/b" are further names of the groups "a" and "a/b", so comparing
    // paths is not enough to tell what lies inside what.
    builder.group("other").hardLink("shared", builder.group("a")).hardLink("b", builder.group("a/b"));
    ZelRegularNode& root = open(builder);
    ZelBaseNode* a = root.getChild("a");
    ZelBaseNode* b = a->getChild("b");
    CapturedLog log;
    EXPECT_EQ(root.moveChild("a", b, "x", true, false), nullptr);
    EXPECT_EQ(root.moveChild("a", a, "x", true, false), nullptr);
    // The path "/other/b" does not begin with "/a", yet it is the same group as "/a/b". Moving "a"
    // there would hang it below itself.
    EXPECT_EQ(root.moveChild("a", root.resolveRelativePath("other/b"), "x", true, false), nullptr);
    // Replacing "/a" would remove the very node that holds "c", and "c" along with it.
    EXPECT_EQ(b->moveChild("c", &root, "a", true, false), nullptr);
    EXPECT_EQ(log.take(), Names(4, "error: Moving failed!"));
    EXPECT_EQ(b->getChild("c")->getPath(), "/a/b/c");
    // A move to the present place succeeds, even though the name is taken and replacing is not
    // allowed.
    EXPECT_EQ(a->moveChild("b", a, "b", false, false), b) << "its own place";
    EXPECT_NE(reopen().resolveRelativePath("a/b/c"), nullptr);
}

TEST_P(NodeMoving, NothingMovesIntoAnotherFile)
{
    ZelFileBuilder builder;
    builder.group("a/b");
    builder.softLink("soft", "/a");
    ZelRegularNode& root = open(builder);
    // The second file comes from the same builder, so its paths equal those of the first and
    // cannot tell the files apart. The loop tries the hard-linked group and the soft link.
    ZelFile other(builder.save(folder_ / "other.zel"), false, GetParam());
    for (const std::string& name : root.listChildNames())
        EXPECT_EQ(root.moveChild(name, other.root(), "new", true, false), nullptr) << name;
    EXPECT_EQ(other.root()->getChild("new"), nullptr);
    EXPECT_EQ(root.listChildNames(), other.root()->listChildNames());
}

TEST_P(NodeMoving, MovingToAPathTakesTheContainersAlong)
{
    ZelFileBuilder builder;
    const auto source = builder.group("source", "ResourceCollection");
    source.group("a", "ResourceCollection")
        .group("b", "ResourceEnumeration")
        .group("0", "Data")
        .set("Data", 1.0f);
    source.group("a/b/1", "Data").set("Data", 2.0f);
    const auto target = builder.group("target", "ResourceCollection");
    target.group("taken", "Data");
    // "taken" is a collection in the source but "Data" in the target, so the container needed for
    // "x" cannot be made there.
    source.group("taken", "ResourceCollection").group("x", "Data");
    ZelRegularNode& root = open(builder);
    ZelBaseNode* from = root.getChild("source");
    ZelBaseNode* to = root.getChild("target");

    EXPECT_EQ(moveToPath(from, "a/b/7", to, "7"), nullptr);
    EXPECT_EQ(moveToPath(from, "taken/x", to, "x"), nullptr) << "another class stands in the way";
    // The two refused moves must not leave containers behind that were made on the way.
    EXPECT_FALSE(to->hasChild("a"));
    // The missing "a" and "a/b" are made in the target with the classes they have in the source.
    // The empty name takes the next number of the new enumeration, which is 0.
    ZelBaseNode* moved = moveToPath(from, "a/b/0", to, "");
    ASSERT_NE(moved, nullptr);
    EXPECT_EQ(moved->getPath(), "/target/a/b/0");
    EXPECT_EQ(from->resolveRelativePath("a/b")->listChildNames(), Names{"0"}) << "the gap is closed";
    // After the first move the source's former child 1 became 0, so the same path now names the
    // other node. Taking it empties "b" and then "a", and both disappear. "taken" stays because it
    // still holds "x".
    EXPECT_NE(moveToPath(from, "a/b/0", to, "1"), nullptr);
    EXPECT_EQ(from->listChildNames(), Names{"taken"}) << "emptied containers go";
    EXPECT_EQ(to->resolveRelativePath("a/b")->typeKey(), "org.zelmd.ResourceEnumeration");
    EXPECT_EQ(to->resolveRelativePath("a/b")->listChildNames(), (Names{"0", "1"}));
}

TEST_P(NodeMoving, ReadOnlyFilesStayAsTheyAre)
{
    ZelFileBuilder builder;
    addChildren(builder.group("list", "Enumeration<Regular>"), {"0", "1"});
    open(builder);
    // The refusals below need the read-only tree that reopen() gives. The open() before it only
    // puts the file in place.
    ZelBaseNode& list = *reopen().getChild("list");
    CapturedLog log;
    EXPECT_FALSE(reorderEnumerationChildren(list, std::vector<uint64_t>{1, 0}));
    EXPECT_EQ(moveToPath(&list, "0", file_->root(), "x"), nullptr);
    // Reordering and moving to a path fail without a message, whereas moveChild and
    // removeAllChildren each log a warning of their own.
    EXPECT_EQ(log.take(), Names());
    EXPECT_EQ(list.moveChild("0", file_->root(), "x", true, false), nullptr);
    EXPECT_EQ(log.take(), Names{"warning: Target file is read-only. Nothing moved."});
    EXPECT_FALSE(removeAllChildren(list));
    EXPECT_EQ(log.take(), Names{"warning: File is read-only. No data written or removed."});
    EXPECT_EQ(list.getNumChildren(), 2);
}

} // namespace
} // namespace zel::container
