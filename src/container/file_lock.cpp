#include "container/file_lock.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

#include "base/immortal.h"

namespace zel::container {
namespace {

using ThreadNumber = uint64_t;

// The system gives the ids of finished threads to new ones, which would then seem to hold their files.
ThreadNumber currentThread()
{
    static std::atomic<ThreadNumber> last{0};
    thread_local const ThreadNumber number = ++last;
    return number;
}

struct PathState
{
    std::vector<ThreadNumber> holders;
    bool isWritable = false; ///< the one holder may write
    size_t numWaiting = 0;

    // Readers pass a waiting writer: a thread that reads a path already would otherwise wait for itself.
    bool excludes(bool readOnly) const { return isWritable || (!readOnly && !holders.empty()); }
};
using PathStates = std::map<std::filesystem::path::string_type, PathState>;

struct FileLockRegistry
{
    std::mutex mutex;
    std::condition_variable released;
    PathStates paths;
};

FileLockRegistry& registry()
{
    static base::Immortal<FileLockRegistry> registry;
    return *registry;
}

// A forked process lacks its host's other threads, which would never let go of their files there, nor finish
// the registry. So that is there as soon as the library is.
[[maybe_unused]] const int forkStatus = [] {
    registry();
    return pthread_atfork(nullptr, nullptr, [] { ::new (&registry()) FileLockRegistry; });
}();

PathStates::key_type keyOf(const std::filesystem::path& path)
{
    std::error_code failed;
    const std::filesystem::path absolute = std::filesystem::absolute(path, failed);
    PathStates::key_type key = (failed ? path : absolute).lexically_normal().native();
    std::replace(key.begin(), key.end(), PathStates::key_type::value_type('\\'),
                 PathStates::key_type::value_type('/'));
    return key;
}

} // namespace

struct FileLock::Hold
{
    PathStates::iterator path;
    ThreadNumber thread;
    int process = getpid();
};

FileLock acquireFileLock(const std::filesystem::path& path, bool readOnly)
{
    FileLock lock;
    auto hold = std::make_unique<FileLock::Hold>();
    hold->thread = currentThread();

    FileLockRegistry& files = registry();
    std::unique_lock guard(files.mutex);
    hold->path = files.paths.try_emplace(keyOf(path)).first;
    PathState& state = hold->path->second;
    while (state.excludes(readOnly)) {
        if (std::count(state.holders.begin(), state.holders.end(), hold->thread))
            throw std::runtime_error("The file is already open in this thread.");
        ++state.numWaiting;
        files.released.wait(guard);
        --state.numWaiting;
    }
    state.holders.push_back(hold->thread);
    state.isWritable = !readOnly;
    lock.hold_.reset(hold.release());
    return lock;
}

void FileLock::Release::operator()(Hold* hold) const noexcept
{
    const std::unique_ptr<Hold> owned(hold);
    if (hold->process != getpid())
        return;
    FileLockRegistry& files = registry();
    {
        const std::lock_guard guard(files.mutex);
        PathState& state = hold->path->second;
        state.holders.erase(std::find(state.holders.begin(), state.holders.end(), hold->thread));
        state.isWritable = false;
        if (state.holders.empty() && state.numWaiting == 0)
            files.paths.erase(hold->path);
    }
    files.released.notify_all();
}

} // namespace zel::container
