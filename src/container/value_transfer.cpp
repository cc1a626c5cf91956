/*
 * Moves the values of a chunk into the caller's memory, by way of a scratch block when they must
 * be converted or scattered. `take` gathers values into a packed row and undoes the shuffle,
 * `takeConverted` lets HDF5 convert that row, and `copy` and `copyTurned` spread the result over
 * the target. The walks remember their position between calls, so source and target have to
 * advance by the same number of values.
 */
#include "container/value_transfer.h"

#include <cstring>
#include <type_traits>

#include "container/hdf5_handle.h"
#include "container/hdf5_turns.h"
#include "container/stored_filters.h"

namespace zel::container {
namespace {

constexpr uint64_t kBlock = 8192;

/// Steps count in values.
void copyValues(const char* from, uint64_t fromStep, char* to, uint64_t toStep, uint64_t count, uint64_t size)
{
    // The inner `size` hides the outer one. An integral_constant has its value in its type, so
    // each case below gets a loop of its own with a fixed size; the default passes a plain number.
    const auto copy = [=](auto size) {
        for (uint64_t i = 0; i < count; ++i)
            std::memcpy(to + i * toStep * size, from + i * fromStep * size, size);
    };
    if (fromStep == 1 && toStep == 1) {
        std::memcpy(to, from, count * size);
        return;
    }
    switch (size) { // a copy of constant size is one instruction
    case 1:
        return copy(std::integral_constant<uint64_t, 1>());
    case 2:
        return copy(std::integral_constant<uint64_t, 2>());
    case 4:
        return copy(std::integral_constant<uint64_t, 4>());
    case 8:
        return copy(std::integral_constant<uint64_t, 8>());
    default:
        return copy(size);
    }
}

} // namespace

ValueTransfer::ValueTransfer(hid_t type, hid_t memoryType)
    : type_(type), memoryType_(memoryType), size_(H5Tget_size(type)), memorySize_(H5Tget_size(memoryType)),
      isSameType_(H5Tequal(type, memoryType) > 0)
{
}

void ValueTransfer::take(const ChunkValues& chunk, BoxWalk& source, uint64_t count, char* to) const
{
    source.next(count, [&](uint64_t first, uint64_t step, uint64_t length) {
        if (chunk.isShuffled)
            unshuffle(chunk.bytes, chunk.count, size_, first, step, length, to);
        else
            copyValues(chunk.bytes + first * size_, step, to, 1, length, size_);
        to += length * size_;
    });
}

// The result points into `block_` and holds only until the next call. The block grows but never
// shrinks: 8192 values that go from 4 to 8 bytes need 65536 bytes, not 32768.
const char* ValueTransfer::takeConverted(const ChunkValues& chunk, BoxWalk& source, uint64_t count)
{
    // HDF5 converts in place. Rows of a table need room for what they were.
    const size_t numBytes = count * std::max(size_, memorySize_);
    if (block_.size() < numBytes) {
        block_.resize(numBytes);
        background_.resize(isSameType_ ? 0 : numBytes);
    }
    take(chunk, source, count, block_.data());
    if (isSameType_)
        return block_.data();
    const QuietHdf5 quiet;
    return H5Tconvert(type_, memoryType_, count, block_.data(), background_.data(), H5P_DEFAULT) < 0
               ? nullptr
               : block_.data();
}

bool ValueTransfer::copy(const ChunkValues& chunk, BoxWalk source, BoxWalk target, char* values)
{
    // Equal types have equal sizes, so the values can go straight to their place without the
    // block.
    if (isSameType_ && target.isOneRun()) {
        take(chunk, source, source.count(), values + target.first() * size_);
        return true;
    }
    // Blocks count in values, not bytes: 20000 values go as 8192, 8192 and 3616.
    for (uint64_t left = source.count(); left > 0;) {
        const uint64_t length = std::min(left, kBlock);
        const char* from = takeConverted(chunk, source, length);
        if (!from)
            return false;
        target.next(length, [&](uint64_t first, uint64_t step, uint64_t run) {
            copyValues(from, 1, values + first * memorySize_, step, run, memorySize_);
            from += run * memorySize_;
        });
        left -= length;
    }
    return true;
}

bool ValueTransfer::copyTurned(const ChunkValues& chunk, BoxWalk source, BoxWalk turned, BoxWalk target,
                               char* values)
{
    const char* box = takeConverted(chunk, source, source.count());
    if (!box)
        return false;
    target.next(target.count(), [&](uint64_t first, uint64_t step, uint64_t length) {
        char* to = values + first * memorySize_;
        // `turned` goes on where the last run of the target left it. Its own runs may be shorter
        // than `length`, so `to` moves on by each: 3 values of 8 bytes at step 4 move it by 96
        // bytes.
        turned.next(length, [&](uint64_t from, uint64_t fromStep, uint64_t run) {
            copyValues(box + from * memorySize_, fromStep, to, step, run, memorySize_);
            to += run * step * memorySize_;
        });
    });
    return true;
}

} // namespace zel::container
