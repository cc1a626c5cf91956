#include "container/hdf5_forks.h"

#include <pthread.h>

#include <ctime>
#include <utility>

namespace zel::container {
namespace {

// Threads that use HDF5 share the lock, and a fork has it alone. A fork comes before whoever asks later.
constexpr pthread_rwlock_t kOpen = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
constinit pthread_rwlock_t lock = kOpen;
constinit thread_local bool isAwaited = false, isForking = false;
constinit thread_local bool isPaused = false; ///< a run that the thread forks in

/// Nobody waits for ever, since whoever has the lock may be waiting for this very thread.
bool takeInTime(int (*take)(pthread_rwlock_t*, const timespec*))
{
    timespec latest;
    clock_gettime(CLOCK_REALTIME, &latest);
    latest.tv_sec += 10;
    return take(&lock, &latest) == 0;
}

void endFork()
{
    if (std::exchange(isForking, false))
        pthread_rwlock_unlock(&lock);
    if (std::exchange(isPaused, false))
        holdForks();
}

[[maybe_unused]] const int status = pthread_atfork(
    [] {
        isPaused = letForks(); // another fork may be waiting for this thread
        isForking = takeInTime(pthread_rwlock_timedwrlock);
    },
    endFork,
    [] {
        lock = kOpen; // the threads that had it aren't here
        isForking = false;
        endFork();
    });

} // namespace

bool holdForks()
{
    if (isAwaited || isForking)
        return false;
    return isAwaited = takeInTime(pthread_rwlock_timedrdlock);
}

bool letForks()
{
    if (!std::exchange(isAwaited, false))
        return false;
    pthread_rwlock_unlock(&lock);
    return true;
}

} // namespace zel::container
