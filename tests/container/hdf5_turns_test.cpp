/*
 * Checks how the library and its host take turns with HDF5 and hand the error handler back and
 * forth. A QuietHdf5 or Hdf5Turn lasts as long as its scope, so the braces and the order of
 * declarations decide what each step sees. Three tests run a second thread against the first; if
 * the two wait for each other, the test hangs instead of failing.
 */
#include "container/hdf5_turns.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

#include <gtest/gtest.h>

#include "container/hdf5_objects.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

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
        failInLibrary();
        EXPECT_EQ(numErrors, 2);
        returnErrorHandler();
        failInHost();
        EXPECT_EQ(numErrors, 3);
        const QuietHdf5 quiet;
        failInLibrary();
    }
    failInHost();
    H5Eset_auto2(H5E_DEFAULT, before, dataBefore);
    EXPECT_EQ(numErrors, 4);
}

void takeManyTurns()
{
    // The pause lies between two QuietHdf5 objects and they end in reverse order, so each run also
    // goes back from the pause to the first one.
    for (int run = 0; run < 1000; ++run) {
        const QuietHdf5 quiet;
        const PauseFromHdf5 pause;
        const QuietHdf5 again;
    }
}

TEST(Hdf5Turn, WaitsForNoThreadThatWaitsForThisOne)
{
    const QuietHdf5 quiet;
    std::thread(takeManyTurns).join();
}

/// The machine may hold up any of the tries.
TEST(Hdf5Turn, ComesSoonWhileAnotherThreadHasOneAfterTheOther)
{
    std::atomic<int> numOthers = 0;
    std::atomic<bool> isDone = false;
    std::thread other([&] {
        while (!isDone) {
            const Hdf5Turn turn;
            ++numOthers;
            // Sleeps with the turn in hand, so the turn is free only for the moment between two
            // runs.
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    while (numOthers == 0)
        std::this_thread::yield();
    // Starts above 5, so that the loop runs at least once.
    int fewest = numOthers + 1000;
    for (int i = 0; i < 20 && fewest > 5; ++i) {
        const int before = numOthers;
        const Hdf5Turn turn;
        // The other thread counts only during its own turn, so the number stands still here. With
        // 40 before the wait and 42 now, two turns came first; 5 or fewer end the tries.
        fewest = std::min(fewest, numOthers - before);
    }
    EXPECT_LE(fewest, 5);
    isDone = true;
    other.join();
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
        // Waits until the other thread has its turn, so that takeManyTurns() meets a turn whose
        // holder is stuck in HDF5.
        while (!isOthersTurn)
            std::this_thread::yield();
        takeManyTurns();
    };
    const auto callVisit = [](hid_t, const char*, const H5L_info_t*, void* visit) -> herr_t {
        (*static_cast<std::function<void()>*>(visit))();
        return 0;
    };
    test::ZelFileBuilder file;
    file.group("one");
    H5Literate(file.id(), H5_INDEX_NAME, H5_ITER_INC, nullptr, callVisit, &visit);
    other.join();
}

} // namespace
} // namespace zel::container
