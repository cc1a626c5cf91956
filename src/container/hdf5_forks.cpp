#include "container/hdf5_forks.h"

#include <dlfcn.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <utility>

// The C library's lock of its list of streams.
extern "C" void _IO_list_lock();
extern "C" void _IO_list_unlock();

namespace zel::container {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// Nobody waits for ever, since whoever has a lock may be waiting for this very thread.
constexpr std::chrono::seconds kLongest = 10s;

// Threads that use HDF5 share the lock, and a fork has it alone. A fork comes before whoever asks later.
constexpr pthread_rwlock_t kOpen = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
constinit pthread_rwlock_t lock = kOpen;

// The host's own handlers may wait for a thread that waits for such a fork. So threads soon go on beside it,
// one at a time, and lock the list of streams meanwhile: the fork needs that after all handlers, just before
// the new process begins.
constexpr Clock::time_point kNever = Clock::time_point::max();
constinit std::atomic<Clock::time_point> endOfPatience = kNever; ///< with the fork that has the lock
constinit std::timed_mutex passage;

// Another allocator than the C library's has a handler that locks it before: whoever had the list would wait
// for memory, and the fork for the list. There, threads go on later and without it, but can leave HDF5 locked
// in the new process.
const bool mayLockStreams =
    reinterpret_cast<void*>(&std::malloc) == dlsym(dlopen("libc.so.6", RTLD_LAZY), "malloc");

constinit thread_local bool isAwaited = false, isPassing = false, isForking = false;
constinit thread_local bool isPaused = false; ///< a run that the thread forks in

bool takeUntil(Clock::time_point latest, int (*take)(pthread_rwlock_t*, clockid_t, const timespec*))
{
    const auto seconds = std::chrono::floor<std::chrono::seconds>(latest.time_since_epoch());
    const timespec time{seconds.count(), (latest.time_since_epoch() - seconds).count()};
    return take(&lock, CLOCK_MONOTONIC, &time) == 0;
}

bool goBesideFork()
{
    isPassing = passage.try_lock_for(kLongest);
    if (isPassing && mayLockStreams)
        _IO_list_lock();
    return isPassing;
}

void endFork()
{
    if (std::exchange(isForking, false)) {
        endOfPatience = kNever;
        pthread_rwlock_unlock(&lock);
    }
    if (std::exchange(isPaused, false))
        holdForks();
}

[[maybe_unused]] const int status = pthread_atfork(
    [] {
        isPaused = letForks(); // another fork may be waiting for this thread
        isForking = takeUntil(Clock::now() + kLongest, pthread_rwlock_clockwrlock);
        if (isForking)
            endOfPatience = Clock::now() + (mayLockStreams ? 100ms : 1000ms);
    },
    endFork,
    [] {
        lock = kOpen; // the threads that had it aren't here
        ::new (&passage) std::timed_mutex;
        endOfPatience = kNever;
        isForking = false;
        endFork();
    });

} // namespace

bool holdForks()
{
    if (isAwaited || isForking)
        return false;
    while (!isAwaited) {
        const Clock::time_point now = Clock::now();
        isAwaited = takeUntil(std::min(endOfPatience.load(), now + 100ms), pthread_rwlock_clockrdlock);
        if (!isAwaited && endOfPatience.load() < now)
            return isAwaited = goBesideFork();
    }
    return true;
}

bool letForks()
{
    if (!std::exchange(isAwaited, false))
        return false;
    if (std::exchange(isPassing, false)) {
        if (mayLockStreams)
            _IO_list_unlock();
        passage.unlock();
    } else {
        pthread_rwlock_unlock(&lock);
    }
    return true;
}

} // namespace zel::container
