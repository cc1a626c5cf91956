#pragma once

#include <vector>

#include "container/box_walk.h"

namespace zel::container {

/// The values of a chunk as they came out of its filters. Shuffled ones have the first bytes of all values in
/// front, then the second ones, and so on.
struct ChunkValues
{
    const char* bytes;
    uint64_t count;
    bool isShuffled;
};

/// Brings values from chunks to their place in the caller's memory, and converts them on the way while they
/// lie in the processor's cache.
class ValueTransfer
{
public:
    ValueTransfer(hid_t type, hid_t memoryType);
    /// For values of that size that stay as they are.
    explicit ValueTransfer(size_t size) : size_(size), memorySize_(size), isSameType_(true) {}

    /// Whether one run of bytes becomes another.
    bool isPlainCopy(const BoxWalk& source, const BoxWalk& target) const
    {
        return isSameType_ && source.isOneRun() && target.isOneRun();
    }
    /// Copies the values from where `source` goes to where `target` goes. False when HDF5 knows no way from
    /// one type to the other.
    bool copy(const ChunkValues& chunk, BoxWalk source, BoxWalk target, char* values);
    /// The same for a small box whose axes change places. `turned` goes over the box alone, packed as
    /// `source` finds it, but in the order of `target`.
    bool copyTurned(const ChunkValues& chunk, BoxWalk source, BoxWalk turned, BoxWalk target, char* values);

private:
    /// Puts the next values of the chunk into a row.
    void take(const ChunkValues& chunk, BoxWalk& source, uint64_t count, char* to) const;
    /// The same, as the caller wants them. Null when HDF5 knows no way from one type to the other.
    const char* takeConverted(const ChunkValues& chunk, BoxWalk& source, uint64_t count);

    hid_t type_ = H5I_INVALID_HID, memoryType_ = H5I_INVALID_HID;
    size_t size_, memorySize_;
    bool isSameType_;
    std::vector<char> block_, background_;
};

} // namespace zel::container
