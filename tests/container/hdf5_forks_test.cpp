#include "container/hdf5_forks.h"

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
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

constexpr std::chrono::milliseconds kLongTurn{150}; ///< that others don't wait for
std::atomic<bool> areForksSlow = false;

/// As in a process with much memory. Whoever asks first is called last, just before the new process begins.
[[gnu::constructor(101)]] void slowForksDown()
{
    const auto wait = [] {
        if (areForksSlow)
            std::this_thread::sleep_for(kLongTurn);
    };
    pthread_atfork(wait, nullptr, nullptr);
}

/// HDF5's lock would otherwise stay closed in the new process.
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
    for (int i = 0; i < 4 && !testing::Test::HasFailure(); ++i) {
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
    areForksSlow = false;
    isDone = true;
    slow.join();
    fast.join();
}

} // namespace
} // namespace zel::container
