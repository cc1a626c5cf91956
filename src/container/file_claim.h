#pragma once

#include <cstdint>

#include "container/file_descriptor.h"

namespace zel::container {

/// Tells which process may change an open file. A forked process has its host's files open, too, with their
/// locks and with what wasn't committed yet. The first of them that changes a file from then on has it for
/// itself: the others don't know any more what is in there.
class FileClaim
{
public:
    /// For a file that this process has opened and locked.
    explicit FileClaim(const FileDescriptor& file);
    /// Gives up the lock, which would last for as long as any of the processes, unless another has the file.
    ~FileClaim();
    FileClaim(const FileClaim&) = delete;
    FileClaim& operator=(const FileClaim&) = delete;

    /// To be called before each change. False when another process has changed the file.
    bool take();
    /// Whether this process was the last one to take it, or has opened the file and nobody took it since.
    bool isHeld() const;

private:
    struct Shared;

    bool lockAgain();

    const FileDescriptor& file_;
    Shared* shared_;        ///< by all the processes
    uint64_t numTaken_ = 0; ///< as far as this one knows
};

} // namespace zel::container
