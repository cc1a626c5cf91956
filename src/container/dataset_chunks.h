#pragma once

#include <vector>

#include "container/hdf5_handle.h"

namespace zel::container {

/// Deflate packs 1,032 bytes into one at best.
inline constexpr uint64_t kBestCompression = 1100;

/// The chunks of a dataset. Zel files store every large array as one, shuffled and deflated.
///
/// HDF5 1.10 takes for granted that a chunk unpacks to its full size, and reads on behind a shorter one. So
/// chunks are unpacked here. That also brings a whole array to the caller's memory in a fraction of HDF5's
/// time.
class DatasetChunks
{
public:
    DatasetChunks() = default;
    DatasetChunks(hid_t dataset, const std::vector<hsize_t>& extents, size_t elementSize, uint64_t fileSize);

    /// False for chunks that are packed otherwise than in Zel files, and for a great many that aren't packed.
    bool isReadable() const { return isReadable_; }
    /// 0 for a dataset without chunks.
    uint64_t count() const { return count_; }

    /// Reads the whole dataset in its stored type; false when it isn't a single sound chunk.
    bool readOnlyChunk(char* values) const;
    /// Whether HDF5 can read the dataset without harm.
    bool areSound() const;

private:
    bool isPacked() const { return (shuffle_ | deflate_) != 0; }
    /// Null `values` only check the chunk.
    bool unpack(const std::vector<hsize_t>& offset, hsize_t storedSize, char* values) const;
    bool isSound(const std::vector<hsize_t>& offset) const;

    hid_t dataset_ = H5I_INVALID_HID;
    std::vector<hsize_t> extents_, chunk_;
    size_t elementSize_ = 0;
    uint64_t fileSize_ = 0, count_ = 0, chunkBytes_ = 0;
    bool isReadable_ = true;
    // Their bits in the masks that tell which filters a chunk went without.
    uint32_t shuffle_ = 0, deflate_ = 0;
};

} // namespace zel::container
