#include "container/file_claim.h"

#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <limits>
#include <new>
#include <thread>

namespace zel::container {
namespace {

/// Stands in the place of the number while a process gives up the lock, or takes it again.
constexpr uint64_t kLocking = std::numeric_limits<uint64_t>::max();

} // namespace

struct FileClaim::Shared
{
    std::atomic<uint64_t> numTaken = 0;
    int64_t timeUnlocked = 0; ///< the file's last change, when its lock was given up
};

FileClaim::FileClaim(const FileDescriptor& file) : file_(file), process_(getpid())
{
    void* memory = mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        throw std::bad_alloc();
    shared_ = new (memory) Shared;
}

FileClaim::~FileClaim()
{
    uint64_t known = numTaken_;
    if (isFromHere() && shared_->numTaken.compare_exchange_strong(known, kLocking)) {
        shared_->timeUnlocked = file_.timeChanged();
        file_.unlock();
        shared_->numTaken = numTaken_;
    }
    munmap(shared_, sizeof(Shared));
}

bool FileClaim::take()
{
    using namespace std::chrono_literals;
    const uint64_t next = isFromHere() ? numTaken_ + 1 : kLocking;
    uint64_t known = numTaken_;
    for (int numTries = 0; !shared_->numTaken.compare_exchange_strong(known, next); ++numTries) {
        if (known != kLocking || numTries == 1000) // a process may have been killed there
            return false;
        std::this_thread::sleep_for(1ms);
        known = numTaken_;
    }
    if (next == kLocking) {
        const bool isLocked = lockAgain();
        shared_->numTaken = numTaken_ + isLocked;
        if (!isLocked)
            return false;
    }
    ++numTaken_;
    return true;
}

bool FileClaim::isHeld() const
{
    return isFromHere() && shared_->numTaken == numTaken_;
}

bool FileClaim::isFromHere() const
{
    return process_ == getpid();
}

/// Whether the lock is still there, or nobody has touched the file since it was given up.
bool FileClaim::lockAgain()
{
    if (!file_.lock(true))
        return false;
    if (shared_->timeUnlocked != 0 && shared_->timeUnlocked != file_.timeChanged()) {
        file_.unlock();
        return false;
    }
    shared_->timeUnlocked = 0;
    process_ = getpid();
    return true;
}

} // namespace zel::container
