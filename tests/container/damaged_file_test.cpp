#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <set>
#include <sstream>

#include "container/node_walk.h"
#include "container/zel_file.h"
#include "support/captured_log.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

// They are there under the address sanitizer.
extern "C" void __lsan_disable() __attribute__((weak));
extern "C" void __lsan_enable() __attribute__((weak));

namespace zel::container {
namespace {

/// HDF5 loses some memory when it can't read the rest of a header.
class LeaksOfHdf5
{
public:
    LeaksOfHdf5()
    {
        if (__lsan_disable)
            __lsan_disable();
    }
    ~LeaksOfHdf5()
    {
        if (__lsan_enable)
            __lsan_enable();
    }
};

using test::GroupBuilder;
using test::ZelFileBuilder;

using Paths = std::vector<std::string>;

Paths listPaths(ZelFile& file)
{
    Paths paths;
    walkNodes(*file.root(), [&](ZelBaseNode& node) {
        paths.push_back(node.getPath());
        return true;
    });
    return paths;
}

TEST(DamagedFile, LinksThatLeadBackOutOrNowhereAreNoChildren)
{
    const struct
    {
        const char* name;
        std::function<void(const ZelFileBuilder&)> build;
        Paths paths;         ///< what remains of the tree
        const char* warning; ///< the first one
    } cases[] = {
        {"hard link to the parent",
         [](auto& file) { file.group("a/b").hardLink("up", file.group("a")); },
         {"", "/a", "/a/b"},
         "warning: \"/a/b/up\" is skipped: it leads back to a group above it"},
        {"group that links to itself",
         [](auto& file) { file.group("a").hardLink("self", file.group("a")); },
         {"", "/a"},
         "warning: \"/a/self\" is skipped: it leads back to a group above it"},
        {"soft link to the root",
         [](auto& file) { file.group("a").softLink("root", "/"); },
         {"", "/a"},
         "warning: \"/a/root\" is skipped: it leads back to a group above it"},
        {"soft links in a circle",
         [](auto& file) { file.softLink("x", "/y").softLink("y", "/x"); },
         {""},
         ""},
        {"soft link to nothing",
         [](auto& file) { file.group("a").softLink("gone", "/nothing"); },
         {"", "/a"},
         ""},
        {"external link",
         [](auto& file) { file.externalLink("other", "other.zel", "/"); },
         {""},
         "warning: Link \"other\" leads into another file and is skipped"},
        {"soft link through an external link",
         [](auto& file) { file.externalLink("x", "other.zel", "/").softLink("y", "/x/secret"); },
         {""},
         "warning: Link \"x\" leads into another file and is skipped"},
    };
    test::TemporaryFolder folder;
    ZelFileBuilder other;
    other.group("secret");
    other.save(folder / "other.zel");

    for (const auto& [name, build, paths, warning] : cases)
        for (const bool onDemand : {false, true}) {
            SCOPED_TRACE(name + std::string(onDemand ? ", on demand" : ", whole"));
            ZelFileBuilder builder;
            build(builder);
            test::CapturedLog log;
            ZelFile file(builder.save(folder / "file.zel"), true, onDemand);
            ASSERT_TRUE(file.isUsable());
            EXPECT_EQ(listPaths(file), paths);
            const auto records = log.take();
            if (*warning)
                EXPECT_TRUE(std::count(records.begin(), records.end(), warning)) << warning;
            else
                EXPECT_EQ(records, Paths());
        }
}

TEST(DamagedFile, TreesWithEndlesslyManyOrLongPathsStaySmall)
{
    const auto number = [](int i) { return std::to_string(10000 + i); };
    const struct
    {
        const char* name;
        std::function<void(const ZelFileBuilder&)> build;
        size_t numGroups;
    } cases[] = {
        {"61 groups with two links each to the next",
         [](auto& file) {
             for (std::string path = "a"; path.size() < 2 * 60; path += "/a")
                 file.group(path).hardLink("b", file.group(path + "/a"));
         },
         62},
        {"a group in a group, a thousand times",
         [](auto& file) {
             std::string path = "a";
             for (int i = 1; i < 1000; ++i)
                 path += "/a";
             file.group(path);
         },
         1 + kMaxTreeDepth},
        // The end of the chain is met first, so that each further link makes the path longer.
        {"a thousand groups side by side, each linked from the next",
         [&](auto& file) {
             file.group(number(0));
             for (int i = 1; i < 1000; ++i)
                 file.group(number(i)).hardLink("link", file.group(number(i - 1)));
         },
         1001},
    };
    for (const auto& [name, build, numGroups] : cases)
        for (const bool onDemand : {false, true}) {
            SCOPED_TRACE(name + std::string(onDemand ? ", on demand" : ", whole"));
            ZelFileBuilder builder;
            build(builder);
            const std::string image = builder.image();
            ZelFile file(image.data(), image.size(), onDemand);
            ASSERT_TRUE(file.isUsable());
            EXPECT_EQ(listPaths(file).size(), numGroups);
            EXPECT_EQ(file.countWrites(*file.root()), 0);

            int depth = 0;
            const ZelBaseNode* node = file.root()->getChild(file.root()->listChildNames().back());
            for (; node; node = node->getChildByIndex(0))
                ++depth;
            EXPECT_LE(depth, kMaxTreeDepth);
        }
}

TEST(DamagedFile, UnreadableGroupsHideNoOthers)
{
    const LeaksOfHdf5 leaks;
    ZelFileBuilder builder;
    for (const char* name : {"c", "b", "a"})
        builder.group("list").group(name);
    for (int i = 0; i < 7; ++i) // the first group has to continue its header elsewhere
        builder.group("list").group("c").attribute("number " + std::to_string(i), i);
    std::string image = builder.image();
    const size_t rest = image.rfind("OCHK", image.find("number 6"));
    ASSERT_NE(rest, std::string::npos);
    image.replace(rest, 4, "lost");
    for (const bool onDemand : {false, true}) {
        ZelFile file(image.data(), image.size(), onDemand);
        ASSERT_TRUE(file.isUsable());
        const ZelBaseNode& list = *file.root()->getChild("list");
        ASSERT_EQ(list.getNumChildren(), 2);
        EXPECT_EQ(list.getChildByIndex(0, true), list.getChild("b")) << onDemand;
        EXPECT_EQ(list.getChildByIndex(1, true), list.getChild("a")) << onDemand;
    }
}

/// HDF5 fails to remove such a group, and would then never close the file.
TEST(DamagedFile, OthersMayUseTheFileAfterwards)
{
    ZelFileBuilder builder;
    for (int i = 0; i < 12; ++i) // the links lie in a heap, with a list of what is free there
        builder.group("old").set("value " + std::to_string(i), i);
    std::string image = builder.image();
    image.replace(image.find("FSHD"), 4, "lost");
    test::TemporaryFolder folder;
    const auto path = folder / "damaged.zel";
    std::ofstream(path, std::ios::binary) << image;
    {
        ZelFile file(path, false, false);
        ASSERT_TRUE(file.isUsable());
        file.root()->createChild("old", "org.zelmd.Regular", true);
        file.root()->createChild("new", "org.zelmd.Regular", true);
    }
    ZelFile file(path, false, false);
    ASSERT_TRUE(file.isUsable());
    EXPECT_NE(file.root()->getChild("new"), nullptr);
}

TEST(DamagedFile, UnreadableTypesAreRegularNodes)
{
    ZelFileBuilder builder;
    builder.group("number").attribute("zel.type", 7);
    builder.group("unknown").attribute("zel.type", "org.zelmd.Tomorrow");
    builder.group("invalid").attribute("zel.type", "org.zelmd.\xff");
    builder.group("none");
    const std::string image = builder.image();
    for (const bool onDemand : {false, true}) {
        ZelFile file(image.data(), image.size(), onDemand);
        ASSERT_TRUE(file.isUsable());
        for (const char* name : {"number", "unknown", "invalid", "none"})
            EXPECT_TRUE(file.root()->getChild(name)->typeKey() == ZelRegularNode::staticTypeKey()) << name;
    }
}

TEST(DamagedFile, WhatIsNoFileIsRefused)
{
    const std::string image = ZelFileBuilder().image();
    const struct
    {
        const char* name;
        std::string bytes;
    } cases[] = {
        {"empty", ""},
        {"text", std::string(4000, 'x')},
        {"cut in half", image.substr(0, image.size() / 2)},
        {"only its first bytes", image.substr(0, 20)},
    };
    test::TemporaryFolder folder;
    for (const auto& [name, bytes] : cases) {
        test::CapturedLog log;
        EXPECT_FALSE(ZelFile(bytes.data(), bytes.size(), false).isUsable()) << name;
        EXPECT_TRUE(log.take().at(0).starts_with("error: In memory Zel file failed: ")) << name;

        const auto path = folder / "damaged.zel";
        std::ofstream(path, std::ios::binary) << bytes;
        EXPECT_FALSE(ZelFile(path, true, false).isUsable()) << name;
        const Paths reason{"error: Zel file \"" + path.string() + "\": File could not be opened"};
        EXPECT_EQ(log.take(), reason) << name;
        if (bytes.empty())
            continue; // for writing, that is a new file
        EXPECT_FALSE(ZelFile(path, false, false).isUsable()) << name;
        EXPECT_EQ(log.take(), reason) << name;
        std::ostringstream left;
        left << std::ifstream(path, std::ios::binary).rdbuf();
        EXPECT_EQ(left.str(), bytes) << name;
    }
}

} // namespace
} // namespace zel::container
