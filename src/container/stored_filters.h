#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <hdf5.h>

namespace zel::container {

/// Memory for bytes that are about to be written. It serves one chunk after the other.
class ByteBuffer
{
public:
    char* reserve(uint64_t size)
    {
        if (size > capacity_) {
            bytes_.reset();
            bytes_ = std::make_unique_for_overwrite<char[]>(size);
            capacity_ = size;
        }
        return bytes_.get();
    }
    char* data() { return bytes_.get(); }
    const char* data() const { return bytes_.get(); }

private:
    std::unique_ptr<char[]> bytes_;
    uint64_t capacity_ = 0;
};

/// What a chunk of a dataset went through before it was stored. Known are shuffling, deflating and checksums,
/// in any order.
class StoredFilters
{
public:
    StoredFilters() = default;
    StoredFilters(hid_t creation, uint64_t elementSize);

    bool empty() const { return filters_.empty(); }
    /// Why such chunks can't be read; empty when they can.
    const std::string& obstacle() const { return obstacle_; }

    /// Turns the `storedSize` bytes in `data` back into a chunk of `chunkSize` bytes, for which `spare` lends
    /// its memory. The bits of `skipped` tell which filters the chunk went without. False when it isn't
    /// sound.
    ///
    /// Shuffling comes first as a rule. Then it is left to whoever copies the values: `isShuffled` tells.
    bool undo(ByteBuffer& data, ByteBuffer& spare, uint64_t storedSize, uint64_t chunkSize, uint32_t skipped,
              bool& isShuffled) const;

private:
    /// How large a chunk was that went through the filters before the one at `index`.
    uint64_t sizeBefore(size_t index, uint64_t chunkSize, uint32_t skipped) const;

    std::vector<H5Z_filter_t> filters_;
    std::string obstacle_;
    uint64_t elementSize_ = 0;
    bool canShuffle_ = false;
};

/// Copies `count` values, `step` apart, from a chunk of `numValues` that is shuffled: first come the first
/// bytes of all values, then the second ones, and so on.
void unshuffle(const char* chunk, uint64_t numValues, uint64_t elementSize, uint64_t first, uint64_t step,
               uint64_t count, char* values);

} // namespace zel::container
