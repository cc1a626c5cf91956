#pragma once

namespace zel::container {

// A thread that is within HDF5 during a fork leaves HDF5's lock closed in the new process, for good. So forks
// wait for the threads that use HDF5.

/// Whether forks wait for this thread from now on, and didn't before.
bool holdForks();
/// Whether they did wait for it.
bool letForks();

/// Forks wait while one of these lives.
class AwaitedByForks
{
public:
    AwaitedByForks() : isFirst_(holdForks()) {}
    ~AwaitedByForks()
    {
        if (isFirst_)
            letForks();
    }
    AwaitedByForks(const AwaitedByForks&) = delete;
    AwaitedByForks& operator=(const AwaitedByForks&) = delete;

private:
    bool isFirst_; ///< of the thread's
};

} // namespace zel::container
