/*
 * Checks that findObject() follows names to objects of the open file and finds nothing where a
 * link is broken or leads into another file.
 */
#include "container/hdf5_objects.h"

#include <gtest/gtest.h>

#include "container/file_settings.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

TEST(FindObject, KeepsWithinTheFile)
{
    const test::TemporaryFolder folder;
    test::ZelFileBuilder other;
    const std::string otherPath = other.save(folder / "other.zel");

    test::ZelFileBuilder file;
    const auto group = file.group("group");
    file.set("number", 1)
        .hardLink("hard", group)
        .softLink("soft", "/group")
        .softLink("lost", "/nowhere")
        .externalLink("external", otherPath, "/")
        .softLink("behind", "/external");

    const FileSettings settings(true, "on disk");
    const auto typeOf = [&](const std::string& name) {
        const auto found = findObject(file.id(), {name}, settings.linkAccess);
        return found ? found->type : H5O_TYPE_UNKNOWN;
    };
    EXPECT_EQ(typeOf("number"), H5O_TYPE_DATASET);
    for (const char* name : {"group", "hard", "soft"}) {
        EXPECT_EQ(typeOf(name), H5O_TYPE_GROUP) << name;
        // The same id as the group's own shows that a link leads to that very object, not just to
        // one of its type.
        EXPECT_EQ(findObject(file.id(), {name}, settings.linkAccess)->id, objectInfo(group.id(), ".").id)
            << name;
    }
    EXPECT_NE(objectInfo(file.id(), "number").id, objectInfo(group.id(), ".").id);
    // The name "behind" is a link inside the file, but its target is the external link, so it has
    // to be refused as well.
    for (const char* name : {"", "missing", "lost", "external", "behind"})
        EXPECT_EQ(typeOf(name), H5O_TYPE_UNKNOWN) << name;
    EXPECT_TRUE(findObject(file.id(), {"behind"}, H5P_DEFAULT)) << "the other file isn't there to be found";
}

} // namespace
} // namespace zel::container
