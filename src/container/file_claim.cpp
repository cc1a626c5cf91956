#include "container/file_claim.h"

#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <new>

namespace zel::container {

/// One process at a time looks at it. A process that is killed meanwhile leaves it to the others as it is.
struct FileClaim::Shared
{
    Shared()
    {
        pthread_mutexattr_t kind;
        pthread_mutexattr_init(&kind);
        pthread_mutexattr_setpshared(&kind, PTHREAD_PROCESS_SHARED);
        pthread_mutexattr_setrobust(&kind, PTHREAD_MUTEX_ROBUST);
        pthread_mutex_init(&mutex, &kind);
        pthread_mutexattr_destroy(&kind);
    }
    void lock()
    {
        if (pthread_mutex_lock(&mutex) == EOWNERDEAD)
            pthread_mutex_consistent(&mutex);
    }
    void unlock() { pthread_mutex_unlock(&mutex); }

    pthread_mutex_t mutex;
    pid_t holder = getpid(); ///< 0 when it has closed the file
    uint64_t numTaken = 0;
    int64_t timeUnlocked = 0; ///< the file's last change, when its lock was given up
};

FileClaim::FileClaim(const FileDescriptor& file) : file_(file)
{
    void* memory = mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        throw std::bad_alloc();
    shared_ = new (memory) Shared;
}

FileClaim::~FileClaim()
{
    if (const std::lock_guard guard(*shared_); shared_->holder == getpid()) {
        shared_->timeUnlocked = file_.timeChanged();
        file_.unlock();
        shared_->holder = 0;
    }
    munmap(shared_, sizeof(Shared));
}

bool FileClaim::take()
{
    const std::lock_guard guard(*shared_);
    if (shared_->holder != getpid()) {
        if (shared_->numTaken != numTaken_ || !lockAgain())
            return false;
        shared_->holder = getpid();
    }
    numTaken_ = ++shared_->numTaken;
    return true;
}

bool FileClaim::isHeld() const
{
    const std::lock_guard guard(*shared_);
    return shared_->holder == getpid();
}

/// Whether the lock is still there, or nobody has touched the file since it was given up, nor put a packed
/// one in its place.
bool FileClaim::lockAgain()
{
    if (!file_.lock(true))
        return false;
    if (shared_->timeUnlocked != 0 && shared_->timeUnlocked != file_.timeChanged()) {
        file_.unlock();
        return false;
    }
    shared_->timeUnlocked = 0;
    return true;
}

} // namespace zel::container
