/*
 * Checks how the library shares HDF5 with the program around it: whose error handler is active,
 * which thread has its turn, and that look-ups stay inside one file. The error test installs a
 * handler that counts, so its numbers tell which failures reached the host. The two tests of turns
 * expect no values: threads that wait for each other in a circle would keep them from ending.
 */
#include "container/hdf5_handle.h"

#include <atomic>
#include <functional>
#include <thread>

#include <gtest/gtest.h>

#include "container/file_settings.h"
#include "container/hdf5_objects.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

// HDF5 calls this once for each API call that fails, so one failing call adds one to the count.
herr_t countErrors(hid_t, void* count)
{
    ++*static_cast<int*>(count);
    return 0;
}

TEST(QuietHdf5, GivesTheHostItsErrorHandlerBack)
{
    int numErrors = 0;
    H5E_auto2_t before;
    void* dataBefore;
    H5Eget_auto2(H5E_DEFAULT, &before, &dataBefore);
    H5Eset_auto2(H5E_DEFAULT, countErrors, &numErrors);
    const auto failInHost = [] { H5Gclose(H5I_INVALID_HID); };
    const auto failInLibrary = [] { EXPECT_THROW(objectInfo(H5I_INVALID_HID, "."), std::runtime_error); };
    {
        const QuietHdf5 quiet;
        failInLibrary();
        EXPECT_EQ(numErrors, 0);
    }
    failInHost();
    EXPECT_EQ(numErrors, 1);
    {
        const KeptErrorHandler handler;
        failInHost();
        EXPECT_EQ(numErrors, 2) << "nothing was read yet";
        for (int run = 0; run < 2; ++run) {
            const QuietHdf5 quiet;
            failInLibrary();
        }
        // No QuietHdf5 of the test is alive here, and still the count has to stay at 2.
        failInLibrary();
        EXPECT_EQ(numErrors, 2);
        returnErrorHandler();
        failInHost();
        EXPECT_EQ(numErrors, 3);
        // Ends before handler, which was declared earlier. Once both are gone, the host's failure
        // below must count as the fourth.
        const QuietHdf5 quiet;
        failInLibrary();
    }
    failInHost();
    H5Eset_auto2(H5E_DEFAULT, before, dataBefore);
    EXPECT_EQ(numErrors, 4);
}

void takeManyTurns()
{
    for (int run = 0; run < 1000; ++run) {
        const QuietHdf5 quiet;
        const PauseFromHdf5 pause;
        const QuietHdf5 again;
    }
}

TEST(Hdf5Turn, WaitsForNoThreadThatWaitsForThisOne)
{
    // Stays alive while join() waits, so the other thread has to get through all its runs beside
    // it.
    const QuietHdf5 quiet;
    std::thread(takeManyTurns).join();
}

TEST(Hdf5Turn, ComesToHostsThatReadWithinACallOfHdf5)
{
    std::atomic<bool> isOthersTurn = false;
    std::thread other;
    std::function<void()> visit = [&] {
        other = std::thread([&] {
            const Hdf5Turn turn;
            isOthersTurn = true;
            H5Iis_valid(H5I_INVALID_HID); // waits for the host's call to end
        });
        while (!isOthersTurn)
            std::this_thread::yield();
        takeManyTurns();
    };
    // H5Literate takes a plain function, so this captures nothing and gets visit through the
    // pointer. The file has a single link, so visit runs once; a second run would assign to a
    // thread that is still joinable, which ends the program.
    const auto callVisit = [](hid_t, const char*, const H5L_info_t*, void* visit) -> herr_t {
        (*static_cast<std::function<void()>*>(visit))();
        return 0;
    };
    test::ZelFileBuilder file;
    file.group("one");
    H5Literate(file.id(), H5_INDEX_NAME, H5_ITER_INC, nullptr, callVisit, &visit);
    other.join();
}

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
        EXPECT_EQ(findObject(file.id(), {name}, settings.linkAccess)->id, objectInfo(group.id(), ".").id)
            << name;
    }
    EXPECT_NE(objectInfo(file.id(), "number").id, objectInfo(group.id(), ".").id);
    for (const char* name : {"", "missing", "lost", "external", "behind"})
        EXPECT_EQ(typeOf(name), H5O_TYPE_UNKNOWN) << name;
    // Without the settings' link access the same name leads through two links into other.zel.
    EXPECT_TRUE(findObject(file.id(), {"behind"}, H5P_DEFAULT)) << "the other file isn't there to be found";
}

} // namespace
} // namespace zel::container
