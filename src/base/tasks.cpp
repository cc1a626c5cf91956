/*
 * Spreads numbered tasks over the calling thread and helper threads, which all draw the next
 * number from one shared counter until it reaches the count.
 */
#include "base/tasks.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "base/concurrency.h"

namespace zel::base {

void runTasks(uint64_t count, const std::function<void(uint64_t)>& task, uint64_t numTexels)
{
    std::atomic<uint64_t> next = 0;
    std::mutex mutex;
    std::exception_ptr failure;
    uint64_t failedTask = count;
    const auto work = [&] {
        for (uint64_t i; (i = next++) < count;) {
            try {
                task(i);
            } catch (...) {
                std::lock_guard lock(mutex);
                // Failures arrive in any order; the lowest index wins, and the remaining tasks
                // still run.
                if (i < failedTask) {
                    failedTask = i;
                    failure = std::current_exception();
                }
            }
        }
    };

    {
        // Destroying the vector joins the helpers, so `failure` is read below without the lock.
        std::vector<std::jthread> helpers;
        // 10 tasks of 4096 texels allow at most 40960 / 16384 + 1 = 3 threads, the caller's
        // included.
        const uint64_t numThreads =
            std::min<uint64_t>({count, count * numTexels / kTexelsPerThread + 1,
                                getConcurrencySettings().numThreads, hardwareConcurrency().numThreads});
        try {
            while (helpers.size() + 1 < numThreads)
                helpers.emplace_back(work);
        } catch (const std::system_error&) {
            // The system grants no more threads: those that run do all the work.
        }
        work();
    }
    if (failure)
        std::rethrow_exception(failure);
}

} // namespace zel::base
