#include "container/hdf5_forks.h"

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

#include <gtest/gtest.h>
#include <hdf5.h>

#include "container/hdf5_turns.h"
#include "support/zel_file_builder.h"

namespace zel::container {
namespace {

void useHdf5()
{
    const QuietHdf5 quiet;
    for (int i = 0; i < 20; ++i)
        H5Pclose(H5Pcreate(H5P_FILE_ACCESS));
}

/// HDF5's lock would stay closed in a new process that begins while another thread is within HDF5.
void useHdf5InNewProcess()
{
    const pid_t process = fork();
    if (process == 0) {
        alarm(20);
        useHdf5();
        _exit(0);
    }
    int status = 0;
    waitpid(process, &status, 0);
    EXPECT_EQ(status, 0);
}

constexpr std::chrono::milliseconds kLongTurn{150}; ///< that others don't wait for
std::atomic<bool> areForksSlow = false;
std::mutex hostsCache; ///< that nobody changes during a fork

/// Whoever asks first is called last, just before the new process begins.
[[gnu::constructor(101)]] void askForForks()
{
    const auto wait = [] { // as in a process with much memory
        if (areForksSlow)
            std::this_thread::sleep_for(kLongTurn);
    };
    const auto unlock = [] { hostsCache.unlock(); };
    pthread_atfork(wait, nullptr, nullptr);
    pthread_atfork([] { hostsCache.lock(); }, unlock, unlock);
}

TEST(AwaitedByForks, NobodyIsWithinHdf5WhenAProcessBegins)
{
    const auto visit = [](hid_t, const char*, const H5L_info_t*, void*) -> herr_t {
        std::this_thread::sleep_for(kLongTurn);
        return 0;
    };
    test::ZelFileBuilder file;
    file.group("one");
    std::atomic<bool> isDone = false;
    std::thread slow([&] { // as with a slow disk
        while (!isDone) {
            const QuietHdf5 quiet;
            H5Literate(file.id(), H5_INDEX_NAME, H5_ITER_INC, nullptr, visit, nullptr);
        }
    });
    std::thread fast([&] {
        while (!isDone)
            useHdf5();
    });
    areForksSlow = true;
    for (int i = 0; i < 4 && !testing::Test::HasFailure(); ++i)
        useHdf5InNewProcess();
    areForksSlow = false;
    isDone = true;
    slow.join();
    fast.join();
}

TEST(AwaitedByForks, AForkMayWaitForAThreadThatUsesHdf5)
{
    std::atomic<bool> isDone = false;
    std::thread filling([&] {
        while (!isDone) {
            std::this_thread::sleep_for(std::chrono::microseconds(100)); // the fork wants the cache, too
            const std::lock_guard lock(hostsCache);
            for (int i = 0; i < 100; ++i)
                useHdf5();
        }
    });
    std::thread other([&] {
#ifndef __SANITIZE_ADDRESS__ // has an allocator with which this can lock HDF5 in the new process
        while (!isDone)
            useHdf5();
#endif
    });
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 4 && !testing::Test::HasFailure(); ++i)
        useHdf5InNewProcess();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(9));
    isDone = true;
    filling.join();
    other.join();
}

} // namespace
} // namespace zel::container
