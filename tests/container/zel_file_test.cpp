/*
 * Checks when a ZelFile opens, from a path or from an image in memory, and what it logs when it
 * does not. A failed open shows as isUsable() being false, with the reason in the captured log.
 * For paths, the first flag asks for read-only access and the second for waiting until others have
 * let go of the file. Many tests open a file as a temporary, because it has to be closed again
 * before the next statement opens the same path in another mode.
 */
#include "container/zel_file.h"

#include <fcntl.h>

#include <gtest/gtest.h>

#include <fstream>
#include <future>
#include <thread>

#include "container/attribute_values.h"
#include "container/file_descriptor.h"
#include "support/captured_log.h"
#include "support/temporary_folder.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

using namespace std::chrono_literals;
using test::CapturedLog;
using test::TemporaryFolder;
using test::ZelFileBuilder;

using Records = std::vector<std::string>;

TEST(ZelFile, MissingFilesAreCreatedOnlyForWriting)
{
    const TemporaryFolder folder;
    const auto path = folder / "new.zel";
    CapturedLog log;
    EXPECT_FALSE(ZelFile(path, true, false).isUsable());
    EXPECT_EQ(log.take(),
              Records{"error: Zel file \"" + path.string() + "\": Tried to create new read-only file."});
    EXPECT_FALSE(exists(path));

    {
        // Its scope ends before the path is opened for reading below; while it is open for
        // writing, this thread would be refused.
        const ZelFile created(path, false, false);
        ASSERT_TRUE(created.isUsable());
        EXPECT_EQ(created.root()->getNumChildren(), 0);
    }
    EXPECT_EQ(ZelFile(path.c_str(), true, false).readVersion(), (Version{1, 0, 0}));
    // Taking the records also empties the log, so this covers just what came after the first
    // error.
    EXPECT_EQ(log.take(), Records());
}

TEST(ZelFile, VersionsDecideWhetherAFileOpens)
{
    const struct
    {
        // Major, minor and patch; numbers that are left out are 0.
        std::array<int32_t, 3> version;
        bool isUsable;
        Records records;
    } cases[] = {
        {{1, 0, 0}, true, {}},
        {{1, 9, 0}, true, {}},
        {{1, 9, 1},
         false,
         {"error: In memory Zel file failed: File has unsupported Zel version 1.9.1! (The highest "
          "fully-supported Zel "
          "version is 1.9.0)"}},
        {{0, 6, 0}, true, {"warning: File has deprecated Zel version 0.6 (The current Zel version is 1.x)"}},
        {{0, 5, 9}, false, {"error: File has unsupported Zel version 0.5! (The current Zel version is 1.x)"}},
        {{0, 0, 3}, false, {"error: File has unsupported Zel version 0.0! (The current Zel version is 1.x)"}},
        {{0, 0, 0},
         false,
         {"error: In memory Zel file failed: Unversioned Zel files are not supported anymore!"}},
        {{-1}, false, {"error: In memory Zel file failed: Unversioned Zel files are not supported anymore!"}},
    };
    // The border cases: 1.9.0 is the highest that opens and even a higher patch is refused, 0.6
    // opens with a warning, and 0.5.9 fails despite its patch. 0.0.3 is an unsupported version,
    // whereas 0.0.0 and a major of -1 count as having none.
    for (const auto& [version, isUsable, records] : cases) {
        const std::string image = ZelFileBuilder(version).image();
        CapturedLog log;
        const ZelFile file(image.data(), image.size(), false);
        EXPECT_EQ(file.isUsable(), isUsable) << version[0] << '.' << version[1] << '.' << version[2];
        EXPECT_EQ(log.take(), records);
    }
}

TEST(ZelFile, WhatHdf5CantOpenForWritingStaysAsItIs)
{
    const TemporaryFolder folder;
    const auto path = folder / "notes.txt";
    // The temporary stream closes at the end of this statement, so the six bytes are on disk
    // before the open.
    std::ofstream(path) << "A text";
    EXPECT_FALSE(ZelFile(path, false, false).isUsable());
    // A failed open for writing must not truncate the file or put a new one in its place.
    EXPECT_EQ(file_size(path), 6);
}

TEST(ZelFile, FilesThatOtherProcessesUseSaySo)
{
    const TemporaryFolder folder;
    const auto path = ZelFileBuilder().save(folder / "shared.zel");
    const struct
    {
        bool isOtherWriting, readOnly;
        const char* reason;
    } cases[] = {
        {false, false, "Another process uses the file"},
        {true, false, "Another process uses the file"},
        {true, true, "Another process writes to the file"},
    };
    for (const auto& [isOtherWriting, readOnly, reason] : cases) {
        // The lock is held by this same process through a descriptor of its own, so it has to
        // conflict per descriptor for the test to work. Declared inside the loop, it is gone
        // before the next case locks the file.
        const FileDescriptor other(path, O_RDONLY);
        ASSERT_TRUE(other.lock(isOtherWriting));
        CapturedLog log;
        EXPECT_FALSE(ZelFile(path, readOnly, false).isUsable());
        EXPECT_EQ(log.take(), Records{"error: Zel file \"" + path.string() + "\": " + reason});
    }
}

TEST(ZelFile, AnEmptyFileWithoutVersionIsANewOne)
{
    const TemporaryFolder folder;
    const auto path = ZelFileBuilder({-1}).save(folder / "empty.zel");
    EXPECT_FALSE(ZelFile(path, true, false).isUsable());
    // Opening for writing stamps the empty file with a version, which the read-only open that
    // failed before can then read.
    EXPECT_TRUE(ZelFile(path, false, false).isUsable());
    EXPECT_EQ(ZelFile(path, true, false).readVersion(), (Version{1, 0, 0}));
}

