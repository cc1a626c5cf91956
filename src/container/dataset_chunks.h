#pragma once

#include <span>
#include <string>
#include <vector>

#include "container/file_driver.h"
#include "container/stored_filters.h"

namespace zel::container {

/// Deflate packs 1,032 bytes into one at best.
inline constexpr uint64_t kBestCompression = 1100;

/// A chunk in memory, and room for the next one.
struct UnpackedChunk
{
    std::vector<hsize_t> position; ///< empty while there is none
    ByteBuffer values, spare;
    bool isShuffled = false;
};

/// The chunks of a dataset. Zel files store every large array as one, shuffled and deflated.
///
/// HDF5 1.10 takes for granted that a chunk unpacks to its full size, and reads on behind a shorter one. So
/// chunks are unpacked here. That also brings arrays to the caller's memory in a fraction of HDF5's time.
class DatasetChunks
{
public:
    DatasetChunks() = default;
    /// `elementSize` is that of a stored value. Unless `areChunks`, HDF5 reads the data as if they were one.
    DatasetChunks(hid_t dataset, hid_t type, const std::vector<hsize_t>& extents, size_t elementSize,
                  bool areChunks);

    /// Why they can't be read, such as an unknown filter. Empty when they can.
    const std::string& obstacle() const { return obstacle_; }
    /// 0 for a dataset without chunks.
    uint64_t count() const { return count_; }

    /// Reads the block that starts at `start` and spans `counts`, packed, and converts it to `memoryType`.
    /// There its axes lie in `order`, slowest first; none means as stored. False when a chunk isn't sound.
    /// `chunk` may hold one of them from an earlier read, and holds the last one afterwards.
    bool read(hid_t memoryType, const std::vector<hsize_t>& start, const std::vector<hsize_t>& counts,
              std::span<const uint64_t> order, void* values, UnpackedChunk& chunk) const;
    /// Whether HDF5 can read the dataset without harm.
    bool areSound() const;
    /// Gives the chunks to an empty dataset of the same shape and settings, as they are stored.
    bool copyTo(hid_t target) const;

private:
    using Position = std::vector<hsize_t>;
    enum class State { Sound, Damaged, NeverWritten };
    /// Gets the chunk as it is stored.
    State load(const Position& position, ByteBuffer& bytes, StoredChunk& stored) const;
    State unpack(const Position& position, UnpackedChunk& chunk) const;
    /// What each value is of a chunk that HDF5 can't find. False when that isn't because nobody wrote it.
    bool readFillValue(const Position& position, char* value) const;

    hid_t dataset_ = H5I_INVALID_HID, type_ = H5I_INVALID_HID;
    std::vector<hsize_t> extents_, chunk_;
    size_t elementSize_ = 0;
    uint64_t count_ = 0, chunkBytes_ = 0;
    StoredFilters filters_;
    std::string obstacle_;
};

} // namespace zel::container
