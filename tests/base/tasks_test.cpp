/*
 * Checks that runTasks runs each index exactly once, keeps to the allowed number of threads and
 * reports failures to the caller. The tasks count themselves in shared atomics, which the test
 * reads after runTasks has returned.
 */
#include "base/tasks.h"

#include <algorithm>
#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "base/concurrency.h"

namespace zel::base {
namespace {

TEST(Tasks, AnyNumberRunsOnTheThreadsThatTheHostAllows)
{
    constexpr uint64_t count = 100000;
    setConcurrency(2);
    std::vector<int> numRuns(count);
    std::atomic<unsigned> live = 0;
    std::atomic<unsigned> mostLive = 0;
    runTasks(count, [&](uint64_t i) {
        const unsigned now = ++live;
        // Raises the maximum without a lock: a failed exchange reloads most, and the loop ends
        // once another thread has stored at least now.
        for (unsigned most = mostLive; most < now && !mostLive.compare_exchange_weak(most, now);) {
        }
        ++numRuns[i];
        --live;
    });
    EXPECT_EQ(std::count(numRuns.begin(), numRuns.end(), 1), static_cast<long>(count));
    EXPECT_LE(mostLive, std::min(2u, hardwareConcurrency().numThreads));
    runTasks(0, [](uint64_t) { FAIL() << "there is no task"; });
}

TEST(Tasks, FewSmallOnesGetNoThreads)
{
    setConcurrency(8);
    const auto own = std::this_thread::get_id();
    runTasks(
        100, [&](uint64_t) { EXPECT_EQ(std::this_thread::get_id(), own); }, 100);
}

TEST(Tasks, TheFirstFailureIsRethrownWhenAllHaveEnded)
{
    std::atomic<int> numRuns = 0;
    try {
        runTasks(20, [&](uint64_t i) {
            ++numRuns;
            // Tasks 3 and 13 throw. The caller gets the exception of 3, and the count of 20 shows
            // that a failure stops no other task.
            if (i % 10 == 3)
                throw std::runtime_error(std::to_string(i));
        });
        ADD_FAILURE() << "nothing was thrown";
    } catch (const std::runtime_error& failure) {
        EXPECT_STREQ(failure.what(), "3");
    }
    EXPECT_EQ(numRuns, 20);
}

} // namespace
} // namespace zel::base