TEST(ZelFile, VersionAttributesOfSeveralNumbersCountAsMissing)
{
    const ZelFileBuilder builder({-1});
    const hsize_t count = 4;
    // Each element would be a valid major version, so taking just the first would wrongly accept
    // the file. H5Aread also delivers all four, 16 bytes, which a single int32_t can't hold.
    const int32_t numbers[] = {1, 1, 1, 1};
    const Hdf5Handle space(H5Screate_simple(1, &count, nullptr));
    const Hdf5Handle attribute(
        H5Acreate2(builder.id(), "zel.version.major", H5T_NATIVE_INT32, space, H5P_DEFAULT, H5P_DEFAULT));
    H5Awrite(attribute, H5T_NATIVE_INT32, numbers);
    const std::string image = builder.image();
    EXPECT_FALSE(ZelFile(image.data(), image.size(), false).isUsable());
}

TEST(ZelFile, ImagesAreCopiedAndToldApart)
{
    const auto imageWith = [](const char* group) {
        ZelFileBuilder builder;
        builder.group(group);
        return builder.image();
    };
    // "first" and "other" have the same length, so that both images have the same size, as
    // asserted below.
    std::string buffer = imageWith("first");
    const ZelFile first(buffer.data(), buffer.size(), true);
    const std::string second = imageWith("other");
    ASSERT_EQ(buffer.size(), second.size());
    // Now the second image has the address and size of the first, and nothing but its content
    // tells them apart.
    std::copy(second.begin(), second.end(), buffer.begin());
    const ZelFile other(buffer.data(), buffer.size(), true);
    // Both files must live on their own copies, as the buffer now holds no image at all.
    buffer.assign(buffer.size(), 'x');

    EXPECT_TRUE(first.root()->hasChild("first"));
    EXPECT_TRUE(other.root()->hasChild("other"));
    EXPECT_EQ(first.root()->name(), "root");
}

TEST(ZelFile, RootIsNamedAfterTheFile)
{
    const TemporaryFolder folder;
    const struct
    {
        const char *file, *root;
    } cases[] = {
        {"Fabric \xc3\xa4.zel", "root (Fabric <U+00E4>)"},
        {"$(MATERIAL).v2.zel", "root (<U+0024>(MATERIAL).v2)"},
        {"ends..zel", "root (ends<U+002E>)"},
    };
    // Just the last extension is dropped, so ".v2" stays. A dollar sign, a letter outside ASCII
    // and a dot at the end are written as code points, while a dot in the middle is kept.
    for (const auto& [name, root] : cases)
        EXPECT_EQ(ZelFile(folder / name, false, false).root()->name(), root) << name;
}

TEST(ZelFile, KeepsOneColourSpecificationForEachPath)
{
    const TemporaryFolder folder;
    const auto entry = std::make_shared<ColorSpecCacheEntry>();
    const auto replaced = std::make_shared<ColorSpecCacheEntry>();
    ZelFile first(folder / "first.zel", false, false), second(folder / "second.zel", false, false);
    first.setColorSpecCacheEntry("/x", replaced);
    // Takes the place of the entry set before, which afterwards has no path in this file.
    first.setColorSpecCacheEntry("/x", entry);
    second.setColorSpecCacheEntry("/y", entry);
    EXPECT_EQ(first.findColorSpecCacheEntry("/x"), entry);
    EXPECT_EQ(first.findColorSpecCachePath(*entry), "/x") << "though another file shares it";
    EXPECT_EQ(first.findColorSpecCachePath(*replaced), "");
}

TEST(ZelFile, ReadersShareAPathAndAWriterWaitsForThem)
{
    const TemporaryFolder folder;
    const auto path = ZelFileBuilder().save(folder / "file.zel");
    auto first = std::make_unique<ZelFile>(path, true, true);
    // Needs a thread of its own, since it blocks until both readers are closed.
    auto writer = std::async(std::launch::async, [&] { return ZelFile(path, false, true).isUsable(); });
    EXPECT_EQ(writer.wait_for(20ms), std::future_status::timeout);

    // A reader that waited for the waiting writer would wait for itself.
    auto second = std::make_unique<ZelFile>(folder / "." / "file.zel", true, true);
    EXPECT_TRUE(second->isUsable());
    first.reset();
    EXPECT_TRUE(second->isUsable()) << "closing one of two readers leaves the other alone";
    EXPECT_EQ(writer.wait_for(20ms), std::future_status::timeout);

    std::thread([&] { second.reset(); }).join(); // any thread may close a file
    // Blocks until the writer has the file, so a reader that failed to let go would hang the test
    // here.
    EXPECT_TRUE(writer.get());
}

TEST(ZelFile, AnOpenThatWouldWaitForItsOwnThreadIsRefused)
{
    const TemporaryFolder folder;
    const auto path = ZelFileBuilder().save(folder / "file.zel");
    // Reader before writer, then writer before reader: neither may wait, as the thread that would
    // have to close the first file is the one waiting.
    for (const bool firstReadOnly : {true, false}) {
        const ZelFile first(path, firstReadOnly, false);
        CapturedLog log;
        EXPECT_FALSE(ZelFile(path, !firstReadOnly, false).isUsable());
        EXPECT_EQ(log.take(), Records{"error: Zel file \"" + path.string() +
                                      "\": The file is already open in this thread."});
        EXPECT_TRUE(first.isUsable());
    }
    // Had a refused open left a lock or an entry behind, this one would fail too.
    EXPECT_TRUE(ZelFile(path, false, false).isUsable()) << "a refused open holds nothing";
}

} // namespace
} // namespace zel::container
